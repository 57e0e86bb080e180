/** A server in place of github.com, with real repositories. */
import { execFileSync, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterFile } from "./test-cleanup.ts";

export async function startGitHub() {
  const home = mkdtempSync(join(tmpdir(), "velmo-github-"));
  afterFile(() => rmSync(home, { recursive: true, force: true }));
  const repositories = join(home, "repositories");
  /** Method and URL of each request. */
  const requests: string[] = [];

  const server = createServer((request, response) => {
    // Requests to a proxy have an absolute URL.
    const url = request.url!.replace("http://github.com", "");
    requests.push(`${request.method} ${url}`);
    if (url.startsWith("/acme/private")) {
      response.writeHead(401, { "www-authenticate": 'Basic realm="GitHub"' }).end();
    } else if (!url.startsWith("/acme/endless")) serve(request, response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  afterFile(() => {
    server.closeAllConnections();
    server.close();
  });

  /** `git http-backend` is a CGI program, started for each request. */
  function serve(request: IncomingMessage, response: ServerResponse) {
    const { pathname, search } = new URL(request.url!, "http://github");
    const program = spawn("git", ["http-backend"], {
      env: {
        PATH: process.env.PATH,
        GIT_PROJECT_ROOT: repositories,
        GIT_HTTP_EXPORT_ALL: "1",
        GIT_PROTOCOL: String(request.headers["git-protocol"] ?? ""),
        REQUEST_METHOD: request.method,
        // Repository names on GitHub are case-insensitive.
        PATH_INFO: pathname.toLowerCase(),
        QUERY_STRING: search.slice(1),
        CONTENT_TYPE: request.headers["content-type"],
        HTTP_CONTENT_ENCODING: request.headers["content-encoding"],
      },
      stdio: ["pipe", "pipe", "ignore"],
    });
    request.pipe(program.stdin);
    const chunks: Buffer[] = [];
    program.stdout.on("data", (chunk) => chunks.push(chunk));
    program.once("close", () => {
      const answer = Buffer.concat(chunks);
      const end = answer.indexOf("\r\n\r\n");
      const headers = answer
        .toString("latin1", 0, end)
        .split("\r\n")
        .map((line) => line.split(": ") as [string, string]);
      const { Status: status = "200", ...others } = Object.fromEntries(headers);
      response.writeHead(Number.parseInt(status, 10), others).end(answer.subarray(end + 4));
    });
  }

  const settings = join(home, "gitconfig");
  const config = (more = "") =>
    writeFileSync(settings, `[url "http://127.0.0.1:${port}/"]\n\tinsteadOf = https://github.com/\n${more}`);
  config();

  return {
    home,
    /** The value for Git's `http.proxy`, for tests whose remote must keep its real URL. That URL must then begin with "http:". */
    proxy: `http://127.0.0.1:${port}`,
    requests,
    /** The value for `GIT_CONFIG_GLOBAL`: Git settings that redirect GitHub's URLs to this server. */
    settings,
    /** Adds Git settings to that file. */
    config,
    /** Adds a commit to a repository such as "acme/web", and returns its id. `prepare` runs Git there first. */
    commit(
      name: string,
      files: Record<string, string | Buffer>,
      prepare = (_git: (...args: string[]) => string, _dir: string) => {},
    ) {
      const dir = join(repositories, `${name}.git`);
      mkdirSync(dir, { recursive: true });
      const who = ["-c", "user.name=Grace", "-c", "user.email=grace@example.com"];
      const env = { PATH: process.env.PATH };
      const git = (...args: string[]) =>
        execFileSync("git", [...who, ...args], { cwd: dir, env, encoding: "utf8", stdio: "pipe" }).trim();
      git("init", "-q", "-b", "main");
      for (const [path, content] of Object.entries(files)) {
        mkdirSync(dirname(join(dir, path)), { recursive: true });
        writeFileSync(join(dir, path), content);
      }
      git("add", "-A");
      prepare(git, dir);
      git("commit", "-q", "-m", "Work", "--allow-empty");
      return git("rev-parse", "HEAD");
    },
  };
}
