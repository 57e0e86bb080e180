/*
 * Runs a network watch against a local HTTP server that is closed and reopened to imitate an
 * outage. The callbacks push words into one list, and each check compares its result and the words
 * it caused. The checks share the watch's failure count, so their order matters.
 */
import { createServer } from "node:http";
import { afterAll, expect, test } from "vitest";
import { createNetworkWatch } from "./network-watch.ts";

const server = createServer((_request, response) => response.writeHead(500).end());
const listen = (port = 0) => new Promise<void>((ready) => server.listen(port, "127.0.0.1", ready));
const close = () => new Promise<void>((closed) => void server.close(() => closed()));
afterAll(close);

test("one failed check is no outage; interrupted work resumes after the next successful check, also after a short interruption", async () => {
  await listen();
  const { port } = server.address() as { port: number };
  const heard: string[] = [];
  let system = true;
  const watch = createNetworkWatch({
    probeUrl: `http://127.0.0.1:${port}/`,
    systemOnline: () => system,
    onReached: async (again) => void heard.push(again ? "back" : "reached"),
    onChange: () => heard.push("told"),
  });
  async function check(online: boolean, ...news: string[]) {
    expect(await watch.check()).toBe(online);
    expect(heard.splice(0)).toEqual(news);
  }
  await check(true, "reached");
  await close();
  await check(true);
  await listen(port);
  await check(true, "reached");
  await close();
  await check(true);
  await check(false, "told");
  await check(false);
  await listen(port);
  // The second failure in a row made the watch offline, so this success passes `again` as true,
  // and `onReached` runs before `onChange`.
  await check(true, "back", "told");
  system = false;
  await check(false, "told");
});
