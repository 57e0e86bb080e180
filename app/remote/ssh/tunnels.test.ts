/*
 * Opens a real tunnel on this computer, with a fake SSH connection behind it, and checks that it
 * holds its port on IPv4 and IPv6 and gives both up again. The machine needs a working `::1`.
 */
import { connect, createServer, type Server } from "node:net";
import { PassThrough } from "node:stream";
import { expect, onTestFinished, test } from "vitest";
import type { ServerRecord } from "../server-profile.ts";
import { createTunnels } from "./tunnels.ts";

const host = { id: "1", name: "Shop" } as ServerRecord;
const listen = (server: Server, port: number, address: string) =>
  new Promise<string>((resolve) => {
    // Failure resolves with its code instead of rejecting, so tests can compare both outcomes as
    // strings.
    server.once("error", (error: NodeJS.ErrnoException) => resolve(error.code!)).listen(port, address, () => resolve("listens"));
    onTestFinished(() => void server.close());
  });

test("a tunnel answers at both loopback addresses, so that no other program can take its place at one of them", async () => {
  // A `PassThrough` returns what is written to it, so the tunnel echoes "hello".
  const forward = async () => new PassThrough() as never;
  const tunnels = createTunnels({ connections: { get: async () => ({ forward }), hold: () => () => {} } });
  onTestFinished(() => tunnels.closeAll());
  const tunnel = await tunnels.open(host, 80);
  if (!tunnel.ok) throw new Error(tunnel.error);
  const { localPort } = tunnel;
  for (const address of ["127.0.0.1", "::1"]) {
    expect(await listen(createServer(), localPort, address)).toBe("EADDRINUSE");
    const echo = new Promise((resolve) => {
      const socket = connect(localPort, address, () => socket.write("hello"));
      socket.once("data", (data) => resolve(socket.destroy() && String(data)));
    });
    expect(await echo).toBe("hello");
  }
  tunnels.close(host.id, 80);

  // A port whose other address is in use isn't taken.
  expect(await listen(createServer(), localPort, "::1")).toBe("listens");
  expect(await tunnels.open(host, 80, localPort)).toMatchObject({ ok: false, error: expect.stringContaining("already in use") });
  expect(await listen(createServer(), localPort, "127.0.0.1")).toBe("listens");
});
