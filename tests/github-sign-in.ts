/** Stands for GitHub's sign-in by code, and for `gh`, which keeps who is signed in. */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { atEnd } from "./test-cleanup.ts";

/** What GitHub hands out once the person has approved. */
export const TOKEN = "gho_ThisIsNobodysRealToken0123456789abcd";

type Reply = Record<string, unknown> | "lost" | number;

/** GitHub answers each question whether the person has approved with the next of `answers`; the last one stays. */
export async function startCodePages() {
  const github = {
    base: "",
    answers: [{ error: "authorization_pending" }] as Reply[],
    device: { device_code: "dev-1", user_code: "TEAP-0T42", interval: 1, expires_in: 900 } as Record<string, unknown>,
    /** What was asked, as path and body. */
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
  atEnd(stop);
  return Object.assign(github, { stop });
}

/** A `gh` of its own in a folder for PATH. Its file "account" says who is signed in, "calls" how it was called. */
export function makeGh() {
  const home = mkdtempSync(join(tmpdir(), "velmo-gh-"));
  atEnd(() => rmSync(home, { recursive: true, force: true }));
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
    echo "github.com  Logged in to github.com as $(cat account) (hosts.yml)" >&2 ;;
  "auth login"*) cat > token; [ ! -e refuses ] || { cat refuses >&2; exit 1; }; echo ada > account ;;
  "auth logout"*) rm -f account ;;
  "repo create taken"*) echo "GraphQL: Name already exists on this account (createRepository)" >&2; exit 1 ;;
  "repo create"*) echo "https://github.com/ada/$3" ;;
esac
`,
  );
  chmodSync(join(bin, "gh"), 0o755);
  const file = (name: string) => join(home, name);
  return {
    /** For PATH. */
    path: `${bin}${delimiter}${process.env.PATH}`,
    read: (name: "calls" | "token" | "account") => (existsSync(file(name)) ? readFileSync(file(name), "utf8") : ""),
    /** "broken" is an account that can't be used, "refuses" a `gh` that takes no token, and what it says. */
    set: (name: "account" | "broken" | "refuses", content = "") => writeFileSync(file(name), content),
    unset: (name: "account" | "broken" | "refuses") => rmSync(file(name), { force: true }),
  };
}
