import { serialize } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { createLane } from "./apps/revocable.ts";
import { partsOf } from "./page-session.ts";
import type { WebSocket } from "./web-socket.ts";

/** Memory quota in bytes for all anonymous sessions. Above it, the largest session of the largest site is disconnected. */
const MAX_HELD = 100 * 1024 * 1024;
/** Maximum bytes in a client's send buffer. A client that doesn't read its responses is disconnected above it. */
const MAX_UNREAD = 40 * 1024 * 1024;
const EACH_MESSAGE = 10_000;
const EACH_PART = 100;

type Stranger = {
  /** The name of the site that the client opened, or "link page". */
  place: string;
  /** Estimated memory in bytes. */
  held: number;
  /** Number of calls without a response yet. */
  open: number;
};
const strangers = new Map<WebSocket, Stranger>();

function cutOff(client: WebSocket) {
  console.error("disconnected an anonymous client: memory quota exceeded");
  strangers.delete(client);
  client.terminate();
}
/** Adds `bytes` to the client's memory. Above the quota, disconnects the largest client of the largest site. */
function hold(client: WebSocket, bytes: number) {
  const stranger = strangers.get(client);
  if (!stranger) return;
  stranger.held += bytes;
  const places = new Map<string, number>();
  for (const { place, held } of strangers.values()) places.set(place, (places.get(place) ?? 0) + held);
  if ([...places.values()].reduce((sum, held) => sum + held, 0) <= MAX_HELD) return;
  const [greediest] = [...places].reduce((most, one) => (one[1] > most[1] ? one : most));
  const there = [...strangers].filter(([, { place }]) => place === greediest);
  cutOff(there.reduce((most, one) => (one[1].held > most[1].held ? one : most))[0]);
}

/** Estimated memory of a parsed message. Many small strings, arrays and records take far more than the bytes that were sent. */
const weightOf = (message: Buffer) => message.length + partsOf(message) * EACH_PART + EACH_MESSAGE;

/** Counts a response's memory too: it stays allocated until the client releases the result. */
export async function holdAnswer(client: WebSocket, answer: Promise<unknown>) {
  const stranger = strangers.get(client);
  if (stranger) stranger.open++;
  const value = await answer.catch(() => null);
  if (stranger) stranger.open--;
  try {
    hold(client, serialize(value).byteLength);
  } catch {
    // RPC stubs can't be serialized. They count as 0 bytes.
  }
}

/** Serves an RPC session to an anonymous client. What the client sends stays in memory until the client releases it. */
export function serveAnonymous(client: WebSocket, place: string, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createLane<string>();
  const stranger: Stranger = { place, held: 0, open: 0 };
  let unread = 0;
  let session: RpcSession | null = null;
  async function receive() {
    // All messages were processed, and only the main object and pending calls are exported: the client holds no more memory.
    if (!unread && session && session.getStats().exports <= 1 + stranger.open) stranger.held = 0;
    const message = await lane.receive();
    unread--;
    return message;
  }
  strangers.set(client, stranger);
  client.on("message", (data: Buffer) => {
    const message = data.toString();
    // Each result that a call references ("pipeline") is copied into the call, so each may add all memory that the client holds.
    const named = message.split('["pipeline",').length - 2;
    hold(client, weightOf(data) + Math.max(0, named) * stranger.held);
    if (!strangers.has(client)) return;
    unread++;
    lane.send(message);
  });
  client.once("close", () => {
    strangers.delete(client);
    lane.cut(new Error("The connection was closed."));
  });
  const send = async (text: string) => {
    client.send(text);
    if (client.bufferedAmount > MAX_UNREAD) cutOff(client);
  };
  session = new RpcSession({ send, receive, abort: () => client.close() }, main, options);
}
