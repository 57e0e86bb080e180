/** Resumes tasks whose requests failed because the connection was lost. Each of them has an offer. */
import type { ResumeOffer } from "../bridge/workspace-records.ts";
import { sameFolder } from "../common/folders.ts";
import { RESUME_AFTER_OUTAGE_PROMPT, RESUME_PROMPT } from "../common/resume-prompts.ts";
import type { EngineClient } from "../engine/client.ts";

type Shown = { session: string | null; folder: string | null };

export function createResume({ engine }: { engine: Pick<EngineClient, "say"> }) {
  const offers = new Map<string, ResumeOffer>();
  const isOpen = ({ auto, sent }: ResumeOffer) => auto && !sent;

  /** Returns the offer that a window shows: for its own task, otherwise the latest for its folder. */
  function offerFor({ session, folder }: Shown): ResumeOffer | null {
    const fits = ({ dir }: ResumeOffer) => !folder || !dir || sameFolder(dir, folder);
    return (session && offers.get(session)) || [...offers.values()].findLast(fits) || null;
  }

  /** Marks the offer as sent before sending, so that parallel calls send only one message. */
  async function send(offer: ResumeOffer, text: string, fromPerson: boolean) {
    const sending = { ...offer, sent: true };
    offers.set(offer.sessionId, sending);
    const settle = (resumed: boolean) => {
      if (offers.get(offer.sessionId) === sending) offers.set(offer.sessionId, { ...offer, sent: resumed, resumed });
    };
    try {
      await engine.say(offer.sessionId, offer.dir, text, { fromPerson });
      settle(true);
    } catch (error) {
      settle(false);
      throw error;
    }
  }

  return {
    offerFor,
    make(sessionId: string, dir: string | null, reason: string) {
      offers.delete(sessionId);
      offers.set(sessionId, { sessionId, dir, reason, auto: true });
    },
    dismiss(shown: Shown) {
      offers.delete(offerFor(shown)?.sessionId ?? "");
    },
    /** Called when the task was stopped. */
    dropFor(sessionId: string) {
      offers.delete(sessionId);
    },
    /** Called when the task continues by itself. */
    dropOpenFor(sessionId: string) {
      const offer = offers.get(sessionId);
      if (offer && isOpen(offer)) offers.delete(sessionId);
    },
    /** Resumes at the person's request, regardless of the task's status or an earlier stop. */
    async byHand(shown: Shown): Promise<{ ok: boolean; message?: string }> {
      const offer = offerFor(shown);
      if (!offer) return { ok: false };
      if (offer.sent) return { ok: true };
      try {
        await send(offer, RESUME_PROMPT, true);
        return { ok: true };
      } catch (error) {
        return { ok: false, message: (error as Error).message };
      }
    },
    /**
     * Called when the network is reachable. Tasks that work again or were stopped get no message. A failed message is retried at the next
     * call.
     */
    async automatically(taskOf: (sessionId: string) => { status?: string; stopped: boolean }) {
      const sent = [...offers.values()].filter(isOpen).map(async (offer) => {
        const { status, stopped } = taskOf(offer.sessionId);
        if (stopped || status === "busy" || status === "retry") offers.delete(offer.sessionId);
        else await send(offer, RESUME_AFTER_OUTAGE_PROMPT, false).catch(() => {});
      });
      await Promise.all(sent);
    },
  };
}

export type Resume = ReturnType<typeof createResume>;
