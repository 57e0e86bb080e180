/** Handles the `beforeunload` prompt ("Leave site?"): the person answers it, whether they or the agent navigate. */
import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import { attach } from "./page-connection.ts";

type Ask = () => Promise<boolean>;

const HANGS_MS = 2_000;

const guards = new WeakMap<WebContents, ReturnType<typeof guardUnload>>();
export const guardOf = (page: WebContents) => guards.get(page);

/** Call when the page is created. `askPerson` is used unless `during` has set another prompt. */
export function guardUnload(page: WebContents, askPerson: Ask) {
  let isClosing = false;
  let other: Ask | null = null;
  /** The open prompt. A second "Reload" click shares it instead of opening another one. */
  let answer: Promise<boolean> | null = null;
  function ask() {
    answer ??= (other ?? askPerson)().finally(() => {
      answer = null;
    });
    return answer;
  }

  /**
   * Pauses all document requests of the page, or stops doing so. Service workers are bypassed, because requests that they answer can't be
   * paused.
   */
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
    // Electron needs a synchronous answer. Allow the unload, and pause the next document request until the person has answered.
    event.preventDefault();
    try {
      hold(true);
    } catch {
      // DevTools is open on the page, so its requests can't be paused here.
    }
  });

  const guard = {
    /** Uses `asked` instead of `askPerson` for navigations that start while `work` runs. */
    async during<Result>(asked: Ask, work: () => Promise<Result>): Promise<Result> {
      other = asked;
      try {
        return await work();
      } finally {
        await answer;
        other = null;
      }
    },
    /** Waits for the open prompt, if any. Returns whether there was one. */
    async isAsked(): Promise<boolean> {
      const asked = answer !== null;
      await answer;
      return asked;
    },
    /** Closes the page. If the page has a `beforeunload` prompt, the person is asked first. Returns false if the page stays open. */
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
      // A page that doesn't respond within this time is closed without a prompt.
      void pause(HANGS_MS).then(() => hasAnswered || page.isDestroyed() || page.close());
      return Promise.race([gone, stays]).finally(() => {
        isClosing = false;
      });
    },
  };
  guards.set(page, guard);
  return guard;
}
