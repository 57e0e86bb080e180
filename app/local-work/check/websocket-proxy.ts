import { connect, type Socket } from "node:net";
import { CONNECTED, REFUSED, startSocksServer } from "../../browser/socks-server.ts";
import type { RequestGuard } from "./request-guard.ts";

/** Response to a blocked navigation. With status 204, a browser stays on its current page. */
const STAY = "HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n";

/**
 * SOCKS proxy for all WebSockets of a page under check, including its frames and workers. Scripts can't bypass it. The request guard
 * decides on each socket and each message that the page sends. Messages from the server always pass.
 */
export function startWebSocketProxy(ask: RequestGuard["ask"]) {
  return startSocksServer({
    connectTo(page, { host, port }) {
      const address = `ws://${host.includes(":") ? `[${host}]` : host}:${port}`;
      ask({ url: address, method: "GET", resourceType: "webSocket" }, (mayGo) => {
        if (!mayGo) return page.end(REFUSED);
        const server = connect({ host, port, autoSelectFamily: true }, () => page.write(CONNECTED));
        server.on("error", () => server.destroy());
        server.on("close", () => page.destroy()).pipe(page);
        page.on("close", () => server.destroy());
        page.on("data", messageFilter(address, server, ask));
      });
    },
    answerOther: (client) => client.end(STAY),
  });
}

/** Forwards the page's handshake and its allowed messages to the server. */
function messageFilter(address: string, server: Socket, ask: RequestGuard["ask"]) {
  let sent: Buffer = Buffer.alloc(0);
  let url = "";
  return (chunk: Buffer) => {
    sent = Buffer.concat([sent, chunk]);
    if (!url) {
      const end = sent.indexOf("\r\n\r\n") + 4;
      const isReadable = sent.toString("latin1", 0, 4) === "GET ".slice(0, sent.length);
      if (!isReadable) ask({ url: address, method: "SEND", resourceType: "webSocket" }, () => server.destroy());
      if (!isReadable || end < 4) return;
      const head = sent.toString("latin1", 0, end);
      url = address + (/^GET (\/\S*)/.exec(head)?.[1] ?? "/");
      // Vite's own WebSocket can be recognised only by its protocol.
      if (/^sec-websocket-protocol:.*\bvite-/im.test(head)) url = `${address}/vite-hmr`;
      // Disable compression, so that messages can be read.
      server.write(head.replace(/^sec-websocket-extensions:.*\r\n/im, ""), "latin1");
      sent = sent.subarray(end);
    }
    for (let frame = frameOf(sent); frame; frame = frameOf(sent)) {
      const { whole, isControl, text } = frame;
      sent = sent.subarray(whole.length);
      if (isControl) server.write(whole);
      else ask({ url, method: "SEND", resourceType: "webSocket", body: text }, (mayGo) => mayGo && server.write(whole));
    }
  };
}

/** Parses the first WebSocket frame that a page has sent. Returns null if the frame is incomplete. */
function frameOf(sent: Buffer): { whole: Buffer; isControl: boolean; text?: string | undefined } | null {
  if (sent.length < 2) return null;
  const kind = sent[0]! & 0x0f;
  const short = sent[1]! & 0x7f;
  const start = short === 126 ? 4 : short === 127 ? 10 : 2;
  if (sent.length < start) return null;
  const length = short === 126 ? sent.readUInt16BE(2) : short === 127 ? Number(sent.readBigUInt64BE(2)) : short;
  const end = start + 4 + length;
  if (sent.length < end) return null;
  const mask = sent.subarray(start, start + 4);
  // Messages in several frames aren't joined: messages that only read are never that long.
  const isText = sent[0] === 0x81;
  const text = isText ? Buffer.from(sent.subarray(start + 4, end).map((byte, at) => byte ^ mask[at % 4]!)).toString() : undefined;
  return { whole: sent.subarray(0, end), isControl: kind >= 8, text };
}
