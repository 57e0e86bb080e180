import { setTimeout as pause } from "node:timers/promises";
import { stripAnsi } from "../../common/redact.ts";
import { withTimeout } from "../../common/with-timeout.ts";
import { hasKnownOwner, portsOf, takenPorts } from "../../programs/listening-ports.ts";
import { type HttpReply, httpGet } from "../../programs/ports.ts";
import { type Program, startProgram } from "../../programs/program.ts";
import { ownPages } from "./identify-project-page.ts";
import { findLocalUrl } from "./local-url.ts";

const POLL_INTERVAL_MS = 500;
/** How long, in ms, a round of the search waits for responses. A later response counts in the next round. */
const ROUND_MS = 2_000;
/** Timeout in ms for one request. A server that restarts may lose it, so another request follows. */
const REQUEST_LIMIT_MS = 30_000;
const SILENT: HttpReply = { status: 0, silent: true, type: "", body: "" };
/** How long, in ms, to wait for a better response than the first one: an app under a base path prints its own URL a little later. */
const GRACE_MS = 3_000;
/** The same for scripts that start several programs, of which the page's server is often the last. */
const LONG_GRACE_MS = 20_000;
/** After this many ms without output, all programs of a run have started. */
const ALL_QUIET_MS = 3_000;
const MAX_ADDRESSES = 12;

/** A line of output that begins with the name of a workspace's main app, as in "web:dev: http://…", "apps/web dev: …" or "[client] …". */
const MAIN_APP = /^\W*(?:[\w.-]+\/)*(?:web|app|client|frontend)(?:[: ][\w:.-]+)?\s*[:|>\]]/i;

/** Output of watchers whose server has crashed and restarts only after an edit. */
const WAITS_FOR_EDIT =
  /app crashed - waiting for file changes|waiting for (?:file )?changes before restart|^(?:Completed|Failed) running '|^\W*Build failed\.|^Application bundle generation failed|Found [1-9]\d* errors?\. Watching for file changes|^Node\.js v\d+\.\d+/im;
const CRASH_QUIET_MS = 1_200;

/** The URL of the page, or the reason why there won't be one although the command is still running. */
type Found = { url: string; status: number } | { crashed: true } | { onlyHttps: string };
export type DevServer = Program & {
  /** Searches for the page on all ports of the run's own processes. Resolves with null if the signal aborts. */
  findPage: (signal: AbortSignal) => Promise<Found | null>;
  /** Whether one of the run's own processes listens on a port. */
  listensOn: (port: number) => Promise<boolean>;
};

type Options = {
  dir: string;
  framework: string | undefined;
  bin: string;
  args: string[];
  port: number;
  env: NodeJS.ProcessEnv;
  /** The command starts several programs in parallel. */
  several: boolean;
  /** The path that the project's own configuration opens in the browser, if it isn't the root. */
  startPath: string | null;
  /** Origin of the page that the last run showed. */
  lastPage: string | undefined;
  onRawLine: (stream: "stdout" | "stderr", line: string) => void;
};

/** Starts a project's dev server. It is told the port, but may use another one. The caller must end the server. */
export function startDevServer({
  dir,
  framework,
  bin,
  args,
  port,
  env,
  several,
  startPath,
  lastPage,
  onRawLine,
}: Options): DevServer {
  // Without CI: Expo doesn't watch files if this variable is set.
  const { CI: _ci, ...own } = env;
  const before = takenPorts();
  let lastWord = Date.now();
  const printed: string[] = [];
  /** Ports that an app with a name such as "web" has printed. */
  const mainPorts = new Set<string>();
  const program = startProgram(bin, args, {
    dir,
    env: {
      ...own,
      ...(several ? {} : { PORT: String(port), WEBPACK_DEV_SERVER_BASE_PORT: String(port) }),
      BROWSER: "none",
      FORCE_COLOR: "0",
      EXPO_NO_TELEMETRY: "1",
    },
    onRawLine(stream, line) {
      onRawLine(stream, line);
      lastWord = Date.now();
      if (printed.length >= MAX_ADDRESSES || !line.includes("://")) return;
      const url = findLocalUrl(line);
      // These ports belong to Expo's bundler, not to the page.
      if (!url || /:1900[01]/.test(url) || printed.includes(url)) return;
      printed.push(url);
      if (MAIN_APP.test(stripAnsi(line))) mainPorts.add(new URL(url).port);
    },
  });

  /** Ports on which the run's own processes have listened. Listing them takes up to a second on Windows. */
  const known = new Set<number>();
  async function listPorts() {
    const ports = await portsOf(program.run);
    for (const { number } of ports) known.add(number);
    return ports;
  }
  async function listensOn(port: number) {
    if (!known.has(port)) await listPorts();
    return known.has(port);
  }

  /** Returns all URLs that may be the page, first those that the server printed. Excludes ports of other programs. */
  async function candidates(): Promise<string[]> {
    const ports = await listPorts();
    const isOwn = async (url: string) => {
      const number = Number(new URL(url).port || 80);
      if (ports.some((port) => port.number === number)) return true;
      // The port may be served from a container, whose processes are invisible: accept it if nobody used it before this run.
      return !(await before).has(number) && !(await hasKnownOwner(number));
    };
    const named: string[] = [];
    for (const url of printed) if (await isOwn(url)) named.push(url);
    const others = ports
      .filter(({ number }) => !named.some((url) => Number(new URL(url).port || 80) === number))
      // The requested port comes first.
      .sort((one, other) => Number(other.number === port) - Number(one.number === port))
      .map(({ number, onlyIpv6 }) => `http://${onlyIpv6 ? "localhost" : "127.0.0.1"}:${number}/`);
    const all = [...new Set([...named, ...others])];
    const first = startPath ? all.map((url) => new URL(startPath, url).href) : [];
    return [...new Set([...first, ...all])];
  }

  /** Ranks the apps of a workspace: first the one that the person saw last time, then the one whose name says that it has the main page. */
  function preference(url: string): number {
    const { port } = new URL(url);
    if (!several) return 0;
    return lastPage && port === new URL(lastPage).port ? 2 : mainPorts.has(port) ? 1 : 0;
  }
  const bestPreference = !several ? 0 : lastPage ? 2 : 1;

  async function findPage(signal: AbortSignal): Promise<Found | null> {
    let bestSoFar = "";
    let since = 0;
    let firstPage = "";
    let httpsSince = 0;
    let pageSince = 0;
    let own: ReturnType<typeof ownPages> | undefined;
    /** Pending requests by URL. The first response may need a long compilation, which some servers repeat for each new request. */
    const pending = new Map<string, Promise<HttpReply>>();
    async function request(url: string): Promise<Asked> {
      const reply = pending.get(url) ?? httpGet(url, REQUEST_LIMIT_MS, signal);
      pending.set(url, reply);
      const answer = await withTimeout(reply, ROUND_MS);
      // Keep a page's first good reply: requesting the page again would print log lines, and quiet output would never come.
      if (answer && pageScore(answer) !== PAGE) pending.delete(url);
      return { url, ...(answer ?? SILENT) };
    }
    while (!signal.aborted) {
      const next = pause(POLL_INTERVAL_MS, undefined, { signal }).catch(() => {});
      const addresses = await candidates();
      const asked = await Promise.all(addresses.map(request));
      if (signal.aborted) return null;
      // An error at an announced URL ranks above a page that an auxiliary program serves on a port of its own.
      const isAnnounced = (url: string) => {
        const its = new URL(url).port;
        return printed.includes(url) || Number(its) === port || new RegExp(`\\b${its}\\b`).test(program.text());
      };
      if (asked.some((answer) => pageScore(answer) === PAGE)) own ??= ownPages(dir, framework);
      const ownness = (answer: Asked) => (pageScore(answer) === PAGE && own ? own.of(answer.body) : 0);
      const rank = (answer: Asked) =>
        pageScore(answer) +
        (isAnnounced(answer.url) ? PAGE : 0) +
        2 * PAGE * ownness(answer) +
        (pageScore(answer) === PAGE ? 6 * PAGE * preference(answer.url) : 0);
      const isBesideOthers = several || new Set(addresses.map((url) => new URL(url).port)).size > 1;
      const answers = asked.filter((answer) => pageScore(answer) > 0).sort((one, other) => rank(other) - rank(one));
      const [best] = answers;
      const page = answers.find((answer) => pageScore(answer) === PAGE);
      if (page) pageSince ||= Date.now();
      // An auxiliary program may start first and show a page about itself, so wait for a page that is more certainly the project's.
      const better = Math.max(own?.best ?? 0, isBesideOthers ? 1 : 0);
      const isUncertain = page && ownness(page) < better;
      const quiet = ALL_QUIET_MS * (isUncertain ? (own?.best ?? 0) + (isBesideOthers ? 1 : 0) : 1);
      if (page && (isUncertain || preference(page.url) < bestPreference)) {
        const starts = Date.now() - Math.max(lastWord, pageSince) < quiet && Date.now() - pageSince < LONG_GRACE_MS;
        // A preferred app may compile its first page without any output.
        const compiles = asked.some(({ url, silent }) => silent && preference(url) > preference(page.url));
        if (starts || (compiles && Date.now() - pageSince < 3 * LONG_GRACE_MS)) {
          await next;
          continue;
        }
      }
      if (page) {
        // Some servers serve the complete page only at the URL that they print, and respond at other URLs slightly earlier.
        if (printed.includes(page.url) || firstPage === page.url) return { url: page.url, status: page.status };
        firstPage = page.url;
      } else if (best) {
        if (best.url !== bestSoFar) [bestSoFar, since] = [best.url, Date.now()];
        // A port that accepts connections but doesn't respond yet may be compiling its first page.
        const compiles = asked.some(({ url, silent }) => silent && isAnnounced(url));
        const isHelper = !isAnnounced(best.url) && best.status >= 400;
        const isPatient = isBesideOthers || isHelper || best.status === 503 || asked.some(({ silent }) => silent);
        const grace = compiles ? 3 * LONG_GRACE_MS : isPatient ? LONG_GRACE_MS : GRACE_MS;
        if (Date.now() - since > grace) return { url: best.url, status: best.status };
      } else if (hasCrashed(asked)) {
        return { crashed: true };
      }
      const https = printed.find((url) => url.startsWith("https:"));
      if (!best && https && asked.length && !asked.some(({ silent }) => silent)) {
        httpsSince ||= Date.now();
        if (Date.now() - httpsSince > GRACE_MS) return { onlyHttps: https };
      }
      await next;
    }
    return null;
  }

  /** Whether the server has ended while its watcher is still running and waits for an edit. */
  function hasCrashed(asked: readonly HttpReply[]): boolean {
    if (asked.length && !several) return false;
    return (
      Date.now() - lastWord > (several ? LONG_GRACE_MS / 2 : CRASH_QUIET_MS) && WAITS_FOR_EDIT.test(stripAnsi(program.text()))
    );
  }

  return { ...program, findPage, listensOn };
}

type Asked = HttpReply & { url: string };

const PAGE = 5;

/** Scores how much a response looks like the page that people are to see, and not like an API. */
function pageScore({ status, type, body }: HttpReply): number {
  if (!status || status === 426) return 0;
  if (status < 400) {
    const hasMarkup = /<(?:!doctype|html|head|body|div|main|script|h1|p)\b/i.test(body);
    return status >= 300 || (/html/i.test(type) && hasMarkup) ? PAGE : 4;
  }
  // A server error ranks above an API's "not found", because it probably comes from the page's URL.
  if (status >= 500) return status === 503 ? 1 : 3;
  return 2;
}
