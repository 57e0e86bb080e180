import { InlineMarkdown } from "./inline-markdown.tsx";
import { useServerConfig } from "./server-config.tsx";

const OVER_BAR = "pointer-events-none absolute inset-x-40 top-0 z-1 h-12";

/** The deployment's announcement, in the room that a bar has for it. By itself it is laid over one, where only its links take clicks. */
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
