import { expect, test } from "vitest";
import { joinMessages, splitMessage } from "./message-parts.ts";

test("a large message is announced by its parts, and arrives whole and in order", () => {
  const socket = new EventTarget();
  const [heard, received]: [string[], string[]] = [[], []];
  const hear = (into: string[]) => socket.addEventListener("message", (event) => into.push((event as MessageEvent).data));
  hear(heard);
  joinMessages(socket);
  hear(received);
  const large = JSON.stringify(["resolve", 1, "ä🌷.+".repeat(100_000)]);
  const messages = ['["push"]', large, '["pull",1]'];
  // Like a WebSocket, which encodes each part separately: a character that is cut in half would be lost.
  const parts = messages.flatMap(splitMessage).map((part) => Buffer.from(part).toString());
  for (const data of parts) socket.dispatchEvent(new MessageEvent("message", { data }));
  expect(received).toEqual(messages);
  expect(heard.length).toBeGreaterThan(20);
});
