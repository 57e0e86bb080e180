import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { ChangeTracker } from "../local-work/changes/change-tracker.ts";
import type { Bridge } from "./bridge.ts";
import { registerShellIpc } from "./index.ts";
import type { ShellServices } from "./services.ts";

type Handler = (message: object, payload: object) => unknown;

/** Creates a fake studio that calls the handlers directly. The sender checks have their own tests. */
function studio(services: Partial<ShellServices>) {
  const handlers = new Map<string, Handler>();
  const register = (channel: string, handler: Handler) => handlers.set(channel, handler);
  const bridge = { handleFromApp: register, onFromApp: register, handleFromStudio: register, onFromStudio: register };
  registerShellIpc(bridge as unknown as Bridge, services as ShellServices);
  const message = { window: { id: 1 }, sender: { id: 7, once() {}, on() {} } };
  return async (channel: string, payload: object = {}) => handlers.get(channel)!(message, payload);
}

const noFolder = { ok: false, error: "That folder is not one you opened in Velmo." };
const notAboutChanges = { ok: false, error: "That is not a request about a task’s changes." };

describe("files and changes", () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-handlers-"));
  afterAll(() => rmSync(dir, { recursive: true, force: true }));
  const accept = vi.fn(async (..._args: unknown[]) => ({ ok: true }));
  const onSave = vi.fn();
  const byPerson: ChangeTracker["byPerson"] = (_dir, _paths, work) => work(() => {}, onSave);
  const workspace = { isAllowedDirectory: (folder: string) => folder === dir, changes: { accept, byPerson } };
  const ask = studio({ codeWorkspace: workspace } as unknown as ShellServices);
  beforeEach(() => vi.clearAllMocks());

  test("work only in a folder that the person opened", async () => {
    for (const channel of ["file-read", "file-write", "file-open", "changes-list", "changes-reject"]) {
      expect(await ask(`local:${channel}`, { dir: tmpdir(), sessionId: "a/b" })).toEqual(noFolder);
    }
  });

  test("a save must name the version that it edits", async () => {
    const save = (request: object) => ask("local:file-write", { dir, path: "a.txt", content: "x", ...request });
    for (const request of [{}, { baseVersion: 1 }, { baseVersion: undefined }])
      expect(await save(request)).toEqual({ ok: false, error: "Nothing says which version this edits." });
    expect(readdirSync(dir)).toEqual([]);
    const made = await save({ baseVersion: null, bom: "true" });
    expect(made).toMatchObject({ ok: true });
    expect(readFileSync(join(dir, "a.txt"), "utf8")).toBe("x");
    expect(await save({ baseVersion: null })).toMatchObject({ ok: false, conflict: true });
    expect(await save({ baseVersion: (made as { version: string }).version, bom: true })).toMatchObject({ ok: true });
    expect(readFileSync(join(dir, "a.txt"), "utf8")).toBe("\ufeffx");
    // Refused saves aren't reported.
    expect(onSave.mock.calls.map(([path, content]) => [path, String(content)])).toEqual([
      ["a.txt", "x"],
      ["a.txt", "\ufeffx"],
    ]);
  });

  test.each([
    ["every change", { paths: null }, null],
    ["every change", {}, null],
    ["two changes", { paths: ["a", "b"] }, ["a", "b"]],
    ["none of them", { paths: [] }, []],
    ["as many as a large task changes", { paths: Array(5_001).fill("a") }, Array(5_001).fill("a")],
  ])("accepts %s", async (_name, request, paths) => {
    expect(await ask("local:changes-accept", { dir, sessionId: "ses_1-a", ...request })).toEqual({ ok: true });
    expect(accept).toHaveBeenCalledWith("ses_1-a", dir, paths);
  });

  test("the changes of a missing folder are neither lost nor undone", async () => {
    renameSync(dir, `${dir}-away`);
    for (const about of ["list", "accept", "reject", "restore"])
      expect(await ask(`local:changes-${about}`, { dir, sessionId: "ses_1" })).toMatchObject({ ok: false });
    renameSync(`${dir}-away`, dir);
    expect(accept).not.toHaveBeenCalled();
  });

  test.each([
    { paths: "all" },
    { paths: [1] },
    { paths: Array(100_001).fill("a") },
    { paths: ["a".repeat(1000)] },
    { sessionId: "a/b" },
    { sessionId: "a".repeat(101) },
    { sessionId: undefined },
  ])("an invalid list of paths never means all changes: %#", async (request) => {
    expect(await ask("local:changes-accept", { dir, sessionId: "ses_1", ...request })).toEqual(notAboutChanges);
    expect(accept).not.toHaveBeenCalled();
  });
});

describe("the views over the window", () => {
  const rect = { x: 0, y: 10.5, width: 300, height: 200 };
  const preview = { showPreview: vi.fn(), hidePreview: vi.fn() };
  const tabs = { show: vi.fn(), hide: vi.fn(), navigate: () => true };
  const browser = {
    browserTabsOf: () => tabs,
    openTabsOf: () => tabs,
    toBrowserUrl: (input: string) => (input.startsWith("file:") ? null : input),
  };
  const ask = studio({ preview, browser } as unknown as ShellServices);
  beforeEach(() => vi.clearAllMocks());

  test("show a local project page", async () => {
    for (const url of ["http://localhost:5173/", "http://127.0.0.1:3000/a", "http://[::1]:8080"])
      await ask("local:preview", { rect, url, run: 3 });
    await ask("local:preview", { rect, url: "http://localhost:5173/", run: "3" });
    expect(preview.showPreview.mock.calls.map(([, , url, run]) => [url, run])).toEqual([
      ["http://localhost:5173/", 3],
      ["http://127.0.0.1:3000/a", 3],
      ["http://[::1]:8080", 3],
      ["http://localhost:5173/", null],
    ]);
  });

  test.each([
    {},
    { rect },
    { rect, url: "http://192.168.1.2:5173/" },
    { rect, url: "https://localhost:5173/" },
    { rect, url: "http://localhost/" },
    { rect, url: "http://localhost.example.com:5173/" },
    { rect, url: "http://localhost:5173@example.com/" },
    { rect: { ...rect, x: -1 }, url: "http://localhost:5173/" },
    { rect: { ...rect, width: Number.POSITIVE_INFINITY }, url: "http://localhost:5173/" },
    { rect: { ...rect, height: "200" }, url: "http://localhost:5173/" },
  ])("show nothing else: %j", async (request) => {
    await ask("local:preview", request);
    expect(preview.showPreview).not.toHaveBeenCalled();
    expect(preview.hidePreview).toHaveBeenCalledOnce();
  });

  test("show a browser tab by its id", async () => {
    await ask("browser:show", { id: "tab_1", rect });
    expect(tabs.show).toHaveBeenCalledWith("tab_1", rect);
    for (const request of [{ id: "a b", rect }, { id: "a".repeat(65), rect }, { id: "tab_1", rect: null }, {}])
      await ask("browser:show", request);
    expect(tabs.show).toHaveBeenCalledOnce();
    expect(tabs.hide).toHaveBeenCalledTimes(4);
    expect(await ask("browser:navigate", { id: "tab_1", input: "https://example.com/" })).toBe("https://example.com/");
    expect(await ask("browser:navigate", { id: "a b", input: "https://example.com/" })).toBe(null);
    expect(await ask("browser:navigate", { id: "tab_1", input: "file:///etc/passwd" })).toBe(null);
  });
});

test("a new task's folder is named after the first words of the message, and an error returns no folder", async () => {
  const newTaskFolder = vi.fn(async (_window: unknown, text: string) =>
    text ? { ok: true, dir: "/work/new" } : { ok: false, message: "No." },
  );
  const ask = studio({ codeWorkspace: { newTaskFolder } } as unknown as ShellServices);
  expect(await ask("local:new-task-folder", { text: "x".repeat(600) })).toBe("/work/new");
  expect(newTaskFolder.mock.lastCall?.[1]).toHaveLength(500);
  expect(await ask("local:new-task-folder", { text: 5 })).toBe(null);
});
