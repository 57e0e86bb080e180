/**
 * Handles requests that Chromium has paused for the host: with the hooks and handlers of their partition, or with a response of the host.
 */
import type { IncomingMessage } from "node:http";
import { fromChromium, schemeOf, toChromium } from "./addresses.ts";
import type { Chromium } from "./chromium.ts";
import type { EventOf, Protocol } from "./devtools.ts";
import { relayOnce } from "./relay.ts";
import { resourceName } from "./requests.ts";
import { readBody, readStart, toAnswer, toRequest } from "./responses.ts";
import { hookHeaders } from "./send-request.ts";
import type { Session } from "./session.ts";

type Paused = EventOf<"Fetch.requestPaused">;
type DevTools = Pick<Chromium, "send">;

/** Applies a partition's hooks to a request, or serves it from the partition's handlers. All other requests continue. */
export async function answerAs(session: Session, paused: Paused, chromium: DevTools): Promise<unknown> {
  const { requestId, request, resourceType } = paused;
  // The hooks, the log and the handlers' request get this translated address. `schemeOf`, `serve`
  // and `toAnswer` get `request.url` as Chromium wrote it, so the two can't be swapped.
  const url = fromChromium(request.url);
  // Chromium holds the request until a Fetch command names its `requestId`, so each path below has
  // to end in a fail, continue or fulfil.
  const fail = (errorReason: Protocol.Network.ErrorReason) => chromium.send("Fetch.failRequest", { requestId, errorReason });
  const { beforeRequest } = session;
  if (beforeRequest) {
    const bytes = readBody(request);
    const details = {
      url,
      method: request.method,
      resourceType: resourceName(resourceType),
      ...(bytes ? { uploadData: [{ bytes }] } : {}),
    };
    // The hook answers through its callback, and the request stays paused until then. An answer of
    // `{}` passes both checks and goes on to the handlers.
    const answer = await new Promise<{ cancel?: boolean; redirectURL?: string }>((resolve) => beforeRequest(details, resolve));
    if (answer.cancel) return fail("BlockedByClient");
    // Chromium loads the other address in place of this one, and the page doesn't see a redirect.
    if (answer.redirectURL) return chromium.send("Fetch.continueRequest", { requestId, url: toChromium(answer.redirectURL) });
  }
  if (schemeOf(request.url)) {
    // Form submissions are small, but uploads of scripts may be large (video), so stream them.
    if (resourceType !== "Document" && !["GET", "HEAD"].includes(request.method)) {
      const { method } = request;
      // Runs when the continued request reaches the relay. The body is streamed from that request,
      // while method and headers come from the paused one.
      const answer = async (body: IncomingMessage) =>
        toAnswer(
          (await session.serve(request.url, () => toRequest(url, { method, headers: request.headers }, body))) ??
            Response.error(),
          request.url,
        );
      return chromium.send("Fetch.continueRequest", { requestId, url: await relayOnce(answer) });
    }
    // A handler that throws and one that gives no response both end as null, which fails the
    // request.
    const response = await session
      .serve(request.url, () => toRequest(url, request, readBody(request)))
      .catch((error) => {
        console.error(`[host] ${url}:`, error);
        return null;
      });
    if (!response) return fail("Failed");
    return fulfil(paused, response, chromium);
  }
  const headers = await hookHeaders(session.beforeSendHeaders, {
    url,
    method: request.method,
    requestHeaders: request.headers,
    resourceType: resourceName(resourceType),
  });
  if (!headers) return fail("BlockedByClient");
  // Compared by identity: if the same object comes back, no headers are sent and Chromium keeps
  // its own. A list would replace them.
  const changed = headers !== request.headers;
  const list = Object.entries(headers).map(([name, value]) => ({ name, value }));
  return chromium.send("Fetch.continueRequest", { requestId, ...(changed ? { headers: list } : {}) });
}

/** Returns small responses through DevTools. Large and slow ones are streamed through the relay. */
export async function fulfil({ requestId, request }: Paused, response: Response, chromium: DevTools) {
  const answer = toAnswer(response, request.url);
  const page = answer.headers.get("content-type")?.startsWith("text/html");
  // HTML is read without a limit, so that a page is fulfilled under its own address instead of
  // continuing at a loopback one.
  const { start, rest } = await readStart(answer, page ? Number.POSITIVE_INFINITY : undefined);
  if (rest) {
    // `start` isn't used on this path, so `rest` has to be the full body. Status and headers are
    // taken from `answer`.
    const whole = new Response(rest, answer);
    return chromium.send("Fetch.continueRequest", { requestId, url: await relayOnce(async () => whole) });
  }
  await chromium.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: answer.status,
    responseHeaders: [...answer.headers].map(([name, value]) => ({ name, value })),
    body: start.toString("base64"),
  });
}
