import { get } from "node:http";
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { serve } from "./testing.ts";

test("a page opens a session only when it is the studio's, or came from this server by whatever name", async () => {
  const { url } = await serve();
  const { port } = new URL(url);
  const mayConnect = (origin: string) =>
    new Promise((resolve) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/api`, { origin });
      socket.once("open", () => resolve(true)).once("error", () => resolve(false));
      socket.once("open", () => socket.close());
    });
  const named = `http://velmo.example:${port}`;
  const before = await Promise.all(["velmo://app", url, named, "http://evil.example"].map(mayConnect));
  expect(before).toEqual([true, true, false, false]);

  const headers = { host: `velmo.example:${port}`, accept: "text/html" };
  await new Promise((resolve) => get(url, { headers }, (response) => response.resume().once("end", resolve)));
  expect(await mayConnect(named)).toBe(true);
  expect(await mayConnect("http://evil.example")).toBe(false);
});
