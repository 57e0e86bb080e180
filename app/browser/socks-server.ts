import { type AddressInfo, createServer, type Socket } from "node:net";
import { isOwnClient } from "../common/is-own-client.ts";

const VERSION = 5;
const GREETING = Buffer.from([VERSION, 0]);
/** Replies to a request for a connection. */
export const CONNECTED = Buffer.from([VERSION, 0, 0, 1, 0, 0, 0, 0, 0, 0]);
export const REFUSED = Buffer.from([VERSION, 2, 0, 1, 0, 0, 0, 0, 0, 0]);

type Target = { host: string; port: number };
type Handlers = {
  /** Replies to a client that requests a connection. The client sends nothing before the reply. */
  connectTo: (client: Socket, target: Target) => void;
  /** Replies to a client that doesn't speak SOCKS. By default, its connection is closed. */
  answerOther?: (client: Socket) => void;
};

/** Starts a SOCKS5 proxy on a free port of this computer. Other accounts of the computer can't use it. */
export async function startSocksServer({ connectTo, answerOther = (client) => client.destroy() }: Handlers) {
  const clients = new Set<Socket>();
  const server = createServer({ noDelay: true }, async (client) => {
    clients.add(client);
    client.on("error", () => client.destroy()).on("close", () => clients.delete(client));
    if (!(await isOwnClient(client))) return void client.destroy();
    let asked: Buffer = Buffer.alloc(0);
    let isGreeted = false;
    const read = (chunk: Buffer) => {
      if (!asked.length && chunk[0] !== VERSION) {
        client.off("data", read).resume();
        return answerOther(client);
      }
      asked = Buffer.concat([asked, chunk]);
      if (!isGreeted && asked.length >= 2 && asked.length >= 2 + asked[1]!) {
        asked = asked.subarray(2 + asked[1]!);
        isGreeted = true;
        client.write(GREETING);
      }
      const target = isGreeted && targetOf(asked);
      if (!target) return;
      client.off("data", read);
      connectTo(client, target);
    };
    client.on("data", read);
  });
  await new Promise<void>((listening, failed) => server.once("error", failed).listen(0, "127.0.0.1", listening));
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      for (const client of clients) client.destroy();
    },
  };
}

/** Parses the target of a SOCKS request. Returns null if the request is incomplete. */
function targetOf(request: Buffer): Target | null {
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
