import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { hostname } from "node:os";
import type { Session } from "electron";
import { afterEach, expect, test, vi } from "vitest";
import { resolveDomain } from "./addresses.ts";
import { allowOpenedPort, startOutsideProxy, useOutsideProxy } from "./outside-proxy.ts";

afterEach(() => void vi.useRealTimers());

/** Requests a connection from a proxy. */
async function requestFrom(proxyPort: number, host: string, to: number) {
  const page = connect(proxyPort, "127.0.0.1");
  page.write(Buffer.from([5, 1, 0]));
  await once(page, "data");
  const port = Buffer.alloc(2);
  port.writeUInt16BE(to);
  page.write(Buffer.concat([Buffer.from([5, 1, 0, 3, host.length]), Buffer.from(host), port]));
  return page;
}

/** Starts the proxy with one open question, and a server that returns what it receives. */
async function setUp() {
  const server = createServer((client) => client.pipe(client)).listen(0);
  await once(server, "listening");
  const asked: { host: string; answer: (mayReach: boolean) => void }[] = [];
  const onLate = vi.fn();
  const isOwnPort = vi.fn((_port: number) => false);
  const proxy = await startOutsideProxy({
    // Stays pending until a test calls `answer`, as while a person thinks.
    mayReach: (host) => new Promise((answer) => asked.push({ host, answer })),
    isOwnPort,
    onLate,
  });
  const serverPort = (server.address() as AddressInfo).port;
  const request = (host: string, to = serverPort) => requestFrom(proxy.port, host, to);
  const end = () => {
    proxy.close();
    server.close();
  };
  return { asked, onLate, isOwnPort, serverPort, request, end };
}

test("connections to other hosts wait for the answer; the page is reloaded only if its connection has timed out", async () => {
  // Only the clock is faked: sockets, `waitFor` and the pause in `close` need real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { asked, onLate, request, end } = await setUp();
  try {
    const pages = [await request(hostname()), await request("b.example"), await request("c.example"), await request("d.example")];
    await vi.waitFor(() => expect(asked.map(({ host }) => host)).toEqual([hostname(), "b.example", "c.example", "d.example"]));
    asked[0]!.answer(true);
    // The second byte of a reply is its result: 0 for connected, 2 for refused.
    expect((await once(pages[0]!, "data"))[0][1]).toBe(0);
    pages[0]!.write("Hello");
    expect(String((await once(pages[0]!, "data"))[0])).toBe("Hello");
    asked[1]!.answer(false);
    expect((await once(pages[1]!, "data"))[0][1]).toBe(2);

    const close = async (at: number) => {
      pages[at]!.destroy();
      // The proxy measures the time when it sees the close, so that must happen before the answer.
      await new Promise((resolve) => setTimeout(resolve, 50));
      asked[at]!.answer(true);
      await new Promise(setImmediate);
    };
    await close(2);
    expect(onLate).not.toHaveBeenCalled();
    // The third connection closed after almost no time, the fourth after more than 30 s, which is
    // above the limit of 29 s.
    vi.setSystemTime(Date.now() + 30_000);
    await close(3);
    expect(onLate).toHaveBeenCalledOnce();
  } finally {
    end();
  }
});

test("connections to this computer wait for an answer only if another program listens on the port", async () => {
  const { asked, isOwnPort, serverPort, request, end } = await setUp();
  const replyTo = async (host: string, port?: number) => (await once(await request(host, port), "data"))[0][1];
  try {
    // No program can listen on port 0.
    expect(await replyTo("localhost", 0)).toBe(0);
    // A closed port is let through before anybody is asked whose it is.
    expect(isOwnPort).not.toHaveBeenCalled();
    // A yes isn't cached, so the loop below asks once more, gets a no, and that one serves all six
    // hosts: two calls in total.
    isOwnPort.mockReturnValueOnce(true);
    expect(await replyTo("0.0.0.0")).toBe(0);
    expect(asked).toEqual([]);
    // From here on the computer's own name counts as local, and is asked about as "localhost" with
    // a port.
    await resolveDomain(`http://${hostname()}/`);
    for (const [at, host] of ["localhost", "notes.localhost", "127.0.0.1", "::1", "0.0.0.0", hostname()].entries()) {
      const reply = replyTo(host);
      await vi.waitFor(() => expect(asked[at]?.host).toBe(`localhost:${serverPort}`));
      asked[at]!.answer(at > 0);
      expect(await reply).toBe(at > 0 ? 0 : 2);
    }
    expect(isOwnPort).toHaveBeenCalledTimes(2);
  } finally {
    end();
  }
});

test("a program of this computer is free for its own page, but not for pages of other ports", async () => {
  const servers = [0, 1, 2].map(() => createServer((client) => client.pipe(client)).listen(0));
  await Promise.all(servers.map((server) => once(server, "listening")));
  const [program, other, project] = servers.map((server) => (server.address() as AddressInfo).port) as [number, number, number];
  const asked: string[] = [];
  let proxyPort = 0;
  const partition = {
    setSpellCheckerEnabled() {},
    async setProxy({ proxyRules }: { proxyRules: string }) {
      // Called twice, first with port 9 and then with the real one, which stays.
      proxyPort = Number(new URL(proxyRules).port);
    },
  } as unknown as Session;
  await useOutsideProxy(partition, {
    mayReach(host) {
      asked.push(host);
      return false;
    },
    isOwnPort: (port) => port === project,
  });
  const open = (port: number, hasOtherPages: boolean) => allowOpenedPort(partition, `http://127.0.0.1:${port}/`, hasOtherPages);
  const clients: Socket[] = [];
  async function isAllowed(port: number) {
    const client = await requestFrom(proxyPort, "localhost", port);
    clients.push(client);
    return (await once(client, "data"))[0][1] === 0;
  }
  try {
    open(program, false);
    expect(await isAllowed(program)).toBe(true);
    // A redirect leads to a page of the project, which the agent may have written. Its requests must not use the idle connection.
    const idle = once(clients[0]!, "close");
    // Reaching the project's own port ends the free port and destroys the connections to it, here
    // the first client's.
    expect(await isAllowed(project)).toBe(true);
    await idle;
    expect([await isAllowed(program), asked]).toEqual([false, [`localhost:${program}`]]);
    open(other, true);
    expect([await isAllowed(other), await isAllowed(project)]).toEqual([false, true]);
    // This page replaces all others.
    open(other, false);
    expect([await isAllowed(other), await isAllowed(program)]).toEqual([true, false]);
    // Only connections to the free port are tracked, so the project's outlives the change.
    expect(clients[1]!.destroyed).toBe(false);
  } finally {
    for (const client of clients) client.destroy();
    for (const server of servers) server.close();
  }
});
