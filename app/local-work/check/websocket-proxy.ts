import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import type { RequestGuard } from "./request-guard.ts";

const VERSION = 5;
const GREETING = Buffer.from([VERSION, 0]);
const CONNECTED = Buffer.from([VERSION, 0, 0, 1, 0, 0, 0, 0, 0, 0]);
const REFUSED = Buffer.from([VERSION, 2, 0, 1, 0, 0, 0, 0, 0, 0]);

/** Response to a blocked navigation. With status 204, a browser stays on its current page. */
const STAY = "HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n";

/**
 * SOCKS proxy for all WebSockets of a page under check, including its frames and workers. Scripts can't bypass it. The request guard
 * decides on each socket and each message that the page sends. Messages from the server always pass.
 */
export async function startWebSocketProxy(ask: RequestGuard["ask"]) {
  const ends = new Set<Socket>();

  function keep(socket: Socket) {
    ends.add(socket);
    socket.on("error", () => socket.destroy()).on("close", () => ends.delete(socket));
  }

  const gate = createServer((page) => {
    keep(page);
    let asked: Buffer = Buffer.alloc(0);
    let isGreeted = false;
    const read = (chunk: Buffer) => {
      if (!asked.length && chunk[0] !== VERSION) {
        page.off("data", read).resume().end(STAY);
        return;
      }
      asked = Buffer.concat([asked, chunk]);
      if (!isGreeted && asked.length >= 2 && asked.length >= 2 + asked[1]!) {
        asked = asked.subarray(2 + asked[1]!);
        isGreeted = true;
        page.write(GREETING);
      }
      const target = isGreeted && targetOf(asked);
      if (!target) return;
      page.off("data", read);
      const { host, port } = target;
      const address = `ws://${host.includes(":") ? `[${host}]` : host}:${port}`;
      ask({ url: address, method: "GET", resourceType: "webSocket" }, (mayGo) => {
        if (!mayGo) return page.end(REFUSED);
        const server = connect({ host, port, autoSelectFamily: true }, () => page.write(CONNECTED));
        keep(server);
        server.on("close", () => page.destroy()).pipe(page);
        page.on("close", () => server.destroy());
        page.on("data", messageFilter(address, server, ask));
      });
    };
    page.on("data", read);
  });
  await new Promise<void>((listening, failed) => gate.once("error", failed).listen(0, "127.0.0.1", listening));

  return {
    port: (gate.address() as AddressInfo).port,
    close() {
      gate.close();
      for (const socket of ends) socket.destroy();
    },
  };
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

/**
 * Returns proxy settings that send only WebSockets through this proxy. `outwards`: the computer's own setting, such as "PROXY proxy:8080;
 * DIRECT".
 */
export function socketsThrough(port: number, outwards: string) {
  const ways = outwards.split(";").map((way) => {
    const [kind = "", address] = way.trim().split(/\s+/);
    return address ? `${kind.toLowerCase().replace("proxy", "http")}://${address}` : "direct://";
  });
  const others = ways.join(",");
  const near = ["localhost", "*.localhost", "127.0.0.1", "[::1]"].flatMap((host) => [`http://${host}`, `https://${host}`]);
  return {
    proxyRules: `http=${others};https=${others};socks=socks5://127.0.0.1:${port}`,
    // By default, Chromium uses no proxy for addresses of this computer. `<-loopback>` changes that, here only for WebSockets.
    proxyBypassRules: ["<-loopback>", ...near].join(";"),
  };
}

/** Parses the target of a SOCKS request. Returns null if the request is incomplete. */
function targetOf(request: Buffer): { host: string; port: number } | null {
  if (request.length < 5) return null;
  const [, , , kind, length] = request as unknown as number[];
  const [from, to] = kind === 3 ? [5, 5 + length!] : [4, kind === 4 ? 20 : 8];
  if (request.length < to + 2) return null;
  const name = request.subarray(from, to);
  const port = request.readUInt16BE(to);
  if (kind === 3) return { host: name.toString("latin1"), port };
  if (kind === 1) return { host: [...name].join("."), port };
  const groups = Array.from({ length: 8 }, (_, at) => name.readUInt16BE(at * 2).toString(16));
  return { host: groups.join(":"), port };
}
