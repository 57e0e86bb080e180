import { serialize } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { createMessageQueue } from "./apps/revocable.ts";
import { countJsonParts } from "./page-session.ts";
import type { WebSocket } from "./web-socket.ts";

/** Memory quota in bytes for all anonymous sessions. Above it, the largest session of the largest site is disconnected. */
const MEMORY_QUOTA = 100 * 1024 * 1024;
/** Maximum bytes in a client's send buffer. A client that doesn't read its responses is disconnected above it. */
const MAX_UNREAD = 40 * 1024 * 1024;
const EACH_MESSAGE = 10_000;
const EACH_PART = 100;

type AnonymousClient = {
  /** The name of the site that the client opened, or "link page". */
  place: string;
  /** Estimated memory in bytes. */
  held: number;
  /** Number of calls without a response yet. */
  open: number;
};
const anonymousClients = new Map<WebSocket, AnonymousClient>();

function disconnect(client: WebSocket) {
  console.error("disconnected an anonymous client: memory quota exceeded");
  anonymousClients.delete(client);
  client.terminate();
}
/** Adds `bytes` to the client's memory. Above the quota, disconnects the largest client of the largest site. */
function addMemory(client: WebSocket, bytes: number) {
  const stranger = anonymousClients.get(client);
  if (!stranger) return;
  stranger.held += bytes;
  const places = new Map<string, number>();
  for (const { place, held } of anonymousClients.values()) places.set(place, (places.get(place) ?? 0) + held);
  if ([...places.values()].reduce((sum, held) => sum + held, 0) <= MEMORY_QUOTA) return;
  const [greediest] = [...places].reduce((most, one) => (one[1] > most[1] ? one : most));
  const there = [...anonymousClients].filter(([, { place }]) => place === greediest);
  disconnect(there.reduce((most, one) => (one[1].held > most[1].held ? one : most))[0]);
}

/** Estimated memory of a parsed message. Many small strings, arrays and records take far more than the bytes that were sent. */
const estimatedSize = (message: Buffer) => message.length + countJsonParts(message) * EACH_PART + EACH_MESSAGE;

/** Counts a response's memory too: it stays allocated until the client releases the result. */
export async function trackResponseMemory(client: WebSocket, answer: Promise<unknown>) {
  const stranger = anonymousClients.get(client);
  if (stranger) stranger.open++;
  const value = await answer.catch(() => null);
  if (stranger) stranger.open--;
  try {
    addMemory(client, serialize(value).byteLength);
  } catch {
    // RPC stubs can't be serialized. They count as 0 bytes.
  }
}

/** Serves an RPC session to an anonymous client. What the client sends stays in memory until the client releases it. */
export function serveAnonymous(client: WebSocket, place: string, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createMessageQueue<string>();
  const stranger: AnonymousClient = { place, held: 0, open: 0 };
  let unread = 0;
  let session: RpcSession | null = null;
  async function receive() {
    // All messages were processed, and only the main object and pending calls are exported: the client holds no more memory.
    if (!unread && session && session.getStats().exports <= 1 + stranger.open) stranger.held = 0;
    const message = await lane.receive();
    unread--;
    return message;
  }
  anonymousClients.set(client, stranger);
  client.on("message", (data: Buffer) => {
    const message = data.toString();
    // Each result that a call references ("pipeline") is copied into the call, so each may add all memory that the client holds.
    const named = message.split('["pipeline",').length - 2;
    addMemory(client, estimatedSize(data) + Math.max(0, named) * stranger.held);
    if (!anonymousClients.has(client)) return;
    unread++;
    lane.send(message);
  });
  client.once("close", () => {
    anonymousClients.delete(client);
    lane.cut(new Error("The connection was closed."));
  });
  const send = async (text: string) => {
    client.send(text);
    if (client.bufferedAmount > MAX_UNREAD) disconnect(client);
  };
  session = new RpcSession({ send, receive, abort: () => client.close() }, main, options);
}
