import { type AddressInfo, connect, createServer, type Socket } from "node:net";

const GREETING = Buffer.from([5, 0]);
const CONNECTED = Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]);

type Gate = {
  /** Whether an address is served by the project itself. */
  isOwn: (url: string) => boolean;
  /** The page, while it is used, wanted to send something. */
  onHeld: () => void;
};

/**
 * The one way for the sockets of a page under check, those of its frames and workers included: a SOCKS proxy. Sockets to
 * anywhere but the project wait for good. Once shut, so does every new one, and nothing more reaches the server over the others,
 * whatever the page did to the scripts that send.
 */
export async function openSocketGate({ isOwn, onHeld }: Gate) {
  const ends = new Set<Socket>();
  let isShut = false;

  function keep(socket: Socket) {
    ends.add(socket);
    socket.on("error", () => socket.destroy()).on("close", () => ends.delete(socket));
  }

  const gate = createServer((page) => {
    keep(page);
    let asked: Buffer = Buffer.alloc(0);
    let isGreeted = false;
    const read = (chunk: Buffer) => {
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
      if (isShut) onHeld();
      const address = `${host.includes(":") ? `[${host}]` : host}:${port}`;
      if (isShut || !(isOwn(`http://${address}`) || isOwn(`https://${address}`))) return;
      const server = connect({ host, port, autoSelectFamily: true }, () => page.write(CONNECTED));
      keep(server);
      server.on("close", () => page.destroy()).pipe(page);
      page.on("close", () => server.destroy());
      page.on("data", (data) => {
        if (isShut) onHeld();
        else server.write(data);
      });
    };
    page.on("data", read);
  });
  await new Promise<void>((listening, failed) => gate.once("error", failed).listen(0, "127.0.0.1", listening));

  return {
    port: (gate.address() as AddressInfo).port,
    shut() {
      isShut = true;
    },
    close() {
      gate.close();
      for (const socket of ends) socket.destroy();
    },
  };
}

/** Settings by which sockets alone take the gate. `outwards` is the computer's own way, such as "PROXY proxy:8080; DIRECT". */
export function socketsThrough(port: number, outwards: string) {
  const ways = outwards.split(";").map((way) => {
    const [kind = "", address] = way.trim().split(/\s+/);
    return address ? `${kind.toLowerCase().replace("proxy", "http")}://${address}` : "direct://";
  });
  const others = ways.join(",");
  const near = ["localhost", "*.localhost", "127.0.0.1", "[::1]"].flatMap((host) => [`http://${host}`, `https://${host}`]);
  return {
    proxyRules: `http=${others};https=${others};socks=socks5://127.0.0.1:${port}`,
    // Chromium takes no proxy to this computer itself unless it is told to, which here is meant for sockets.
    proxyBypassRules: ["<-loopback>", ...near].join(";"),
  };
}

/** Where a SOCKS request wants to go; null while a part of it is missing. */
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
