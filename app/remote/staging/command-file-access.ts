/**
 * Determines which files a command reads and changes on a server. If that isn't clear from its text, the command counts as changing
 * anything.
 */
import { type CommandRule, filesUsedBy, isWriting, type Used } from "../../engine/permissions/command-rules.ts";
import { readOnlyGit } from "../../engine/permissions/git-rules.ts";
import { commandsIn, plainWord, readScript, readShellLine, type ShellCommand } from "../../engine/permissions/shell-parser.ts";
import { SERVER_LOOKS } from "../agent-tools/remote-policy.ts";
import { type Account, runScript } from "../agent-tools/shell-script.ts";
import { isPlainUse, onlyPrints, PRINTS, withoutExec } from "./print-only-scripts.ts";

/** "tree": written, including everything below. "carried": read by `cp` or `mv`, which may move symbolic links to another folder. */
type Place = { use: "read" | "write" | "tree" | "carried"; path: string };

const LONGEST = 20_000;
const MAX_BYTES = 1_000_000;
/** Maximum number of folders in which Git may run. Each `cd` to a relative path doubles them. */
const MAX_FOLDERS = 16;
/**
 * Matches commands that end at once, without variable assignments. During others, a parallel tool call could change the settings that Git
 * reads next.
 */
const ENDS_AT_ONCE =
  /^(?:$|(?!ls .*-(?:\w*R|-r))(?:cd|echo|git|ls|pwd|test|\[)(?: |$)|(?:head|tail)(?: -(?:[nc] ?)?\d+)*$|wc(?: -\w+)?$)/s;

const written = (operands: readonly string[]): Used[] => operands.map((path) => ({ use: "write", path }));
const RULES = new Map<string, CommandRule>([
  ...SERVER_LOOKS,
  ["rm", { flags: "rRfdv", files: written }],
  ["rmdir", { flags: "pv", files: written }],
  ["tee", { flags: "a", files: written }],
  ["chmod", { flags: "Rvcf", files: ([, ...operands]) => written(operands) }],
  [
    "curl",
    {
      flags: "sSfLIikgv",
      takes: "Hmwo",
      files: (_operands, options) => {
        const [to, format = ""] = [options.get("o"), options.get("w")];
        // `curl` expands "#" in output names, and several output names are joined by line breaks.
        return /[#\n]/.test(to ?? "") || /^@|\n@|%output/.test(format) ? null : written(to === undefined ? [] : [to]);
      },
    },
  ],
]);

/**
 * Git commands that change only the `.git` folder if hooks are disabled. The allowed options can't name a program or another folder. `push`
 * isn't included: pushing to a repository on the same server may deploy a site.
 */
const KEEPS_FILES =
  /^(?:add|commit|fetch)(?:\n(?:-[aAqusmf]+|--(?:all|quiet|amend|no-edit|tags|prune)|--message=[^\n]*|(?!-)[^\n]*))*$/;

/** `sed` options for editing files in place. A backup suffix is allowed, a backup folder isn't. */
const IN_PLACE = /^-[nEr]*i(?:\.\w+)?$/;

function usedBy([name = "", ...rest]: string[]): Place[] | null {
  const operands = rest.filter((word) => !word.startsWith("-"));
  if (PRINTS.has(name))
    return !isPlainUse([name, ...rest].map(plainWord)) ? null : operands.map((path) => ({ use: "read", path }));
  // After a file name, `-l` is an argument of the program, which runs.
  if (name === "php" && rest.length === 2 && rest[0] === "-l" && operands.length === 1) return [];
  if (name === "git") return KEEPS_FILES.test(rest.join("\n")) || readOnlyGit([name, ...rest]) ? [] : null;
  const inPlace = name === "sed" && rest.some((word) => IN_PLACE.test(word));
  const used = filesUsedBy([name, ...(inPlace ? rest.filter((word) => !IN_PLACE.test(word)) : rest)], RULES);
  const read = name === "cp" || name === "mv" ? "carried" : "read";
  return (
    used?.map(({ use, path }) => ({ path, use: use === "new" ? "tree" : inPlace || isWriting(use) ? "write" : read })) ?? null
  );
}

const onlyReads = (words: string[]) => usedBy(words)?.every(({ use }) => use === "read") ?? false;

/** Returns what `xargs` changes, if the previous command lists files. Neither that command nor `sed` and `rm` follow symbolic links. */
function usedByEach([, ...rest]: string[], before: string[] | null): Place[] | null {
  const [name = "", ...options] = before ?? [];
  const flags = options.filter((word) => word.startsWith("-")).join(" ");
  const finds = name === "find" || (name === "grep" && /-\w*l/.test(flags) && !/-\w*R|--d/.test(flags));
  const each = /^-[0r]+$/.test(rest[0] ?? "") ? rest.slice(1) : rest;
  const own = finds && /^(?:sed|rm)$/.test(each[0] ?? "") && usedBy([...each, "."]);
  if (!own) return null;
  return [...own, ...(usedBy([name, ...options]) ?? []).map(({ path }) => ({ use: "write" as const, path }))];
}

/** Converts `find … -exec rm {} +` to the equivalent `find … | xargs rm`. */
function asPipe(command: ShellCommand): ShellCommand[] {
  const [own, found, ...more] = withoutExec(command.words);
  if (!found || more.length || own!.at(-1)!.text !== "{}") return [command];
  return [
    { ...command, words: found, joint: "|" },
    { ...command, words: [plainWord("xargs"), ...own!.slice(0, -1)] },
  ];
}

/** Returns what a command reads and changes, as absolute paths and glob patterns. Null if unknown; empty if the command only prints. */
export function placesUsed(command: string, cwd: string): Place[] | null {
  if (command.length > LONGEST) return null;
  const script = readScript(command);
  if (!script) return null;
  if (onlyPrints(script.commands, onlyReads)) return [];
  if (!script.isPlain) return null;
  const places: Place[] = [];
  // Possible working directories. If `cd` fails, the shell stays in the previous folder, and commands joined with "&&" don't run.
  let folders = [cwd];
  let otherwise: string[] = [];
  let before: string[] | null = null;
  for (const { words, reads, writes, given, joint } of script.commands.flatMap(asPipe)) {
    const plain = words.map((word) => word.text);
    // Redirected input replaces the output of the previous command.
    const found = reads.length || given !== undefined ? null : before;
    const used: Place[] | null = plain[0] === "xargs" ? usedByEach(plain, found) : usedBy(plain);
    if (!used || words[0]?.pattern) return null;
    // A glob pattern may match a file that is named like an option. Such an option could make the command write.
    const mayHaveOptions = !PRINTS.has(plain[0]!) && words.some(({ text, pattern }) => pattern && /^[*?]/.test(text));
    if (words.some(({ pattern }) => pattern) && /^(?:printf|test|\[|git)$/.test(plain[0]!)) return null;
    before = joint === "|" ? plain : null;
    const all: Place[] = [
      ...used.map(({ use, path }) => ({ use: mayHaveOptions && use === "read" ? ("write" as const) : use, path })),
      ...reads.map(({ text: path }) => ({ use: "read" as const, path })),
      ...writes.map(({ text: path }) => ({ use: "write" as const, path })),
    ];
    const absolute = (path: string) => (path.startsWith("/") ? [path] : folders.map((folder) => `${folder}/${path}`));
    places.push(...all.flatMap(({ use, path }) => absolute(path).map((at) => ({ use, path: at }))));
    if (plain[0] === "cd") {
      if (plain.length !== 2 || plain[1]!.startsWith("-") || folders.length > 8) return null;
      otherwise = [...new Set([...otherwise, ...folders])];
      folders = absolute(plain[1]!);
    }
    if (joint === "&&") continue;
    folders = [...new Set([...folders, ...otherwise])];
    otherwise = [];
  }
  return places;
}

/** Whether a command consists of Git commands only, and so needs the repository. */
export const isOnlyGit = (command: string): boolean =>
  readShellLine(command)?.every(({ words, writes }) => words[0]?.text === "git" && !writes.length) ?? false;

/**
 * Returns the folders in which a command may run Git, including those that it enters with `cd`. Returns null if its text doesn't show them,
 * or if a repository's settings may change before Git reads them.
 */
export function gitFolders(command: string, cwd: string | null): string[] | null {
  const commands = commandsIn(command).map((one) => ({ one, words: one.words.map(({ text }) => text) }));
  // Look at all words: `env` and others run the command that follows them.
  if (!commands.some(({ words }) => words.includes("git"))) return [];
  let folders = [cwd ?? "."];
  let mayHaveChanged = false;
  for (const { one, words } of commands) {
    const [name, to, ...more] = words;
    if (mayHaveChanged && words.includes("git")) return null;
    if (name === "cd") {
      // `~+` and `~user` are other folders than the home.
      const isPlain = to && !one.words[1]!.splits && !/^-|\0|^~[^/]/.test(to);
      if (!isPlain || more.length || folders.length > MAX_FOLDERS) return null;
      // A quoted "~" is the name of a folder.
      const entered = to.startsWith("/") ? [to] : [...folders.map((folder) => `${folder}/${to}`), ...(to[0] === "~" ? [to] : [])];
      folders = [...new Set([...folders, ...entered])];
    } else if (name !== "git" && words.includes("cd")) return null;
    const plain = words.filter((word) => !/^\w+=/.test(word)).join(" ");
    mayHaveChanged ||= !ENDS_AT_ONCE.test(plain) || one.reads.length > 0 || !onlyPrints([one], onlyReads);
  }
  return folders;
}

/** A path resolved on the server. `real`: without symbolic links. */
export type Reached = { use: Place["use"] | "link"; name: string; real: string };

/** With an empty `IFS`, an unquoted variable expands glob patterns, but isn't split into words. */
const SCRIPT = `IFS=
while [ $# -gt 0 ]; do
  for name in $2; do
    printf '%s\\0%s\\0' "$1" "$name"
    realpath -mz -- "$name" || exit 3
    case $1 in tree|carried)
      find "$name" -type l -exec sh -c 'for link; do printf "link\\0%s\\0" "$link"; realpath -mz -- "$link" || exit; done' sh {} + 2>/dev/null ;;
    esac
  done
  shift 2
done`;

/** Resolves the paths of a command on the server. Returns null if that fails. */
export async function resolvePlaces(session: Account, places: readonly Place[]): Promise<Reached[] | null> {
  const args = places.flatMap(({ use, path }) => [use, path]);
  const { code, whole, text } = await runScript(session, SCRIPT, args, { timeoutMs: 20_000, maxBytes: MAX_BYTES });
  const words = text.split("\0").slice(0, -1);
  if (code !== 0 || !whole || words.length % 3) return null;
  const reached: Reached[] = [];
  for (let at = 0; at < words.length; at += 3) {
    reached.push({ use: words[at] as Reached["use"], name: words[at + 1]!, real: words[at + 2]! });
  }
  return reached;
}
