import { RpcSession, type RpcSessionOptions, type RpcTarget } from "capnweb";
import { createMessageQueue } from "./apps/revocable.ts";
import type { WebSocket } from "./web-socket.ts";

/** Maximum strings, arrays and records in one message. Parsing more would block the event loop for all other clients. */
const MAX_PARTS = 1_000_000;

/** Counts the strings, arrays and records in a JSON message without parsing it. */
export function countJsonParts(message: Buffer): number {
  const [quote, backslash, list, record, comma] = Buffer.from('"\\[{,');
  let parts = 0;
  let isText = false;
  for (let at = 0; at < message.length; at++) {
    const byte = message[at];
    if (isText) {
      if (byte === backslash) at++;
      else if (byte === quote) isText = false;
    } else if (byte === quote || byte === list || byte === record || byte === comma) {
      isText = byte === quote;
      parts++;
    }
  }
  return parts;
}

/** Serves an RPC session to a studio page. Reads one message per event loop turn, so a client that sends many can't block the others. */
export function servePage(client: WebSocket, main: RpcTarget, options: RpcSessionOptions) {
  const lane = createMessageQueue<string>();
  client.on("message", (data: Buffer) => {
    if (data.length > MAX_PARTS && countJsonParts(data) > MAX_PARTS) return client.terminate();
    lane.send(data.toString());
    if (client.isPaused) return;
    client.pause();
    setImmediate(() => client.resume());
  });
  client.once("close", () => lane.cut(new Error("The connection was closed.")));
  const send = (text: string) => client.send(text);
  new RpcSession({ send, receive: lane.receive, abort: () => client.close() }, main, options);
}
