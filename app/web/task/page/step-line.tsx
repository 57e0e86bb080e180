import { quietTaskNotice } from "../../engine/engine-errors.ts";
import { useNow } from "../../foundation/use-now.ts";
import { Spinner, TriangleAlert } from "../../ui/index.ts";
import type { LocalChatState } from "../chat-state.ts";
import { formatElapsed } from "../clock.ts";
import { NoticeRow } from "./notice-row.tsx";

export type Step = {
  text: string;
  since?: number;
  /** The task waits for the person. */
  waits?: boolean;
};

/** The current step of the agent and its elapsed time. */
export function StepLine({ text, since, waits }: Step) {
  const now = useNow(since === undefined ? null : 1_000);
  return (
    <div className="flex items-start gap-2 text-ink-soft">
      {!waits && (
        <span className="grid h-5 w-4 flex-none place-content-center">
          <Spinner className="size-3!" />
        </span>
      )}
      <p className="min-w-0 [overflow-wrap:anywhere]">
        <span role="status">{text}</span>
        {/* Outside the live region, or screen readers would announce it every second. */}
        {since !== undefined && <span className="text-ink-faint tabular-nums"> · {formatElapsed(now - since)}</span>}
      </p>
    </div>
  );
}

/** Notice after a long time without events: the task may still be working. */
export function QuietNotice({ chat: { status, updatedAt }, waits }: { chat: LocalChatState; waits: boolean }) {
  const now = useNow(status === "idle" ? null : 15_000);
  const notice = quietTaskNotice(status, now - (updatedAt ?? now), waits);
  return notice && <NoticeRow icon={<TriangleAlert className="size-3.5 text-warn" />}>{notice}</NoticeRow>;
}
