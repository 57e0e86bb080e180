import { serialize } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { createLane } from "./apps/revocable.ts";
import { partsOf } from "./page-session.ts";
import type { WebSocket } from "./web-socket.ts";

/** What people who haven't signed in may have this server keep, all together. */
const MAX_HELD = 100 * 1024 * 1024;
/** What may wait for somebody who doesn't read it. */
const MAX_UNREAD = 40 * 1024 * 1024;
const EACH_MESSAGE = 10_000;
const EACH_PART = 100;

type Stranger = {
  /** What they came for: the name of a site. */
  place: string;
  /** In bytes. */
  held: number;
  /** Calls that aren't answered yet. */
  open: number;
};
const strangers = new Map<WebSocket, Stranger>();

function cutOff(client: WebSocket) {
  console.error("a visitor who had the server keep too much was cut off");
  strangers.delete(client);
  client.terminate();
}
/** Whoever has this server keep most is cut off before it is too much for everybody else: first where most is kept. */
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

/** About what a message takes once it is read: many small texts, lists and records take far more than what was sent. */
const weightOf = (message: Buffer) => message.length + partsOf(message) * EACH_PART + EACH_MESSAGE;

/** Counts an answer too, which is kept until their side lets go of it. */
export async function holdAnswer(client: WebSocket, answer: Promise<unknown>) {
  const stranger = strangers.get(client);
  if (stranger) stranger.open++;
  const value = await answer.catch(() => null);
  if (stranger) stranger.open--;
  try {
    hold(client, serialize(value).byteLength);
  } catch {
    // An object that is lent weighs nothing.
  }
}

/** A session with somebody who hasn't signed in. It keeps what they send until they let go of it. */
export function serveAnonymous(client: WebSocket, place: string, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createLane<string>();
  const stranger: Stranger = { place, held: 0, open: 0 };
  let unread = 0;
  let session: RpcSession | null = null;
  async function receive() {
    // All was read, and nothing is held but the first object and what is still being answered.
    if (!unread && session && session.getStats().exports <= 1 + stranger.open) stranger.held = 0;
    const message = await lane.receive();
    unread--;
    return message;
  }
  strangers.set(client, stranger);
  client.on("message", (data: Buffer) => {
    const message = data.toString();
    // Each earlier answer that a call names is written out in it: at most all that they hold, each time.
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
