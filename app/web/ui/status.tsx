import type { ComponentProps, ReactNode } from "react";
import { CircleAlert, CircleCheck, type Icon, Info, TriangleAlert } from "./icons.ts";

/** Something is being worked on; put words beside it when it may last longer than a moment. */
export function Spinner({ label, className = "" }: { label?: string; className?: string }) {
  if (!label) return <span className={`ui-spinner ${className}`} aria-hidden="true" />;
  return <span className={`ui-spinner ${className}`} role="status" aria-label={label} />;
}

/** Holds the place of something that is about to arrive; give it the size of what comes. */
export function Skeleton({ className = "" }: { className?: string }) {
  return <div className={`ui-skeleton ${className}`} aria-hidden="true" />;
}

export type Tone = "neutral" | "live" | "good" | "warn" | "bad" | "outline";

/** The state of a thing in a word or two: "Running", "Needs you", "New". `busy` turns while it lasts. */
export function Pill({
  tone = "neutral",
  busy,
  className = "",
  children,
  ...props
}: ComponentProps<"span"> & { tone?: Tone; busy?: boolean }) {
  return (
    <span className={`ui-pill ${className}`} data-tone={tone} {...props}>
      {busy && <Spinner />}
      {children}
    </span>
  );
}

/** How many, beside the name of what is counted. */
export function Count({ children }: { children: ReactNode }) {
  return <span className="ui-count">{children}</span>;
}

const NOTICE_ICONS: Record<string, Icon> = { bad: CircleAlert, warn: TriangleAlert, good: CircleCheck };

/** A sentence that stays on the page for as long as it is true. `bad` is read out at once. */
export function Notice({
  tone = "neutral",
  title,
  children,
  action,
  className = "",
}: {
  tone?: Exclude<Tone, "outline">;
  title?: string;
  children?: ReactNode;
  action?: ReactNode;
  className?: string;
}) {
  const Sign = NOTICE_ICONS[tone] ?? Info;
  return (
    <div className={`ui-notice ${className}`} data-tone={tone} role={tone === "bad" ? "alert" : "status"}>
      <Sign />
      <div className="min-w-0 flex-1">
        {title && <strong className="block">{title}</strong>}
        {children}
      </div>
      {action}
    </div>
  );
}

export function Kbd({ children }: { children: ReactNode }) {
  return <kbd className="ui-kbd">{children}</kbd>;
}

/** How far something has come, 0 to 1; without a value, that it goes on. With a tone it shows how much of something is used. */
export function Progress({
  value,
  label,
  tone,
  className = "",
}: {
  value?: number;
  label: string;
  tone?: "live" | "warn" | "bad";
  className?: string;
}) {
  const percent = value === undefined ? undefined : Math.round(Math.min(1, Math.max(0, value)) * 100);
  return (
    <div
      className={`ui-progress ${className}`}
      data-tone={tone}
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
    >
      <div style={percent === undefined ? undefined : { width: `${percent}%` }} />
    </div>
  );
}
