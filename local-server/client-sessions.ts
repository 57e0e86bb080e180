import type { Socket } from "node:net";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { splitMessage } from "../app/common/message-parts.ts";
import { createMessageQueue } from "./apps/revocable.ts";
import { countJsonParts, EACH_PART, MAX_PARTS } from "./json-parts.ts";
import { createJsonTransport } from "./json-transport.ts";
import { addMemory, isLong, measureSocket, noteGrowth, takeNextTurn, takeTurn } from "./memory-quota.ts";
import { measureMemory } from "./rpc-memory.ts";
import type { WebSocket } from "./web-socket.ts";

/** Maximum bytes in a client's send buffer. Above it, the client's next calls wait until it has read more: its line may be slow. */
const MAX_UNREAD = 40 * 1024 * 1024;
/** Maximum bytes of received messages that wait for their turn. Above it, the server reads no more from the client. */
const MAX_WAITING = 64 * 1024;

/** Clients that get large messages in parts. */
const joiningClients = new WeakSet<WebSocket>();
export const splitMessages = (client: WebSocket) => void joiningClients.add(client);

type Options = RpcSessionOptions & {
  /** Returns the message that replaces one with too many parts, or an otherwise unsafe one. By default, the client is disconnected. */
  replaceUnsafe?: (text: string) => string;
};

/**
 * Serves an RPC session, and returns the client's main object. Clients take turns, and a client that sends faster than the server processes
 * has to wait.
 */
export function serveClient(
  client: WebSocket,
  socket: Socket,
  group: string,
  main: RpcTarget,
  { replaceUnsafe, ...options }: Options,
) {
  const lane = createMessageQueue<Buffer>();
  const last = { received: 0, sent: 0 };
  let waiting = 0;
  /** Length in bytes of the message that is being processed. */
  let current = 0;
  async function receive() {
    addMemory(client, -current);
    current = 0;
    const data = await lane.receive();
    current = data.length;
    while (client.readyState === client.OPEN && client.bufferedAmount > MAX_UNREAD)
      await new Promise((resolve) => setTimeout(resolve, 50));
    await takeTurn(client);
    if (isLong(data)) await takeNextTurn(client);
    waiting -= data.length;
    if (client.isPaused && waiting <= MAX_WAITING) client.resume();
    const text = data.toString();
    const parts = countJsonParts(text);
    if (parts > MAX_PARTS && replaceUnsafe) return replaceUnsafe(text);
    if (parts > MAX_PARTS) client.terminate();
    if (client.readyState !== client.OPEN) throw new Error("The connection was closed.");
    last.received = data.length + parts * EACH_PART;
    return text;
  }
  function send(text: string) {
    last.sent = text.length + countJsonParts(text) * EACH_PART;
    for (const part of joiningClients.has(client) ? splitMessage(text) : [text]) client.send(part);
    noteGrowth(text.length);
  }
  measureSocket(client, socket, group);
  client.on("message", (data: Buffer) => {
    if (client.readyState !== client.OPEN) return;
    waiting += data.length;
    if (waiting > MAX_WAITING) client.pause();
    addMemory(client, data.length);
    lane.send(data);
  });
  client.once("close", () => lane.cut(new Error("The connection was closed.")));
  function abort() {
    client.close();
    // The connection ends when the client's reply arrives.
    client.resume();
  }
  const transport = createJsonTransport({ send, receive, pause: () => takeNextTurn(client), replaceUnsafe, abort }, options);
  const measured = measureMemory(transport, last, (bytes) => addMemory(client, bytes));
  return new RpcSession(measured, main, options).getRemoteMain();
}
