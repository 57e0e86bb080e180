/** Finds the cause of a failure in a command's output, and words it as one sentence for the person. */
import type { OutputCategory, RunFailure, RunStage } from "../../bridge/runner-records.ts";
import { stripAnsi } from "../../common/redact.ts";

/** A line that contains an error, such as `TypeError: x is not a function`. */
const ERROR_LINE =
  /(?:^|[\s⨯✘\]])((?:[A-Z]\w*)?(?:Error|Exception)(?: \[\w+\])?: ?\S.*)|✘ \[ERROR\] (.+)|(?:Error when evaluating SSR module \S+|Internal server error:) (?:\S*[\\/])?(.+)|^(Module not found: (?!Error).+)/;
/** Errors that continue after the quoted code: their first line contains only a location, or ends with a colon. */
const GOES_ON = /^(\w+: )\S*[\\/]\S+:\d+$|:$/;
const CODE = /^\s*(?:>*\s*\d+\s*\|.*)?$/;
const MAX = 200;

export const truncate = (text: string) => (text.length > MAX ? `${text.slice(0, MAX - 1)}…` : text);

/** Returns the first error in the output, or with `latest` the last one. */
export function errorLine(lines: readonly string[], latest = false): string | undefined {
  const places = [...lines.keys()];
  for (const place of latest ? places.reverse() : places) {
    const found = ERROR_LINE.exec(lines[place]!)?.slice(1).find(Boolean);
    if (!found || /^Error: Command failed/.test(found)) continue;
    const told = found.replace(/^Error(?: \[\w+\])?: /, "").trim();
    const start = GOES_ON.exec(told);
    const rest = start && lines.slice(place + 1).find((line) => !CODE.test(line));
    return truncate(rest ? `${start[1] ?? `${told} `}${rest.trim()}` : told);
  }
  return undefined;
}

/** Lines that package managers print around a script's own output. */
const AROUND_SCRIPT =
  /^\s*(?:npm (?:notice|warn|error|ERR!)|[>$] | ?ELIFECYCLE|error Command failed|info Visit https:\/\/yarnpkg)|^\W*$/i;

const lastWord = (lines: readonly string[]) => {
  const line = lines.findLast((line) => !AROUND_SCRIPT.test(line));
  return line && truncate(line.trim());
};

/** Returns the lines around the last error, because many warnings may follow it. Without an error, returns the last lines. */
export function aroundError(lines: readonly string[]): readonly string[] {
  const at = lines.findLastIndex((line) => errorLine([line]));
  return at < 0 ? lines.slice(-15) : lines.slice(Math.max(0, at - 4)).slice(0, 15);
}

type Rule = { sign: RegExp; say: (found: string) => string };

/** How tools report that they need another version of Node.js. */
const OTHER_NODE: Rule[] = [
  /Node\.js version ([\dv][^\n]*?)\. Please upgrade/,
  /Node\.js version "([^"\n]+)" is required/,
  /minimum Node\.js version of (v[\d.]*\d)/,
  /Node\.js v[\d.]+ is not supported by[^\n]*\n[^"\n]*"([^"\n]+)"/,
  /engine "node" is incompatible[^\n]*? Expected version "([^"\n]+)"/,
  /UNSUPPORTED_ENGINE[^"]*?Expected version: ([^\n]+)/,
].map((sign) => ({
  sign,
  say: (version) => `The app needs another version of Node.js than this computer has: ${version}.`,
}));
/** Errors caused by features that this version of Node.js doesn't have yet. */
const OLD_NODE: Rule = {
  sign: /(?:requested module 'node:\w+' does not provide an export|crypto\.hash is not a function|No such built-in module: node:)[\s\S]*?^Node\.js (v[\d.]+)/m,
  say: (version) => `The app needs a newer version of Node.js than this computer has (${version}).`,
};
const INSTALL: Rule[] = [
  ...OTHER_NODE,
  {
    sign: /required: \{ name: 'node', version: '([^']+)'|EBADENGINE[\s\S]*?Required: \{"node":"([^"]+)"/,
    say: (version) =>
      `The project needs another version of Node.js (${version}) than this computer has (${process.versions.node}).`,
  },
  {
    // npm lists the compatible packages before this line.
    sign: /Could not resolve dependency:\s+(?:npm \S+ )?peer (\S+@"[^"]+" from \S+)|^(?![\s\S]*Could not resolve)[\s\S]*?peer (\S+@"[^"]+" from \S+)/,
    say: (pair) => `The project's packages don't fit together (${pair.replaceAll('"', "")}), so they can't be installed.`,
  },
  {
    sign: /No matching version found for (\S+?)\.?\s/,
    say: (name) => `The project asks for ${name}, and there is no such version.`,
  },
  {
    sign: /'([^\s']+)' (?:is not in this registry|could not be found)|ERR_PNPM_FETCH_404[\s\S]*?\/([^/\s]+): Not Found/,
    say: (name) => `The project asks for the package ${name}, which does not exist.`,
  },
];
const START: Rule[] = [
  ...OTHER_NODE,
  OLD_NODE,
  {
    sign: /Cannot find (?:module|package) '([^'./][^']*)'|No module named '?([\w.]+)/,
    say: (name) => `The app needs the package ${name}, which is not installed.`,
  },
  { sign: /Cannot find module '([^']+)'/, say: (name) => `The app needs the file ${name}, which is not there.` },
  {
    sign: /(?:Failed to resolve import "|Can't resolve ')([^"']+)["']/,
    say: (name) => `The app imports ${name}, which is not there.`,
  },
];
const PORT: Rule = {
  sign: /EADDRINUSE[^\n]*?:(\d{2,5})\b|[Pp]ort (\d{2,5}) is (?:already )?in use/,
  say: (port) => `Port ${port} is already in use by another program.`,
};

const canBeDecoded = (path: string) => {
  try {
    return Boolean(decodeURI(path));
  } catch {
    return false;
  }
};

/** Errors of dev servers that read "#" or "?" in the folder's name as the end of a URL path, and so don't find their own files. */
const CUT_OFF = /\/@vite\/client was not found|Cannot resolve entry module vite\.config/;

/** Returns the character in the folder's name that caused the error, or undefined if the error would happen in any folder. */
function signInName(dir: string, text: string, printed: string): string | undefined {
  if (/URI malformed/.test(printed) && !canBeDecoded(dir)) return "%";
  const sign = /[#?]/.exec(dir)?.[0];
  if (!sign || CUT_OFF.test(text)) return sign;
  const cut = dir.slice(0, dir.indexOf(sign));
  const rests = text.split(cut).slice(1);
  return !/[\\/]$/.test(cut) && rests.some((rest) => /^(?:['"`)\\/\s]|$)/.test(rest)) ? sign : undefined;
}

/**
 * Detects errors caused by a folder name that dev servers misread as a part of a URL. They then serve the code unbuilt or not at all, and
 * later errors blame code that is correct. `text`: the failure. `printed`: all output of the server.
 */
export function folderCause(
  { category }: Pick<RunFailure, "category">,
  dir: string,
  text: string,
  printed: string,
): Pick<RunFailure, "category" | "summary" | "advice"> | undefined {
  if (!["build", "missing-module", "bad-answer", "unknown"].includes(category)) return undefined;
  const sign = signInName(dir, stripAnsi(text), printed);
  const folder = sign && dir.split(/[\\/]/).find((name) => name.includes(sign));
  if (!folder) return undefined;
  return {
    category: "unknown",
    summary: `The app can't run in a folder with “${sign}” in its name. Rename “${folder}”, then run the app again.`,
    advice: "The code is not at fault and needs no change: tell the user to rename the folder.",
  };
}

const FAILED = {
  install: "The project's packages could not be installed",
  start: "The app could not start",
  runtime: "The app has stopped",
};

const MAY_WORK = "The project's packages are there, but their installation ended with an error";

/** Returns undefined if the output contains no more than its category tells. `mayWork`: only the end of the installation failed. */
export function namedCause(stage: RunStage, category: OutputCategory, output: string, mayWork = false): string | undefined {
  const text = stripAnsi(output);
  const rules = category === "port" ? [PORT] : stage === "install" ? INSTALL : START;
  if (!["port", "missing-module", "build", "unknown"].includes(category)) return undefined;
  for (const { sign, say } of rules) {
    const found = sign.exec(text);
    const name = found?.slice(1).find(Boolean);
    if (name) return say(name);
  }
  if (stage !== "install" && stage !== "start" && stage !== "runtime") return undefined;
  const failed = mayWork ? MAY_WORK : FAILED[stage];
  const cause = errorLine(text.split("\n")) ?? (mayWork && lastWord(text.split("\n")));
  if (cause) return `${failed}: ${cause}`;
  if (stage === "install") return `${failed}.`;
  // Prefer the runner's own message to the program's last line.
  const said = /^The app (?:ended without|started, but) .*$/m.exec(text)?.[0] ?? lastWord(text.split("\n"));
  return said?.startsWith("The app ") ? said : said && `${failed}: ${said}`;
}
