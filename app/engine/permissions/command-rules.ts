/** Determines from a command's words which files it reads and writes. */

import { matchesRule } from "../../common/command-pattern.ts";

/** `new`: written, with everything below the path. `touch`: written, without changing the content. */
export type FileUse = "read" | "list" | "write" | "new" | "touch";
export const isWriting = (use: FileUse) => use === "write" || use === "new" || use === "touch";
export type Used = { use: FileUse; path: string };

type Operands = readonly string[];
export type CommandRule = {
  /** Options of one letter, which may be combined. */
  flags?: string;
  /** Options of one letter with a value: the rest of the word, or the next word. */
  takes?: string;
  /** Long options; "=" at the end means that the option has a value. */
  long?: string;
  /** Returns how the command uses its operands, or null if it needs permission. */
  files: (operands: Operands, options: ReadonlyMap<string, string>) => Used[] | null;
};

const each =
  (use: FileUse) =>
  (operands: Operands): Used[] =>
    operands.filter((path) => path !== "-").map((path) => ({ use, path }));
const none = () => [];
const reads = each("read");
const lists = (operands: Operands) => each("list")(operands.length ? operands : ["."]);
const oneOf = (names: string, rule: CommandRule) => names.split(" ").map((name) => [name, rule] as const);

/** For commands whose first operand is a script, such as `sed`. The script must match a pattern that only allows printing. */
const printOnlyScript =
  (script: RegExp): CommandRule["files"] =>
  (operands, options) => {
    const [own = "", ...files] = options.has("e") ? [options.get("e")!, ...operands] : operands;
    return script.test(own) ? reads(files) : null;
  };

/** With `-e`, every operand is a file; otherwise the first one is the search pattern. */
function searched(operands: Operands, options: ReadonlyMap<string, string>): Used[] {
  const files = options.has("e") ? operands : operands.slice(1);
  const isRecursive = options.has("r") || options.has("recursive");
  return reads(isRecursive && !files.length ? ["."] : files);
}

function copied(operands: Operands, options: ReadonlyMap<string, string>): Used[] | null {
  const target = operands.at(-1);
  if (operands.length < 2 || target === undefined) return null;
  const from = operands.slice(0, -1);
  // A file that is copied into a folder keeps its name, and a link of that name may exist there.
  const names = from.map((path) => `${target}/${path.replace(/\/+$/, "").split("/").at(-1)}`);
  // A folder that is copied over an existing one writes through the links in it.
  const whole = ["r", "R", "a"].some((option) => options.has(option));
  return [...reads(from), ...each("write")([target]), ...each(whole ? "new" : "write")(names)];
}

const SED = /^(?:(?:\d+|\$)?(?:,(?:\d+|\$))?[pdq];?)+$|^s([/|#,:])(?:(?!\1)[^\\\n]|\\.)*\1(?:(?!\1)[^\\\n]|\\.)*\1[gpI\d]*$/;
const AWK = /^\{\s*print(?:\s+\$(?:\d+|NF)(?:\s*,\s*\$(?:\d+|NF))*)?\s*\}$/;
const JQ_STEP = String.raw`(?:(?:\.(?:[A-Za-z_]\w*|"[^"\\]*")?(?:\[(?:\d+|"[^"\\]*")?\])*)+|keys|length|type)`;
const JQ = new RegExp(String.raw`^${JQ_STEP}(?:\s*\|\s*${JQ_STEP})*$`);

const TEXT_FORMAT = /^(?:[^%]|%%|%-?\d*(?:\.\d+)?[sbcq])*$/;
const NUMBER_FORMAT = /^(?:[^%]|%%|%[-+ #]*\d*(?:\.\d+)?[sbcqdiouxXeEfFgG])*$/;
/**
 * Whether `printf` only prints with this format. `%n` writes into the variable that an operand names, such as `PATH`, and zsh runs
 * assignments in operands for numbers.
 */
export const isPrintingFormat = (format: string, operands: Operands): boolean =>
  !operands.length ||
  TEXT_FORMAT.test(format) ||
  (NUMBER_FORMAT.test(format) && operands.every((operand) => /^-?[\w.,: ]*$/.test(operand)));

const RULES = new Map<string, CommandRule>([
  ...oneOf("true false pwd basename dirname seq", { files: none }),
  ...oneOf("printf", { files: ([format = "", ...operands]) => (isPrintingFormat(format, operands) ? [] : null) }),
  ...oneOf("tr", { flags: "cds", files: none }),
  ...oneOf("which type", { flags: "a", files: none }),
  ...oneOf("cat tac nl", { flags: "AbeEnstTv", files: reads }),
  ...oneOf("head tail", { flags: "qv0123456789", takes: "nc", long: "lines= bytes=", files: reads }),
  ...oneOf("wc", { flags: "clmwL", files: reads }),
  ...oneOf("sort", { flags: "bdfghMnrRVcu", takes: "kt", long: "reverse unique", files: reads }),
  ...oneOf("uniq", { flags: "cdiu", files: (operands) => (operands.length < 2 ? reads(operands) : null) }),
  ...oneOf("cut", { flags: "s", takes: "dfbc", files: reads }),
  ...oneOf("md5sum sha256sum shasum cmp file", { flags: "bi", takes: "a", files: reads }),
  ...oneOf("diff", { flags: "uqNbwBiay", takes: "U", long: "color= brief", files: reads }),
  ...oneOf("ls dir", { flags: "1aAlhrtSRFdpCigostuUX", long: "all color= almost-all", files: lists }),
  ...oneOf("tree du stat", { flags: "ahdsfkm", takes: "Lc", files: lists }),
  ...oneOf("test [", { flags: "defrswxzn", files: lists }),
  ...oneOf("realpath readlink", { flags: "f", files: lists }),
  ...oneOf("grep egrep fgrep", {
    flags: "EFGPiwxvclLnoqshHabrIZ",
    takes: "ABCme",
    long: "recursive include= exclude= exclude-dir= color= line-number ignore-case",
    files: searched,
  }),
  ...oneOf("rg", {
    flags: "iwvclnoqsSFPHNI",
    takes: "ABCmegtT",
    long: "glob= type= files-with-matches line-number ignore-case no-heading color= max-count=",
    files: (operands, options) => searched(operands, new Map([...options, ["r", ""]])),
  }),
  ...oneOf("sed", { flags: "nEr", takes: "e", files: printOnlyScript(SED) }),
  ...oneOf("awk", { takes: "F", files: printOnlyScript(AWK) }),
  ...oneOf("jq", { flags: "rcMSes", files: printOnlyScript(JQ) }),
  ...oneOf("mkdir", { flags: "pv", files: each("write") }),
  ...oneOf("touch", { files: each("touch") }),
  ...oneOf("cp", { flags: "rRpvnafP", files: copied }),
  ...oneOf("mv", {
    flags: "vnf",
    files: (operands, options) => {
      const both = copied(operands, options);
      return both && [...each("touch")(operands.slice(0, -1)), ...both];
    },
  }),
]);

const FIND_TESTS = /^-(?:name|iname|path|ipath|type|maxdepth|mindepth|size|mtime|mmin|regex)$/;
const FIND_ALONE = /^(?:-(?:not|o|or|a|and|print|print0|prune|empty|ls)|[()!])$/;

function found(words: Operands): Used[] | null {
  const first = words.findIndex((word) => /^[-!(]/.test(word));
  const places = first < 0 ? words : words.slice(0, first);
  for (let at = places.length; at < words.length; at++) {
    if (FIND_TESTS.test(words[at]!)) at++;
    else if (!FIND_ALONE.test(words[at]!)) return null;
  }
  return lists(places);
}

/** Commands that only print a version or the path of a program, whatever the project folder contains. `python3 -v` would run code. */
export const VERSIONS =
  /^(?:(?:node|npm|php) (?:-v|--version)|python3? (?:-V|--version)|(?:git|ruby|gcc|make) --version|java (?:-version|--version)|command -v [\w.+-]+)$/;

/**
 * Returns the files that a command uses, or null if it needs permission. Git has its own rules. `more` has rules for further commands that
 * are safe where this command runs.
 */
export function filesUsedBy(words: readonly string[], more?: ReadonlyMap<string, CommandRule>): Used[] | null {
  const [name = "", ...rest] = words;
  if (VERSIONS.test(words.join(" "))) return [];
  if (name === "echo") return [];
  if (name === "find") return found(rest);
  const rule = RULES.get(name) ?? more?.get(name);
  if (!rule) return null;
  const read = readOptions(rest, rule);
  return read && rule.files(name === "[" ? read.operands.slice(0, -1) : read.operands, read.options);
}

/** Matches a word that a program takes for an option, not for the value of the option before it, if that value is optional. */
const ANOTHER_OPTION = /^-\D/;

function readOptions(words: Operands, { flags = "", takes = "", long = "" }: CommandRule) {
  const known = long.split(" ");
  const options = new Map<string, string>();
  const take = (option: string, value: string) =>
    options.set(option, options.has(option) ? `${options.get(option)}\n${value}` : value);
  const operands: string[] = [];
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!;
    if (word === "--") {
      operands.push(...words.slice(at + 1));
      break;
    }
    if (word.startsWith("--")) {
      const [option = "", value] = word.slice(2).split(/=(.*)/s);
      if (value === undefined && known.includes(option)) options.set(option, "");
      else if (value === undefined && ANOTHER_OPTION.test(words[at + 1] ?? "")) return null;
      else if (known.includes(`${option}=`)) take(option, value ?? words[++at] ?? "");
      else return null;
    } else if (word.startsWith("-") && word !== "-") {
      for (let letter = 1; letter < word.length; letter++) {
        const option = word[letter]!;
        if (flags.includes(option)) options.set(option, "");
        else if (takes.includes(option)) {
          if (letter === word.length - 1 && ANOTHER_OPTION.test(words[at + 1] ?? "")) return null;
          take(option, word.slice(letter + 1) || (words[++at] ?? ""));
          break;
        } else return null;
      }
    } else operands.push(word);
  }
  return { options, operands };
}

/** Returns a test for the file names that a search is limited to, or undefined if it isn't limited. Exclusions are ignored. */
export function namesSearched(patterns: string | undefined): ((name: string) => boolean) | undefined {
  const wanted = (patterns ?? "").split("\n").filter((pattern) => pattern && !pattern.startsWith("!"));
  const names = wanted.flatMap((pattern) => {
    const [, before = "", choice, after = ""] = /^([^{]*)(?:\{([^{}]*)\}(.*))?$/s.exec(pattern.toLowerCase()) ?? [];
    return (choice ?? "").split(",").map((one) => `${before}${one}${after}`.replace(/^.*\//s, ""));
  });
  if (!names.length || names.some((name) => !name || /[{}[\]\\]/.test(name))) return undefined;
  return (name) => names.some((pattern) => matchesRule(name.toLowerCase(), pattern));
}
