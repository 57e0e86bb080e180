/*
 * Tests terminals through the bridge of the application's page, without their visible interface.
 * Shells start in a folder chosen in the folder dialog, and listeners in the page collect their
 * output and exits. The first test follows one shell through a reload to its exit, the second
 * checks that processes end with their terminal or the application. The second deletes the folder
 * and stops the application, so it has to stay last.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { TerminalExit } from "../../app/bridge/records.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { pickFolder } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;
/**
 * A global of the page, set by listen(). A reload discards it together with the listeners, so
 * listen() has to be called again.
 */
declare const heard: { data: { id: string; data: string; end: number }[]; exits: { id: string; exit: TerminalExit }[] };

let app: Running;
let folder: string;
const home = newHome();

/** Chooses a folder in the folder dialog: terminals start only in permitted folders. */
async function choose(dir: string) {
  mkdirSync(dir, { recursive: true });
  await pickFolder(app, dir);
}
const listen = () =>
  app.page.evaluate(() => {
    const log = { data: [] as object[], exits: [] as object[] };
    Object.assign(globalThis, { heard: log });
    velmoDesktop.local.terminal.onData((message) => log.data.push(message));
    velmoDesktop.local.terminal.onExit((message) => log.exits.push(message));
  });
const open = (dir: string, cols = 80, rows = 24) =>
  app.page.evaluate(([dir, cols, rows]) => velmoDesktop.local.terminal.open(dir, cols, rows), [dir, cols, rows] as const);
async function openShell(cols?: number, rows?: number) {
  const opened = await open(folder, cols, rows);
  if (!opened.ok) throw new Error(opened.error);
  return opened.id;
}
const type = (id: string, data: string) =>
  app.page.evaluate(([id, data]) => velmoDesktop.local.terminal.write(id, data), [id, data] as const);
const list = () => app.page.evaluate((dir) => velmoDesktop.local.terminal.list(dir), folder);
const close = (id: string) => app.page.evaluate((id) => velmoDesktop.local.terminal.close(id), id);
/**
 * Output can arrive split at any place, so the text is searched in the joined batches, not in
 * single ones.
 */
const shown = async (id: string, text: string) =>
  until(async () => {
    const batches = await app.page.evaluate((id) => heard.data.filter((message) => message.id === id), id);
    expect(batches.map(({ data }) => data).join("")).toContain(text);
    return batches;
  });
/** Processes that a terminal of this test started, found by a variable in their environment. */
const running = (mark: string) =>
  readdirSync("/proc").filter((name) => {
    try {
      // The zero byte ends the variable in the environment, so "one" wouldn't match a longer mark.
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/environ`, "utf8").includes(`MARK=${mark}\0`);
    } catch {
      // A process may have ended since the listing, or belong to somebody else; neither counts.
      return false;
    }
  });

beforeAll(async () => {
  app = await launch({ home, env: { SHELL: "/bin/bash", VELMO_SECRET_SETTING: "hidden", OWN_SETTING: "kept" } });
  folder = join(home, "shop");
  await choose(folder);
  await listen();
});

test("a shell starts in a chosen folder with the person's environment, and is restored after a reload", async () => {
  // The home folder contains the chosen one but wasn't chosen itself.
  expect(await open(home)).toEqual({
    ok: false,
    error: "That folder is not one you opened in Velmo, so a terminal cannot start there.",
  });
  const id = await openShell(100, 30);
  // The carriage return stands for Enter. The setting that must stay hidden leaves nothing between
  // the two slashes, and stty prints rows before columns, so 100 by 30 appears as "30 100".
  await type(id, "pwd; stty size; echo $OWN_SETTING/$VELMO_SECRET_SETTING/$TERM; env | grep -ci ^opencode_\r");
  const batches = await shown(id, "kept//xterm-256color\r\n0\r\n");
  const text = batches.map(({ data }) => data).join("");
  expect(text).toContain(`${folder}\r\n30 100\r\n`);
  expect(batches.at(-1)?.end).toBe(text.length);
  await app.page.evaluate((id) => velmoDesktop.local.terminal.resize(id, 120, 40), id);
  await type(id, "stty size\r");
  await shown(id, "40 120\r\n");

  // The shell calculates the number, so the echo of the typed line doesn't contain "still 42" and
  // the restored buffer must have it exactly once.
  await type(id, "echo still $((40 + 2))\r");
  await shown(id, "still 42");
  await app.page.reload();
  await listen();
  await type(id, "echo more\r");
  await shown(id, "\rmore\r\n");
  const [kept, ...others] = await list();
  expect(others).toEqual([]);
  expect(kept).toMatchObject({ id, title: "bash", exit: null });
  expect(kept?.buffer.match(/still 42/g)).toHaveLength(1);
  expect(kept?.buffer).toHaveLength(kept?.end ?? 0);

  await type(id, "exit 3\r");
  await until(async () =>
    expect(await app.page.evaluate(() => heard.exits)).toEqual([
      { id, exit: { code: 3, signal: null, reason: "The shell ended with exit code 3." } },
    ]),
  );
  // An ended terminal stays in the list with its exit code until it is closed.
  expect((await list())[0]?.exit?.code).toBe(3);
  await close(id);
  expect(await list()).toEqual([]);
});

test("processes end with their terminal, and all terminals with the application", async () => {
  const shell = await openShell();
  // One process runs in the background and one in the foreground, as both have to end.
  await type(shell, "MARK=one sleep 1000 & MARK=one sleep 1000\r");
  await until(() => expect(running("one")).toHaveLength(2));
  await close(shell);
  await until(() => expect(running("one")).toEqual([]));

  const left = await openShell();
  await type(left, "MARK=two sleep 1000\r");
  await until(() => expect(running("two")).toHaveLength(1));
  rmSync(folder, { recursive: true });
  expect(await open(folder)).toEqual({ ok: false, error: `The folder ${folder} is not there any more.` });
  // This terminal is deliberately left open: stopping the application has to end its process.
  await app.stop();
  await until(() => expect(running("two")).toEqual([]));
});
