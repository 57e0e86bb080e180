/** What a command's output names as the cause of its failure, in one sentence for people. */
import type { OutputCategory, RunFailure, RunStage } from "../../bridge/runner-records.ts";
import { stripAnsi } from "../../common/redact.ts";

/** A line that names an error, such as `TypeError: x is not a function`. */
const ERROR_LINE =
  /(?:^|[\s⨯✘\]])((?:[A-Z]\w*)?(?:Error|Exception)(?: \[\w+\])?: ?\S.*)|✘ \[ERROR\] (.+)|(?:Error when evaluating SSR module \S+|Internal server error:) (?:\S*[\\/])?(.+)|^(Module not found: (?!Error).+)/;
/** Some say only where it is, or how many there are, and the rest after the code that it is about. */
const GOES_ON = /^(\w+: )\S*[\\/]\S+:\d+$|:$/;
const CODE = /^\s*(?:>*\s*\d+\s*\|.*)?$/;
const MAX = 200;

export const truncate = (text: string) => (text.length > MAX ? `${text.slice(0, MAX - 1)}…` : text);

/** The first error that is named; with `latest`, the last one. */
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

/** What package managers say around a script's own words. */
const AROUND_SCRIPT =
  /^\s*(?:npm (?:notice|warn|error|ERR!)|[>$] | ?ELIFECYCLE|error Command failed|info Visit https:\/\/yarnpkg)|^\W*$/i;

const lastWord = (lines: readonly string[]) => {
  const line = lines.findLast((line) => !AROUND_SCRIPT.test(line));
  return line && truncate(line.trim());
};

/** The lines about the last error, or the last lines: warnings may follow an error by the dozen. */
export function aroundError(lines: readonly string[]): readonly string[] {
  const at = lines.findLastIndex((line) => errorLine([line]));
  return at < 0 ? lines.slice(-15) : lines.slice(Math.max(0, at - 4)).slice(0, 15);
}

type Rule = { sign: RegExp; say: (found: string) => string };

/** How tools name the version of Node.js that they need. */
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
/** What comes with newer ones alone. */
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
    // Before it npm lists what does fit.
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

/** What a dev server misses where it took "#" or "?" in the folder's name for the end of a path: files of its own. */
const CUT_OFF = /\/@vite\/client was not found|Cannot resolve entry module vite\.config/;

/** The character of a folder's name that an error comes from; one that happens in any folder has none. */
function signInName(dir: string, text: string, printed: string): string | undefined {
  if (/URI malformed/.test(printed) && !canBeDecoded(dir)) return "%";
  const sign = /[#?]/.exec(dir)?.[0];
  if (!sign || CUT_OFF.test(text)) return sign;
  const cut = dir.slice(0, dir.indexOf(sign));
  const rests = text.split(cut).slice(1);
  return !/[\\/]$/.test(cut) && rests.some((rest) => /^(?:['"`)\\/\s]|$)/.test(rest)) ? sign : undefined;
}

/**
 * A folder's name that a dev server reads as a part of an address: it then serves the code unbuilt or not at all, and what
 * fails after that speaks of code that is right. `text` is the failure's own, `printed` all that the server said.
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

/** Nothing when the output names no cause that says more than its category. `mayWork`: only the end of an installation failed. */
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
  // The runner's own last word, or else the program's.
  const said = /^The app (?:ended without|started, but) .*$/m.exec(text)?.[0] ?? lastWord(text.split("\n"));
  return said?.startsWith("The app ") ? said : said && `${failed}: ${said}`;
}
