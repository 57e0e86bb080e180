import { type ReactNode, useState } from "react";
import { OutOfTokensDialog } from "../../billing/out-of-tokens-dialog.tsx";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { TextButton, Unplug } from "../../ui/index.ts";
import { showError } from "../show-error.ts";
import type { RetryKind } from "./retry-prompt.ts";

/** A notice in the transcript, such as an error or a pause. */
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

type RetryProps = { onRetry: (again: RetryKind) => void; disabled: boolean };

export function RetryLink({ words = "Try again", onRetry, disabled }: RetryProps & { words?: RetryKind }) {
  return (
    <TextButton disabled={disabled} onClick={() => onRetry(words)}>
      {words}
    </TextButton>
  );
}

/** Opens a dialog that says when the token quota resets and which other account can pay, and retries the request from there. */
export function TokensLink({ onRetry, disabled }: RetryProps) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <TextButton disabled={disabled} onClick={() => setOpen(true)}>
        Continue
      </TextButton>
      <OutOfTokensDialog open={open} onClose={() => setOpen(false)} onRetry={() => onRetry("Try again")} />
    </>
  );
}

/** Notice for a request that was interrupted by a lost connection. It resumes automatically; the buttons resume it now or drop it. */
export function AwaitsNetwork() {
  const workspace = getLocalBridge()?.workspace;
  async function goOn() {
    const answer = await workspace?.action({ type: "resume" });
    if (answer && !answer.ok && answer.message) throw new Error(answer.message);
  }
  return (
    <div role="status">
      <NoticeRow icon={<Unplug className="size-3.5 text-warn" />}>
        Waiting for the connection. Velmo goes on by itself once it is back.{" "}
        <TextButton onClick={() => void goOn().catch((error) => showError("Could not go on", error))}>Go on now</TextButton> or{" "}
        <TextButton onClick={() => void workspace?.action({ type: "resume:dismiss" })}>leave it</TextButton>
      </NoticeRow>
    </div>
  );
}

/** Error box for a task that can't be loaded or has lost its engine. Sticky, so that it stays visible while the transcript scrolls. */
export function UnavailableBox({ message, children }: { message: string; children: ReactNode }) {
  return (
    <div
      role="alert"
      className="sticky top-3 z-10 flex flex-wrap items-center justify-end gap-x-2 gap-y-3 rounded-card border border-line-strong bg-raised px-4 py-3 shadow-float"
    >
      <p className="min-w-0 flex-[1_1_240px]">{message}</p>
      {children}
    </div>
  );
}
