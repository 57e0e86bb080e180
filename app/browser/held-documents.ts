/** Holds back the documents that a page and its frames ask for while something works there, until it is said whether they may come. */
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import type { PageConnection } from "./page-connection.ts";

export type AskedFor = Protocol.Fetch.RequestPausedEvent;

export async function holdDocuments(
  { debugger: tools }: WebContents,
  { send, frameSessions }: PageConnection,
  mayCome: (asked: AskedFor) => Promise<boolean>,
  work: () => Promise<unknown>,
) {
  const sessions = ["", ...frameSessions()];
  const decisions: Promise<void>[] = [];
  async function decide(asked: AskedFor, session: string) {
    const { requestId, redirectedRequestId } = asked;
    // What was let go may be led on.
    const answer =
      redirectedRequestId || (await mayCome(asked))
        ? send("Fetch.continueRequest", { requestId }, session)
        : send("Fetch.failRequest", { requestId, errorReason: "Aborted" }, session);
    // The page may have thought better of it.
    await answer.catch(() => {});
  }
  const hear = (_event: unknown, method: string, params: AskedFor, session: string) => {
    if (method === "Fetch.requestPaused") decisions.push(decide(params, session));
  };
  tools.on("message", hear);
  try {
    const patterns = [{ resourceType: "Document" as const }];
    await Promise.all(sessions.map((session) => send("Fetch.enable", { patterns }, session)));
    await work();
  } finally {
    // More may come while the person thinks, and all that still waits goes on when the holding ends.
    for (const decision of decisions) await decision;
    await Promise.allSettled(sessions.map((session) => send("Fetch.disable", undefined, session)));
    tools.off("message", hear);
  }
}
