import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { isClientOf } from "./socket-owner.ts";

test.runIf(process.platform === "linux")("only connections of the given processes are recognised as theirs", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  async function connection(localAddress: string, localPort = 0): Promise<Socket> {
    const client = connect({ host: "127.0.0.1", port, localAddress, localPort });
    onTestFinished(() => void client.destroy());
    return (await once(server, "connection"))[0];
  }
  const own = await connection("127.0.0.1");
  expect(await isClientOf(own, [process.pid])).toBe(true);
  expect(await isClientOf(own, [undefined])).toBe(false);
  // Another program uses the same port number at another loopback address.
  expect(await isClientOf(await connection("127.0.0.2", own.remotePort), [process.pid])).toBe(false);
});
