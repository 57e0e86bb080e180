import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { newPerson, signIn } from "./accounts.ts";
import { agentOn } from "./agent-on-servers.ts";
import { launch } from "./launch.ts";
import { NETWORK_ADDRESS, type ServerLab, startServerLab } from "./server-lab.ts";

/** The SSH server of a test file, between `startLab` and `stopLab`. */
export let lab: ServerLab;
export async function startLab() {
  vi.stubEnv("SSH_AUTH_SOCK", "");
  lab = await startServerLab();
}
export async function stopLab() {
  await lab?.stop();
  vi.unstubAllEnvs();
}

/** The user and group id of the web server (`www-data`). */
export const WEB_SERVER_ID = 33;

/** How often a site of each name was created. */
const uses = new Map<string, number>();

/** Creates a live website in an account's home, and an agent that works there on a server marked as production. */
export function liveSite(name: string, files: Record<string, string>, more: object = {}) {
  const home = lab.home("words");
  // A retried test gets a new site.
  const use = (uses.get(name) ?? 0) + 1;
  uses.set(name, use);
  const root = join(home, use === 1 ? name : `${name}-${use}`, "public_html");
  const { uid, gid } = statSync(home);
  const put = (place: string, path: string, text: string | null, owner = uid) => {
    const file = join(place, path);
    if (text === null) return rmSync(file, { force: true });
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    for (let at = file; at !== home && at !== "/"; at = dirname(at)) chownSync(at, at === file ? owner : uid, gid);
  };
  for (const [path, text] of Object.entries(files)) put(root, path, text);
  const agent = agentOn(lab);
  const host = agent.add("words", { name, role: "production", ...more });
  const entry = () => {
    const found = agent.staging.get(host.id);
    if (!found) throw new Error("Staging is not on.");
    return found;
  };
  const listed = async () => {
    const changes = await agent.staging.changed(host);
    if (!changes.ok) throw new Error(changes.error);
    return changes;
  };
  return {
    ...agent,
    host,
    root,
    entry,
    listed,
    live: (path: string, text: string | null, owner?: number) => put(root, path, text, owner),
    /** Changes a file in the staging copy, like the person would by hand. */
    staged: (path: string, text: string | null) => put(entry().paths.dir, path, text),
    read: (path: string) => (existsSync(join(root, path)) ? readFileSync(join(root, path), "utf8") : null),
    edit: (path: string, from: string, to: string) =>
      agent.call("edit", { host: name, path: join(root, path), old_string: from, new_string: to }),
    /** Deploys all listed changes, with the person's approval. Files written by the website itself are kept. */
    async deployAll() {
      const changes = await listed();
      return { changes, done: await agent.staging.deploy(host, changes, changes.written) };
    },
  };
}

/** Starts the application with an SSH key for an account of the lab, where a website with one page is served. */
export async function launchBesideSite(text: string, env: NodeJS.ProcessEnv = {}) {
  const app = await launch({ env: { SSH_AUTH_SOCK: "", ...env } });
  onTestFinished(app.stop);
  const key = join(app.home, ".ssh/id_ed25519");
  mkdirSync(dirname(key), { mode: 0o700 });
  writeFileSync(join(app.home, ".ssh/known_hosts"), `[127.0.0.1]:${lab.port} ${lab.hostKey()}\n`);
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  lab.authorize(readFileSync(`${key}.pub`, "utf8"));
  const { uid, gid } = statSync(lab.home("keys"));
  const root = join(lab.home("keys"), "public_html");
  const file = join(root, "index.html");
  mkdirSync(root);
  writeFileSync(file, text);
  for (const path of [root, file]) chownSync(path, uid, gid);
  const site = createServer((_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end(readFileSync(file)),
  );
  await new Promise<void>((resolve) => site.listen(0, NETWORK_ADDRESS, resolve));
  onTestFinished(() => void site.close());
  const person = await newPerson(app, "ada");
  await signIn(app, person.token);
  person.end();
  return { app, key, root, file, url: `http://${NETWORK_ADDRESS}:${(site.address() as AddressInfo).port}/` };
}

/** Hides programs from the account until the returned function is called. */
export function hidePrograms(missing: string[]) {
  const bin = mkdtempSync(join(lab.home("words"), "bin-"));
  chmodSync(bin, 0o755);
  for (const from of ["/usr/bin", "/bin"]) {
    for (const program of readdirSync(from)) {
      if (!missing.some((other) => program.startsWith(other)) && !existsSync(join(bin, program)))
        symlinkSync(join(from, program), join(bin, program));
    }
  }
  const startUp = join(lab.home("words"), ".bashrc");
  writeFileSync(startUp, `export PATH=${bin}\n`);
  return () => rmSync(startUp, { force: true });
}
