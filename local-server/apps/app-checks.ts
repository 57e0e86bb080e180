import { randomUUID } from "node:crypto";
import type { VerificationReport } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";

/** Timeout in ms for a page to begin, after which the app counts as unchecked. Older pages don't support checks and never respond. */
const BEGIN_TIMEOUT_MS = 30_000;
/** How long in ms to wait for a page to open or reconnect if none is subscribed. */
const PAGE_WAIT_MS = 5_000;
const POLL_EVERY = 1_000;

type Check = { finish: (report: VerificationReport | null) => void; beginTimer: ReturnType<typeof setTimeout> };
export type AppChecks = ReturnType<typeof createAppChecks>;

/** Smoke tests of apps, run by a page that has the workspace open, whatever part of it is visible. */
export function createAppChecks(chats: Pick<Chats, "isFollowed" | "stream" | "verified">) {
  const open = new Map<string, Check>();
  const keyOf = (workspaceId: string, chatId: number, requestId: string) => `${workspaceId}/${chatId}/${requestId}`;
  return {
    /** Resolves with the page's report, however long the test takes. Resolves with null when no page has the workspace open. */
    async ask(workspaceId: string, chatId: number, brimloId: number, signal: AbortSignal): Promise<VerificationReport | null> {
      const requestId = randomUUID();
      const key = keyOf(workspaceId, chatId, requestId);
      let finish: Check["finish"] = () => {};
      const answer = new Promise<VerificationReport | null>((resolve) => {
        finish = resolve;
      });
      const beginTimer = setTimeout(() => finish({ ran: false, ok: false, findings: [] }), BEGIN_TIMEOUT_MS);
      open.set(key, { finish, beginTimer });
      let absentFor = 0;
      const polling = setInterval(() => {
        absentFor = chats.isFollowed(workspaceId) ? 0 : absentFor + POLL_EVERY;
        if (absentFor >= PAGE_WAIT_MS) finish(null);
      }, POLL_EVERY);
      const stop = () => finish(null);
      signal.addEventListener("abort", stop, { once: true });
      chats.stream(workspaceId, chatId, { type: "verifyApp", requestId, brimloId });
      try {
        return await answer;
      } finally {
        open.delete(key);
        clearTimeout(beginTimer);
        clearInterval(polling);
        signal.removeEventListener("abort", stop);
        chats.verified(workspaceId, chatId, requestId);
      }
    },
    /** A page has begun the test. */
    begin: (workspaceId: string, chatId: number, requestId: string) =>
      clearTimeout(open.get(keyOf(workspaceId, chatId, requestId))?.beginTimer),
    /** Accepts a page's report. Only the first one counts. */
    answer: (workspaceId: string, chatId: number, requestId: string, report: VerificationReport) =>
      open.get(keyOf(workspaceId, chatId, requestId))?.finish(report),
  };
}
