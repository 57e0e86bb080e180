import { newMessagePortRpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Brimlo } from "../../../../server-api/index.ts";
import { AppHost } from "./app-host.ts";
import { AppLink } from "./app-link.ts";

test("a page whose code is still the same goes on, with the app's newest server side", async () => {
  let version = 1;
  const connect = async (known = version) => ({ version: () => known, onRpcBroken() {}, [Symbol.dispose]() {} });
  const app = { getUiBundle: async () => ({ jsCode: "brimlo.version()" }), connectToBrimlo: () => connect() };
  const host = new AppHost();
  onTestFinished(() => host.dispose());
  host.use(app as unknown as RpcStub<Brimlo>, null);
  host.setVisible(true);
  const running = await vi.waitFor(() => {
    const view = host.view();
    expect(view.kind).toBe("running");
    return view;
  });
  const frame = { contentWindow: {} } as HTMLIFrameElement;
  host.setFrame(frame);
  const { port1, port2 } = new MessageChannel();
  host.receive({ source: frame.contentWindow, origin: "null", data: "handshake", ports: [port2] } as unknown as MessageEvent);
  const page = newMessagePortRpcSession<RpcTarget & { version(): number }>(port1);
  expect(await page.version()).toBe(1);

  version = 2;
  host.reload();
  await vi.waitFor(async () => expect(await page.version()).toBe(2));
  expect(host.view()).toBe(running);
});

test("what an app asks on a line that stands still is answered when the line is back", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const link = new AppLink();
  const door = link.door as RpcTarget & { list(): Promise<string[]> };
  for (const entries of [["Ines"], ["Ines", "Noor"]]) {
    const line = Promise.withResolvers<unknown>();
    void link.lead(() => line.promise);
    const asked = door.list();
    await vi.advanceTimersByTimeAsync(60_000);
    line.resolve({ list: async () => entries, onRpcBroken() {}, [Symbol.dispose]() {} });
    await expect(asked).resolves.toEqual(entries);
  }
});
