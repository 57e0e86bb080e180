import { randomUUID } from "node:crypto";
import type { VerificationReport } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";

/** A page's try takes 18 seconds at most, and its start a few. One that doesn't check apps never answers, and the agent waits. */
const PATIENCE_MS = 30_000;
/** So long a page may take to come, or to come back. */
const COMING_MS = 5_000;

export type AppChecks = ReturnType<typeof createAppChecks>;

/** Asks a page that shows the app's workspace to try it out, whatever of it is on screen. */
export function createAppChecks(chats: Chats) {
  const open = new Map<string, (report: VerificationReport | null) => void>();
  return {
    /** Null when no page answered. */
    async ask(workspaceId: string, chatId: number, brimloId: number, signal: AbortSignal): Promise<VerificationReport | null> {
      const requestId = randomUUID();
      const key = `${workspaceId}/${chatId}/${requestId}`;
      const answer = new Promise<VerificationReport | null>((resolve) => open.set(key, resolve));
      const giveUp = () => open.get(key)?.(null);
      const timers = [setTimeout(giveUp, PATIENCE_MS), setTimeout(() => chats.isFollowed(workspaceId) || giveUp(), COMING_MS)];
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
    /** The first answer counts. */
    answer: (workspaceId: string, chatId: number, requestId: string, report: VerificationReport) =>
      open.get(`${workspaceId}/${chatId}/${requestId}`)?.(report),
  };
}
