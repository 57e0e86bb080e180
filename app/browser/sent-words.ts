/** What web pages send, as far as words can be read in it: what the person wrote is safe once its site has taken it. */
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";

export type Sent = {
  at: number;
  /** Its address and what came with it, in small letters, as far as that can be read: a page may pack it. */
  text: string;
  /** 0 when there was no answer; null as long as one may come. */
  status: number | null;
};

/** Letters in all that is kept of a page. */
const MOST = 4_000_000;

const logs = new WeakMap<WebContents, Sent[]>();
export const sentBy = (page: WebContents): readonly Sent[] => logs.get(page) ?? [];

function decoded(coded: string): string {
  try {
    return decodeURIComponent(coded);
  } catch {
    return coded;
  }
}

/** The words as a person wrote them, whichever way a page has put them into its request. */
const plain = (written: string) =>
  written
    .replace(/(?:%[\da-f]{2})+/gi, decoded)
    .replace(/\\u([\da-f]{4})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\\[nrt]/g, " ")
    .replace(/<\/?[a-z][^<>]*>/gi, "")
    .normalize()
    .toLowerCase();

/** What a request gives to a site. */
export function givenBy({ url, postDataEntries = [] }: Protocol.Network.Request): Sent {
  const body = Buffer.concat(postDataEntries.map(({ bytes = "" }) => Buffer.from(bytes, "base64"))).toString();
  return { at: Date.now(), text: plain(`${url} ${body}`), status: null };
}

/** Follows what a page and its frames send, from its beginning on. */
export function followSent(page: WebContents) {
  const log: Sent[] = [];
  const open = new Map<string, Sent>();
  let size = 0;
  logs.set(page, log);

  function add(sent: Sent): Sent {
    log.push(sent);
    size += sent.text.length;
    while (size > MOST && log.length > 1) size -= log.shift()!.text.length;
    return sent;
  }
  function end(id: string, status: number) {
    const sent = open.get(id);
    if (sent) sent.status ??= status;
    open.delete(id);
  }

  page.debugger.on("message", (_event, method: string, params) => {
    if (method === "Network.requestWillBeSent") {
      const { requestId, request, type }: Protocol.Network.RequestWillBeSentEvent = params;
      // Where it is led on to, it is the same one. What is only asked for, such as suggestions, is given to nobody.
      const isGiven = type === "Document" || /^(?:POST|PUT|PATCH)$/.test(request.method);
      if (!open.has(requestId) && isGiven) open.set(requestId, add(givenBy(request)));
    }
    if (method === "Network.responseReceived") end(params.requestId, params.response.status);
    if (method === "Network.loadingFailed") end(params.requestId, 0);
    if (method === "Network.webSocketFrameSent") {
      const { opcode, payloadData }: Protocol.Network.WebSocketFrame = params.response;
      const body = opcode === 1 ? payloadData : Buffer.from(payloadData, "base64").toString();
      add({ at: Date.now(), text: plain(body), status: 200 });
    }
  });
}
