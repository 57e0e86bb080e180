import { serialize } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { splitMessage } from "../app/common/message-parts.ts";
import { createMessageQueue } from "./apps/revocable.ts";
import { countJsonParts, hasTooManyParts } from "./json-parts.ts";
import { createJsonTransport } from "./json-transport.ts";
import type { WebSocket } from "./web-socket.ts";

/** Memory quota in bytes for all anonymous sessions. Above it, the largest session of the largest site is disconnected. */
const MEMORY_QUOTA = 100 * 1024 * 1024;
/**
 * Maximum bytes in a client's send buffer. Above it, an anonymous client is disconnected. Others may have a slow line: their next calls wait
 * until they have read more.
 */
const MAX_UNREAD = 40 * 1024 * 1024;
/**
 * The same for all clients of an account together. Only calls that were already running can reach it. Above it, the client with the largest
 * buffer is disconnected.
 */
const MAX_UNREAD_IN_ALL = 4 * MAX_UNREAD;
const EACH_MESSAGE = 10_000;
const EACH_PART = 100;

type AnonymousClient = {
  /** The name of the site that the client opened, or the kind of page. */
  place: string;
  /** Estimated memory in bytes. */
  held: number;
  /** Number of calls without a response yet. */
  open: number;
};
const anonymousClients = new Map<WebSocket, AnonymousClient>();
/** Clients that get large messages in parts. */
const joiningClients = new WeakSet<WebSocket>();
export const splitMessages = (client: WebSocket) => void joiningClients.add(client);
/** The account id of each client that has signed in. */
const accounts = new Map<WebSocket, string>();
/** Ends the memory quota for a client that has signed in. */
export function endMemoryQuota(client: WebSocket, accountId: string) {
  anonymousClients.delete(client);
  accounts.set(client, accountId);
}

function disconnect(client: WebSocket) {
  console.error("disconnected a client: memory quota exceeded");
  anonymousClients.delete(client);
  accounts.delete(client);
  client.terminate();
}
/** Call this for a client with unread responses, before it gets another one. */
function limitUnread(client: WebSocket) {
  const own = [...accounts].flatMap(([other, accountId]) => (accountId === accounts.get(client) ? [other] : []));
  if (own.reduce((sum, { bufferedAmount }) => sum + bufferedAmount, 0) > MAX_UNREAD_IN_ALL)
    disconnect(own.reduce((most, one) => (one.bufferedAmount > most.bufferedAmount ? one : most)));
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

/**
 * Serves an RPC session. What a client sends stays in memory until the client releases it, so the memory quota applies until the client has
 * signed in. Reads one message per event loop turn, so a client that sends many can't block the others.
 */
export function serveClient(client: WebSocket, place: string, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createMessageQueue<string>();
  const stranger: AnonymousClient = { place, held: 0, open: 0 };
  let unread = 0;
  let session: RpcSession | null = null;
  const isBehind = () => client.readyState === client.OPEN && client.bufferedAmount > MAX_UNREAD;
  /** Reads the next message, as soon as the client has read most of its responses. */
  const resume = () => void (isBehind() ? setTimeout(resume, 50) : client.resume());
  async function receive() {
    // All messages were processed, and only the main object and pending calls are exported: the client holds no more memory.
    if (anonymousClients.has(client) && !unread && session && session.getStats().exports <= 1 + stranger.open) stranger.held = 0;
    const message = await lane.receive();
    while (isBehind()) await new Promise((resolve) => setTimeout(resolve, 50));
    unread--;
    return message;
  }
  anonymousClients.set(client, stranger);
  client.on("message", (data: Buffer) => {
    if (hasTooManyParts(data)) client.terminate();
    // Many small strings, arrays and records take far more memory than the bytes that were sent.
    else if (anonymousClients.has(client)) addMemory(client, data.length + countJsonParts(data) * EACH_PART + EACH_MESSAGE);
    if (client.readyState !== client.OPEN) return;
    unread++;
    lane.send(data.toString());
    if (client.isPaused) return;
    // Backpressure: read the next message in the next turn of the event loop.
    client.pause();
    setImmediate(resume);
  });
  client.once("close", () => {
    anonymousClients.delete(client);
    accounts.delete(client);
    lane.cut(new Error("The connection was closed."));
  });
  const send = (text: string) => {
    if (client.bufferedAmount) limitUnread(client);
    for (const part of joiningClients.has(client) ? splitMessage(text) : [text]) client.send(part);
    if (anonymousClients.has(client) && client.bufferedAmount > MAX_UNREAD) disconnect(client);
  };
  session = new RpcSession(createJsonTransport({ send, receive, abort: () => client.close() }, options), main, options);
}
