/*
 * Sends real HTTPS requests through a local proxy, to see which ones use it. The proxy notes each
 * requested target and leads the permitted ones to one local server, so the invented host names
 * need no DNS. The same checks run for Node's `fetch`, `https` and Electron's `net.fetch`.
 */
import { execFileSync } from "node:child_process";
import { createServer, type Server } from "node:http";
import https from "node:https";
import { type AddressInfo, connect } from "node:net";
import { net, session } from "electron";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { followProxySettings } from "./proxy-settings.ts";

const asked: string[] = [];
/**
 * Split at spaces, so no argument may contain one. Key and certificate both go to standard output,
 * which is why one PEM text serves as both.
 */
const openssl = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=velmo.example -keyout - -out -";
let server: https.Server;
let proxy: Server;
const portOf = (one: Server | https.Server) => (one.address() as AddressInfo).port;

beforeAll(async () => {
  const pem = execFileSync("openssl", openssl.split(" "), { stdio: ["ignore", "pipe", "ignore"] });
  server = https.createServer({ key: pem, cert: pem }, (_request, response) => response.end("Hello"));
  proxy = createServer().on("connect", (request, client) => {
    asked.push(request.url ?? "");
    // Refused only after being noted, so the target still counts in `asked`.
    if (request.url?.startsWith("forbidden.")) return client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    // Ignores the requested host. The client hears 200 once the tunnel stands, then encrypted
    // bytes pass unchanged both ways.
    const onwards = connect(portOf(server), "127.0.0.1", () => client.write("HTTP/1.1 200 OK\r\n\r\n"));
    onwards.on("error", () => client.destroy()).pipe(client);
    client.on("error", () => onwards.destroy()).pipe(onwards);
  });
  // Ports are assigned on listening, so this must finish before `portOf` is used below.
  for (const one of [server, proxy]) await new Promise<void>((resolve) => one.listen(0, "127.0.0.1", resolve));
  vi.stubEnv("NODE_TLS_REJECT_UNAUTHORIZED", "0");
  vi.stubEnv("HTTPS_PROXY", `http://127.0.0.1:${portOf(proxy)}`);
  vi.stubEnv("NO_PROXY", "other.invalid, .intranet.invalid");
  followProxySettings((url) => session.defaultSession.resolveProxy(url));
});
afterAll(() => {
  vi.unstubAllEnvs();
  server.closeAllConnections();
  server.close();
  proxy.close();
});

const byHttps = (url: string) =>
  new Promise<string>((resolve, reject) => {
    // The first chunk is enough for the short answer "Hello".
    https.get(url, (answer) => answer.setEncoding("utf8").once("data", resolve)).once("error", reject);
  });
const byFetch = async (url: string) => (await fetch(url)).text();
const byHost = async (url: string) => (await net.fetch(url)).text();

test.each([
  ["fetch", byFetch],
  ["https", byHttps],
  ["the host", byHost],
])("requests by %s use the system's proxy, except for local and excluded hosts", async (name, read) => {
  asked.length = 0;
  // A separate host for each case keeps an open tunnel from being reused, which would leave
  // `asked` empty.
  const host = `${name.replace(" ", "-")}.velmo.example`;
  expect(await read(`https://${host}/`)).toBe("Hello");
  expect(await read(`https://127.0.0.1:${portOf(server)}/`)).toBe("Hello");
  await expect(read("https://git.intranet.invalid/")).rejects.toThrow();
  await expect(read("https://other.invalid/")).rejects.toThrow();
  // The excluded hosts failed without reaching the proxy, because names under ".invalid" never
  // resolve.
  expect(asked).toEqual([`${host}:443`]);
  await expect(read("https://forbidden.example/")).rejects.toThrow();
  expect(asked).toHaveLength(2);
});
