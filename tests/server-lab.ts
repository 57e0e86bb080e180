/** Real SSH servers on the loopback interface, with their own accounts. */
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  chownSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { freePort, until } from "./launch.ts";
import { afterFile } from "./test-cleanup.ts";

/** The accounts and their `sshd` settings for authentication. */
const ACCOUNTS = {
  any: "",
  keys: "AuthenticationMethods publickey",
  words: "AuthenticationMethods password",
  prompts: "AuthenticationMethods keyboard-interactive",
  both: "AuthenticationMethods publickey,password",
  files: "ForceCommand internal-sftp",
  expired: "ForceCommand echo Your password has expired. >&2; exit 1",
  root: "PermitRootLogin yes",
};
export type Account = keyof typeof ACCOUNTS;
export const PASSWORD = "correct horse";

/** This computer's address in its network: unlike the loopback address, it looks like that of a website on a server. */
export const NETWORK_ADDRESS = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .find(({ family, internal }) => family === "IPv4" && !internal)?.address;

/** Newer OpenSSH versions block a client after several failed logins, which these tests cause. Turn that off. */
function penaltySetting(): string {
  const { stderr } = spawnSync("/usr/sbin/sshd", ["-V"], { encoding: "utf8" });
  return Number(/OpenSSH_(\d+\.\d+)/.exec(stderr)?.[1]) >= 9.8 ? "PerSourcePenalties no" : "";
}

export type ServerLab = {
  port: number;
  /** The account's home folder. Tests may change anything there. */
  home: (account: Account) => string;
  /** The log of `sshd` since `clearLog`. Lines may appear with a short delay. */
  log: () => string;
  clearLog: () => void;
  /** Adds an account to one of the computer's groups, for new connections. */
  join: (account: Account, group: string) => void;
  /** Adds a public key to every account. */
  authorize: (publicKey: string) => void;
  /** The host key as a line of `known_hosts`, without the host name. */
  hostKey: () => string;
  /** The host key's fingerprint as `ssh-keygen -lf` prints it. */
  fingerprint: () => string;
  /** Restarts the server with another host key. */
  swapHostKey: () => Promise<void>;
  stop: () => Promise<void>;
};

const script = (folder: string) => `
set -e
mount --bind ${folder}/etc /etc
mount -t proc proc /proc
mkdir -p /run/sshd
chpasswd < ${folder}/passwords
/usr/sbin/sshd -t -f ${folder}/sshd_config
/usr/sbin/sshd -D -f ${folder}/sshd_config -E ${folder}/log &
# Ends, and everything with it, when whoever started it is gone.
cat > /dev/null
`;

/**
 * Starts an SSH server in its own mount namespace with a copy of `/etc`, where its accounts are created. All its processes end with it.
 * Needs root, like installing `sshd`.
 */
export async function startServerLab(): Promise<ServerLab> {
  const folder = mkdtempSync(join(tmpdir(), "velmo-lab-"));
  chmodSync(folder, 0o755);
  cpSync("/etc", join(folder, "etc"), { recursive: true, verbatimSymlinks: true });
  const pam = ["auth", "account", "session"].map((kind) => `${kind} required pam_unix.so`);
  writeFileSync(join(folder, "etc/pam.d/sshd"), `${pam.join("\n")}\n`);
  const port = await freePort();
  const file = (name: string) => join(folder, name);
  const homeOf = (account: string) => join(folder, "home", account);
  // The lab's root has a home folder of its own, too.
  for (const name of ["etc/passwd", "etc/shadow"])
    writeFileSync(file(name), readFileSync(file(name), "utf8").replace(/^root:.*\n/m, ""));
  for (const [index, name] of Object.keys(ACCOUNTS).entries()) {
    const id = name === "root" ? 0 : 20_000 + index;
    const home = homeOf(name);
    mkdirSync(home, { recursive: true });
    chownSync(home, id, id);
    appendFileSync(file("etc/passwd"), `${name}:x:${id}:${id}::${home}:/bin/bash\n`);
    appendFileSync(file("etc/shadow"), `${name}:!:20000:0:99999:7:::\n`);
    appendFileSync(file("etc/group"), `${name}:x:${id}:\n`);
    appendFileSync(file("passwords"), `${name}:${PASSWORD}\n`);
  }
  writeFileSync(file("authorized_keys"), "");
  writeFileSync(
    file("sshd_config"),
    [
      `Port ${port}\nListenAddress 127.0.0.1\nHostKey ${file("host_key")}\nAuthorizedKeysFile ${file("authorized_keys")}`,
      "StrictModes no\nUsePAM yes\nKbdInteractiveAuthentication yes\nLogLevel VERBOSE\nPidFile none",
      `Subsystem sftp internal-sftp\n${penaltySetting()}`,
      ...Object.entries(ACCOUNTS).map(([name, rule]) => (rule ? `Match User ${name}\n  ${rule}` : "")),
    ].join("\n"),
  );

  let server: ChildProcess | null = null;
  let seen = 0;
  const logged = () => (existsSync(file("log")) ? readFileSync(file("log"), "utf8") : "");
  const makeKey = () => {
    for (const name of ["host_key", "host_key.pub"]) rmSync(file(name), { force: true });
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", file("host_key")]);
  };
  async function start() {
    const child = spawn("unshare", ["--mount-proc", "--pid", "--fork", "--kill-child", "sh", "-c", script(folder)]);
    server = child;
    let said = "";
    child.stderr.on("data", (chunk) => (said += chunk));
    // Wait for the log line: a test connection would appear in the log.
    const begin = seen;
    await until(() => {
      if (child.exitCode !== null) throw new Error(`The SSH server did not start: ${said}`);
      if (!logged().slice(begin).includes("Server listening")) throw new Error(`The SSH server does not listen: ${logged()}`);
    }, 60_000);
  }
  async function end() {
    const child = server;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const gone = new Promise((resolve) => child.once("exit", resolve));
    child.kill("SIGKILL");
    await gone;
  }

  async function stop() {
    await end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  afterFile(stop);

  makeKey();
  await start();
  return {
    port,
    home: homeOf,
    log: () => logged().slice(seen),
    clearLog() {
      seen = logged().length;
    },
    join(account, group) {
      const groups = readFileSync(file("etc/group"), "utf8");
      const line = new RegExp(`^${group}:.*:`, "m");
      writeFileSync(
        file("etc/group"),
        groups.replace(line, (members) => `${members}${account},`),
      );
      onTestFinished(() => writeFileSync(file("etc/group"), groups));
    },
    authorize: (publicKey) => appendFileSync(file("authorized_keys"), `${publicKey.trim()}\n`),
    hostKey: () => readFileSync(file("host_key.pub"), "utf8").split(" ").slice(0, 2).join(" "),
    fingerprint: () => execFileSync("ssh-keygen", ["-lf", file("host_key.pub")], { encoding: "utf8" }).split(" ")[1] ?? "",
    async swapHostKey() {
      await end();
      seen = logged().length;
      makeKey();
      await start();
    },
    stop,
  };
}

/** Starts an SSH agent that ends with the test. */
export async function startAgent(...keys: string[]): Promise<string> {
  const socket = join(mkdtempSync(join(tmpdir(), "velmo-agent-")), "agent");
  const agent = spawn("ssh-agent", ["-D", "-a", socket], { stdio: "ignore" });
  onTestFinished(() => void agent.kill());
  const env = { ...process.env, SSH_AUTH_SOCK: socket };
  await until(() => {
    // 2: the agent doesn't respond, though its socket may exist already.
    if (spawnSync("ssh-add", ["-l"], { env }).status === 2) throw new Error("The SSH agent did not start.");
  }, 5_000);
  for (const key of keys) execFileSync("ssh-add", ["-q", key], { env, stdio: "ignore" });
  return socket;
}
