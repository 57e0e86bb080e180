/*
 * Shows the deployment's notice as a bar and hides it once the person dismisses it. The text comes
 * from the server's configuration and the dismissed text from a stored setting. Comparing the two
 * on each render decides whether the bar appears, so there is no separate flag to reset.
 */
import type { BannerTone } from "../../../server-api/index.ts";
import { IconButton, X } from "../ui/index.ts";
import { InlineMarkdown } from "./inline-markdown.tsx";
import { DEFAULT_BANNER_TONE } from "./limits.ts";
import { useServerConfig } from "./server-config.tsx";
import { defineSetting, useSetting } from "./setting.ts";

export const BANNER_STYLES: Record<BannerTone, string> = {
  neutral: "bg-tint text-ink",
  info: "bg-live-tint text-live",
  success: "bg-good-tint text-good",
  warning: "bg-warn-tint text-warn",
  danger: "bg-bad-tint text-bad",
  brand: "bg-(--color-accent-100) text-on-accent",
};
const dismissedBanner = defineSetting("dismissedBanner", (stored) => stored);

/** The deployment's notice above every page. A dismissed notice appears again only when its text changes. */
export function ServerBanner() {
  const config = useServerConfig();
  const [dismissed, dismiss] = useSetting(dismissedBanner);
  // Trimmed before it is compared and stored, so a change in the outer spaces alone doesn't bring
  // a dismissed notice back.
  const text = config?.banner?.trim() ?? "";
  if (!text || text === dismissed) return null;
  // The second fallback covers a tone that has no entry in BANNER_STYLES.
  const style = BANNER_STYLES[config?.bannerColor ?? DEFAULT_BANNER_TONE] ?? BANNER_STYLES[DEFAULT_BANNER_TONE];
  return (
    <aside aria-label="Notice" className={`flex flex-none items-center gap-3 px-3 py-1 ${style}`}>
      <InlineMarkdown text={text} className="min-w-0 flex-1 wrap-anywhere pl-7 text-center" />
      <IconButton label="Dismiss banner" size="small" className="text-current" onClick={() => dismiss(text)}>
        <X />
      </IconButton>
    </aside>
  );
}
