/**
 * Determines whether a shell script only prints, including its loops and expansions. If an expansion may contain unsafe text, the answer is
 * no.
 */
import { isPrintingFormat } from "../../engine/permissions/command-rules.ts";
import { EXPANSION_PLACEHOLDER, type ShellCommand, type Word } from "../../engine/permissions/shell-parser.ts";

/** Commands that only print, with any options. */
export const PRINTS = new Set(
  `cat tac nl head tail wc cut grep egrep fgrep zgrep zcat ls dir stat du df diff cmp comm md5sum sha1sum sha256sum realpath readlink
  dirname basename pwd echo printf tr seq test [ [[ true false which type strings od jq ps free whoami id uname sleep set exit cd
  read`.split(/\s+/),
);
/** Variables that can only affect the output. Any other, such as `PATH` or zsh's `path`, may make a command run another program. */
const HARMLESS = /^(?:(?!(?:cd|f|module_)?path$)[a-z_]\w*|LANG|LANGUAGE|LC_[A-Z]+|TZ|IFS|TERM|COLUMNS|LINES|NO_COLOR)$/;
const isName = ({ text, from }: Word) => !from.length && HARMLESS.test(text);

const BEFORE = new Set("time exec command builtin nohup env".split(" "));
const SETS = /^([A-Za-z_]\w*)\+?=/;

/** Whether a test expression is safe. Unknown ones may evaluate an array index, which can run commands. */
function isPlainTest(name: string, words: readonly Word[]): boolean {
  const asked = name === "test" ? [...words] : words.slice(0, -1);
  if (name !== "test" && words.at(-1)?.text !== (name === "[" ? "]" : "]]")) return false;
  if (asked[0]?.text === "!") asked.shift();
  const [first, second, third] = asked;
  if (!first || asked.length === 1) return true;
  if (asked.length === 2) return /^-[bcdefghkLnprsStuwxzOGN]$/.test(first.text);
  if (asked.length !== 3) return false;
  if (/^(?:==?|!=|=~|-nt|-ot|-ef)$/.test(second!.text)) return true;
  if (!/^-(?:eq|ne|[lg][te])$/.test(second!.text)) return false;
  return (
    name !== "[[" ||
    [first, third!].every(({ text, from }) => /^\d+$/.test(text) || (text === EXPANSION_PLACEHOLDER && /^[?#]$/.test(from[0]!)))
  );
}

/** Whether `printf` only prints. A variable in its format may contain `%n`. */
const isPlainFormat = (format: string, operands: readonly Word[]) =>
  operands.length === 0 ||
  (!format.includes(EXPANSION_PLACEHOLDER) &&
    isPrintingFormat(
      format,
      operands.map(({ text }) => text.replaceAll(EXPANSION_PLACEHOLDER, "")),
    ));

/** Whether a command of `PRINTS` only prints with these arguments. */
export function isPlainUse([name, ...words]: readonly Word[], isSure = (_word: Word) => true): boolean {
  const [first] = words;
  switch (name?.text) {
    case "set":
      // With `set -k`, `ls PATH=bin` sets `PATH`. In zsh, `set -A` sets an array.
      return words.every(({ text }) => /^(?:[-+][efuvx]*o?|pipefail)$/.test(text));
    case "read":
      return words.every((word) => isName(word) || (!word.from.length && /^(?:-\w*|\d*)$/.test(word.text)));
    case "printf":
      return first !== undefined && !first.splits && !/^[-\0]/.test(first.text) && isPlainFormat(first.text, words.slice(1));
    case "test":
    case "[":
    case "[[":
      return (name.text === "[[" || words.every((word) => !word.splits || isSure(word))) && isPlainTest(name.text, words);
    default:
      return true;
  }
}

/** Variables that contain one word and no option, unless the script assigns another value. Other shell variables may contain any text. */
const HOLDS_A_WORD = /^(?:HOME|USER|LOGNAME|[a-z]\w*|[?#$!])$/;

/** Separates the commands that `find` runs with `-exec` from `find` itself. File names from `find` can't be mistaken for options. */
export function withoutExec(words: Word[]): Word[][] {
  const begin = words.findIndex(({ text }) => text === "-exec");
  const end = words.findIndex(({ text }, at) => at > begin && (text === ";" || (text === "+" && words[at - 1]?.text === "{}")));
  if (words[0]?.text !== "find" || begin < 0 || end <= begin + 1) return [words];
  const own = words.slice(begin + 1, end);
  // An expansion could contain the terminator and end `-exec` earlier.
  if (own.some(({ from }) => from.length)) return [words];
  return [own, ...withoutExec([...words.slice(0, begin), ...words.slice(end + 1)])];
}

/** `reads`: whether a command that isn't in `PRINTS` only reads. */
export function onlyPrints(commands: readonly ShellCommand[], reads: (words: string[]) => boolean): boolean {
  if (commands.some(({ writes }) => writes.some(({ text }) => text !== "/dev/null"))) return false;
  /** Variables that may contain options, or several words. */
  const unsure = new Set([""]);
  let splitsAnywhere = false;
  const own: Word[][] = [];
  for (const { words } of commands) {
    let at = 0;
    for (let word = words[at]; word; word = words[++at]) {
      const [start = "", variable] = SETS.exec(word.text) ?? [];
      if (variable) {
        if (!HARMLESS.test(variable)) return false;
        const value = word.text.slice(start.length);
        // An unquoted variable with a pattern expands to file names.
        if (word.from.length || /^(?:[-?[]|\*(?!\.\w))|\s/.test(value)) unsure.add(variable);
        if (variable === "IFS" && value) splitsAnywhere = true;
      } else if (!BEFORE.has(word.text) || words[at + 1]?.text.startsWith("-")) break;
    }
    const [name, ...rest] = words.slice(at);
    if (!name) continue;
    if (name.text === "read") for (const { text } of rest) unsure.add(text);
    if (name.text === "read" && rest.some(({ text }) => text === "IFS")) splitsAnywhere = true;
    own.push(...withoutExec([name, ...rest]));
  }
  const isSure = ({ text, from }: Word) =>
    !from.length ||
    (!splitsAnywhere && from.every((name) => HOLDS_A_WORD.test(name) && !unsure.has(name)) && !/^\0+[^/.\0]/.test(text));
  return own.every((words) => {
    const texts = words.map(({ text }) => text);
    if (texts[0] === "xargs") {
      let at = 1;
      while (/^-/.test(texts[at] ?? "")) {
        if (/^-[ILnP]$/.test(texts[at]!)) at++;
        else if (!/^-(?:[0rt]+|[ILnP].+)$/.test(texts[at]!)) return false;
        at++;
      }
      return PRINTS.has(texts[at] ?? "echo") && !words.slice(1, at).some(({ from }) => from.length);
    }
    if (PRINTS.has(texts[0]!)) return isPlainUse(words, isSure);
    return (
      !texts[0]!.includes(EXPANSION_PLACEHOLDER) &&
      words.every(isSure) &&
      reads(texts.map((text) => text.replaceAll(EXPANSION_PLACEHOLDER, "x")))
    );
  });
}
