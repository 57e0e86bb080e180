import { InlineMarkdown } from "./inline-markdown.tsx";
import { useServerConfig } from "./server-config.tsx";

/** The deployment's announcement, in the middle of the 48 px bar it is laid over. Only its links take clicks. */
export function AnnouncementBanner() {
  const text = useServerConfig()?.announcement?.trim();
  if (!text) return null;
  return (
    <div className="pointer-events-none absolute inset-x-40 top-0 z-1 hidden h-12 items-center justify-center lg:flex">
      <InlineMarkdown
        text={text}
        className="truncate text-ink-soft [&_a]:pointer-events-auto [&_a]:text-link [&_a]:no-underline [&_a:hover]:underline"
      />
    </div>
  );
}
