/**
 * Decides about each tool call of the agent: it is allowed, refused with a reason for the agent, or the person is asked. The decision
 * depends on what the call can do. The person decides about calls that can reach outside the folder, show a secret, send data, or run code.
 */
import { isUtf8 } from "node:buffer";
import { readFileSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, resolve, sep } from "node:path";
import { folderArgument } from "../../bridge/folder-argument.ts";
import type { Agreed, PermissionCard } from "../../bridge/records.ts";
import { REPEATED } from "../../bridge/tool-call-errors.ts";
import { isFolder } from "../../common/file-stats.ts";
import { sameFolder } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { truncatePatch } from "../../common/line-diff.ts";
import { MCP_KEYS } from "../engine.ts";
import { namesSearched } from "./command-rules.ts";
import { isDestructivePush } from "./git-rules.ts";
import { findOutsideWrites } from "./outside-writes.ts";
import { createPlaces, exists, type Places, withDrives } from "./path-access.ts";
import { isRiskyCommand } from "./risky-commands.ts";
import { commandsIn } from "./shell-parser.ts";
import { type CheckedLine, checkLine, isFolderSearch } from "./unasked-commands.ts";

export type Verdict =
  | {
      is: "allowed";
      /** Existing files that the call may overwrite. */
      replaces?: string[];
      /** For a command that needs no permission. */
      checked?: CheckedLine;
    }
  /** The agent reads the reason and continues. The person isn't asked. */
  | { is: "refused"; reason: string }
  | {
      is: "asked";
      card: PermissionCard;
      /** A permanent permission covers all calls with the same key. */
      key?: string;
      /** Paths outside the task's folder that the call may replace. They have no backups. */
      outside?: string[];
    };

/** A permission request of the engine, with the arguments of the tool call. */
export type Call = {
  permission: string;
  folder: string;
  input: Record<string, unknown>;
  /** The event with the arguments didn't arrive. */
  unheard?: boolean;
  metadata: Record<string, unknown>;
};

/** A tool's change to a file. A second path is the file's new name. */
type Change = { paths: string[]; patch: string };

const ALLOWED: Verdict = { is: "allowed" };
const allowedToReplace = (files: string[]): Verdict => (files.length > 0 ? { is: "allowed", replaces: files } : ALLOWED);
const FOLDER_GONE =
  "The folder of this task was moved or deleted. Don't make it anew: end here, and tell the person to say where it is now.";
const UNTIL_CLOSED = "until you close Velmo";

/** Lists file names, URLs and similar on a card, one per line. */
export const listOnCard = (names: readonly string[]): Agreed => ({ kind: "commands", commands: names.map((text) => ({ text })) });
const stringOrEmpty = (value: unknown) => (typeof value === "string" ? value : "");

export type JudgeSettings = {
  home?: string;
  /** Folders outside the task's own that the agent may read, such as the one for the engine's long outputs. */
  readable?: () => readonly string[];
  /** Whether commands run in a POSIX shell. The syntax of other shells isn't parsed. */
  isPosix?: () => boolean;
  /** Whether the current project of a folder may run without permission. `anew` means that it restarts even if it is running. */
  previewRunAutoAllowed?: (folder: string, anew: boolean) => boolean;
  /** Returns what a run of the folder's project executes. */
  projectRun?: (folder: string, reinstall: boolean) => ProjectRun;
};

export type ProjectRun = {
  /** The commands, and the scripts that each of them starts. */
  commands: { text: string; starts: string[] }[];
  /** Null if the run executes nothing of the project's. */
  fingerprint: string | null;
};

/** `elsewhere`: the project isn't in the task's own folder. */
function runCard(folder: string, { commands, fingerprint }: ProjectRun, elsewhere: boolean): PermissionCard {
  const runs = commands.length > 0;
  const agreed = runs ? { kind: "commands" as const, commands } : elsewhere && listOnCard([folder]);
  return {
    title: runs ? "Velmo wants to run this project" : "Velmo wants to show this project in the preview",
    about: "project",
    ...(runs && { where: elsewhere ? `On this computer, in ${folder}` : "On this computer, in the task’s folder" }),
    ...(agreed && { agreed: [agreed] }),
    wayBack: { undo: "You can stop it in the Preview." },
    ...(elsewhere && {
      details: [
        ["Why you are asked", "This folder is not the task’s own. Showing its project may install and start programs there."],
      ],
    }),
    ...(runs &&
      !elsewhere && { always: "Always allow covers these commands and the scripts that they start, until one of them changes." }),
    run: { folder, fingerprint },
  };
}

export function createToolPolicy({
  home = homedir(),
  readable = () => [],
  isPosix = () => true,
  previewRunAutoAllowed = () => false,
  projectRun = () => ({ commands: [], fingerprint: null }),
}: JudgeSettings = {}) {
  const short = (path: string) => (path.startsWith(`${home}/`) ? `~/${path.slice(home.length + 1)}` : path);

  /** Decides about a tool that reads or changes files by path. */
  function files(verb: "read" | "change", paths: string[], folder: string, places: Places, changes: Change[] = []): Verdict {
    const write = verb === "change";
    const problems = paths.flatMap((path) => {
      // The engine's tools normalise a path as text before they open it, so check that path: with a link in it, `..` leads elsewhere.
      const named = resolve(folder, path);
      const place = places.placeOf(named, folder, { write });
      const isNew = write && place === "secret" && !exists(named);
      return place === "open" || isNew ? [] : [{ place, named }];
    });
    const [first] = problems;
    if (!first && paths.length) {
      return write ? allowedToReplace(paths.map((path) => resolve(folder, path)).filter(exists)) : ALLOWED;
    }
    const shown = problems.map(({ named }) => short(named));
    const title =
      first?.place === "secret"
        ? `Velmo wants to ${verb} a file that may hold secrets`
        : first?.place === "guarded"
          ? "Velmo wants to change a file that other programs act on"
          : `Velmo wants to ${verb} ${shown.length > 1 ? "files" : "a file"} outside this folder`;
    const named = changes.map(({ paths, patch }) => {
      const { text, ...counts } = truncatePatch(patch);
      return { name: paths.map((path) => short(resolve(folder, path))).join(" → "), patch: text, ...counts };
    });
    const agreed: Agreed = named.length > 0 ? { kind: "changes", files: named } : listOnCard(shown);
    const card: PermissionCard = { title, about: "file", where: "On this computer", agreed: [agreed] };
    if (first) card.always = `Always allow covers ${shown.length > 1 ? "these files" : "this file"} alone, ${UNTIL_CLOSED}.`;
    if (write && problems.some(({ place, named }) => place === "outside" && exists(named)))
      card.wayBack = { gone: "Velmo keeps copies only inside the task’s folder." };
    return {
      is: "asked",
      card,
      ...(first && { key: `${verb} ${shown.join("\n")}` }),
    };
  }

  async function command({ input, metadata, folder }: Call, places: Places): Promise<Verdict> {
    const line = (stringOrEmpty(metadata.command) || stringOrEmpty(input.command)).trim();
    const cwd = resolve(folder, stringOrEmpty(metadata.cwd) || ".");
    const checked = isPosix() ? await checkLine(withDrives(line), cwd, places) : null;
    if (checked) return { is: "allowed", checked };
    if (isFolderSearch(line)) return { is: "refused", reason: "Search with your grep tool: it needs no permission." };
    // Only a POSIX shell uses the backslash as an escape character.
    const { commands, files } = scriptsOf(isPosix() ? withDrives(line) : line.replaceAll("\\", "/"), cwd);
    const text = commands.join("\n");
    const starts = [...commands, ...files];
    const reason = stringOrEmpty(input.description);
    const overwrites = isDestructivePush(`${line}\n${text}`);
    const card: PermissionCard = {
      title: overwrites ? "Velmo wants to overwrite work on the Git server" : "Velmo wants to run a command",
      about: "command",
      where: `On this computer, in ${short(cwd)}`,
      agreed: [{ kind: "commands", commands: [{ text: line, ...(starts.length > 0 && { starts }) }] }],
      wayBack: overwrites
        ? { gone: "Commits there that nobody else has, also other people’s, may be gone for good." }
        : { undo: "You can undo what it changes in the task’s folder, nothing else." },
      ...(reason && { details: [["What Velmo calls it", reason]] }),
    };
    const named = withDrives(text ? `${line}\n${text}` : line);
    // Use slashes: a backslash is an escape character in a command.
    const outside = findOutsideWrites(named, cwd, places, home.replaceAll(sep, "/")).map(short);
    const asked = { is: "asked" as const, card, ...(outside.length > 0 && { outside }) };
    if (!line || isRiskyCommand(line) || (text && isRiskyCommand(text))) return asked;
    card.always = starts.length
      ? `Always allow covers this very command, ${UNTIL_CLOSED} or its script changes. It also runs what Velmo writes into the project by then.`
      : `Always allow covers this very command, ${UNTIL_CLOSED}, also once the files that it uses have changed.`;
    return { ...asked, key: `run ${cwd}\n${line}\n${starts.join("\n")}` };
  }

  async function judge(call: Call): Promise<Verdict> {
    const { permission, folder, input, metadata } = call;
    const places = createPlaces(folder, readable());
    const path = stringOrEmpty(input.path ?? metadata.path);
    if ((permission === "bash" || permission === "edit") && !exists(folder)) return { is: "refused", reason: FOLDER_GONE };
    switch (permission) {
      // The tool's own request follows, with the details.
      case "external_directory":
      case "todowrite":
      case "todoread":
      case "question":
        return ALLOWED;
      case "bash":
        return command(call, places);
      case "read":
        return files("read", [stringOrEmpty(input.filePath)].filter(Boolean), folder, places);
      case "edit": {
        // A patch lists its files; every other tool has one file.
        const listed: unknown[] = Array.isArray(metadata.files) ? metadata.files : [];
        const one = { filePath: input.filePath || metadata.filepath, patch: metadata.diff };
        const touched = (listed.length > 0 ? listed : [one]).filter(isRecord);
        for (const { type, filePath } of touched) {
          if (type !== "delete" && !(await isUtf8File(resolve(folder, stringOrEmpty(filePath)))))
            return { is: "refused", reason: notUtf8(stringOrEmpty(filePath)) };
        }
        const changes = touched.map(({ filePath, movePath, patch }) => ({
          paths: [filePath, movePath].map(stringOrEmpty).filter(Boolean),
          patch: stringOrEmpty(patch),
        }));
        const named = [...new Set(changes.flatMap(({ paths }) => paths))];
        return files("change", named, folder, places, changes.every(({ patch }) => patch) ? changes : []);
      }
      case "list":
      case "glob": {
        const pattern = stringOrEmpty(input.pattern ?? metadata.pattern);
        const leaves =
          /^[~/\\]|^[a-z]:|(?:^|[\\/{,])\.\.(?:[\\/},]|$)/i.test(pattern) && !resolve(folder, pattern).startsWith(folder + sep);
        if (!leaves && (!path || places.placeOf(resolve(folder, path)) !== "outside")) return ALLOWED;
        return {
          is: "asked",
          card: {
            title: "Velmo wants to see which files lie outside this folder",
            about: "file",
            agreed: [listOnCard([short(resolve(folder, path, pattern))])],
          },
        };
      }
      case "grep": {
        const from = resolve(folder, path || ".");
        const place = places.placeOf(from);
        if (place !== "open") return files("read", [from], folder, places);
        const include = stringOrEmpty(input.include ?? metadata.include) || undefined;
        const secret = isFolder(from) && places.secretBelow(from, namesSearched(include));
        if (!secret) return ALLOWED;
        return {
          is: "refused",
          reason: `This search would also show ${secret}. Leave it out: name the folder or the kind of file to search, such as include "*.ts".`,
        };
      }
      case "task": {
        const hidden = mentions(stringOrEmpty(input.prompt)).find((name) => {
          const named = name.startsWith("~")
            ? [join(home, name.slice(1))]
            : parents(folder).map((parent) => resolve(parent, name));
          return named.some((path) => exists(path) && places.placeOf(path) !== "open");
        });
        if (hidden === undefined) return ALLOWED;
        return {
          is: "refused",
          reason: `"@${hidden}" would put that file into the task. Name it without the @, and the person is asked when it is read.`,
        };
      }
      case "doom_loop":
        return {
          is: "refused",
          reason: `${REPEATED} Do something else, or tell the person what is in the way.`,
        };
      case "webfetch":
      case "websearch":
        return {
          is: "asked",
          card: {
            title: permission === "webfetch" ? "Velmo wants to open a web page" : "Velmo wants to search the web",
            about: "site",
            agreed: [listOnCard([stringOrEmpty(input.url ?? metadata.url) || stringOrEmpty(input.query ?? metadata.query)])],
          },
        };
      case "velmo_preview_run": {
        // The person must know the folder and the commands.
        if (call.unheard) return { is: "refused", reason: "Velmo could not read which project to run. Call the tool again." };
        const named = folderArgument(input);
        const isOwn = named === null || sameFolder(named, folder);
        const reinstall = input.reinstall === true;
        if (isOwn && previewRunAutoAllowed(folder, reinstall || input.restart === true)) return ALLOWED;
        const project = isOwn ? folder : resolve(named);
        return { is: "asked", card: runCard(project, projectRun(project, reinstall), !isOwn) };
      }
      default:
        // Velmo's other tools ask for permission themselves.
        if (MCP_KEYS.some((key) => permission.startsWith(`${key}_`))) return ALLOWED;
        return { is: "asked", card: { title: `Velmo wants to use ${permission.replaceAll("_", " ")}` } };
    }
  }

  return judge;
}

export type ToolPolicy = ReturnType<typeof createToolPolicy>;

/** Whether the engine can rewrite a file without damage: it reads and writes every file as UTF-8. True if the file can't be read. */
async function isUtf8File(file: string): Promise<boolean> {
  try {
    return isUtf8(await readFile(file));
  } catch {
    return true;
  }
}
const notUtf8 = (path: string) =>
  `${path} is not UTF-8 text: Velmo Code does not rewrite it, since writing it back would change bytes it cannot show. Change it with a command that keeps its encoding, such as \`LC_ALL=C sed -i\` for plain letters, or \`iconv\` to UTF-8 and back for all others.`;

/** Returns a folder and all its parents. The engine resolves a name relative to the root of its repository or of the disk. */
function parents(folder: string): string[] {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...parents(above)];
}

/**
 * Returns the names after `@` in a text, which the engine replaces with the content of the file. Each name is returned with and without
 * trailing punctuation.
 */
function mentions(text: string): string[] {
  return [...text.matchAll(/@([^\s`]+)/g)].flatMap(([, name = ""]) => {
    const ends = [...name.matchAll(/[^\w/]/g)].map(({ index }) => name.slice(0, index));
    return [name, ...ends.slice(0, 50)].filter(Boolean);
  });
}

const SCRIPT_EXTENSION = /\.(?:py|[cm]?[jt]sx?|(?:ba|z|k|fi)?sh|command|rb|pl|php|r|lua|jl|awk|sql|ps1|bat|cmd)$/i;
/** Maximum size in bytes of a script file that is shown with the command. */
const MAX_SCRIPT_BYTES = 100_000;

/**
 * Returns what a command line may run, also after a `cd`: the commands of package scripts, and the texts of all script files that the line
 * names. Which of these files a program runs depends on its options.
 */
function scriptsOf(line: string, cwd: string): { commands: string[]; files: string[] } {
  let at = cwd;
  const files = new Map<string, string[]>();
  const commands = commandsIn(line).flatMap(({ words, reads }) => {
    const texts = words.map(({ text }) => text);
    const [program = "", argument = "."] = texts;
    if (program === "cd" && isFolder(resolve(at, argument))) at = resolve(at, argument);
    // Options and variables may contain a file name: `--import=./start.js`.
    const named = [...texts, ...reads.map(({ text }) => text)].flatMap((text) => [text, text.slice(text.indexOf("=") + 1)]);
    for (const name of named) {
      const file = resolve(at, name);
      if (!files.has(file)) files.set(file, textOfScript(file, name === program && name.includes("/")));
    }
    const manager = texts.findIndex((text) => /^(?:npm|pnpm|yarn|bun)$/.test(text));
    if (manager < 0) return [];
    const rest = texts.slice(manager + 1);
    let folder = at;
    for (let next = rest.shift(); next !== undefined; next = rest.shift()) {
      const [option, value] = next.split("=");
      if (/^(?:--prefix|--cwd|--dir|-C)$/.test(option!)) folder = resolve(at, value ?? rest.shift() ?? ".");
      else if (!/^(?:run|run-script|-.*)$/.test(next)) return scriptText(folder, next) ?? [];
    }
    return [];
  });
  return { commands, files: [...files.values()].flat() };
}

/**
 * Returns the text of a script file in a list, which is empty if the file isn't a script. Other files aren't shown, because they may
 * contain passwords.
 */
function textOfScript(file: string, isProgram: boolean): string[] {
  try {
    const item = statSync(file);
    if (!item.isFile() || item.size > MAX_SCRIPT_BYTES) return [];
    const bytes = readFileSync(file);
    const isScript = isProgram || SCRIPT_EXTENSION.test(file) || bytes.toString("latin1", 0, 2) === "#!";
    return isScript && isUtf8(bytes) && !bytes.includes(0) ? [bytes.toString("utf8").trimEnd()] : [];
  } catch {
    // Most words of a command aren't names of files.
    return [];
  }
}

/** Returns the commands of a package script with its `pre` and `post` scripts, or null if it doesn't exist. */
function scriptText(folder: string, name: string): string | null {
  try {
    const scripts = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"))?.scripts;
    const own = ["t", "tst"].includes(name) ? "test" : name;
    const run = [`pre${own}`, own, `post${own}`].flatMap((key) => (Object.hasOwn(scripts, key) ? [String(scripts[key])] : []));
    return run.length ? run.join(" && ") : null;
  } catch {
    return null;
  }
}
