import { randomUUID } from "node:crypto";
import type { VerificationReport } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";

/** Timeout in ms, after which the app counts as unchecked. Older pages don't support checks and never respond. */
const CHECK_TIMEOUT_MS = 30_000;
/** How long in ms to wait for a page to open or reconnect if none is subscribed. */
const PAGE_WAIT_MS = 5_000;

export type AppChecks = ReturnType<typeof createAppChecks>;

/** Smoke tests of apps, run by a page that has the workspace open, whatever part of it is visible. */
export function createAppChecks(chats: Chats) {
  const open = new Map<string, (report: VerificationReport | null) => void>();
  return {
    /** Resolves with the page's report, or null if no page has the workspace open. */
    async ask(workspaceId: string, chatId: number, brimloId: number, signal: AbortSignal): Promise<VerificationReport | null> {
      const requestId = randomUUID();
      const key = `${workspaceId}/${chatId}/${requestId}`;
      const answer = new Promise<VerificationReport | null>((resolve) => open.set(key, resolve));
      const giveUp = () => open.get(key)?.(null);
      const timers = [
        setTimeout(() => open.get(key)?.({ ran: false, ok: false, findings: [] }), CHECK_TIMEOUT_MS),
        setTimeout(() => chats.isFollowed(workspaceId) || giveUp(), PAGE_WAIT_MS),
      ];
      signal.addEventListener("abort", giveUp, { once: true });
      chats.stream(workspaceId, chatId, { type: "verifyApp", requestId, brimloId });
      try {
        return await answer;
      } finally {
        open.delete(key);
        for (const timer of timers) clearTimeout(timer);
        signal.removeEventListener("abort", giveUp);
        chats.verified(workspaceId, chatId, requestId);
      }
    },
    /** Accepts a page's report. Only the first one counts. */
    answer: (workspaceId: string, chatId: number, requestId: string, report: VerificationReport) =>
      open.get(`${workspaceId}/${chatId}/${requestId}`)?.(report),
  };
}
