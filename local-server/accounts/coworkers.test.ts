/*
 * Follows the coworkers event socket through one account's session, from the refused handshake
 * without a token to the close on sign-out.
 */
import { once } from "node:events";
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { serve } from "../testing.ts";

test("a page receives its own account's agents until sign-out, and no other account's", async () => {
  const server = await serve();
  const [ann, eve] = [await server.signUp("Ann"), await server.signUp("Eve")];
  const address = `${server.url.replace("http", "ws")}/coworkers/events`;
  const refused = new WebSocket(address);
  expect(String(await once(refused, "error"))).toContain("401");

  const socket = new WebSocket(address, { headers: { authorization: `Bearer ${ann.token}` } });
  const heard: string[][] = [];
  socket.on("message", (data) => heard.push(JSON.parse(String(data)).agents.map(({ name }: { name: string }) => name)));
  await once(socket, "message");
  // Listens before the change, because the message may arrive before `createAgent` resolves.
  const changed = once(socket, "message");
  // Eve's agent comes first, so a message wrongly sent to Ann for it would be `heard` second, in
  // place of ["Researcher"].
  await eve.api.createAgent({ name: "Hers" });
  await ann.api.createAgent({ name: "Researcher" });
  await changed;
  expect(heard).toEqual([[], ["Researcher"]]);
  const closed = once(socket, "close");
  await ann.api.logout();
  await closed;
});
