import { IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setImmediate } from "node:timers/promises";
import { getHeapStatistics } from "node:v8";
import { createFairQueue } from "./fair-queue.ts";
import type { WebSocket } from "./web-socket.ts";

/**
 * Memory quota in bytes for all clients together. Above it, the largest client of the largest group is disconnected. The server needs the rest of
 * its memory for copies of the measured data, and for everything else.
 */
const MEMORY_QUOTA = getHeapStatistics().heap_size_limit / 4;
/** Time in ms between two checks of the quota. It is also checked whenever clients occupy `LARGE` bytes more. */
const CHECK_EVERY = 1_000;
const LARGE = 1024 * 1024;
/** Estimated memory in bytes of each chunk of a request body, in addition to its length. A client may send chunks of one byte. */
const EACH_CHUNK = 500;

/** A WebSocket, or an HTTP request that isn't answered completely. */
type Client = WebSocket | IncomingMessage;
type State = {
  /** Clients of a group share their turns and their memory: those of an account, or the anonymous clients of a site or of the studio. */
  group: string;
  /** Memory in bytes that was added with `addMemory`. */
  held: number;
  /** Number of bytes in the client's buffers: an incomplete message, and unsent data. */
  buffered: () => number;
  disconnect: () => void;
};
const clients = new Map<Client, State>();
const enqueue = createFairQueue();
/** Bytes that all clients have added since the last check. */
let added = 0;

function checkMemory() {
  added = 0;
  const sizes = [...clients].map(([client, state]) => ({ client, ...state, bytes: state.held + state.buffered() }));
  if (sizes.reduce((sum, { bytes }) => sum + bytes, 0) <= MEMORY_QUOTA) return;
  const groups = new Map<string, number>();
  for (const { group, bytes } of sizes) groups.set(group, (groups.get(group) ?? 0) + bytes);
  const [largest] = [...groups].reduce((most, one) => (one[1] > most[1] ? one : most));
  const { client, disconnect } = sizes
    .filter(({ group }) => group === largest)
    .reduce((most, one) => (one.bytes > most.bytes ? one : most));
  console.error("disconnected a client: memory quota exceeded");
  clients.delete(client);
  disconnect();
  checkMemory();
}
setInterval(checkMemory, CHECK_EVERY).unref();

/** Call this when a client's buffers have grown by this number of bytes. */
export function noteGrowth(bytes: number) {
  added += bytes;
  if (added > LARGE) checkMemory();
}
/** Changes the memory that a client occupies by this number of bytes. */
export function addMemory(client: Client, bytes: number) {
  const state = clients.get(client);
  if (!state) return;
  state.held += bytes;
  if (bytes > 0) noteGrowth(bytes);
}

/** Moves a client to the group of the account that it has signed in to. */
export function joinAccount(client: Client, accountId: string) {
  const state = clients.get(client);
  if (state) state.group = `account ${accountId}`;
}

/** Resolves when the client may process its next message. Work for the client beside its messages needs an object of its own as `task`. */
export const takeTurn = (client: Client, task: object = client) => enqueue(clients.get(client)?.group ?? "", task);

/** Whether a message takes a turn for each step of its processing. All steps together would block the event loop for too long. */
export const isLong = ({ length }: string | Buffer) => length > LARGE;
/** Resolves when the client may continue with the next step of a long message. */
export async function takeNextTurn(client: Client, task?: object) {
  // The event loop reads the messages of other clients between two immediates. These messages come first.
  await setImmediate();
  await setImmediate();
  await takeTurn(client, task);
}

/** Counts a WebSocket toward the memory quota until it closes. */
export function measureSocket(client: WebSocket, socket: Socket, group: string) {
  let complete = socket.bytesRead;
  client.on("message", () => {
    complete = socket.bytesRead;
  });
  clients.set(client, {
    group,
    held: 0,
    buffered: () => socket.bytesRead - complete + client.bufferedAmount,
    disconnect: () => client.terminate(),
  });
  client.once("close", () => clients.delete(client));
}

/** An HTTP request whose body counts toward the memory quota, from its first byte until the response has ended. */
export class MeasuredRequest extends IncomingMessage {
  override push(chunk: Buffer | null, encoding?: BufferEncoding) {
    if (chunk) addMemory(this, chunk.length + EACH_CHUNK);
    return super.push(chunk, encoding);
  }
}
export function measureRequest(request: IncomingMessage, response: ServerResponse) {
  const { socket } = request;
  // If a client that sent several requests at once (HTTP pipelining) disconnects, Node.js closes only the first response.
  const close = () => void (response.closed || response.emit("close"));
  socket.setMaxListeners(0).once("close", close);
  clients.set(request, {
    group: "anonymous requests",
    held: 0,
    buffered: () => response.writableLength,
    disconnect: () => socket.destroy(),
  });
  response.once("close", () => {
    clients.delete(request);
    socket.off("close", close);
  });
}

/** Passes on a stream that is collected for the response to a request. It counts toward the memory quota as well. */
export async function* measureStream(request: IncomingMessage, stream: AsyncIterable<Buffer>) {
  for await (const chunk of stream) {
    addMemory(request, chunk.length + EACH_CHUNK);
    yield chunk;
  }
}
