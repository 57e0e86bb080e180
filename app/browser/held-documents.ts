/** Holds back the documents that a page and its frames ask for while something works there, until it is said whether they may come. */
import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import type { PageConnection } from "./page-connection.ts";

export type AskedFor = Protocol.Fetch.RequestPausedEvent;

/** What a page shows in place of itself; whatever else comes is saved. */
const SHOWN = /^\s*(?:$|text\/(?!csv|calendar)|image|audio|video|multipart|application\/(?:pdf|\S*(?:xml|json|javascript)))/i;

/** A server that takes longer has its way. */
const SLOWEST_MS = 20_000;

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

export async function holdDocuments(
  { debugger: tools }: WebContents,
  { send, frameSessions }: PageConnection,
  mayCome: (asked: AskedFor) => Promise<boolean>,
  work: () => Promise<unknown>,
) {
  const sessions = ["", ...frameSessions()];
  const decisions: Promise<unknown>[] = [];
  /** Documents that a page's service worker answers are never seen. */
  const bypassWorker = (bypass: boolean, session: string) => send("Network.setBypassServiceWorker", { bypass }, session);
  /** Forms that were let go, wherever they are led on to. */
  const free = new Set<string | undefined>();
  /** What was asked for and not answered yet. */
  const open = new Set<string | undefined>();
  async function decide(asked: AskedFor, session: string) {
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
  const hear = (_event: unknown, method: string, params: AskedFor, session: string) => {
    // The page may have thought better of it.
    if (method === "Fetch.requestPaused") decisions.push(decide(params, session).catch(() => {}));
    if (method === "Network.loadingFailed") open.delete(params.requestId);
  };
  tools.on("message", hear);
  try {
    const patterns = [{ resourceType: "Document" as const }];
    await Promise.all(sessions.flatMap((session) => [bypassWorker(true, session), send("Fetch.enable", { patterns }, session)]));
    await work();
  } finally {
    for (const end = Date.now() + SLOWEST_MS; open.size && Date.now() < end; ) await pause(50);
    // More may come while the person thinks, and all that still waits goes on when the holding ends.
    for (const decision of decisions) await decision;
    await Promise.allSettled(
      sessions.flatMap((session) => [send("Fetch.disable", undefined, session), bypassWorker(false, session)]),
    );
    tools.off("message", hear);
  }
}
