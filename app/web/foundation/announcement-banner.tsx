import { InlineMarkdown } from "./inline-markdown.tsx";
import { useServerConfig } from "./server-config.tsx";

const OVER_BAR = "pointer-events-none absolute inset-x-40 top-0 z-1 h-12";

/**
 * The deployment's announcement inside a top bar. By default it is positioned over the bar and lets all clicks through, except on links.
 */
export function AnnouncementBanner({ className = OVER_BAR }: { className?: string }) {
  const text = useServerConfig()?.announcement?.trim();
  if (!text) return null;
  return (
    <div className={`hidden items-center justify-center lg:flex ${className}`}>
      <InlineMarkdown
        text={text}
        className="truncate text-ink-soft [&_a]:pointer-events-auto [&_a]:text-link [&_a]:no-underline [&_a:hover]:underline"
      />
    </div>
  );
}
