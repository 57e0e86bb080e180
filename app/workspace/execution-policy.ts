/** Bounds on commands and messages, and the words for the engine's storage failures. No state, no windows. */
import { win32 } from "node:path";

export const DEFAULT_COMMAND_TIMEOUT_MS = 120_000;
const INSTALL_TIMEOUT_MS = 600_000;
const BUILD_TIMEOUT_MS = 2_400_000;
const LARGE_TEST_TIMEOUT_MS = 600_000;

/** Windows' own tools are started from here by their full path, never from the PATH. */
export const SYSTEM32 = win32.join(process.env.SystemRoot || process.env.windir || "C:\\Windows", "System32");
export const TASKKILL = win32.join(SYSTEM32, "taskkill.exe");

const NOT_A_FILE =
  /^(?:(?:next|node|nuxt|vue|react|express|nest|deno|svelte|solid|ember|backbone|angular|alpine|preact|three|d3|chart|p5|socket\.io|electron|gatsby|remix|astro|pixi|phaser|koa|meteor|redwood|blitz|qwik|lit|mithril|htmx)\.js|e\.g|i\.e)$/i;
// Requests may carry megabytes of pasted text: each of these passes over it once.
const WEB_ADDRESS = /\b[a-z][\w+.-]{0,40}:\/\/\S+/gi;
const PATH_LIKE = /(?:\b[a-z]:)?[\w./\\-]+/gi;
const UP_TO_EXTENSION = /^.+\.[a-z][\w.-]*/i;

const NEW_THING = [
  /\b(?:build|create|make|scaffold|generate|bootstrap|set\s*up|spin\s*up|start|init|initiali[sz]e|develop|code|write)\s+(?:(?:me|us)\s+)?(?:a|an|new|my|our|the\s+new)\b.{0,80}?\b(?:(?:app|application|site|website|web\s?app|project|dashboard|landing page|game|platform|clone|portfolio|store|shop|backend|frontend|api|server|extension|monorepo)s?|saas)\b/i,
  /\bscaffold(?:ing)?\b/i,
  /\bfrom scratch\b/i,
  /\bboilerplate\b/i,
  /\bfull[ -]?stack\b/i,
  /\bnew (?:app|application|project|site|website)\b/i,
  /\bmulti(?:ple)?[-\s]+(?:component|page|screen|file)s?\b/i,
];
const BROAD =
  /\b(?:audit|architecture|architectural|entire|whole repo|codebase|all files|every file|multi-directory|investigate|research)\b/i;
const SYMBOL = /\b(?:function|class|method|symbol|error|stack trace|TypeError|ReferenceError|ENOENT|SQLITE_[a-z_]+)\b/i;
const SMALL = /\b(?:one|single|small|specific|rename|change)\b/i;

export type TaskRoute = { kind: "direct" | "investigate"; paths: string[] };

/** Whether a request is a narrow edit of one or two named files, or needs a look around first. */
export function taskRoute(request: unknown): TaskRoute {
  const text = String(request ?? "");
  const words = (text.replace(WEB_ADDRESS, " ").match(PATH_LIKE) ?? []).flatMap((word) => UP_TO_EXTENSION.exec(word) ?? []);
  const paths = [...new Set(words.map((word) => word.replace(/\.+$/, "")).filter((word) => !NOT_A_FILE.test(word)))];
  const broad = BROAD.test(text) || NEW_THING.some((rule) => rule.test(text));
  const scoped = !broad && (paths.length ? paths.length <= 2 : SYMBOL.test(text) && SMALL.test(text));
  return { kind: scoped ? "direct" : "investigate", paths };
}

const TIMEOUTS: [RegExp, number][] = [
  [/\binstall\b|\b(?:npm|pnpm|yarn|bun)(?:\.cmd)?\s+(?:ci|i|add)\b/i, INSTALL_TIMEOUT_MS],
  [/\b(?:build|gradle|expo prebuild)\b/i, BUILD_TIMEOUT_MS],
  [/\b(?:test|vitest|jest|playwright)\b/i, LARGE_TEST_TIMEOUT_MS],
];

/** How long a command may run: what was asked for, else what its kind of work needs. */
export function commandTimeout(command: string, explicit?: number): number {
  if (typeof explicit === "number" && Number.isFinite(explicit) && explicit > 0) return explicit;
  return TIMEOUTS.find(([rule]) => rule.test(command))?.[1] ?? DEFAULT_COMMAND_TIMEOUT_MS;
}

/** On Windows these programs are scripts, which only a shell can start. */
export function needsWindowsShell(program: string): boolean {
  return /^(?:npm|pnpm|pnpx|yarn|npx|corepack)(?:\.cmd)?$|\.(?:cmd|bat)$/i.test(program);
}

export type Bounded = { text: string; truncated: boolean; bytes: number; lines: number };

/** Keeps the beginning and the end of a long text, says between them what is missing, and splits no character. */
export function boundOutput(value: unknown, { limit = 200_000, head = 80_000, noun = "output" } = {}): Bounded {
  const bytes =
    value instanceof Uint8Array
      ? Buffer.from(value.buffer, value.byteOffset, value.byteLength)
      : Buffer.from(String(value ?? ""));
  const whole = bytes.toString("utf8");
  const lines = whole.split(/\r?\n/).length;
  if (bytes.length <= limit) return { text: whole, truncated: false, bytes: bytes.length, lines };
  const continues = (at: number) => ((bytes[at] ?? 0) & 0xc0) === 0x80;
  const headLength = Math.min(head, Math.floor(limit / 2));
  let end = headLength;
  while (end > 0 && continues(end)) end--;
  let start = Math.max(0, bytes.length - Math.max(1, limit - headLength));
  while (start < bytes.length && continues(start)) start++;
  const notice = [
    "",
    "",
    `Original ${noun}: ${bytes.length} bytes / ${lines} lines`,
    `Preserved: first ${end} bytes + last ${bytes.length - start} bytes`,
    "[Middle section omitted]",
    "",
    "",
  ].join("\n");
  const text = bytes.toString("utf8", 0, end) + notice + bytes.toString("utf8", start);
  return { text, truncated: true, bytes: bytes.length, lines };
}

/** A message for the engine whose long texts are cut, so that none is too large to be stored. */
export function boundSessionPayload<Body>(body: Body, limit = 200_000): Body {
  const parts = (body as { parts?: unknown } | null | undefined)?.parts;
  if (!Array.isArray(parts)) return body;
  const noun = "message (shortened before sending)";
  return {
    ...body,
    parts: parts.map((part) =>
      part?.type === "text" && typeof part.text === "string"
        ? { ...part, text: boundOutput(part.text, { limit, noun }).text }
        : part,
    ),
  };
}

type Details = { name?: string; code?: string; message?: string };

/** What to tell the person when the engine cannot store its data; null when the failure is another one. */
export function formatSessionStorageError(error: unknown): string | null {
  const { code, name, message, data } = (error ?? {}) as Details & { data?: Details };
  const text = [code, name, message ?? (typeof error === "object" ? "" : error), data?.code, data?.message].join(" ");
  if (/SQLITE_FULL|ENOSPC|no space left|database or disk is full/i.test(text)) {
    return "Unable to save session data. Your disk may be full. Free up some space before continuing.";
  }
  if (/SQLITE_BUSY|database is locked/i.test(text)) {
    return "Unable to save session data right now because it is busy. Please continue; Velmo will try again on the next update.";
  }
  return null;
}

export type EngineHttpError = Error & { status: number; data?: Details };

/** The error of a failed engine call. Of the engine's answer it keeps three short details and nothing else. */
export async function engineHttpError(answer: Response, what: string): Promise<EngineHttpError> {
  let data: Details | undefined;
  try {
    const body = JSON.parse(await answer.text());
    const error = body?.error ?? body;
    const short = (value: unknown) => (typeof value === "string" ? value.slice(0, 300) : undefined);
    data = {
      name: short(error?.name),
      code: short(error?.code ?? error?.data?.code),
      message: short(error?.data?.message ?? error?.message),
    };
  } catch {
    // A proxy's page or an empty answer says nothing more than the status.
  }
  const details = [data?.name, data?.code, data?.message].filter(Boolean).join(": ");
  const error = new Error(`${what} answered ${answer.status}${details ? ` (${details})` : ""}`);
  return Object.assign(error, { status: answer.status }, data && { data });
}

/** Runs a write whose storage failure must not end the caller's work. Every other failure is thrown on. */
export async function persistSession<Value>(
  write: () => Promise<Value>,
  { onError }: { onError?: (sentence: string) => void } = {},
): Promise<{ ok: true; value: Value } | { ok: false; error: string }> {
  try {
    return { ok: true, value: await write() };
  } catch (failure) {
    const error = formatSessionStorageError(failure);
    if (!error) throw failure;
    onError?.(error);
    return { ok: false, error };
  }
}
