/** The one offer to carry on a task whose request broke off with the connection. */
import type { ResumeOffer } from "../bridge/workspace-records.ts";
import type { EngineClient } from "../engine/client.ts";

const CONTINUE = "Continue the previous request from where you stopped; do not redo finished steps.";

export function createResume({ engine }: { engine: Pick<EngineClient, "say"> }) {
  let offer: ResumeOffer | null = null;
  const isOpen = () => Boolean(offer?.auto && !offer.sent);

  return {
    current: () => offer,
    make(sessionId: string, dir: string | null, reason: string) {
      offer = { sessionId, dir, reason, auto: true };
    },
    dismiss() {
      offer = null;
    },
    /** The task was stopped. */
    dropFor(sessionId: string) {
      if (offer?.sessionId === sessionId) offer = null;
    },
    /** The task works again by itself. */
    dropOpenFor(sessionId: string) {
      if (isOpen() && offer?.sessionId === sessionId) offer = null;
    },
    /** The person asks for it: neither the task's status nor an earlier stop counts. */
    async byHand(): Promise<{ ok: boolean; message?: string }> {
      const mine = offer;
      if (!mine) return { ok: false };
      try {
        await engine.say(mine.sessionId, mine.dir, CONTINUE);
        if (offer === mine) offer = { ...mine, sent: true, resumed: true };
        return { ok: true };
      } catch (error) {
        return { ok: false, message: (error as Error).message };
      }
    },
    /** The network is back. A task that works again or was stopped gets nothing; a message that fails waits for the next time. */
    async automatically(taskOf: (sessionId: string) => { status?: string; stopped: boolean }) {
      if (!offer || !isOpen()) return;
      if (!autoResumeAllowed(offer, taskOf(offer.sessionId))) {
        offer = null;
        return;
      }
      const mine: ResumeOffer = { ...offer, sent: true };
      offer = mine;
      const text = `The network connection dropped and is back now. ${CONTINUE}`;
      const resumed = await engine.say(mine.sessionId, mine.dir, text).then(
        () => true,
        () => false,
      );
      if (offer === mine) offer = { ...mine, sent: resumed, resumed };
    },
  };
}

export type Resume = ReturnType<typeof createResume>;

/** Whether a task that broke off may be carried on without the person: it must not work again, nor have been stopped. */
function autoResumeAllowed(
  offer: Pick<ResumeOffer, "auto" | "sent"> | null,
  { status, stopped = false }: { status?: string; stopped?: boolean },
): boolean {
  return Boolean(offer?.auto && !offer.sent) && !stopped && status !== "busy" && status !== "retry";
}
