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
  const proxy = await startOutsideProxy({
    mayReach: (host) => new Promise((answer) => asked.push({ host, answer })),
    onLate,
  });
  async function request(host: string) {
    const page = connect(proxy.port, "127.0.0.1");
    page.write(Buffer.from([5, 1, 0]));
    await once(page, "data");
    const port = Buffer.alloc(2);
    port.writeUInt16BE((server.address() as AddressInfo).port);
    page.write(Buffer.concat([Buffer.from([5, 1, 0, 3, host.length]), Buffer.from(host), port]));
    return page;
  }
  const end = () => {
    proxy.close();
    server.close();
  };
  return { asked, onLate, request, end };
}

test("connections to other hosts wait for the answer; the page is reloaded only if its connection has timed out", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { asked, onLate, request, end } = await setUp();
  try {
    const local = await request("0.0.0.0");
    expect((await once(local, "data"))[0][1]).toBe(0);
    expect(asked).toEqual([]);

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
