/**
 * Whether a shell script only prints, whatever it loops over or fills in. It is read as the shell reads it; where anything isn't
 * understood, or a word may hold what the text doesn't say, the answer is no.
 */

/** Stands in a word for what the shell fills in there. */
const FILLED = "\0";
export type Word = {
  text: string;
  /** The variables that are filled in; "" for anything else, names of files among it. */
  from: string[];
  /** Whether that may become several words. */
  splits: boolean;
  /** How much of the beginning is neither quoted nor filled in: only there does a word mean more than its text. */
  plain: number;
};
export const plainWord = (text: string): Word => ({ text, from: [], splits: false, plain: text.length });

const DEEPEST = 20;
const VARIABLE = /\$(?:([A-Za-z_]\w*|[\d?#$!@*-])|\{#?([A-Za-z_]\w*)((?::?[-+]|%%?|##?|\/\/?)[^$`'"\\{}]*)?\})/y;
/**
 * What becomes other words, which may be options: `{a,b}`, and at a word's beginning a pattern for names of files. Of names like
 * `*.php` none is an option that matters to what only looks.
 */
const BECOMES_OTHERS = { within: /^\{(?!\})/, atBeginning: /^(?:\?|\*(?!\.\w)|\[(?!\[?\s)|\{(?![}\s;]))/ };
/** With names or brackets in it, it could run a command. */
const SUM = /\$\(\([\d\s+*/%-]+\)\)/y;
/** Redirections that write nothing, or read a file. */
const REDIRECTION = /(?:\d*>&\d(?![^\s;&|)])|(?:\d*|&)>>?[ \t]*\/dev\/null(?![^\s;&|)])|\d*(<)(?![<>&(]))/y;

/** The single commands of a script in their order, those that fill in words among them. */
function commandsOf(script: string): Word[][] | null {
  if (script.includes(FILLED)) return null;
  const commands: Word[][] = [];
  let at = 0;
  let depth = 0;
  const next = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const found = pattern.exec(script);
    if (found) at = pattern.lastIndex;
    return found;
  };

  /** Takes what a `$` or a backquote begins; false when it can't be followed. */
  function fill(word: Word): boolean {
    word.plain = Math.min(word.plain, word.text.length);
    word.text += FILLED;
    if (script[at] === "`") {
      const close = script.indexOf("`", at + 1);
      const inner = close > 0 ? script.slice(at + 1, close) : "\\";
      const found = /[\\"]/.test(inner) ? null : commandsOf(inner);
      word.from.push("");
      commands.push(...(found ?? []));
      at = close + 1;
      return found !== null;
    }
    if (next(SUM)) {
      word.from.push("?");
      return true;
    }
    if (script.startsWith("$(", at)) {
      if (script[at + 2] === "(") return false;
      at += 2;
      word.from.push("");
      return list(")");
    }
    const [whole, name, braced, more] = next(VARIABLE) ?? [];
    // `$_` and `$1` hold what other words said.
    word.from.push(more || /^[\d@*_]$/.test(name ?? "") ? "" : (name ?? braced ?? ""));
    return whole !== undefined;
  }

  function quoted(word: Word): boolean {
    for (at++; script[at] !== '"'; ) {
      const char = script[at];
      if (char === undefined) return false;
      if (char === "`" || (char === "$" && /[\w?#$!@*\-({[]/.test(script[at + 1] ?? ""))) {
        if (!fill(word)) return false;
        continue;
      }
      if (char === "\\" && /[$`"\\\n]/.test(script[at + 1] ?? "")) at++;
      if (char !== "\\" || script[at] !== "\n") word.text += script[at];
      at++;
    }
    at++;
    return true;
  }

  function word(): Word | null {
    const word: Word = { text: "", from: [], splits: false, plain: Number.POSITIVE_INFINITY };
    while (at < script.length && !/[ \t\n;&|<>()]/.test(script[at]!)) {
      const char = script[at]!;
      if (char === "$" || char === "`") {
        word.splits = true;
        if (!fill(word)) return null;
        continue;
      }
      if (BECOMES_OTHERS[word.text ? "within" : "atBeginning"].test(script.slice(at, at + 3))) {
        word.splits = true;
        word.from.push("");
      }
      if (/["'\\]/.test(char)) word.plain = Math.min(word.plain, word.text.length);
      if (char === '"') {
        if (!quoted(word)) return null;
      } else if (char === "'") {
        const close = script.indexOf("'", at + 1);
        if (close < 0) return null;
        word.text += script.slice(at + 1, close);
        at = close + 1;
      } else if (char === "\\") {
        if (at + 1 === script.length) return null;
        if (script[at + 1] !== "\n") word.text += script[at + 1];
        at += 2;
      } else {
        word.text += char;
        at++;
      }
    }
    return word;
  }

  /** Takes commands up to a bracket, or the script's end. */
  function list(end?: string): boolean {
    if (++depth > DEEPEST) return false;
    let words: Word[] = [];
    const finish = () => {
      if (words.length) commands.push(words);
      words = [];
    };
    while (at < script.length) {
      const char = script[at]!;
      const redirection = next(REDIRECTION);
      if (redirection) {
        next(/[ \t]*/y);
        if (redirection[1] && !word()?.text) return false;
      } else if (char === end) {
        at++;
        depth--;
        finish();
        return true;
      } else if (char === " " || char === "\t") at++;
      else if (char === "#" && !end) next(/[^\n]*/y);
      else if (/[\n;&|]/.test(char)) {
        finish();
        at++;
      } else if (char === "(") {
        // Two of them calculate, and after a word they make a function or a list.
        if (words.length || script[++at] === "(" || !list(")")) return false;
      } else {
        const read = /[)<>]/.test(char) ? null : word();
        if (!read) return false;
        words.push(read);
      }
    }
    finish();
    return end === undefined;
  }
  return list() ? commands : null;
}

/** They only print, whatever options they are given. */
export const PRINTS = new Set(
  `cat tac nl head tail wc cut grep egrep fgrep zgrep zcat ls dir stat du df diff cmp comm md5sum sha1sum sha256sum realpath readlink
  dirname basename pwd echo printf tr seq test [ [[ true false which type strings od jq ps free whoami id uname sleep set exit cd
  for read done fi }`.split(/\s+/),
);
/** Variables that change what is printed at most. Any other may have another program run than the command names. */
const HARMLESS = /^(?:[a-z_]\w*|LANG|LANGUAGE|LC_[A-Z]+|TZ|IFS|TERM|COLUMNS|LINES|NO_COLOR)$/;
const isName = ({ text, from }: Word) => !from.length && HARMLESS.test(text);

const BEFORE = new Set("! { if then else elif do while until time exec command builtin nohup env".split(" "));
const SETS = /^([A-Za-z_]\w*)\+?=/;

/** What a test asks: one that isn't known may run what stands in an array's index. */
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
    name !== "[[" || [first, third!].every(({ text, from }) => /^\d+$/.test(text) || (text === FILLED && /^[?#]$/.test(from[0]!)))
  );
}

/** Whether one of `PRINTS` does no more with these words. */
export function isPlainUse([name, ...words]: readonly Word[], isSure = (_word: Word) => true): boolean {
  const [first] = words;
  switch (name?.text) {
    case "for":
      return first !== undefined && isName(first);
    case "read":
      return words.every((word) => isName(word) || (!word.from.length && /^(?:-\w*|\d*)$/.test(word.text)));
    case "printf":
      return first !== undefined && !first.splits && !/^[-\0]/.test(first.text);
    case "test":
    case "[":
    case "[[":
      return (name.text === "[[" || words.every((word) => !word.splits || isSure(word))) && isPlainTest(name.text, words);
    default:
      return true;
  }
}

/** Variables that hold one word and no option unless the script says otherwise; the shell's own may hold any text. */
const HOLDS_A_WORD = /^(?:HOME|USER|LOGNAME|[a-z]\w*|[?#$!])$/;

/** What `find` runs for each file is a command of its own. No file that it finds is named like an option. */
function withoutExec(words: Word[]): Word[][] {
  const begin = words.findIndex(({ text }) => text === "-exec");
  const end = words.findIndex(({ text }, at) => at > begin && (text === ";" || (text === "+" && words[at - 1]!.text === "{}")));
  if (words[0]?.text !== "find" || begin < 0 || end <= begin + 1) return [words];
  const own = words.slice(begin + 1, end);
  // What is filled in could end it earlier.
  if (own.some(({ from }) => from.length)) return [words];
  return [own, ...withoutExec([...words.slice(0, begin), ...words.slice(end + 1)])];
}

/** `reads` tells of any other command whether it only reads. */
export function onlyPrints(script: string, reads: (words: string[]) => boolean): boolean {
  const commands = commandsOf(script);
  if (!commands) return false;
  /** Variables that may hold options, or several words. */
  const unsure = new Set([""]);
  let splitsAnywhere = false;
  const learn = (name: string, value: string) => {
    if (/^-|[\s\0]/.test(value)) unsure.add(name);
    if (name === "IFS" && value) splitsAnywhere = true;
  };
  const own: Word[][] = [];
  for (const words of commands) {
    let at = 0;
    for (let word = words[at]; word; word = words[++at]) {
      const [start = "", variable] = SETS.exec(word.text) ?? [];
      if (variable && word.plain >= start.length) {
        if (!HARMLESS.test(variable)) return false;
        learn(variable, word.text.slice(start.length));
      } else if (!BEFORE.has(word.text) || word.plain < word.text.length || words[at + 1]?.text.startsWith("-")) break;
    }
    const [name, ...rest] = words.slice(at);
    if (!name) continue;
    if (name.text === "for") for (const { text } of rest[1] ? rest.slice(2) : [plainWord("-")]) learn(rest[0]?.text ?? "", text);
    if (name.text === "for" && rest.some(({ from }) => from.length)) unsure.add(rest[0]!.text);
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
    return !texts[0]!.includes(FILLED) && words.every(isSure) && reads(texts.map((text) => text.replaceAll(FILLED, "x")));
  });
}
