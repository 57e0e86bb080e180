/** A page's own "Leave site?" is the person's to answer, whoever leads the page away. */
import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import { attach } from "./page-connection.ts";

type Ask = () => Promise<boolean>;

const HANGS_MS = 2_000;

const guards = new WeakMap<WebContents, ReturnType<typeof guardLeaving>>();
export const guardOf = (page: WebContents) => guards.get(page);

/** Guards a page from its beginning on. What nobody else answers for, the person is asked about by `askPerson`. */
export function guardLeaving(page: WebContents, askPerson: Ask) {
  let isClosing = false;
  let other: Ask | null = null;
  /** Pressing "Reload" again while the question is open doesn't ask twice. */
  let answer: Promise<boolean> | null = null;
  function ask() {
    answer ??= (other ?? askPerson)().finally(() => {
      answer = null;
    });
    return answer;
  }

  /** Documents that a page's service worker answers are never seen. */
  function hold(isHeld: boolean) {
    const { send, frameSessions } = attach(page);
    for (const session of ["", ...frameSessions()]) {
      send("Network.setBypassServiceWorker", { bypass: isHeld }, session).catch(() => {});
      const patterns = [{ resourceType: "Document" as const }];
      (isHeld ? send("Fetch.enable", { patterns }, session) : send("Fetch.disable", undefined, session)).catch(() => {});
    }
  }
  async function decide({ requestId }: Protocol.Fetch.RequestPausedEvent, session: string) {
    const { send } = attach(page);
    if (await ask()) await send("Fetch.continueRequest", { requestId }, session);
    else await send("Fetch.failRequest", { requestId, errorReason: "Aborted" }, session);
    if (!answer) hold(false);
  }
  page.debugger.on("message", (_event, method: string, params, session: string) => {
    if (method === "Fetch.requestPaused") void decide(params, session).catch(() => {});
  });
  page.on("will-prevent-unload", (event) => {
    if (isClosing) return;
    // Its answer is wanted at once: it is let go, and held at its next request for as long as the person thinks.
    event.preventDefault();
    try {
      hold(true);
    } catch {
      // DevTools is open on it, and holds its requests itself where somebody wants that.
    }
  });

  const guard = {
    /** Has somebody else answer for whatever leads away during some work. */
    async during<Result>(asked: Ask, work: () => Promise<Result>): Promise<Result> {
      other = asked;
      try {
        return await work();
      } finally {
        await answer;
        other = null;
      }
    },
    /** Resolves once nobody is asked any more, and tells whether anybody was. */
    async isAsked(): Promise<boolean> {
      const asked = answer !== null;
      await answer;
      return asked;
    },
    /** Closes the page, if the person agrees where it wants them to be asked. */
    async close(): Promise<boolean> {
      isClosing = true;
      let hasAnswered = false;
      const gone = new Promise<boolean>((resolve) => page.once("destroyed", () => resolve(true)));
      const stays = new Promise<boolean>((resolve) =>
        page.once("will-prevent-unload", async () => {
          hasAnswered = true;
          if (await ask()) page.close();
          else resolve(false);
        }),
      );
      page.close({ waitForBeforeUnload: true });
      // One that hangs is closed without a word.
      void pause(HANGS_MS).then(() => hasAnswered || page.isDestroyed() || page.close());
      return Promise.race([gone, stays]).finally(() => {
        isClosing = false;
      });
    },
  };
  guards.set(page, guard);
  return guard;
}
