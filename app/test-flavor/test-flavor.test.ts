/*
 * Tests the local server with real child processes that run small generated scripts, and the key
 * store with a simple XOR as its encryption. `serverThat` writes a script to a new temporary
 * folder and creates a server for it. The child's output goes to the server's log, so the tests
 * count the `started` lines there to learn how often a process was launched.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createLocalServer } from "./local-server.ts";
import { createOpenRouterKeyStore, looksLikeOpenRouterKey } from "./openrouter-key.ts";

/**
 * Has 24 characters after the prefix, within the allowed 20 to 200.
 */
const KEY = `sk-or-${"a1_-".repeat(6)}`;

/** Creates a server program that runs `script` when it gets the start message. */
function serverThat(script: string, more: Partial<Parameters<typeof createLocalServer>[0]> = {}) {
  const dir = mkdtempSync(join(tmpdir(), "velmo-server-"));
  const logFile = join(dir, "logs/server.log");
  writeFileSync(join(dir, "package.json"), '{"type":"commonjs"}');
  // Only the start message has an effect. The open message channel keeps the process alive, and a
  // stop message is ignored, so `stop` has to kill it after the grace period.
  writeFileSync(join(dir, "run.js"), `process.on("message", (message) => { if (message.type === "start") { ${script} } });`);
  const settings = {
    dir,
    port: 47999,
    dataDir: dir,
    logFile,
    admins: ["testadmin"],
    getOpenRouterKey: () => KEY,
    isWanted: () => true,
    ...more,
  };
  return { logFile, dir, server: createLocalServer(settings) };
}
/**
 * The line is logged before the server reports that it is ready, so it is in the file as soon as
 * `start` resolves.
 */
const READY = `console.log("started " + process.pid); process.send({ type: "ready", url: "http://here" });`;
const starts = (logFile: string) => readFileSync(logFile, "utf8").match(/^started \d+$/gm)?.length ?? 0;

test.each([
  ["names its own reason", `process.send({ type: "error", message: "Port taken." })`, "Port taken.", 60_000],
  ["ends", "process.exit(7)", "The built-in server stopped while starting (exit code 7).", 60_000],
  ["never answers", "", "The built-in server did not start within 1 seconds.", 1_000],
])("the start of a server that %s fails with a sentence", async (_how, script, sentence, startTimeout) => {
  const { server } = serverThat(`${script}; setInterval(() => {}, 1000)`, { startTimeout });
  await expect(server.start()).rejects.toThrow(sentence);
  expect(server.running()).toBe(false);
});

test("starts once for simultaneous callers, sends the server its settings, and kills a server that doesn't stop", async () => {
  const { server, logFile } = serverThat(`console.log(JSON.stringify(message)); ${READY}`, { stopGrace: 300 });
  const [first, second] = await Promise.all([server.start(), server.start()]);
  // The first two calls share one launch and get the URL that the process reported. The third
  // finds a running child and gets the URL made from the port.
  expect([first.url, second.url, (await server.start()).url]).toEqual(["http://here", "http://here", "http://127.0.0.1:47999"]);
  expect(starts(logFile)).toBe(1);
  expect(readFileSync(logFile, "utf8")).toContain(`"port":47999`);
  const pid = Number(/^started (\d+)$/m.exec(readFileSync(logFile, "utf8"))![1]);
  await server.stop();
  expect(server.running()).toBe(false);
  // Signal 0 only checks that the process exists, and throws if it doesn't.
  expect(() => process.kill(pid, 0)).toThrow();
});

test("a new log begins when the old one is too large, and the old one is kept", async () => {
  const { server, logFile } = serverThat(READY);
  mkdirSync(dirname(logFile));
  // 6 MiB is over the limit of 5 MiB, so the next start renames this file to `.old`.
  writeFileSync(logFile, "why it failed\n".padEnd(6 * 1024 * 1024));
  await server.start();
  await server.stop(0);
  expect(readFileSync(logFile, "utf8")).not.toContain("why it failed");
  expect(readFileSync(`${logFile}.old`, "utf8")).toContain("why it failed");
});

test("a server restarts after each unexpected end, also after a failed start, as long as it is wanted", async () => {
  const endsSoon = `${READY} setTimeout(() => process.exit(), 100)`;
  // The first restart comes at once and all later ones after 50 ms. The process lives for about
  // 100 ms, too short to reset the backoff.
  const { server, logFile, dir } = serverThat(endsSoon, { pauses: [0, 50] });
  const unwanted = serverThat(endsSoon, { isWanted: () => false });
  await Promise.all([server.start(), unwanted.server.start()]);
  await expect.poll(() => starts(logFile), { timeout: 10_000 }).toBeGreaterThan(3);
  // Without the script, `launch` throws before it spawns a process. Each failed try must plan the
  // next one, or the server would stay away after the script is back.
  renameSync(join(dir, "run.js"), join(dir, "away.js"));
  await new Promise((resolve) => setTimeout(resolve, 500));
  const before = starts(logFile);
  renameSync(join(dir, "away.js"), join(dir, "run.js"));
  await expect.poll(() => starts(logFile), { timeout: 10_000 }).toBeGreaterThan(before);
  await server.stop();
  const atTheEnd = starts(logFile);
  await new Promise((resolve) => setTimeout(resolve, 500));
  // The stop also cancels a planned restart, so the count stays the same. The unwanted server
  // ended too, but was started just once.
  expect([starts(logFile), starts(unwanted.logFile)]).toEqual([atTheEnd, 1]);
});

test.each([
  [4, true],
  [6, false],
])("a log of %i MiB is preserved at a start: %s", async (megabytes, kept) => {
  const { server, logFile } = serverThat(READY);
  await server.start();
  await server.stop(0);
  writeFileSync(logFile, "x".repeat(megabytes * 1024 * 1024));
  await server.start();
  await server.stop(0);
  // A log of 4 MiB is continued and stays large. One of 6 MiB is moved away, and the new log holds
  // only a few lines.
  expect(statSync(logFile).size > 1024 * 1024).toBe(kept);
  expect(readFileSync(logFile, "utf8")).toMatch(/\n--- \d{4}-.*Z starting Velmo Test server on 127\.0\.0\.1:47999\n/);
});

test.each([
  [` ${KEY}\n`, true],
  [`${KEY} x`, false],
  ["sk-or-short", false],
  [`sk-${"a".repeat(40)}`, false],
  [null, false],
])("%j has the form of a key: %s", (text, shape) => expect(looksLikeOpenRouterKey(text)).toBe(shape));

test("stores the key only encrypted, and not at all without encryption", () => {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-key-")), "openrouter-key.bin");
  // Applying the same XOR twice gives the original bytes, so one function serves both directions.
  const turn = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0x5a));
  let available = false;
  const store = createOpenRouterKeyStore(file, {
    isEncryptionAvailable: () => available,
    encryptString: (text) => turn(Buffer.from(text)),
    decryptString: (bytes) => turn(bytes).toString(),
  });
  expect(() => store.set(KEY)).toThrow("This computer cannot encrypt the key for your user, so it was not saved.");
  // The form is checked before the encryption, so this message comes even while encryption is not
  // available.
  expect(() => store.set("other")).toThrow("That is not an OpenRouter API key (it should start with sk-or-).");
  expect(existsSync(file)).toBe(false);
  available = true;
  store.set(` ${KEY} `);
  expect(readFileSync(file, "utf8")).not.toContain("sk-or-");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect([store.has(), store.get()]).toEqual([true, KEY]);
  // These bytes decrypt without an error here, but not to the form of a key.
  writeFileSync(file, "another user's");
  expect(store.get()).toBeNull();
  store.clear();
  // Clearing again must not fail although the file is gone.
  store.clear();
  expect(store.has()).toBe(false);
});
