/*
 * Runs the toolchain tools from the prompt to the installed command, against a lab that serves the
 * archives and records what was fetched. Each simulated computer has its own root folder, a list
 * of prepared clicks and a clock that a test can move. Installing changes process.env, so the
 * environment is put back before each test. Further tests cover consent that is declined or
 * cancelled, and which catalogs are accepted.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { startToolchainLab } from "../../../tests/toolchain-lab.ts";
import type { ToolchainProgress } from "../../bridge/records.ts";
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import { createToolchainTools } from "./agent-tools.ts";
import { type Catalog, loadCatalog, validateManifest } from "./catalog.ts";
import { createToolchains } from "./installer.ts";

const folder = mkdtempSync(join(tmpdir(), "velmo-toolchains-"));
/**
 * A copy, because the installer writes to process.env and a plain reference would change along
 * with it.
 */
const before = { ...process.env };
afterAll(() => {
  process.env = before;
  rmSync(folder, { recursive: true, force: true });
});
const lab = await startToolchainLab(folder);
beforeEach(() => {
  process.env = { ...before };
  // Emptied in place, since the lab keeps adding to this same array.
  lab.fetched.length = 0;
});

/**
 * Positions of the buttons in the install prompt, which is how an answer names the clicked one.
 */
const [INSTALL, CANCEL, READ] = [0, 1, 2];
const DAY = 24 * 60 * 60_000;

/** An isolated computer. `answers` are the person's clicks: a button, and whether the checkbox is ticked. */
function computer({ answers = [] as [button: number, tick?: boolean][], catalog = lab.catalog, now = () => Date.now() } = {}) {
  // The blanks in the name make every test also prove that paths with spaces work.
  const root = mkdtempSync(join(folder, "root with blanks-"));
  const asked: QuestionOptions[] = [];
  const progress: ToolchainProgress[] = [];
  const ask = vi.fn(async (question: QuestionOptions, _signal?: AbortSignal): Promise<QuestionAnswer> => {
    asked.push(question);
    // Once the prepared clicks are used up, the answer is -1, which matches no button.
    const [response, checkboxChecked = false] = answers.shift() ?? [-1];
    return { response, checkboxChecked };
  });
  const openExternal = vi.fn(async () => true);
  const log: string[] = [];
  const tools = createToolchainTools({
    root,
    catalog: async () => catalog,
    ask,
    openExternal,
    onInstalled: () => {},
    onProgress: (one) => void progress.push(one),
    log: (line) => void log.push(line),
    now,
  });
  return { root, tools, ask, asked, openExternal, progress, log };
}

test("installs missing toolchains after the licence was accepted, and their commands work immediately", async () => {
  // The clicks in order: read the licence, install without the tick, close the reminder to tick
  // the box, then install with the tick. Only the last one may start the installation.
  const { root, tools, asked, openExternal, progress } = computer({ answers: [[READ], [INSTALL], [0], [INSTALL, true]] });
  // The lab interrupts this download, so the installer has to resume it.
  lab.breaksOff.add("sdk.zip");
  // 26 characters repeated 20 times give 520, well over the 300 that the prompt shows. The leading
  // blanks must be trimmed before the cut.
  const reason = `  ${"To build your budget app. ".repeat(20)}`;
  // Two tasks request the same toolchains at the same time.
  const answers = await Promise.all([1, 2].map(() => tools.ensure(["android-sdk", "gradle"], { reason })));
  // Sorted, because either of the two calls may be the one that installs. The other waits for it
  // and then finds everything in place. Java is in the list although nobody requested it.
  expect(answers.map(({ text }) => text).sort()).toEqual([
    expect.stringMatching(/^Already installed\.\n/),
    expect.stringMatching(/^Installed Java 17 .*, Android SDK .*, Gradle 8\.14\.\n/),
  ]);
  // Four questions in total, so the second call raised none of its own. Reading the licence leads
  // back to the same prompt.
  expect(asked.map(({ message }) => message)).toEqual([
    ...Array(2).fill("Install 3 tools for Velmo Code?"),
    "Tick the box to accept the licence",
    "Install 3 tools for Velmo Code?",
  ]);
  expect(asked[0]).toMatchObject({ checkboxLabel: "I accept the Android Software Development Kit License", cancelId: CANCEL });
  expect(asked[0]!.detail!.split("\n")[0]).toBe(reason.trim().slice(0, 300));
  expect(openExternal).toHaveBeenCalledTimes(3);
  expect([progress[0]?.fraction, progress.at(-1)]).toEqual([0.01, expect.objectContaining({ active: false, fraction: 1 })]);

  // Each archive is requested once for both calls, and the interrupted one continues at byte 100
  // instead of starting over.
  expect(lab.fetched).toEqual(["jdk.tar.gz", "sdk.zip", "sdk.zip from 100", "gradle.zip"]);

  // The commands are symbolic links, and programs that were started earlier find them too.
  expect(readlinkSync(join(root, "bin/gradle"))).toBe(join(root, "gradle/8.14/bin/gradle"));
  // The running process gets the new variables too, with the bin folder first in PATH so that its
  // commands win over others of the same name.
  expect(process.env).toMatchObject({
    ANDROID_HOME: join(root, "android-sdk/cmdline-tools-16111833"),
    PATH: expect.stringMatching(new RegExp(`^${join(root, "bin")}:`)),
  });
  // execFileSync throws if the command can't be started or exits with an error, so getting past
  // this call shows that the link works.
  expect(execFileSync(join(root, "bin/keytool"), ["-help"], { stdio: "pipe" }).toString()).toBeDefined();
  expect(existsSync(join(process.env.ANDROID_HOME!, "build-tools/36.0.0/aapt2"))).toBe(true);
  // The download folder is gone after a successful installation, while .installing stays.
  expect(readdirSync(root).sort()).toEqual([
    ".installing",
    "android-sdk",
    "bin",
    "consent.json",
    "gradle",
    "installed.json",
    "jdk",
  ]);

  // A toolchain whose folder was deleted is installed again without a prompt, because the licence was accepted.
  rmSync(join(root, "gradle"), { recursive: true });
  // A call that may not prompt can still install here, and the number of questions stays at four.
  expect((await tools.ensure(["gradle"], { reason: "", interactive: false })).text).toMatch(/^Installed Gradle 8\.14\./);
  expect(asked).toHaveLength(4);
});

test("rejects a download with a wrong checksum", async () => {
  // The lab's catalog is shared by all tests, so a changed one must be a deep copy.
  const catalog = structuredClone(lab.catalog);
  Object.values(catalog.toolchains.jdk!.downloads)[0]!.sha256 = "0".repeat(64);
  const { root, tools } = computer({ answers: [[INSTALL]], catalog });
  const { isError, text } = await tools.ensure(["jdk"], { reason: "" });
  expect([isError, text]).toEqual([true, expect.stringMatching(/^Installing failed: \S+jdk\.tar\.gz is not the file/)]);
  // readdirSync throws for a missing folder, so both must exist and be empty: neither the rejected
  // archive nor a half-unpacked one is left behind.
  expect([".installing", ".downloads"].flatMap((name) => readdirSync(join(root, name)))).toEqual([]);
  expect(existsSync(join(root, "jdk"))).toBe(false);
});

test("installs an archive of unknown size, also if its download was complete before", async () => {
  const catalog = structuredClone(lab.catalog);
  const download = Object.values(catalog.toolchains.gradle!.downloads)[0]!;
  delete download.size;
  const { root, tools, asked } = computer({ answers: [[INSTALL], [INSTALL]], catalog });
  // Java goes first so that the second prompt is about Gradle alone.
  await tools.ensure(["jdk"], { reason: "" });
  // An earlier installation was stopped between the download and unpacking.
  mkdirSync(join(root, ".downloads"));
  // Downloads are stored under their digest, which is how the installer recognises a complete file
  // without knowing its size.
  writeFileSync(join(root, ".downloads", download.sha256!), lab.archives.get("gradle.zip")!);
  expect((await tools.ensure(["gradle"], { reason: "" })).text).toMatch(/^Installed Gradle 8\.14\./);
  // The prompt shows the size on disk.
  expect(asked[1]!.detail).toContain("Gradle 8.14 — 145 MB — ");
});

test("the shipped catalog has a digest for every archive, so all toolchains can be installed", () => {
  const shipped = validateManifest(JSON.parse(readFileSync(join(import.meta.dirname, "catalog.json"), "utf8")));
  for (const platform of ["darwin-arm64", "darwin-x64", "linux-x64", "win32-x64"]) {
    // Passing the platform lets one computer check the catalog for all four.
    const status = createToolchains({ root: folder, manifest: shipped, platform }).status();
    // Collects the toolchains that are unavailable or have no size, so a failure names them.
    expect(status.filter(({ available, size }) => !available || !size)).toEqual([]);
  }
});

test("doesn't prompt again for a week for the declined set, but for a part of it", async () => {
  // The clock reads this variable at each call, so raising it moves the simulated computer
  // forward.
  let now = Date.parse("2027-01-10T12:00:00Z");
  const { tools, asked, root } = computer({ answers: [[CANCEL], [INSTALL], [CANCEL], [CANCEL]], now: () => now });
  const ensure = async (names: string[], options = {}) => (await tools.ensure(names, { reason: "", ...options })).text;
  const MOBILE = ["jdk", "android-sdk", "node"];
  expect(await ensure(MOBILE)).toMatch(/^The user chose not to install them\./);
  // Node was part of the declined set, but asking for it alone is a different question and prompts
  // at once.
  expect(await ensure(["node"])).toMatch(/^Installed Node/);
  // One millisecond before the week ends, the refusal still holds and no third question appears.
  now += 7 * DAY - 1;
  expect(await ensure(MOBILE)).toMatch(/\(on 2027-01-10\)\. Velmo will not ask again before 2027-01-17/);
  expect(asked).toHaveLength(2);
  // askAgain overrides the refusal. The person declines once more, and the week starts again from
  // this moment.
  await ensure(MOBILE, { askAgain: true });
  // Now exactly a full week has passed, which is enough to ask again.
  now += 7 * DAY;
  // Calls that may not prompt only report what is missing. They neither ask nor use up one of the
  // prepared clicks.
  expect(await ensure(["jdk"], { interactive: false })).toMatch(/^Java 17 \(Eclipse Temurin\) is not installed yet\./);
  expect(await ensure(MOBILE, { interactive: false })).toMatch(/ are not installed yet\./);
  await ensure(MOBILE);
  // The four questions are the first set, Node alone, the askAgain call and the one after the
  // second week.
  expect(asked).toHaveLength(4);
  // Node is absent from the stored refusals, because it was installed in between.
  expect(Object.keys(JSON.parse(readFileSync(join(root, "consent.json"), "utf8")).declined)).toEqual(["jdk", "android-sdk"]);
});

test("a cancelled call returns immediately and doesn't count as declined", async () => {
  const { tools, ask, root } = computer();
  // Keeps the question open until its signal is aborted, then answers with the cancel button, just
  // as a real refusal would. The tools must tell the two apart by the signal.
  ask.mockImplementationOnce(
    (_question, signal) =>
      new Promise((resolve) => signal?.addEventListener("abort", () => resolve({ response: CANCEL, checkboxChecked: false }))),
  );
  const [one, other] = [new AbortController(), new AbortController()];
  const open = tools.ensure(["node"], { reason: "", signal: one.signal });
  // The second call may start only when the first question is open, otherwise it wouldn't have to
  // wait behind it.
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  const waiting = tools.ensure(["jdk"], { reason: "", signal: other.signal });
  other.abort();
  // The first question is still unanswered here, so this would hang if a cancelled call kept
  // waiting for its turn.
  expect((await waiting).text).toMatch(/^Stopped/);
  one.abort();
  expect((await open).text).toMatch(/^Stopped/);
  ask.mockResolvedValueOnce({ response: INSTALL, checkboxChecked: false });
  // Had the abort been stored as a refusal, this call would return without a prompt and Node
  // wouldn't be installed.
  expect((await tools.ensure(["node"], { reason: "" })).isError).toBe(false);
  expect(existsSync(join(root, "jdk"))).toBe(false);
});

test.each<[string, (catalog: Catalog) => void]>([
  [
    "an archive from an unknown host",
    ({ toolchains }) => (toolchains.node!.downloads["linux-x64"]!.url = "https://evil.example/dist/node.zip"),
  ],
  [
    "an archive from another account on a shared host",
    ({ toolchains }) => (toolchains.jdk!.downloads["linux-x64"]!.url = "https://github.com/mallory/x/jdk.tar.gz"),
  ],
  ["an additional command", ({ toolchains }) => (toolchains.node!.bins.git = "bin/git")],
  ["an additional environment variable", ({ toolchains }) => (toolchains.node!.env.NODE_OPTIONS = "{home}/x")],
  ["a path that leads out of its folder", ({ toolchains }) => (toolchains.node!.bins.node = "../../../bin/sh")],
  [
    "an archive over HTTP",
    ({ toolchains }) => (toolchains.node!.downloads["linux-x64"]!.url = "http://nodejs.org/dist/node.zip"),
  ],
])("rejects a served catalog with %s", (_what, change) => {
  const shipped: Catalog = JSON.parse(readFileSync(join(import.meta.dirname, "catalog.json"), "utf8"));
  // The unchanged copy must pass first. That ties the error below to the one field that the case
  // changes.
  expect(validateManifest(structuredClone(shipped), { shipped })).toEqual(shipped);
  const served = structuredClone(shipped);
  change(served);
  expect(() => validateManifest(served, { shipped })).toThrow("the catalog is not valid");
});

test("uses the server's catalog if it is valid and newer", async () => {
  const { catalog } = lab;
  const shippedFile = join(import.meta.dirname, "catalog.json");
  // Valid in every other respect, so only its age can make the loader prefer the shipped catalog.
  const older = { ...catalog, generatedAt: "2020-01-01T00:00:00Z" };
  const log: string[] = [];
  // In order: a newer catalog, an older one, a page that isn't JSON, and no file at all.
  const answers = [JSON.stringify(catalog), JSON.stringify(older), "<html>", null];
  const used = [];
  for (const body of answers) {
    if (body === null) lab.archives.delete("downloads/toolchains.json");
    else lab.archives.set("downloads/toolchains.json", Buffer.from(body));
    // The lab's archive addresses share its origin, so the loader asks the lab for the catalog
    // too.
    const appUrl = new URL(Object.values(catalog.toolchains.jdk!.downloads)[0]!.url).origin;
    used.push((await loadCatalog({ shippedFile, appUrl, log: (line) => void log.push(line), loopback: true })).generatedAt);
  }
  // Only the first answer is used. The other three fall back to the shipped catalog, whose own
  // date is expected here and has to change with it.
  expect(used).toEqual([catalog.generatedAt, ...Array(3).fill("2026-11-17T12:19:40.703Z")]);
  // All four loads together write a single line.
  expect(log).toEqual([expect.stringContaining("toolchain catalog from")]);
});
