import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { hostname } from "node:os";
import { afterEach, expect, test, vi } from "vitest";
import { startOutsideProxy } from "./outside-proxy.ts";

afterEach(() => void vi.useRealTimers());

/** Starts the proxy with one open question, and a server that returns what it receives. */
async function setUp() {
  const server = createServer((client) => client.pipe(client)).listen(0);
  await once(server, "listening");
  const asked: { host: string; answer: (mayReach: boolean) => void }[] = [];
  const onLate = vi.fn();
  const isOwnPort = vi.fn((_port: number) => false);
  const proxy = await startOutsideProxy({
    mayReach: (host) => new Promise((answer) => asked.push({ host, answer })),
    isOwnPort,
    onLate,
  });
  const serverPort = (server.address() as AddressInfo).port;
  async function request(host: string, to = serverPort) {
    const page = connect(proxy.port, "127.0.0.1");
    page.write(Buffer.from([5, 1, 0]));
    await once(page, "data");
    const port = Buffer.alloc(2);
    port.writeUInt16BE(to);
    page.write(Buffer.concat([Buffer.from([5, 1, 0, 3, host.length]), Buffer.from(host), port]));
    return page;
  }
  const end = () => {
    proxy.close();
    server.close();
  };
  return { asked, onLate, isOwnPort, serverPort, request, end };
}

test("connections to other hosts wait for the answer; the page is reloaded only if its connection has timed out", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { asked, onLate, request, end } = await setUp();
  try {
    const pages = [await request(hostname()), await request("b.example"), await request("c.example"), await request("d.example")];
    await vi.waitFor(() => expect(asked.map(({ host }) => host)).toEqual([hostname(), "b.example", "c.example", "d.example"]));
    asked[0]!.answer(true);
    expect((await once(pages[0]!, "data"))[0][1]).toBe(0);
    pages[0]!.write("Hello");
    expect(String((await once(pages[0]!, "data"))[0])).toBe("Hello");
    asked[1]!.answer(false);
    expect((await once(pages[1]!, "data"))[0][1]).toBe(2);

    const close = async (at: number) => {
      pages[at]!.destroy();
      await new Promise((resolve) => setTimeout(resolve, 50));
      asked[at]!.answer(true);
      await new Promise(setImmediate);
    };
    await close(2);
    expect(onLate).not.toHaveBeenCalled();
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
    expect(isOwnPort).not.toHaveBeenCalled();
    isOwnPort.mockReturnValueOnce(true);
    expect(await replyTo("0.0.0.0")).toBe(0);
    expect(asked).toEqual([]);
    for (const [at, host] of ["localhost", "notes.localhost", "127.0.0.1", "::1", "0.0.0.0"].entries()) {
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
