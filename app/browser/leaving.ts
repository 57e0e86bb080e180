/** Whatever would take a page away from under words that the person wrote waits until they agree, whoever leads it away. */
import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import { attach, type PageConnection } from "./page-connection.ts";
import { givenBy, sentBy } from "./sent-words.ts";
import { unsentOf, type Written, writtenIn } from "./typed-words.ts";

type AskedFor = Protocol.Fetch.RequestPausedEvent;
/** Asks before words are lost; none are named where only the page itself says that something would be. */
export type AskToLose = (lost: () => Written[]) => Promise<boolean>;

/** What a page shows in place of itself; whatever else comes is saved. */
const SHOWN = /^\s*(?:$|text\/(?!csv|calendar)|image|audio|video|multipart|application\/(?:pdf|\S*(?:xml|json|javascript)))/i;
/** A server that takes longer has its way. */
const SLOWEST_MS = 20_000;
const HANGS_MS = 2_000;

const isLedOn = ({ responseStatusCode = 0 }: AskedFor) => [301, 302, 303, 307, 308].includes(responseStatusCode);
/** Whether the answer leaves the page where it is. */
function isSaved({ responseStatusCode, responseHeaders = [] }: AskedFor): boolean {
  if (responseStatusCode === undefined) return false;
  const header = (wanted: string) => responseHeaders.find(({ name }) => name.toLowerCase() === wanted)?.value ?? "";
  return (
    [204, 205].includes(responseStatusCode) ||
    /^\s*attachment/i.test(header("content-disposition")) ||
    !SHOWN.test(header("content-type"))
  );
}

type Guard = ReturnType<typeof guardLeaving>;
const guards = new WeakMap<WebContents, Guard>();

/** Guards a page from its beginning on. What nobody else answers for, the person is asked about by `askPerson`. */
export function guardLeaving(page: WebContents, ask: AskToLose) {
  let asked: Promise<boolean> | null = null;
  /** Who presses "Reload" again meanwhile is asked once. */
  const askPerson: AskToLose = (lost) => {
    asked ??= ask(lost).finally(() => {
      asked = null;
    });
    return asked;
  };
  let written: readonly Written[] = [];
  /** The page itself wants the person to be asked. */
  let isAsking = false;
  let isHeld = false;
  /** A look at what is written is due. */
  let isDue = false;
  let isClosing = false;
  const byOthers: AskToLose[] = [];
  const decisions = new Set<Promise<unknown>>();
  /** Forms that were let go, wherever they are led on to. */
  const free = new Set<string | undefined>();
  /** What was asked for and not answered yet. */
  const open = new Set<string | undefined>();

  /** Documents are held only while there is something to lose: those that a page's service worker answers are never seen. */
  function hold() {
    const isWanted = isAsking || written.length > 0;
    if (isWanted === isHeld || page.isDestroyed()) return;
    let connection: PageConnection;
    try {
      connection = attach(page);
    } catch {
      // DevTools is open on it, and holds its requests itself where somebody wants that.
      return;
    }
    isHeld = isWanted;
    const { send, frameSessions } = connection;
    for (const session of ["", ...frameSessions()]) {
      send("Network.setBypassServiceWorker", { bypass: isWanted }, session).catch(() => {});
      const patterns = [{ resourceType: "Document" as const }];
      (isWanted ? send("Fetch.enable", { patterns }, session) : send("Fetch.disable", undefined, session)).catch(() => {});
    }
  }

  async function lookAgain() {
    // One look is enough for all that is written before it.
    await pause(20);
    isDue = false;
    written = (await writtenIn(page)) ?? written;
    hold();
  }
  async function mayCome({ frameId, request, responseStatusCode = 200 }: AskedFor): Promise<boolean> {
    const sent = [...sentBy(page), { ...givenBy(request), status: responseStatusCode }];
    const lost = () => unsentOf(page, written, sent).filter(({ frames }) => frames.includes(frameId));
    const isOwn = isAsking;
    isAsking = false;
    return !(isOwn || lost().length) || (byOthers.at(-1) ?? askPerson)(lost);
  }
  async function decide(asked: AskedFor, session: string) {
    const { send } = attach(page);
    const { requestId, networkId, redirectedRequestId, request } = asked;
    const isAnswered = asked.responseStatusCode !== undefined || asked.responseErrorReason !== undefined;
    const isFree = free.has(redirectedRequestId);
    if (!isAnswered && !isFree && request.method === "GET") {
      // It may be a file, which takes nothing away: the answer tells.
      open.add(networkId);
      return send("Fetch.continueRequest", { requestId, interceptResponse: true }, session);
    }
    if (!isLedOn(asked)) open.delete(networkId);
    if (!isFree && !isLedOn(asked) && !isSaved(asked) && !(await mayCome(asked)))
      return send("Fetch.failRequest", { requestId, errorReason: "Aborted" }, session);
    if (!isAnswered) free.add(requestId);
    return send("Fetch.continueRequest", { requestId }, session);
  }
  page.debugger.on("message", (_event, method: string, params, session: string) => {
    if (method === "Network.loadingFailed") open.delete(params.requestId);
    if (method !== "Fetch.requestPaused") return;
    const decision = decide(params, session).catch(() => {});
    decisions.add(decision);
    void decision.then(() => decisions.delete(decision));
  });
  page.debugger.on("detach", () => {
    isHeld = false;
  });
  page.on("will-prevent-unload", (event) => {
    if (isClosing) return;
    // It is held at its next request instead, for as long as the person thinks.
    event.preventDefault();
    isAsking = true;
    hold();
  });
  page.on("did-navigate", () => {
    written = [];
    isAsking = false;
    free.clear();
    hold();
  });

  const guard = {
    /** Something was written, or is gone. A page that is on its way to another one tells no more. */
    hear(what: "words" | number[]) {
      if (what !== "words") written = written.filter(({ at }) => !what.includes(at));
      else if (!isDue) void lookAgain();
      isDue ||= what === "words";
    },
    /** Has somebody else answer for whatever leads away during some work, and until nothing of it is under way. */
    async during(ask: AskToLose, work: () => Promise<unknown>) {
      byOthers.push(ask);
      try {
        await work();
      } finally {
        for (const end = Date.now() + SLOWEST_MS; open.size && Date.now() < end; ) await pause(50);
        // More may come while the person thinks.
        while (decisions.size) await Promise.all(decisions);
        byOthers.splice(byOthers.indexOf(ask), 1);
      }
    },
    lost: () => unsentOf(page, written),
    /** Closes the page if the person agrees to lose what is written there. */
    async close(): Promise<boolean> {
      const lost = () => unsentOf(page, written);
      const isAgreed = lost().length > 0;
      if (isAgreed && !(await askPerson(lost))) return false;
      isClosing = true;
      let hasAnswered = false;
      const gone = new Promise<boolean>((resolve) => page.once("destroyed", () => resolve(true)));
      const kept = new Promise<boolean>((resolve) =>
        page.once("will-prevent-unload", async (event) => {
          hasAnswered = true;
          if (isAgreed) return event.preventDefault();
          if (await askPerson(() => [])) page.close();
          else resolve(false);
        }),
      );
      page.close({ waitForBeforeUnload: true });
      // One that hangs is closed without a word.
      void pause(HANGS_MS).then(() => hasAnswered || page.isDestroyed() || page.close());
      return Promise.race([gone, kept]).finally(() => {
        isClosing = false;
      });
    },
  };
  guards.set(page, guard);
  return guard;
}

export const guardOf = (page: WebContents) => guards.get(page);
