/** Simulates GitHub's device flow, and the `gh` program, which stores the signed-in account. */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterFile } from "./test-cleanup.ts";

/** The access token that GitHub returns after the person's approval. */
export const TOKEN = "gho_ThisIsNobodysRealToken0123456789abcd";

type Reply = Record<string, unknown> | "lost" | number;

/** Starts a server for GitHub's device flow. Each poll gets the next of `answers`; the last one is repeated. */
export async function startCodePages() {
  const github = {
    base: "",
    answers: [{ error: "authorization_pending" }] as Reply[],
    device: { device_code: "dev-1", user_code: "TEAP-0T42", interval: 1, expires_in: 900 } as Record<string, unknown>,
    /** The requests so far. */
    asked: [] as { path: string; body: Record<string, unknown> }[],
    approve: () => void github.answers.splice(0, 9, { access_token: TOKEN }),
  };
  const server = createServer(async (request, response) => {
    let text = "";
    for await (const chunk of request) text += chunk;
    const path = request.url!;
    if (request.method !== "POST") return void response.end("<title>GitHub</title>");
    github.asked.push({ path, body: JSON.parse(text) });
    const answer: Reply = path.endsWith("/code")
      ? { verification_uri: `${github.base}/login/device`, ...github.device }
      : github.answers.length > 1
        ? github.answers.shift()!
        : github.answers[0]!;
    if (answer === "lost") request.socket.destroy();
    else if (typeof answer === "number") response.writeHead(answer).end("<h1>Unicorn</h1>");
    else response.end(JSON.stringify(answer));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  github.base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const stop = () => {
    server.closeAllConnections();
    server.close();
  };
  afterFile(stop);
  return Object.assign(github, { stop });
}

/** Creates a fake `gh` in its own folder. Its file "account" has the signed-in accounts, one per line, "calls" the arguments of each call. */
export function makeGh() {
  const home = mkdtempSync(join(tmpdir(), "velmo-gh-"));
  afterFile(() => rmSync(home, { recursive: true, force: true }));
  const bin = join(home, "bin");
  mkdirSync(bin);
  writeFileSync(
    join(bin, "gh"),
    `#!/bin/sh
cd '${home}'
echo "$*" >> calls
case "$*" in
  --version) echo "gh version 2.99" ;;
  "auth status"*--json*) echo "unknown flag: --json" >&2; exit 1 ;;
  "auth status"*)
    [ -e account ] || { echo "You are not logged into any GitHub hosts." >&2; exit 1; }
    [ ! -e broken ] || { echo "X github.com: authentication failed - The github.com token in hosts.yml is no longer valid." >&2; exit 1; }
    echo "github.com  Logged in to github.com as $(head -n 1 account) (hosts.yml)" >&2 ;;
  "auth login"*) cat > token; [ ! -e refuses ] || { cat refuses >&2; exit 1; }; echo ada > account ;;
  "auth logout --hostname github.com --user "*) grep -vx "$6" account > rest; mv rest account; [ -s account ] || rm account ;;
  "auth logout"*) [ "$(grep -c . account)" = 1 ] || { echo "unable to determine which account to log out of" >&2; exit 1; }; rm account ;;
  "repo create taken"*) echo "GraphQL: Name already exists on this account (createRepository)" >&2; exit 1 ;;
  "repo create"*) echo "https://github.com/ada/$3" ;;
esac
`,
  );
  chmodSync(join(bin, "gh"), 0o755);
  const file = (name: string) => join(home, name);
  return {
    /** The value for PATH. */
    path: `${bin}${delimiter}${process.env.PATH}`,
    read: (name: "calls" | "token" | "account") => (existsSync(file(name)) ? readFileSync(file(name), "utf8") : ""),
    /** "broken" makes the account unusable; "refuses" makes `gh` reject tokens with that message. */
    set: (name: "account" | "broken" | "refuses", content = "") => writeFileSync(file(name), content),
    unset: (name: "account" | "broken" | "refuses") => rmSync(file(name), { force: true }),
  };
}
