import type { Socket } from "node:net";
import { getHeapStatistics } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { splitMessage } from "../app/common/message-parts.ts";
import { createMessageQueue } from "./apps/revocable.ts";
import { createFairQueue } from "./fair-queue.ts";
import { countJsonParts, MAX_PARTS } from "./json-parts.ts";
import { createJsonTransport } from "./json-transport.ts";
import { measureMemory } from "./rpc-memory.ts";
import type { WebSocket } from "./web-socket.ts";

/**
 * Memory quota in bytes for all clients together. Above it, the largest client of the largest group is disconnected. The server needs the rest of
 * its memory for copies of the measured data, and for everything else.
 */
const MEMORY_QUOTA = getHeapStatistics().heap_size_limit / 4;
/** Time in ms between two checks of the quota. It is also checked whenever a client occupies `LARGE` bytes more. */
const CHECK_EVERY = 1_000;
const LARGE = 1024 * 1024;
/** Maximum bytes in a client's send buffer. Above it, the client's next calls wait until it has read more: its line may be slow. */
const MAX_UNREAD = 40 * 1024 * 1024;
/** Maximum bytes of received messages that wait for their turn. Above it, the server reads no more from the client. */
const MAX_WAITING = 64 * 1024;
/** Estimated memory in bytes of each string, array and record in a message, in addition to its length. */
const EACH_PART = 100;

type Client = {
  /** Clients of a group share their turns and their memory: those of an account, or the anonymous clients of a site or of the studio. */
  group: string;
  /** Memory in bytes of the client's complete messages, calls and results. */
  held: number;
  /** Number of bytes that arrived since the client's last complete message. */
  incomplete: () => number;
};
const clients = new Map<WebSocket, Client>();
const takeTurn = createFairQueue();
/** Clients that get large messages in parts. */
const joiningClients = new WeakSet<WebSocket>();
export const splitMessages = (client: WebSocket) => void joiningClients.add(client);
/** Moves a client to the group of the account that it has signed in to. */
export function joinAccount(client: WebSocket, accountId: string) {
  const state = clients.get(client);
  if (state) state.group = `account ${accountId}`;
}

function checkMemory() {
  const sizes = [...clients].map(([client, { group, held, incomplete }]) => ({
    client,
    group,
    bytes: held + incomplete() + client.bufferedAmount,
  }));
  if (sizes.reduce((sum, { bytes }) => sum + bytes, 0) <= MEMORY_QUOTA) return;
  const groups = new Map<string, number>();
  for (const { group, bytes } of sizes) groups.set(group, (groups.get(group) ?? 0) + bytes);
  const [largest] = [...groups].reduce((most, one) => (one[1] > most[1] ? one : most));
  const { client } = sizes.filter(({ group }) => group === largest).reduce((most, one) => (one.bytes > most.bytes ? one : most));
  console.error("disconnected a client: memory quota exceeded");
  clients.delete(client);
  client.terminate();
  checkMemory();
}
setInterval(checkMemory, CHECK_EVERY).unref();

const memoryOf = (text: Buffer) => text.length + countJsonParts(text) * EACH_PART;

/** Serves an RPC session. Clients take turns, and a client that sends faster than the server processes has to wait. */
export function serveClient(client: WebSocket, socket: Socket, group: string, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createMessageQueue<Buffer>();
  let complete = socket.bytesRead;
  const state: Client = { group, held: 0, incomplete: () => socket.bytesRead - complete };
  const last = { received: 0, sent: 0 };
  let waiting = 0;
  function addMemory(bytes: number) {
    state.held += bytes;
    if (bytes > LARGE) checkMemory();
  }
  async function receive() {
    const data = await lane.receive();
    while (client.readyState === client.OPEN && client.bufferedAmount > MAX_UNREAD)
      await new Promise((resolve) => setTimeout(resolve, 50));
    await takeTurn(state.group, client);
    waiting -= data.length;
    if (client.isPaused && waiting <= MAX_WAITING) client.resume();
    addMemory(-data.length);
    const parts = countJsonParts(data);
    if (parts > MAX_PARTS) client.terminate();
    if (client.readyState !== client.OPEN) throw new Error("The connection was closed.");
    last.received = data.length + parts * EACH_PART;
    return data.toString();
  }
  function send(text: string) {
    last.sent = memoryOf(Buffer.from(text));
    for (const part of joiningClients.has(client) ? splitMessage(text) : [text]) client.send(part);
    if (text.length > LARGE) checkMemory();
  }
  clients.set(client, state);
  client.on("message", (data: Buffer) => {
    if (client.readyState !== client.OPEN) return;
    complete = socket.bytesRead;
    waiting += data.length;
    if (waiting > MAX_WAITING) client.pause();
    addMemory(data.length);
    lane.send(data);
  });
  client.once("close", () => {
    clients.delete(client);
    lane.cut(new Error("The connection was closed."));
  });
  function abort() {
    client.close();
    // The connection ends when the client's reply arrives.
    client.resume();
  }
  const transport = createJsonTransport({ send, receive, abort }, options);
  new RpcSession(measureMemory(transport, last, addMemory), main, options);
}
