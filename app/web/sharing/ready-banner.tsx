/*
 * Banner for a finished URL, showing a title, a hint, the URL itself and a text about where it
 * opens. It keeps no state: copying and dismissing are left to the caller, who passes the result
 * back through the props.
 */
import { whereLinkOpens } from "../foundation/links-for-others.ts";
import { Button, CircleCheck, Copy, IconButton, X } from "../ui/index.ts";

/** Shows a URL that is ready to be shared, with a button to copy it. */
export function ReadyBanner({
  title,
  hint,
  url,
  copyLabel,
  copied,
  onCopy,
  dismissLabel,
  onDismiss,
}: {
  title: string;
  hint: string;
  url: string;
  copyLabel: string;
  /**
   * Changes only the button's text. The button stays usable, so the URL can be copied again.
   */
  copied: boolean;
  onCopy: () => void;
  dismissLabel: string;
  onDismiss: () => void;
}) {
  // The status role lets screen readers announce the banner without moving focus away from the
  // field in use.
  return (
    <div role="status" className="share-arrives flex items-center gap-2.5 rounded-control bg-good-tint px-3 py-2">
      <CircleCheck className="flex-none text-good" />
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline gap-2">
          <strong className="flex-none font-semibold">{title}</strong>
          <span className="truncate text-small text-ink-soft">{hint}</span>
        </div>
        <div className="select-text truncate font-mono text-small text-ink-soft">{url}</div>
        <div className="text-small text-ink-soft">{whereLinkOpens(url)}</div>
      </div>
      <Button onClick={onCopy}>
        <Copy />
        {copied ? "Copied" : copyLabel}
      </Button>
      <IconButton label={dismissLabel} onClick={onDismiss}>
        <X />
      </IconButton>
    </div>
  );
}
