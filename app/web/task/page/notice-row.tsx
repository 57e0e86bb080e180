import type { ReactNode } from "react";
import { Unplug } from "../../ui/index.ts";
import type { Again } from "./retry-steps.ts";

/** A line of the transcript that is neither asked nor answered: a failure, a pause, something to know. */
export function NoticeRow({
  icon,
  bad,
  action,
  children,
}: {
  icon: ReactNode;
  bad?: boolean;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div role={bad ? "alert" : undefined} className="flex items-start gap-2 text-ink-soft">
      <span className={`grid h-5 w-4 flex-none place-content-center ${bad ? "text-bad" : ""}`}>{icon}</span>
      <p className={`min-w-0 flex-1 [overflow-wrap:anywhere] ${bad ? "text-ink" : ""}`}>
        {children}
        {action && <> {action}</>}
      </p>
    </div>
  );
}

export function RetryLink({
  words = "Try again",
  onRetry,
  disabled,
}: {
  words?: Again;
  onRetry: (again: Again) => void;
  disabled: boolean;
}) {
  return (
    <button
      type="button"
      className="font-medium text-link underline decoration-current/35 underline-offset-3 hover:decoration-current disabled:opacity-50"
      disabled={disabled}
      onClick={() => onRetry(words)}
    >
      {words}
    </button>
  );
}

/** The request broke off with the connection. */
export const AwaitsNetwork = () => (
  <div role="status">
    <NoticeRow icon={<Unplug className="size-3.5 text-warn" />}>
      Waiting for the connection. Velmo goes on by itself once it is back.
    </NoticeRow>
  </div>
);

/** The task can't be shown, or is no longer live. It stays in sight however far down the person has read. */
export function UnavailableBox({ message, children }: { message: string; children: ReactNode }) {
  return (
    <div
      role="alert"
      className="sticky top-3 z-10 flex items-center gap-3 rounded-card border border-line-strong bg-raised px-4 py-3 shadow-float"
    >
      <p className="min-w-0 flex-1">{message}</p>
      {children}
    </div>
  );
}
