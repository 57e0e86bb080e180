/*
 * Runs the seeding of approved folders against a local HTTP server that plays the engine, with a
 * store on a temporary file. The single test seeds three times in a fixed order, and each run
 * builds on the state that the one before left in the store.
 */
import { mkdtempSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { seedApprovedFolders } from "./approval-seed.ts";
import { WorkspaceStore } from "./workspace-state.ts";

let answer: (cursor: string | null, response: ServerResponse) => void;
const asked: string[] = [];
const engine = createServer((request, response) => {
  asked.push(request.url!);
  answer(new URL(request.url!, "http://engine").searchParams.get("cursor"), response);
});
beforeAll(() => new Promise<void>((resolve) => engine.listen(0, "127.0.0.1", resolve)));
afterAll(() => engine.close());

test("the folders of earlier tasks are approved once, and only if the whole list could be read", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const store = new WorkspaceStore(join(mkdtempSync(join(tmpdir(), "velmo-seed-")), "workspace.json"));
  const seed = () => seedApprovedFolders(store, `http://127.0.0.1:${(engine.address() as AddressInfo).port}`, "Basic secret");
  const page = (response: ServerResponse, ...dirs: unknown[]) =>
    response.end(JSON.stringify(dirs.map((directory) => ({ directory }))));

  // The first page succeeds and the second fails, so `/work/a` is already read when the error
  // comes. It must be discarded, and the flag must stay false, or the next run would return early.
  answer = (cursor, response) => {
    if (cursor) response.writeHead(500).end();
    else page(response.setHeader("x-next-cursor", "2"), "/work/a");
  };
  await seed();
  expect([store.approvedSeeded, store.isApprovedFolder("/work/a")]).toEqual([false, false]);

  answer = (cursor, response) =>
    cursor ? page(response, "/work/b", "global", null) : page(response.setHeader("x-next-cursor", "2"), "/work/a");
  await seed();
  expect(store.data.approvedFolders).toEqual(["/work/a", "/work/b"]);
  // The flag is set now, so another run must return before it sends a request.
  const before = asked.length;
  await seed();
  expect(asked).toHaveLength(before);
});
