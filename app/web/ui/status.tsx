import type { ComponentProps, ReactNode } from "react";
import { CircleAlert, CircleCheck, type Icon, Info, TriangleAlert } from "./icons.ts";

/** Loading indicator. If loading may take longer than a moment, add text next to it. */
export function Spinner({ label, className = "" }: { label?: string; className?: string }) {
  if (!label) return <span className={`ui-spinner ${className}`} aria-hidden="true" />;
  return <span className={`ui-spinner ${className}`} role="status" aria-label={label} />;
}

/** Placeholder for content that is loading. Give it the size of the content. */
export function Skeleton({ className = "" }: { className?: string }) {
  return <div className={`ui-skeleton ${className}`} aria-hidden="true" />;
}

export type Tone = "neutral" | "live" | "good" | "warn" | "bad" | "outline";

/** Status label with one or two words: "Running", "Needs you", "New". `busy` adds a spinner. */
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

/** Number next to a heading or tab label. */
export function Count({ children }: { children: ReactNode }) {
  return <span className="ui-count">{children}</span>;
}

const NOTICE_ICONS: Record<string, Icon> = { bad: CircleAlert, warn: TriangleAlert, good: CircleCheck };

/** Message that stays on the page while it applies. Screen readers announce `bad` immediately. */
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

/** Progress bar with a value from 0 to 1; indeterminate without a value. With a `tone`, it is a meter that shows usage. */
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
