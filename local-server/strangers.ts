import { serialize } from "node:v8";
import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { createLane } from "./apps/severable.ts";
import type { WebSocket } from "./web-socket.ts";

/** What people who haven't signed in may have this server keep, all together. */
const MOST_HELD = 100 * 1024 * 1024;
const EACH_MESSAGE = 10_000;
const EACH_PART = 100;
/** By connection, in bytes. */
const held = new Map<WebSocket, number>();

/** Whoever has this server keep most is cut off before it is too much for everybody else. */
function hold(client: WebSocket, bytes: number) {
  const before = held.get(client);
  if (before === undefined) return;
  held.set(client, before + bytes);
  const all = [...held];
  if (all.reduce((sum, [, own]) => sum + own, 0) <= MOST_HELD) return;
  const [greediest] = all.reduce((most, one) => (one[1] > most[1] ? one : most));
  console.error("a visitor who had the server keep too much was cut off");
  held.delete(greediest);
  greediest.terminate();
}

/** About what a message takes once it is read: many small texts, lists and records take far more than what was sent. */
function weightOf(message: Buffer): number {
  const [quote, backslash, list, record] = Buffer.from('"\\[{');
  let parts = 0;
  let isText = false;
  for (let at = 0; at < message.length; at++) {
    const byte = message[at];
    if (isText) {
      if (byte === backslash) at++;
      else if (byte === quote) isText = false;
    } else if (byte === quote || byte === list || byte === record) {
      isText = byte === quote;
      parts++;
    }
  }
  return message.length + parts * EACH_PART + EACH_MESSAGE;
}

/** Counts an answer too, which is kept until their side lets go of it. */
export function holdAnswer(client: WebSocket, answer: unknown) {
  try {
    hold(client, serialize(answer).byteLength);
  } catch {
    // An object that is lent weighs nothing.
  }
}

/** A session with somebody who hasn't signed in. It keeps what they send until they let go of it. */
export function serveStranger(client: WebSocket, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createLane<string>();
  let unread = 0;
  let session: RpcSession | null = null;
  async function receive() {
    // All was read, and nothing but the first object is held.
    if (!unread && session && session.getStats().exports <= 1 && held.has(client)) held.set(client, 0);
    const message = await lane.receive();
    unread--;
    return message;
  }
  held.set(client, 0);
  client.on("message", (data: Buffer) => {
    hold(client, weightOf(data));
    if (!held.has(client)) return;
    unread++;
    lane.send(data.toString());
  });
  client.once("close", () => {
    held.delete(client);
    lane.cut(new Error("The connection was closed."));
  });
  session = new RpcSession({ send: (text) => client.send(text), receive, abort: () => client.close() }, main, options);
}
