/*
 * Runs the server through real HTTP, raw TCP and WebSocket connections, and checks what a client
 * sees and what stays in the data folder. Most tests start a server with `serve`, act as clients
 * and, for damage or growth on disk, restart it on the same folder. The test for a full disk opens
 * a store directly instead, because it needs a size limit on the open database connection.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { get } from "node:http";
import { connect as connectTcp } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import Database from "libsql";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { PublicApi } from "../server-api/index.ts";
import { toPageError } from "./public-error.ts";
import { openStore } from "./store.ts";
import { hashOf, serve } from "./testing.ts";

/** Opens a WebSocket session with the `Origin` and `Host` headers that a browser would send. */
function sessionFrom(port: string, origin: string, host = `127.0.0.1:${port}`): RpcStub<PublicApi> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/api`, { origin, headers: { host } });
  return newWebSocketRpcSession<PublicApi>(socket as unknown as globalThis.WebSocket);
}

test("the studio gets a session, a page under an unknown host name only the methods for e-mailed links, a foreign origin nothing", async () => {
  const server = await serve({ publicUrl: "https://velmo.example" });
  const { port } = new URL(server.url);
  // These are the application, the server's own address and `publicUrl`. That the call resolves at
  // all shows that the full set of methods was given.
  for (const origin of ["velmo://app", server.url, "https://velmo.example"]) {
    expect(await sessionFrom(port, origin).resolvePasswordLoginId("ann")).toBeNull();
  }
  // Browsers send the text "null" as the origin of a page without one of its own, such as a
  // sandboxed frame.
  for (const origin of ["http://evil.example", "null"]) {
    await expect(Promise.resolve(sessionFrom(port, origin).ping())).rejects.toThrow();
  }

  // Here `Origin` and `Host` name the same unknown host, as after DNS rebinding, so the visitor
  // counts as a link page and not as a stranger.
  const name = `evil.example:${port}`;
  await fetch(server.url, { headers: { accept: "text/html" } });
  const rebound = sessionFrom(port, `http://${name}`, name);
  expect(await rebound.getServerConfig()).toMatchObject({ signupsEnabled: true });
  await expect(Promise.resolve(rebound.createAccount("eve", "Eve", hashOf("x"), "eve@example.com"))).rejects.toThrow(
    "is not a function",
  );
  // The limit must also hold after signing in: the same token opens a session that can log out but
  // not create anything.
  const { token } = await server.signUp();
  const link = rebound.authenticate(token);
  await expect(Promise.resolve(link.newBrimlo())).rejects.toThrow("is not a function");
  await link.logout();
  await expect(server.connect().authenticate(token)).rejects.toThrow("Invalid session token");
});

test("malformed requests and reset connections don't stop the server", async () => {
  const server = await serve();
  const { port } = new URL(server.url);
  const upgrade = (path: string, more = "") =>
    `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n${more}\r\n`;
  // Plain requests and upgrades take different ways through the server, so each of the five paths
  // is sent as both. With the three others, that makes 13 connections.
  const sent = [
    ...["//", "///", "http://[", "/%", "*"].flatMap((path) => [upgrade(path), `GET ${path} HTTP/1.1\r\nHost: x\r\n\r\n`]),
    upgrade("/api", "Origin: http://evil.example\r\n"),
    // An invalid WebSocket frame on an open session.
    `${upgrade("/api")}\xff\xff\xff`,
    "nonsense\r\n\r\n",
  ];
  await Promise.all(
    sent.map(
      (text) =>
        new Promise<void>((resolve) => {
          const socket = connectTcp(Number(port), "127.0.0.1", () => {
            // Latin-1 sends each \xff as one byte. UTF-8 would turn it into two, and the frame
            // would no longer be the intended one.
            socket.write(text, "latin1");
            // Reset the connection before the response, so that the server writes to a closed socket.
            setTimeout(() => socket.resetAndDestroy(), Math.random() * 20);
          });
          socket.on("error", () => {}).on("close", () => resolve());
        }),
    ),
  );
  expect((await fetch(`${server.url}//`)).status).toBe(200);
  expect(await server.connect().ping()).toBeTypeOf("number");
});

test("a path that leaves its folder is refused, so that nobody reaches more than a proxy in front of the server allows", async () => {
  const server = await serve();
  const { hostname, port } = new URL(server.url);
  // Node's `get` sends the path as it is, whereas `fetch` would resolve the `..` before sending.
  const statusOf = (path: string) =>
    new Promise((resolve) => get({ hostname, port, path }, (response) => resolve(response.resume().statusCode)));
  // The first three leave the folder by plain dots, an encoded dot and a backslash. In the fourth,
  // the dots are only in the query, so it gets as far as the missing login (401). In the last,
  // they are part of a name.
  const paths = ["/coworkers/../api/v1/models", "/coworkers/%2E./api", "/coworkers/..\\api", "/coworkers?to=/../", "/a..b"];
  expect(await Promise.all(paths.map(statusOf))).toEqual([400, 400, 400, 401, 200]);
});

test("a damaged database is moved to a backup, and the server starts with a new one", async () => {
  const server = await serve();
  await server.signUp();
  const damaged = await server.restart(() => {
    // SQLite could restore the database from its write-ahead log.
    rmSync(join(server.dataDir, "server.db-wal"), { force: true });
    // These 15,000 bytes lack the header of an SQLite file.
    writeFileSync(join(server.dataDir, "server.db"), "not a database ".repeat(1000));
  });
  expect(damaged.damagedFile).toContain("server.db.damaged-");
  expect((await server.signUp()).token).toMatch(/:/);
  // The damage is reported only by the start that found it.
  expect((await server.restart()).damagedFile).toBeNull();
});

test("a transaction that fills the disk reports a full disk, and later ones work again", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-store-"));
  const store = openStore(folder);
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => {
    store.close();
    log.mockRestore();
    rmSync(folder, { recursive: true });
  });
  store.define("create table notes (text text); pragma max_page_count = 20");
  const save = (text: string) => store.together(() => store.insert("notes", { text }));
  let failure: unknown;
  try {
    save("x".repeat(1_000_000));
  } catch (error) {
    failure = error;
  }
  expect(toPageError(failure as Error).message).toContain("The server’s disk is full");
  // This would fail if the first transaction had stayed open or kept its pages.
  save("short");
  expect(store.all("select text from notes")).toEqual([{ text: "short" }]);
});

test("after large deletions, the database becomes smaller at the next start", async () => {
  const server = await serve();
  const { token } = await server.signUp();
  const file = join(server.dataDir, "server.db");
  const change = (sql: string) => () => {
    const database = new Database(file);
    // The checkpoint moves everything from the write-ahead log into the main file. Otherwise
    // `statSync` would miss what is still in the log.
    database.exec(`${sql}; pragma wal_checkpoint(truncate)`);
    database.close();
  };
  await server.restart(
    change(`create table notes (text blob);
      with recursive n(i) as (select 1 union all select i + 1 from n where i < 400) insert into notes select randomblob(100000) from n`),
  );
  const before = statSync(file).size;
  // This leaves 200 of 400 rows, so about 20 of 40 MB. SQLite keeps freed pages in the file, so
  // only the server's start can make it smaller.
  await server.restart(change("delete from notes where rowid > 200"));
  expect(statSync(file).size).toBeLessThan(before * 0.55);
  // The session from before still works, so shrinking kept the other data.
  expect(await server.connect().authenticate(token)).toBeDefined();
});
