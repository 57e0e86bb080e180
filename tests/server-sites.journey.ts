import { spawnSync } from "node:child_process";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { agentOn } from "./agent-on-servers.ts";
import { type ServerLab, startServerLab } from "./server-lab.ts";

let lab: ServerLab;
beforeAll(async () => {
  vi.stubEnv("SSH_AUTH_SOCK", "");
  lab = await startServerLab();
});
afterAll(async () => {
  await lab?.stop();
  vi.unstubAllEnvs();
});

async function serve(host: string, answer: RequestListener, port = 0): Promise<number> {
  const server = createServer(answer);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, resolve);
  });
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

test("a private port is reached through this computer alone, after one question, and also after the connection was lost", async () => {
  const agent = agentOn(lab);
  const { call, person, tunnels, connections } = agent;
  const host = agent.add("words");
  // Its own port is taken on this computer, as the server of the lab is the same one.
  const port = await serve("127.0.0.1", (_request, response) => response.end("x".repeat(3_000_000)));
  const open = (more = {}) => call("tunnel", { host: "words", remote_port: port, ...more });

  person.mockResolvedValueOnce("no");
  expect((await open()).text).toContain(`did not allow a tunnel to port ${port} on words`);
  expect(tunnels.list()).toEqual([]);
  const [first, second] = await Promise.all([open(), tunnels.open(host, port)]);
  expect([first.text, second.ok]).toEqual([expect.stringMatching(/^(Opened|Already open): http:\/\/localhost:\d+\/ /), true]);
  const [tunnel] = tunnels.list();
  if (!tunnel) throw new Error("No tunnel is open.");
  expect([tunnels.list().length, tunnel.localPort === port]).toEqual([1, false]);
  expect((await open()).text).toMatch(/^Already open/);
  expect(person).toHaveBeenCalledTimes(2);

  const load = async () => (await (await fetch(`http://127.0.0.1:${tunnel.localPort}/`)).text()).length;
  expect(await load()).toBe(3_000_000);
  const listeners = spawnSync("lsof", ["-nP", `-iTCP:${tunnel.localPort}`, "-sTCP:LISTEN", "-Fn"], { encoding: "utf8" }).stdout;
  expect(listeners.match(/^n.*/gm)).toEqual([`n127.0.0.1:${tunnel.localPort}`]);
  connections.close(host.id);
  expect(await load()).toBe(3_000_000);
  expect(connections.isConnected(host.id)).toBe(true);

  for (const [address, found] of [
    [tunnel.url, { hostId: host.id, remotePort: port }],
    [tunnel.url.replace("http:", "https:"), null],
    [tunnel.url.replace("localhost", "shop.example"), null],
  ] as const) {
    expect(tunnels.forUrl(address)).toEqual(found);
  }
  expect((await call("tunnel", { action: "list" })).text).toBe(`- ${tunnel.url} -> port ${port} on words`);
  expect((await open({ action: "close" })).text).toBe(`Closed the tunnel to port ${port} on words.`);
  await expect(load()).rejects.toThrow();
  expect((await open({ action: "close" })).isError).toBe(true);
});

test("a port counts as free only when nobody answers on either loopback address", async () => {
  const agent = agentOn(lab);
  const host = agent.add("words");
  const taken = await serve("::1", (_request, response) => response.end("somebody else's"));
  expect(await agent.tunnels.open(host, taken)).toMatchObject({ ok: true, localPort: expect.not.closeTo(taken, 0) });
  for (const [remote, local, error] of [
    [80, taken, `Port ${taken} on this computer is already in use.`],
    [80, 1_023, "The local port must be 1024 or higher."],
    [70_000, 0, "That is not a port number (1 to 65535)."],
  ] as const) {
    expect(await agent.tunnels.open(host, remote, local)).toEqual({ ok: false, error });
  }
});
