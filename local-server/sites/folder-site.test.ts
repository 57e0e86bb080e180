/*
 * Exercises a folder's site from both ends: the app's RPC methods upload and commit files, while
 * plain HTTP requests read the site as a visitor would. `begin` sets up a server, an account, and
 * an app published as "bakery", and returns the helpers that the tests share. An upload goes
 * through three steps in order: `beginUpload` yields a version, pieces and file ends are sent
 * under that version, and `commit` puts it online. Tests that need the state between these steps
 * call `upload` and `commit` themselves instead of `publish`.
 */
import { request } from "node:http";
import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import CLIENT from "../../app/web/task/publish/site/client.js?raw";
import SERVER from "../../app/web/task/publish/site/server.js?raw";
import type { Workspace } from "../../server-api/index.ts";
import { serve, writeApp } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

type Calls = Record<string, (...values: unknown[]) => Promise<unknown>>;
type Files = Record<string, string | Buffer>;
/**
 * Counted in base64 characters, not bytes: a full piece decodes to 49,152 bytes. As 65,536 is a
 * multiple of 4, each piece can be decoded on its own. The pattern in `upload` repeats this
 * number, so change both together.
 */
const PIECE = 65_536;

async function begin() {
  const server = await serve();
  const { port } = new URL(server.url);
  const { api } = await server.signUp();
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const app = await writeApp(workspace, "Bakery website", { "server.js": SERVER, "client.js": CLIENT }, "SITE");
  await app.publishSite("bakery");
  const site = (await app.connectToBrimlo()) as unknown as Calls;
  async function upload(files: Files) {
    const { version } = (await site.beginUpload!()) as { version: string };
    for (const [path, content] of Object.entries(files)) {
      const base64 = Buffer.from(content).toString("base64");
      // An empty file matches nothing, so it has no pieces and ends with `chunks: 0`. The
      // 1,000,000 bytes of "large.bin" become 1,333,336 characters: 20 full pieces and one of
      // 22,616.
      const pieces = base64.match(/.{1,65536}/g) ?? [];
      // Must be computed before `pop` below, because `chunks` includes the last piece. For a
      // string, `length` counts characters, which equals the bytes for ASCII only. Pass other
      // content as a Buffer, like "old.html".
      const end = { bytes: content.length, chunks: pieces.length };
      const last = pieces.pop();
      // The remaining pieces keep their indexes from 0, and the last one travels with
      // `finishFile`. All the calls go out without waiting for each other.
      const sent = pieces.map((piece, index) => site.putChunk!(version, path, index, piece));
      await Promise.all([...sent, site.finishFile!(version, path, end, last)]);
    }
    return version;
  }
  return {
    server,
    port,
    workspace,
    app,
    site,
    upload,
    // Nothing is online until `upload` has finished every file, as the commit takes the version
    // that it returns.
    publish: async (files: Files) => site.commit!(await upload(files)),
    /** Requests a path of the site as a visitor. */
    ask: (path: string, { method = "GET", ...headers }: Record<string, string> = {}) =>
      new Promise<{ status: number; text: string; headers: Record<string, unknown> }>((resolve, reject) => {
        const asked = { port, path, method, host: "127.0.0.1", headers: { host: `bakery.localhost:${port}`, ...headers } };
        // A restarted server has closed the connections that the default agent would reuse.
        request({ ...asked, agent: false }, async (answer) => {
          // A response that is cut off makes this loop throw. The callback is async, so without
          // the `catch` the error would not reach the promise, and the test would wait until its
          // timeout.
          const parts: Buffer[] = [];
          try {
            for await (const part of answer) parts.push(part);
          } catch (error) {
            return reject(error);
          }
          // Latin-1 turns each byte into exactly one character, so binary bodies can be compared
          // as strings without loss.
          resolve({ status: answer.statusCode!, text: Buffer.concat(parts).toString("latin1"), headers: answer.headers });
        })
          .on("error", reject)
          .end();
      }),
  };
}

/** Tries to start an upload as an anonymous client. */
async function beginAsStranger(site: string, port: string) {
  // The origin matches the host, as on the site's own page. A refusal therefore can't come from
  // the origin check.
  const headers = { host: `${site}.localhost:${port}` };
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.velmo/app`, { origin: `http://${headers.host}`, headers });
  // Await the call here: the result is an RPC stub, and `expect` would call methods on it.
  return await (newWebSocketRpcSession(socket as unknown as globalThis.WebSocket) as unknown as Calls).beginUpload!();
}

test("a published folder has clean URLs and ETags, and only people who may build can replace it", async () => {
  const { server, port, workspace, app, site, upload, publish, ask } = await begin();
  expect(await ask("/any")).toMatchObject({ status: 404, text: "This site has not been published yet." });
  const large = Buffer.alloc(1_000_000, "0123456789abc");
  const first = {
    "index.html": "home",
    "about.html": "about",
    "docs/index.html": "docs",
    "a:1/ü.css": "p{}",
    "old.html": Buffer.from('<meta charset="iso-8859-1">S\xf6hne', "latin1"),
    "large.bin": large,
  };
  // The 48 bytes are the small files: 4 for "home", 5 for "about", 4 for "docs", 3 for "p{}" and
  // 32 for "old.html". The empty file counts as a seventh file but adds no bytes.
  expect(await publish({ ...first, "empty.txt": "" })).toMatchObject({ files: 7, bytes: large.length + 48 });
  for (const [path, status, text, type] of [
    ["/?from=mail", 200, "home", "text/html; charset=utf-8"],
    ["/about", 200, "about", "text/html; charset=utf-8"],
    ["/docs/", 200, "docs", "text/html; charset=utf-8"],
    ["/shop/cart", 200, "home", "text/html; charset=utf-8"],
    ["/a:1/%C3%BC.css", 200, "p{}", "text/css; charset=utf-8"],
    ["/old", 200, '<meta charset="iso-8859-1">S\xf6hne', "text/html"],
    ["/empty.txt", 200, "", "text/plain; charset=utf-8"],
    ["/large.bin", 200, large.toString("latin1"), "application/octet-stream"],
    ["/logo.png", 404, "Not found", "text/plain; charset=utf-8"],
    ["/%zz", 404, "Not found", "text/plain; charset=utf-8"],
    ["/..%2f..%2fetc/pass.wd", 404, "Not found", "text/plain; charset=utf-8"],
  ] as const) {
    const answer = await ask(path);
    // Compares the text to a boolean first, so a mismatch in the large file doesn't print a
    // megabyte. The path labels the failing row.
    expect([answer.status, answer.headers["content-type"], answer.text === text], path).toEqual([status, type, true]);
  }
  expect(await ask("/docs?a=1")).toMatchObject({ status: 302, headers: { location: "/docs/?a=1" } });
  expect(await ask("/large.bin", { method: "HEAD" })).toMatchObject({ text: "", headers: { "content-length": "1000000" } });
  expect(await ask("/", { method: "POST" })).toMatchObject({ status: 405, headers: { allow: "GET, HEAD" } });

  // An upload doesn't change the site before it is committed.
  const { etag } = (await ask("/about")).headers as { etag: string };
  const next = await upload({ "index.html": "new home", "404.html": "lost" });
  // The tag came from "/about" but is accepted for "/", so it has to stand for the published
  // version and not for one file. The weak form `W/` must match, too.
  expect(await ask("/", { "if-none-match": `W/${etag}` })).toMatchObject({ status: 304, text: "" });
  await site.commit!(next);
  expect(await ask("/", { "if-none-match": etag })).toMatchObject({ status: 200, text: "new home" });
  // A commit replaces the whole folder: "about.html" is gone because the new version lacks it.
  // "/shop/cart" led to the home page before, but a site with a "404.html" answers unknown paths
  // with that.
  for (const path of ["/about.html", "/shop/cart"]) expect(await ask(path)).toMatchObject({ status: 404, text: "lost" });
  // A collaborator with the role "use" can see the site, but not replace it.
  const { api } = await server.signUp("Eve");
  await workspace.addCollaborator("eve", "use");
  const { id } = await workspace.getMetadata();
  const apps = api.openBrimlo(id) as unknown as RpcStub<Workspace>;
  const seen = (await apps.getBrimlo(await app.getId()).connectToBrimlo()) as unknown as Calls;
  expect(await seen.status!()).toMatchObject({ files: 2 });
  // The owner starts this upload, so its version is valid and the refused commit below can be due
  // to the role alone.
  const running = await upload({ "index.html": "theirs" });
  for (const call of [seen.beginUpload!(), seen.commit!(running)]) await expect(call).rejects.toThrow("not change it");
  await server.restart();
  expect(await ask("/")).toMatchObject({ status: 200, text: "new home" });

  await expect(beginAsStranger("bakery", port)).rejects.toThrow();
  expect(await ask("/")).toMatchObject({ text: "new home" });
});

test("a folder's site imported from a blueprint file works, and visitors can't change it", async () => {
  const { server, port, app } = await begin();
  const { api } = await server.signUp("Eve");
  const file = new Response((await server.connect().downloadBlueprint(await app.createBlueprint("Bakery"))) as never);
  await api.importBlueprint((await file.blob()).stream() as never);
  const [template] = await api.listLibraryBlueprints();
  const workspace = api.newBrimloFromBlueprint(template!.id, {}) as unknown as RpcStub<Workspace>;
  const copy = workspace.getBrimlo((await workspace.getMetadata()).defaultBrimloId!) as unknown as typeof app;
  await copy.publishSite("copy");
  // The owner of the copy can start an upload, which shows that the refusal of the stranger below
  // isn't caused by a broken import.
  expect(await ((await copy.connectToBrimlo()) as unknown as Calls).beginUpload!()).toHaveProperty("version");
  await expect(beginAsStranger("copy", port)).rejects.toThrow();
});

test("an invalid upload is rejected, and the site stays unchanged", async () => {
  const { site, upload, publish, ask } = await begin();
  await publish({ "index.html": "home" });
  // This version stays open through the refusals below, including the refused commit, and is
  // filled up to the limits afterwards.
  const version = await upload({ "page.html": "no index" });
  for (const [call, refusal] of [
    [site.commit!(version), "A site needs an index.html at its top level."],
    [site.putChunk!(version, "a/../b", 0, ""), "Not a site path: a/../b"],
    [site.putChunk!(version, "a\\b", 0, ""), "Not a site path: a\\b"],
    [site.putChunk!(version, "x".repeat(513), 0, ""), "Not a site path: x"],
    [site.putChunk!(version, "a", 215, ""), "Bad piece number."],
    [site.putChunk!(version, "a", 0, "A".repeat(PIECE + 1)), "A piece must be base64, at most 64K characters."],
    [site.putChunk!(version, "a", 0, "<p>"), "A piece must be base64, at most 64K characters."],
    [site.finishFile!(version, "a", { bytes: 10 * 1024 * 1024 + 1, chunks: 1 }), "a is too big."],
    [site.finishFile!(version, "a", { bytes: 1, chunks: -1 }), "Bad piece count."],
    [site.putChunk!("none", "a", 0, ""), "No such upload; start again."],
  ] as const)
    await expect(call, refusal).rejects.toThrow(refusal);
  // The highest piece number allowed: 215 was refused above.
  await site.putChunk!(version, "a", 214, "AAAA");

  // 10 MiB in pieces of 49,152 bytes is 213.3, so 214 pieces. Four such files and the 8 bytes of
  // "page.html" fit, but a fifth doesn't. No pieces are sent, since the limits apply to the
  // declared sizes.
  const mb10 = { bytes: 10 * 1024 * 1024, chunks: 214 };
  // Uploading the same file again doesn't count twice.
  for (const path of ["1", "2", "3", "4", "4"]) await site.finishFile!(version, path, mb10);
  await expect(site.finishFile!(version, "5", mb10)).rejects.toThrow("The site is too big.");
  // Fills the upload to exactly 2000 files: "page.html", the four large ones and these 1995. The
  // refused "5" and the unfinished "a" don't count.
  const small = Array.from({ length: 1995 }, (_, n) => site.finishFile!(version, `small/${n}`, { bytes: 0, chunks: 0 }));
  await Promise.all(small);
  await expect(site.finishFile!(version, "one-more", { bytes: 0, chunks: 0 })).rejects.toThrow("at most 2000 files");
  expect(await site.status!()).toMatchObject({ files: 1, bytes: 4 });

  // An incomplete file must not be served as if it were complete.
  const torn = await upload({ "index.html": "new" });
  // Declares one piece that is never sent. The commit still succeeds, so the gap shows when a
  // visitor asks for the file.
  await site.finishFile!(torn, "lost.bin", { bytes: 5, chunks: 1 });
  // Piece 1 is left out, while the declared 147,456 bytes are those of three full pieces.
  for (const index of [0, 2]) await site.putChunk!(torn, "torn.bin", index, "A".repeat(PIECE));
  await site.finishFile!(torn, "torn.bin", { bytes: 147_456, chunks: 3 });
  // Starting the upload `torn` has ended this earlier one, which was still open a few lines above.
  await expect(site.commit!(version)).rejects.toThrow("No such upload");
  await site.commit!(torn);
  expect((await ask("/lost.bin")).status).toBe(503);
  // The server may answer with an error status or break the connection after the first piece.
  // `String` turns a rejected request into text, so both outcomes pass and only a complete 200
  // fails.
  const outcome = await ask("/torn.bin").then(({ status }) => status, String);
  expect(outcome).not.toBe(200);
});
