/*
 * Draws one row of the activity list and keeps no state of its own. The caller supplies the icon,
 * the title and the text on the right, and the other props only pick colours or swap the icon for
 * a spinner. Icon and right-hand text are coloured separately, so a fully red row needs both
 * `tone` and `metaTone`.
 */
import type { ReactNode } from "react";
import { type Icon, Spinner } from "../../../ui/index.ts";

export type ActivityTone = "ok" | "muted" | "busy" | "bad";

/** Layout of an activity entry: icon, title, time or duration on the right, details below. */
export function ActivityCard({
  Icon,
  busy,
  tone = "muted",
  meta,
  metaTone,
  title,
  children,
}: {
  Icon: Icon;
  /** The step is still running. */
  busy?: boolean;
  tone?: ActivityTone;
  meta: string;
  metaTone?: "bad";
  title: ReactNode;
  children?: ReactNode;
}) {
  // "busy" and "muted" both end in the faint colour. The spinner depends on the `busy` prop, not
  // on the tone.
  const color = tone === "bad" ? "text-bad" : tone === "ok" ? "text-ink" : "text-ink-faint";
  return (
    <article className="flex gap-2.5 px-4 py-1.5">
      <span className={`grid size-5 flex-none place-items-center ${color}`}>
        {busy ? <Spinner className="size-3.5!" /> : <Icon className="size-4!" />}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline gap-3">
          <div className="min-w-0 flex-1 wrap-anywhere text-ink-soft">{title}</div>
          <span className={`max-w-1/2 flex-none text-right text-small tabular-nums ${metaTone ? "text-bad" : "text-ink-faint"}`}>
            {meta}
          </span>
        </div>
        {children}
      </div>
    </article>
  );
}
