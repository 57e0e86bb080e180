/*
 * Tests the connection layer directly, without the application's window, against a real SSH server
 * in the lab. Each test gets a fresh home folder, and connect() builds a store with one saved
 * server and a Connections object whose questions go to mock functions. A test changes the mock
 * answers, calls get() for a session, and then checks the session, the stored settings, the
 * questions asked and the server's log. The lab is shared, so its log is cleared before each test,
 * and opened connections are closed after it.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { HostStore } from "../../app/remote/hosts.ts";
import { Connections } from "../../app/remote/ssh/connections.ts";
import { callStopped } from "../../app/tools/call-context.ts";
import { type Account, PASSWORD, type ServerLab, startAgent, startServerLab } from "../server-lab.ts";

let lab: ServerLab;
beforeAll(async () => {
  lab = await startServerLab();
});

/** The person's home folder, with only the test's files. */
let home: string;
/**
 * An empty name gives the .ssh folder itself, and a name starting with "../" gives a file beside
 * it.
 */
const ssh = (name: string) => join(home, ".ssh", name);
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "velmo-home-"));
  mkdirSync(ssh(""), { mode: 0o700 });
  // Keys and known_hosts are looked up under this home, so the real ones of the person running the
  // tests stay out of it. The agent's address is emptied for the same reason.
  vi.stubEnv("HOME", home);
  vi.stubEnv("SSH_AUTH_SOCK", "");
  lab.clearLog();
});
const opened: Connections[] = [];
afterEach(() => {
  // splice(0) empties the list while returning its content, so the next test starts with none.
  for (const connections of opened.splice(0)) connections.closeAll();
  vi.unstubAllEnvs();
});

/**
 * Creates the private key and its .pub file and returns the private path. The options come last on
 * purpose: ssh-keygen uses the last value of a repeated option, so a caller's "-t" or "-N"
 * replaces the ed25519 type or the empty passphrase.
 */
function newKey(name: string, ...options: string[]): string {
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-C", name, "-f", ssh(name), ...options]);
  return ssh(name);
}
const authorize = (key: string) => lab.authorize(readFileSync(`${key}.pub`, "utf8"));

/** Creates connections to a server of the lab. The test answers the questions to the person. */
function connect(
  username: Account,
  { auth = { type: "password" }, idleMs = 60_000, port = lab.port, host = "127.0.0.1" } = {} as {
    auth?: object;
    idleMs?: number;
    port?: number;
    host?: string;
  },
) {
  const store = new HostStore(join(home, "remote-hosts.json"));
  const saved = store.upsert(null, { name: "Lab", host, port, username, role: "dev", auth });
  if (!saved.ok) throw new Error(saved.error);
  const { id } = saved.host;
  // By default the person accepts the host key, knows the password, has no passphrase and has
  // saved nothing. The same mocks are returned to the test, which can change the answers after the
  // connections were created.
  const person = {
    confirmNewHostKey: vi.fn((..._asked: unknown[]): unknown => true),
    getPassword: vi.fn(async (..._asked: unknown[]): Promise<string | null> => PASSWORD),
    getPassphrase: vi.fn(async (..._asked: unknown[]): Promise<string | null> => null),
    forgetPassword: vi.fn(),
    forgetPassphrase: vi.fn(),
    hasSavedPassword: vi.fn(() => false),
    savedKeys: vi.fn(() => ({ matched: [] as string[], unclaimed: [] as string[] })),
    rememberKey: vi.fn(),
  };
  const connections = new Connections({ store, idleMs, ...person });
  opened.push(connections);
  // get() acts for the person unless it is called with false. server() reads the store again on
  // each call, so it shows what connecting has changed.
  return { store, id, connections, ...person, get: (user = true) => connections.get(id, { user }), server: () => store.get(id)! };
}

test("the first connection shows the server's fingerprint, and sends nothing before it is accepted", async () => {
  const { get, confirmNewHostKey, getPassword, server } = connect("words");
  // "yes" is truthy but still counts as a refusal here, while the default answer true is accepted
  // below.
  confirmNewHostKey.mockReturnValueOnce("yes");
  await expect(get()).rejects.toThrow("was not accepted, so nothing was sent to it.");
  expect(confirmNewHostKey).toHaveBeenCalledWith(expect.objectContaining({ name: "Lab" }), lab.fingerprint(), expect.anything());
  // No password was requested, and the refused key wasn't stored.
  expect([getPassword.mock.calls.length, server().hostKey]).toEqual([0, null]);
  expect(lab.log()).not.toMatch(/Failed|Accepted|for words/);

  const session = await get();
  expect(session.fingerprint).toBe(lab.fingerprint());
  expect(server().hostKey).toMatchObject({ fingerprint: lab.fingerprint(), keyType: "ssh-ed25519" });
  expect((await session.exec("whoami")).stdout).toBe("words\n");
  // The server's log may lag behind the sign-in, so the line is awaited.
  await vi.waitFor(() => expect(lab.log()).toContain("Accepted password for words"));
});

test.each(["plain", "hashed", "another"])("a %s key in known_hosts needs no confirmation", async (kind) => {
  const other = readFileSync(`${newKey("other")}.pub`, "utf8");
  writeFileSync(ssh("known_hosts"), `[127.0.0.1]:${lab.port} ${kind === "another" ? other : lab.hostKey()}\n`);
  // ssh-keygen -H replaces the host names in the file with hashes, so the entry can't be found by
  // comparing text.
  if (kind === "hashed") execFileSync("ssh-keygen", ["-q", "-H", "-f", ssh("known_hosts")], { stdio: "ignore" });
  const { get, confirmNewHostKey, server } = connect("words");
  // The recorded key is a valid one but not the lab's. This ends in an error without asking the
  // person, and before the user name reaches the server.
  if (kind === "another") {
    await expect(get()).rejects.toThrow("on record for it (~/.ssh/known_hosts)");
    expect([server().hostKey, lab.log().includes("for words")]).toEqual([null, false]);
  } else await get();
  expect(confirmNewHostKey).not.toHaveBeenCalled();
});

test("a server with a changed host key gets no credentials", async () => {
  const { get, connections, id, getPassword, confirmNewHostKey } = connect("words");
  // The first connection stores the host key that the swapped one is compared with.
  await get();
  connections.close(id);
  await lab.swapHostKey();
  lab.clearLog();
  const asked = getPassword.mock.calls.length;
  await expect(get()).rejects.toThrow("Lab presented a different identity than before");
  expect(lab.log()).not.toMatch(/Failed|Accepted/);
  // No password was requested after the swap. The one confirmation is from the first connection,
  // so the changed key wasn't offered for approval.
  expect([getPassword.mock.calls.length - asked, confirmNewHostKey.mock.calls.length]).toEqual([0, 1]);
});

test("a valid key in the SSH agent replaces the password, and is remembered for the server", async () => {
  const key = newKey("mine");
  authorize(key);
  vi.stubEnv("SSH_AUTH_SOCK", await startAgent(key));
  // The private key file is emptied once the agent has loaded it, so the agent alone can sign with
  // this key.
  writeFileSync(key, "");
  const { get, getPassword, server } = connect("any");
  await get();
  // The server was saved with password sign-in, and the successful key changed that setting to
  // "auto".
  expect([getPassword.mock.calls.length, server().auth]).toEqual([0, { type: "auto" }]);
});

test("without any key, the error names the places that were searched", async () => {
  const { get } = connect("keys", { auth: { type: "agent" } });
  await expect(get()).rejects.toThrow("No SSH agent is running on this computer and there is no key in your .ssh folder.");
  // Started without a key, the agent answers but has nothing to offer. The same Connections object
  // is used again, so the second error also shows that the first one wasn't kept.
  vi.stubEnv("SSH_AUTH_SOCK", await startAgent());
  await expect(get()).rejects.toThrow("Your SSH agent holds no key and there is no key in your .ssh folder.");
});

test("five rejected keys need one connection, and the correct password still works", async () => {
  const names = ["id_ed25519", "id_ecdsa", "id_rsa", "one", "two"];
  // None of these keys is authorized, so each one is refused.
  for (const name of names) newKey(name);
  const { get, getPassword } = connect("any");
  await get();
  await vi.waitFor(() => expect(lab.log()).toContain("Accepted"));
  // One refusal is expected for each of the five keys. The three connections below leave one for
  // reading the host key and two for signing in, so the keys can't have used a connection each.
  expect(lab.log().match(/Failed publickey/g)).toHaveLength(5);
  // The first connection only read the host key.
  expect(lab.log().match(/Connection from/g)).toHaveLength(3);
  const [, about] = getPassword.mock.calls[0] as [unknown, { reason: string }];
  // The reason given with the password question lists what was tried before, starting with the
  // agent and then the keys by file name.
  expect(about.reason).toContain("no SSH agent is running; id_ed25519: refused by the server;");
});

test("a new key that hasn't been verified leaves all other methods available", async () => {
  // Both keys lie outside .ssh, so they are used because the settings name them and not because a
  // search finds them.
  const [former, fresh] = [newKey("../former"), newKey("../fresh")];
  const auth = { type: "auto", keyPath: fresh };
  const { get, getPassword, connections, store, id, server } = connect("any", { auth });
  await get();
  expect(getPassword.mock.calls[0]?.[1]).toEqual({ reason: expect.stringContaining("fresh: refused by the server") });
  connections.close(id);
  // Just the former key is authorized. The second get() has to pass over the refused new key and
  // sign in with formerKey, so the password question stays at the one from the first get().
  authorize(former);
  store.upsert(id, { ...server(), auth: { ...auth, formerKey: former } });
  await get();
  expect(getPassword).toHaveBeenCalledOnce();
});

test("a new key is used after it has signed in, without a question or an interruption", async () => {
  const { get, connections, store, id, server, getPassword } = connect("any");
  const first = await get();
  // From here on the password is given only while callStopped() is false, so a renewal that asks
  // from a stopped call gets null.
  getPassword.mockImplementation(async () => (callStopped() ? null : PASSWORD));
  const fresh = newKey("../fresh");
  // Saves the new key, asks for a renewal, and returns the session that is in use afterwards.
  const renewed = () => {
    store.upsert(id, { ...server(), auth: { type: "auto", keyPath: fresh } });
    connections.renew(id);
    return get();
  };
  // The server doesn't accept the new key yet, so the working session stays in place.
  expect(await renewed()).toBe(first);

  authorize(fresh);
  // The command starts on the old session before the renewal and is awaited after it. Its "done"
  // shows that replacing a session doesn't cut off what still runs on it.
  const running = first.exec("sleep 1; echo done");
  const second = await renewed();
  expect(second.key).toMatchObject({ path: fresh });
  expect([await get(), (await running).stdout]).toEqual([second, "done\n"]);
  connections.close(id);
  expect(connections.isConnected(id)).toBe(false);
  // close() forgets the connection at once, but the sessions may take a moment to end, so both are
  // awaited.
  await vi.waitFor(() => expect([first.closed, second.closed]).toEqual([true, true]));
});

test.each([
  ["a key and a password", "both" as const],
  ["keyboard-interactive", "prompts" as const],
])("a server that wants %s", async (_what, account) => {
  // The key has a standard name in .ssh, so it is found without being named in the settings.
  authorize(newKey("id_ed25519"));
  const { get, connections, id, hasSavedPassword, forgetPassword } = connect(account);
  expect((await (await get()).exec("whoami")).stdout).toBe(`${account}\n`);
  connections.close(id);
  // The saved password is tried first, but isn't sufficient.
  hasSavedPassword.mockReturnValue(true);
  await get();
  // The server wanted more than the password, which isn't the same as refusing it, so the saved
  // one must be kept.
  expect(forgetPassword).not.toHaveBeenCalled();
});

test("a wrong password is deleted", async () => {
  const { get, getPassword, forgetPassword } = connect("words");
  // Only the first answer is wrong. The last get() receives the correct password again, so a
  // failed attempt doesn't block the next one.
  getPassword.mockResolvedValueOnce("wrong");
  await expect(get()).rejects.toThrow("The server did not accept the user name and password.");
  expect(forgetPassword).toHaveBeenCalledOnce();
  await get();
});

const PKCS8 = ["-m", "PKCS8"];
test.each([
  ["OpenSSH", "ed25519", []],
  ["OpenSSH", "ecdsa", []],
  ["PEM", "rsa", ["-m", "PEM"]],
  ["PEM", "ecdsa", ["-m", "PEM"]],
  ["PKCS#8", "rsa", PKCS8],
  ["PKCS#8", "ecdsa", PKCS8],
  ["PKCS#8", "ed25519", PKCS8],
])("a locked key in %s form (%s) works after its passphrase", async (_form, type, form) => {
  const key = newKey("locked", "-t", type, "-N", "open sesame", ...form);
  authorize(key);
  const { get, connections, id, getPassphrase, forgetPassphrase } = connect("keys", { auth: { type: "key", keyPath: key } });
  // The first passphrase fails and is forgotten, and the second question says that it is a retry.
  getPassphrase.mockResolvedValueOnce("wrong").mockResolvedValueOnce("open sesame");
  await get();
  expect(getPassphrase.mock.calls.map(([, about]) => (about as { retry: boolean }).retry)).toEqual([false, true]);
  expect(forgetPassphrase).toHaveBeenCalledWith(key);
  // Just the passphrase that worked is kept with the connection. The wrong one isn't listed.
  expect(connections.secretsFor(id)).toEqual(["open sesame"]);
});

test("a passphrase is requested only for a key that the server accepts, at most three times", async () => {
  const locked = (name: string) => newKey(name, "-N", "open sesame");
  // This key isn't authorized, so its passphrase would be of no use and no question may name it.
  // The three questions are all about id_rsa, which the server accepts.
  locked("id_ed25519");
  authorize(locked("id_rsa"));
  const { get, getPassphrase } = connect("keys", { auth: { type: "auto" } });
  getPassphrase.mockResolvedValue("wrong");
  await expect(get()).rejects.toThrow();
  expect(getPassphrase.mock.calls.map(([, about]) => (about as { label: string }).label)).toEqual(Array(3).fill("id_rsa"));
});

test("a question that the person declined isn't repeated for the agent", async () => {
  const { get, getPassword } = connect("words");
  getPassword.mockResolvedValue(null);
  // The first call for the agent asks and is declined, the second fails without asking, and the
  // person's own call asks again. That makes two questions for three attempts.
  for (const user of [false, false, true]) await expect(get(user)).rejects.toThrow("A password is needed");
  expect(getPassword).toHaveBeenCalledTimes(2);
});

test("one shared connection closes when idle, unless a command is running", async () => {
  const { get, connections, id } = connect("words", { idleMs: 300 });
  // Both calls start before there is a connection, so the second has to join the attempt of the
  // first. One "Accepted" in the log confirms a single sign-in.
  const [one, two] = await Promise.all([get(), get()]);
  expect(one).toBe(two);
  await vi.waitFor(() => expect(lab.log().match(/Accepted/g)).toHaveLength(1));
  const release = connections.hold(id);
  // 500 ms is longer than the idle time of 300 ms, so the connection would be gone by now without
  // the hold.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(connections.isConnected(id)).toBe(true);
  release();
  // The command is silent for a second, over three times the idle time. A running command
  // therefore counts as use, and the idle time starts again after it.
  expect((await one.exec("sleep 1; echo done")).stdout).toBe("done\n");
  expect(connections.isConnected(id)).toBe(true);
  await vi.waitFor(() => expect(connections.isConnected(id)).toBe(false), 3_000);
  // The password is dropped together with the connection.
  expect(connections.secretsFor(id)).toEqual([]);
  await expect(one.exec("true")).rejects.toThrow("The connection to the server is closed.");
});

test("a server whose settings change during the connection attempt isn't connected, and the question about it closes", async () => {
  const { get, connections, id, confirmNewHostKey, server } = connect("words");
  // The third argument is an abort signal. The question stays open until it fires and then answers
  // true, like a person whose approval comes too late.
  const closed = (...[, , changed]: unknown[]) =>
    new Promise((resolve) => (changed as AbortSignal).addEventListener("abort", () => resolve(true)));
  confirmNewHostKey.mockImplementationOnce(closed);
  const getting = get();
  // The question must be open before close() is called, or the test wouldn't reach the case it is
  // about.
  await vi.waitFor(() => expect(confirmNewHostKey).toHaveBeenCalled());
  connections.close(id);
  await expect(getting).rejects.toThrow("The server was changed or removed while connecting. Try again.");
  // The late approval has no effect: neither the host key nor a connection is kept.
  expect([server().hostKey, connections.isConnected(id)]).toEqual([null, false]);
});

test("a command returns its output and exit code, and has a timeout", async () => {
  const session = await connect("words").get();
  // The error text is written in the background, and wait lets it finish before the exit.
  const parts = await session.exec("pwd; echo x >&2 & wait; exit 3");
  expect(parts).toMatchObject({ code: 3, signal: null, stdout: `${lab.home("words")}\n`, stderr: "x\n", truncated: false });
  // The second cat gets no input, so its stdin must be closed at once. Otherwise it would wait
  // until the timeout.
  expect((await session.exec("cat", { input: "typed" })).stdout + (await session.exec("cat; echo end")).stdout).toBe(
    "typedend\n",
  );

  let arrived = 0;
  const onData = (_stream: string, chunk: Buffer) => {
    arrived += chunk.length;
  };
  const long = await session.exec("head -c 300000 /dev/zero; seq 20000 >&2", { onData });
  // Each stream keeps at most 200,000 bytes, while onData still receives the rest. The numbers 1
  // to 20,000 take 18 + 270 + 3,600 + 45,000 + 60,006 = 108,894 bytes with their line breaks, and
  // with the 300,000 zeros that makes 408,894.
  expect([long.stdoutBuffer.length, long.truncated, long.stderr.length, arrived]).toEqual([200_000, true, 108_894, 408_894]);
  // Output is throttled to what a page can render, whether it comes in large or small pieces.
  for (const command of ["yes", "while :; do echo x; done"]) {
    const sizes: number[] = [];
    const endless = await session.exec(command, { onData: (_stream, { length }) => void sizes.push(length), timeoutMs: 1_500 });
    const sum = sizes.reduce((all, size) => all + size, 0);
    // The limits are 5,000 bytes and 0.1 pieces per millisecond. For a run of 1,500 ms that is 7.5
    // MB and 150 pieces. The minimum of 10,000 bytes keeps a command without output from passing.
    expect([sum / endless.durationMs < 5_000, sizes.length / endless.durationMs < 0.1, sum > 10_000]).toEqual([true, true, true]);
  }

  const late = await session.exec("echo begun; sleep 30", { timeoutMs: 1_500 });
  expect(late).toMatchObject({ code: null, timedOut: true, stopped: false, stdout: "begun\n" });
  // A slow transfer ends only after a time without any output.
  const idleTimeoutMs = 1_500;
  // This command takes about 2.5 seconds, longer than the limit of 1.5, but it is never silent for
  // more than about half a second.
  const slow = session.exec("for i in 1 2 3 4 5; do echo $i; sleep 0.5; done", { idleTimeoutMs });
  const silent = session.exec("echo begun; sleep 30", { idleTimeoutMs });
  // Infinity means no time limit. It can't go to a Node timer as it is, because Node would turn it
  // into 1 ms and end the command at once.
  expect(await Promise.all([slow, silent, session.exec("sleep 1", { timeoutMs: Infinity })])).toMatchObject([
    { code: 0, stdout: "1\n2\n3\n4\n5\n" },
    { code: null, timedOut: true },
    { code: 0 },
  ]);
  const stop = new AbortController();
  const stopped = session.exec("sleep 30", { signal: stop.signal });
  setTimeout(() => stop.abort(), 100);
  expect(await stopped).toMatchObject({ code: null, timedOut: false, stopped: true });
  const left = new AbortController();
  // Each command marks its start, and would create its "late" file after 3 seconds. Both are cut
  // off after about 1.5 seconds, one by its timeout and one by the signal.
  const ended = ["timed", "stopped"].map((name) =>
    session.exec(`echo > ~/${name}-begun; sleep 3; touch ~/${name}-late`, {
      ...(name === "timed" ? { timeoutMs: 1_500 } : { signal: left.signal, input: "typed" }),
    }),
  );
  setTimeout(() => left.abort(), 1_500);
  expect(await Promise.all(ended)).toMatchObject([{ timedOut: true }, { stopped: true }]);
  // Longer than the commands would have run.
  await session.exec("sleep 4");
  // No "late" file exists, so the commands really ended on the server and weren't just left
  // running.
  expect((await session.exec("cd; ls -d timed* stopped*")).stdout).toBe("stopped-begun\ntimed-begun\n");
  // This signal was aborted earlier, so the command is refused before it starts.
  await expect(session.exec("true", { signal: stop.signal })).rejects.toThrow("Stopped before the command was started.");
  // The shell kills itself here, and a command ended by a signal has no exit code.
  expect(await session.exec("kill -TERM $$")).toMatchObject({ code: null, signal: "SIGTERM" });
  // The count is back at zero, so the commands that were cut off have also been released. A
  // leftover would make the session look busy.
  expect(session.busy).toBe(0);
});

test("files and ports of the server are accessed through the same connection", async () => {
  const session = await connect("files").get();
  const files = await session.sftp();
  const folder = await new Promise((resolve, reject) =>
    files.realpath(".", (error, path) => (error ? reject(error) : resolve(path))),
  );
  expect(folder).toMatch(/files$/);
  // The forwarded port is the lab's own SSH port, so the first data to arrive is that server's
  // greeting.
  const stream = await session.forward(lab.port);
  // The file transfer and the forwarded port count as one use each until they are closed.
  expect(session.busy).toBe(2);
  const [greeting] = await once(stream, "data");
  expect(String(greeting)).toMatch(/^SSH-2.0/);
  files.end();
  stream.destroy();
  await vi.waitFor(() => expect(session.busy).toBe(0));
  // Port numbers are whole numbers from 1 to 65,535. The three values are just below the range,
  // just above it, and a fraction.
  for (const port of [0, 65_536, 80.5]) await expect(session.forward(port)).rejects.toThrow("That is not a port number.");
});
