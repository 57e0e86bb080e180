/*
 * Drives a real code workspace through the actions a studio page sends, and checks the answers,
 * the dialogs and the snapshots that windows receive. Stores, folders and Git repositories are
 * real but sit in a temporary home, while the runner, windows and dialogs are fakes and the engine
 * can't be reached. Before each test a new home and workspace are made. Tests queue dialog answers
 * first, then call an action, then read what was asked or sent. Calling the start function again
 * on the same data folder stands for a restart of the application.
 */
import { execFileSync } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as settled } from "node:timers/promises";
import type { BaseWindow, MessageBoxOptions } from "electron";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { RunnerSnapshot } from "../bridge/runner-records.ts";
import type { WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { createEngineClient } from "../engine/client.ts";
import { createEngineFeed } from "../engine/events/feed.ts";
import { ChangeTracker } from "./changes/change-tracker.ts";
import { createCodeWorkspace } from "./code-workspace.ts";
import type { ProjectRunner } from "./project/runner.ts";

/** A fake runner whose state the test sets. */
class ToldRunner extends EventEmitter {
  logs = [];
  live = false;
  /**
   * Partial, because a test sets only the fields it cares about. The snapshot therefore lacks the
   * others.
   */
  state: Partial<RunnerSnapshot> = { status: "idle" };
  readonly dir: string;
  constructor(dir: string) {
    super();
    this.dir = dir;
  }
  /**
   * The folder and the empty log tail come after the spread, so they win over the same fields in a
   * state that a test sets.
   */
  snapshot = () => ({ ...this.state, dir: this.dir, logTail: [] });
  /**
   * Replaces the whole state instead of merging: after a stop, the snapshot no longer has the URL
   * that the start had set. Listeners get the new snapshot synchronously, before this returns.
   */
  tell(state: Partial<RunnerSnapshot>) {
    this.state = state;
    this.emit("state", this.snapshot());
  }
  /**
   * No process is started. The state event goes out before the promise resolves, so listeners know
   * of the run before the caller does.
   */
  start = async () => {
    this.tell({ status: "running", url: "http://127.0.0.1:5173/" });
    return this.snapshot();
  };
  stop = async () => {
    this.tell({ status: "stopped" });
    return this.snapshot();
  };
}

class Window extends EventEmitter {
  sent: [channel: string, payload: unknown][] = [];
  isDestroyed = () => false;
  /**
   * Searches from the end, so earlier updates don't matter. The cast hides that the result is
   * undefined if no state has been sent yet.
   */
  last = () => this.sent.findLast(([channel]) => channel === "ws:state")?.[1] as WorkspaceSnapshot;
}

/**
 * With no server origin and a rejected start, this client never reaches an engine. Whatever is
 * tested here has to work without one.
 */
const client = createEngineClient({
  codeServerOrigin: () => null,
  engineHeaders: () => ({}),
  ensureCodeAgent: () => Promise.reject(new Error("There is no engine.")),
});

function open() {
  // The path is resolved because the temporary folder can itself lie behind a symbolic link. The
  // workspace answers with resolved paths, so comparisons with an unresolved home would fail.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "velmo-workspace-")));
  // Can be called again for an existing folder, which is then kept, but the listed files are
  // emptied each time.
  const folder = (name: string, files: string[] = []) => {
    const dir = join(home, name);
    mkdirSync(dir, { recursive: true });
    for (const file of files) writeFileSync(join(dir, file), "");
    return dir;
  };
  const dataFolder = folder("data");
  const asked: MessageBoxOptions[] = [];
  // One queue for all three dialogs, taken in order: a number is the index of a button, a string
  // is a chosen path. Answers must be queued before the action that opens the dialog.
  const answers: (number | string | null)[] = [];
  const runners = new Map<string, ToldRunner>();
  const nothing = async () => false;
  // Every call uses the same data folder, so a second workspace reads what the first one has
  // stored.
  const start = (probeUrl = "http://127.0.0.1:9/") =>
    createCodeWorkspace({
      dataFolder,
      version: "1.2.3",
      defaultFolder: folder("Velmo Code"),
      probeUrl,
      systemOnline: () => true,
      engine: client,
      feed: createEngineFeed({ client }),
      lendTools: () => {},
      restartEngine: async () => ({ ok: true }),
      sendToStudio: (window, channel, payload) => void (window as unknown as Window).sent.push([channel, payload]),
      dialogs: {
        async ask(_window, options) {
          asked.push(options);
          // Only a missing or null answer falls back to the cancel button, as 0 is a valid index.
          // A test that queues nothing thus declines, unless the dialog has no cancel button: then
          // the result is 0.
          return (answers.shift() as number) ?? options.cancelId ?? 0;
        },
        chooseFolder: async () => answers.shift() as string | null,
        nameNewFolder: async () => answers.shift() as string | null,
      },
      showFolder: nothing,
      openExternal: nothing,
      createRunner(dir) {
        const runner = new ToldRunner(dir);
        // Keyed by the folder as the workspace passes it, which lets a test find the runner and
        // emit events on it.
        runners.set(dir, runner);
        return runner as unknown as ProjectRunner;
      },
      changes: new ChangeTracker(join(home, "change-backups"), {
        trash: nothing,
        sealing: { seal: async (bytes) => bytes, unseal: (bytes) => bytes },
        titleOf: async () => null,
      }),
      onRepo: () => {},
      drafts: { move: nothing },
    });
  const workspace = start();
  // Attaches a new fake window and binds actions to it. Attaching has to come first, since the
  // workspace throws for windows it doesn't know.
  const window = (of = workspace) => {
    const made = new Window();
    of.attach(made as unknown as BaseWindow);
    const act = (type: string, fields: object = {}) => of.act(made as unknown as BaseWindow, { type, ...fields });
    return { window: made as unknown as BaseWindow & Window, act };
  };
  return { home, dataFolder, folder, asked, answers, runners, workspace, window, start };
}

let at: ReturnType<typeof open>;
const started: ReturnType<typeof open>["workspace"][] = [];
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  at = open();
  started.push(at.workspace);
});
afterEach(async () => {
  // Taking all entries out at once leaves the list empty for the next test. The shutdown also
  // clears the timers, which would otherwise go on checking the network and folders.
  for (const workspace of started.splice(0)) await workspace.shutdown();
});

test("the agent may run a project without a prompt only with exactly the allowed commands, or if there are none", async () => {
  const previewRunAutoAllowed = (dir: string) => at.workspace.previewRunAutoAllowed(dir, false);
  const shop = at.folder("shop");
  // The dependency is declared but not installed, so at first the project still lacks its
  // packages.
  const dev = (command: string) =>
    writeFileSync(join(shop, "package.json"), JSON.stringify({ scripts: { dev: command }, dependencies: { tea: "1" } }));
  const { act } = at.window();
  at.answers.push(0);
  await act("folder:open", { dir: shop });
  dev("node shop.js");
  expect(previewRunAutoAllowed(shop)).toBe(false);
  const { fingerprint } = at.workspace.projectRun(shop, false);
  dev("node changed.js");
  // The fingerprint was taken for "node shop.js", but the file now says "node changed.js". The
  // approval must fail, or the person would allow a command they haven't seen.
  expect(await act("run:allow", { fingerprint })).toEqual({ ok: false });
  dev("node shop.js");
  expect(await act("run:allow", { fingerprint })).toEqual({ ok: true });
  expect(previewRunAutoAllowed(shop)).toBe(true);
  // Simulates that the first run has installed the packages.
  mkdirSync(join(shop, "node_modules/tea"), { recursive: true });
  writeFileSync(join(shop, "node_modules/tea/package.json"), "{}");
  // Having the packages in place must not void the approval that was given before they were
  // installed.
  expect(previewRunAutoAllowed(shop)).toBe(true);
  dev("node other.js");
  expect(previewRunAutoAllowed(shop)).toBe(false);
  // The wrapper takes only the folder, so the index that map passes can't end up as the second
  // argument. A plain page has no commands to allow, hence true; a folder that doesn't exist is
  // refused before any detection.
  expect([at.folder("page", ["index.html"]), join(at.home, "gone")].map(previewRunAutoAllowed)).toEqual([true, false]);
});

describe("opening a folder", () => {
  test("asks for a folder that was never approved, and stores only an approval", async () => {
    const { window, act } = at.window();
    const shop = at.folder("shop");
    expect(await act("folder:open", { dir: shop })).toEqual({ ok: false, cancelled: true });
    expect(at.asked[0]).toMatchObject({
      message: "Let Velmo Code work in this folder?",
      buttons: ["Allow", "Cancel"],
      defaultId: 1,
    });
    expect(existsSync(join(at.dataFolder, "workspace.json"))).toBe(false);
    // A declined folder leaves no trace, neither on disk nor in the window.
    expect(at.workspace.folderFor(window)).toBeNull();

    at.answers.push(0);
    expect(await act("folder:open", { dir: shop })).toEqual({ ok: true, dir: shop });
    const later = at.start();
    started.push(later);
    const next = at.window(later);
    // The new window has run no action yet: its folder comes from the stored state.
    expect(later.folderFor(next.window)).toBe(shop);
    expect(await next.act("folder:open", { dir: shop })).toEqual({ ok: true, dir: shop });
    // One prompt was declined and one allowed. Reopening after the restart adds none.
    expect(at.asked).toHaveLength(2);
  });

  test.each([["shop"], ["/work/../etc"], [""], [undefined]])("%j is rejected without a dialog", async (dir) => {
    const answer = await at.window().act("folder:open", { dir });
    expect(answer).toEqual({ ok: false, message: "That is not a folder path Velmo Code can use." });
    expect(at.asked).toEqual([]);
  });

  test("a folder that can't be used is never approved", async () => {
    // Even an "Allow" doesn't help here: the second dialog is the warning, and the folder stays
    // unapproved.
    at.answers.push(0);
    const answer = await at.window().act("folder:open", { dir: homedir() });
    expect(answer).toMatchObject({ ok: false, tooBroad: true });
    expect(at.asked[1]).toMatchObject({ type: "warning", message: "Velmo Code can’t use that folder" });
    expect(at.workspace.isAllowedDirectory(homedir())).toBe(false);
  });

  test("a symbolic link is resolved, as in the engine", async () => {
    const { act } = at.window();
    const shop = at.folder("disk/shop");
    symlinkSync(at.folder("disk"), join(at.home, "projects"));
    // A path, not a button index, because this answer goes to the folder chooser. Choosing a
    // folder there counts as approval, so no prompt follows.
    at.answers.push(join(at.home, "projects/shop"));
    expect(await act("folder:pick")).toEqual({ ok: true, dir: shop });
    // Both names mean the same folder, so there is no second prompt.
    expect(await act("folder:open", { dir: join(at.home, "projects/shop") })).toEqual({ ok: true, dir: shop });
    expect(at.asked).toEqual([]);
  });

  test("the file extension that a dialog adds is removed from a new project's name", async () => {
    const { act } = at.window();
    // "site.html" loses its ending and becomes "site", but the leading dot of ".hidden" doesn't
    // start an extension, so that name stays whole.
    for (const [typed, made] of [
      ["site.html", "site"],
      [".hidden", ".hidden"],
    ]) {
      at.answers.push(join(at.home, typed!));
      expect(await act("folder:new")).toEqual({ ok: true, dir: join(at.home, made!) });
    }
  });
});

describe("a folder for a new task", () => {
  test("two tasks started in the same minute get two folders", async () => {
    const { window } = at.window();
    const made = [
      await at.workspace.newTaskFolder(window, "Büro-Planer!"),
      await at.workspace.newTaskFolder(window, "buro planer"),
    ];
    const names = readdirSync(join(at.home, "Velmo Code"));
    expect(made.every((answer) => answer?.ok)).toBe(true);
    expect(names).toHaveLength(2);
    // Both titles reduce to "buro-planer", followed by date and time, so the second folder needs
    // the suffix "-2". The suffix is optional in the pattern because the minute can change between
    // the two calls.
    for (const name of names) expect(name).toMatch(/^buro-planer-\d{4}-\d\d-\d\d-\d{4}(-2)?$/);
  });

  // The leftover of a write check doesn't count as content, so that folder is accepted without a
  // dialog. The other cases cover the singular and plural wording.
  test.each([
    [[".velmo-write-check-x"], null],
    [["a"], "It already has 1 file or folder in it."],
    [["a", "b", "c"], "It already has 3 files or folders in it."],
  ])("with %j in it", async (files, said) => {
    const { window } = at.window();
    const dir = at.folder("used", files);
    // Approves directly in the store, so that the only dialog that can appear is the one about the
    // folder's content.
    at.workspace.store.approveFolder(dir);
    const answer = await at.workspace.confirmTaskFolder(window, dir);
    expect(answer.ok).toBe(said === null);
    // The count is the second paragraph of the dialog's detail text. No answer is queued, so a
    // dialog that does appear is declined.
    expect(at.asked.map(({ detail }) => detail?.split("\n\n")[1])).toEqual(said === null ? [] : [said]);
  });
});

describe("two windows on two folders", () => {
  let one: ReturnType<(typeof at)["window"]>;
  let two: typeof one;
  let shop: string;
  let blog: string;
  // Runs after the outer setup, so both windows belong to the new workspace. The two zeros allow
  // one folder each.
  beforeEach(async () => {
    [one, two, shop, blog] = [at.window(), at.window(), at.folder("shop", ["index.html"]), at.folder("blog")];
    at.answers.push(0, 0);
    await one.act("folder:open", { dir: shop });
    await two.act("folder:open", { dir: blog });
    // Updates to windows are sent later, not during the action. Waiting for one pass of the event
    // loop lets them arrive before a test looks at them.
    await settled();
  });

  test("each shows only its own run, log and preview", async () => {
    await one.act("run:start");
    at.runners.get(shop)?.emit("log", [{ stream: "stdout", line: "ready" }]);
    await settled();
    expect(one.window.last()).toMatchObject({
      folder: { dir: shop, exists: true },
      project: { kind: "static", previewable: true, runs: [] },
      runner: { status: "running" },
      phase: { current: "ready" },
      previewOpen: true,
    });
    expect(two.window.last()).toMatchObject({
      folder: { dir: blog },
      runner: null,
      phase: { current: null },
      previewOpen: false,
    });
    const others = (window: Window) => window.sent.filter(([channel]) => channel !== "ws:state");
    expect(others(one.window)).toEqual([["ws:log", { dir: shop, lines: [{ stream: "stdout", line: "ready" }] }]]);
    expect(others(two.window)).toEqual([]);
    expect(at.workspace.store.project(shop).lastRun).toMatchObject({ status: "running" });
  });

  test("many changes are combined into one update", async () => {
    for (const { window } of [one, two]) window.sent = [];
    // Toggles and closes the preview in turn, five times each. None of these ten changes may cause
    // an update of its own.
    for (let index = 0; index < 10; index++) await one.act(index % 2 ? "preview:close" : "preview:toggle");
    at.workspace.broadcast();
    await settled();
    expect([one.window.sent.length, two.window.sent.length]).toEqual([1, 1]);
    // The platform never changes, so only the snapshot that a page requests has it, and pushed
    // updates leave it out.
    expect(one.window.last()).not.toHaveProperty("platform");
    expect(at.workspace.get(one.window)).toHaveProperty("platform", process.platform);
  });

  test("a site being published stays with its folder when the window opens another one", async () => {
    const site = { workspaceId: "w", brimloId: 1, url: null };
    writeFileSync(join(shop, "index.html"), "Tea");
    expect(await two.act("site:build", { dir: shop })).toMatchObject({ ok: true });
    expect(await two.act("site:read", { dir: shop, path: "index.html" })).toMatchObject({ ok: true });
    // Without a folder, the request doesn't fall back to the one just built: this window is still
    // on the blog.
    expect(await two.act("site:read", { path: "index.html" })).toMatchObject({ ok: false });
    await two.act("site:remember", { dir: shop, site });
    expect([await one.act("site:get"), await two.act("site:get")]).toEqual([{ site }, { site: null }]);
    // Naming a folder explicitly must not get around approval, even if it has a page that could be
    // built.
    expect(await two.act("site:build", { dir: at.folder("never-chosen", ["index.html"]) })).toMatchObject({ ok: false });
  });

  test("opening a task switches the window to the task's folder, if that is approved", async () => {
    // The session is taken over even though its folder isn't approved; only the switch of folder
    // is refused.
    await two.act("session:focus", { id: "ses_1", dir: at.folder("never-chosen") });
    expect(at.workspace.get(two.window)).toMatchObject({ folder: { dir: blog }, session: { id: "ses_1", status: "idle" } });
    await two.act("session:focus", { id: "ses_2", dir: shop });
    expect(at.workspace.get(two.window)).toMatchObject({ folder: { dir: shop }, session: { id: "ses_2" } });
    // A late blur of the earlier task must not clear the task that has replaced it.
    await two.act("session:blur", { id: "ses_1" });
    expect(at.workspace.get(two.window).session).toMatchObject({ id: "ses_2" });
    await two.act("folder:open", { dir: blog });
    expect(at.workspace.get(two.window).session).toBeNull();
  });
});

test.each([
  ["nonsense", {}, { ok: false, message: "Unknown action nonsense" }],
  ["constructor", {}, { ok: false, message: "Unknown action constructor" }],
  ["run:start", {}, { ok: false, message: "Choose a project folder first." }],
  ["run:stop", {}, null],
  ["run:logs", {}, []],
  ["run:fix", {}, { ok: false, message: "There is no error to fix." }],
  ["resume", {}, { ok: false }],
  ["site:remember", { site: { workspaceId: "w", brimloId: 1 } }, { ok: false }],
  ["git:refresh", {}, null],
  ["git:push", {}, { ok: false, message: "Choose a project folder first." }],
])("%s in a window without a folder", async (type, fields, answer) => {
  // The name "constructor" is among the cases because plain objects inherit such a property. A
  // lookup that accepts inherited names would treat it as an action.
  expect(await at.window().act(type, fields)).toEqual(answer);
});

test("a push that waits for the network is sent after a restart", async () => {
  const project = at.folder("shop");
  const remote = at.folder("remote");
  const git = (dir: string, ...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: dir, encoding: "utf8" }).trim();
  git(remote, "init", "-q", "--bare");
  git(project, "init", "-q", "-b", "main");
  git(project, "commit", "-q", "--allow-empty", "-m", "One");
  git(project, "remote", "add", "origin", `file://${remote}`);
  // Written through the first workspace's store, so the second one can only learn of the push from
  // the shared data folder.
  at.workspace.store.setPendingPush(project, { attempts: 1, branch: "main", address: `file://${remote}` });
  // Port 0 picks a free port. The server answers every request, so the network check of the second
  // workspace succeeds.
  const server = createServer((_request, response) => response.end()).listen(0, "127.0.0.1");
  await once(server, "listening");
  const next = at.start(`http://127.0.0.1:${(server.address() as { port: number }).port}/`);
  started.push(next);
  // The first network check runs only 2 seconds after the start, which is longer than the default
  // wait of 1 second.
  await vi.waitFor(() => expect(next.store.pendingPush(project)).toBeNull(), 10_000);
  expect(git(remote, "log", "main", "--format=%s")).toBe("One");
  server.close();
});

test("pinned chats stay in the list while the engine doesn't respond", async () => {
  const { act } = at.window();
  await act("chats:pin", { id: "ses_1", title: "Shop", dir: at.folder("shop") });
  // Keeps the two pins from falling into the same millisecond, because the list is expected to
  // show the latest pin first.
  await new Promise((resolve) => setTimeout(resolve, 2));
  await act("chats:pin", { id: "ses_2" });
  // Without an engine, title and folder can only come from what was stored with the pin. The
  // second pin had no title, so it gets a general one.
  expect(await act("chats:list")).toMatchObject([
    { id: "ses_2", title: "Pinned chat", pinned: true, missing: true },
    { id: "ses_1", title: "Shop", pinned: true, missing: true },
  ]);
});
