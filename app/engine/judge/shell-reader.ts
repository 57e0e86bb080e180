/**
 * Reads a command line as the shell would, as far as that is plain: words, quotes, chains, pipes and redirections. Whatever
 * could mean something else at run time (variables, substitutions, loops, background work) is not read at all.
 */

export type Word = {
  text: string;
  /** `*` and `?` in it stand for names of files. */
  pattern: boolean;
};
export type ShellCommand = {
  words: Word[];
  /** Files that the shell itself opens for it. */
  reads: Word[];
  writes: Word[];
  /** What joins it to the next one. */
  joint?: string;
};

const BLANK = /[ \t]/;
/** Outside of quotes these mean more than themselves, or may: `{a,b}`, `[a-z]`, `$x`, `(…)`, `!!`. */
const UNREAD = /[$`(){}[\]!#~]/;

/** The commands of a line in their order; null when any part of it can't be read for certain. */
export function readShellLine(line: string): ShellCommand[] | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: a control character is what is looked for.
  if (/[\u0000-\u0008\u000b-\u001f\u007f]/.test(line)) return null;
  const commands: ShellCommand[] = [];
  let command: ShellCommand = { words: [], reads: [], writes: [] };
  let at = 0;

  /** Ends a command; one that has no words is a mistake, or something like `> file`. */
  function end(): boolean {
    if (!command.words.length) return false;
    commands.push(command);
    command = { words: [], reads: [], writes: [] };
    return true;
  }

  /** The word that begins here; null when it can't be read. */
  function word(): Word | null {
    const begin = at;
    let text = "";
    let pattern = false;
    let quotedStar = false;
    while (at < line.length) {
      const char = line[at]!;
      if (BLANK.test(char) || /[\n;&|<>]/.test(char)) break;
      if (char === "'") {
        const close = line.indexOf("'", at + 1);
        if (close < 0) return null;
        const quoted = line.slice(at + 1, close);
        quotedStar ||= /[*?]/.test(quoted);
        text += quoted;
        at = close + 1;
      } else if (char === '"') {
        at++;
        while (line[at] !== '"') {
          const inner = line[at];
          if (inner === undefined || inner === "$" || inner === "`") return null;
          if (inner === "\\" && /["\\$`\n]/.test(line[at + 1] ?? "")) at++;
          if (/[*?]/.test(line[at]!)) quotedStar = true;
          text += line[at++];
        }
        at++;
      } else if (char === "\\") {
        const next = line[at + 1];
        if (next === undefined || next === "\n") return null;
        quotedStar ||= /[*?]/.test(next);
        text += next;
        at += 2;
      } else if (char === "*" || char === "?") {
        pattern = true;
        text += char;
        at++;
      } else if (at === begin && /^[[\]](?:[\s;&|]|$)/.test(line.slice(at, at + 2))) {
        // A bracket alone belongs to a test.
        text += char;
        at++;
      } else if (UNREAD.test(char) && !(/[~#]/.test(char) && at > begin && !/[=:]/.test(line[at - 1]!))) {
        // `HEAD~1` and `a#b` are plain; `~/x`, `x=~/y` and a comment are not.
        return null;
      } else {
        text += char;
        at++;
      }
    }
    return pattern && quotedStar ? null : { text, pattern };
  }

  while (at < line.length) {
    const char = line[at]!;
    if (BLANK.test(char)) at++;
    else if (char === "\n") {
      at++;
      if (command.words.length) end();
      else if (command.reads.length || command.writes.length) return null;
    } else if (char === ";" || char === "|" || char === "&") {
      const double = line[at + 1] === char;
      if (char === "&" && !double) return null;
      if (char === ";" && double) return null;
      command.joint = double ? char + char : char;
      at += double ? 2 : 1;
      if (line[at] === "&" || !end()) return null;
    } else {
      const redirect = /^\d?(>>?|<)/.exec(line.slice(at, at + 3));
      if (!redirect) {
        const read = word();
        if (!read) return null;
        command.words.push(read);
        continue;
      }
      at += redirect[0].length;
      if (redirect[1] !== "<" && /^&[12](?=[\s;|&]|$)/.test(line.slice(at, at + 3))) {
        at += 2;
        continue;
      }
      while (BLANK.test(line[at] ?? "")) at++;
      if (/[<>&|;\n(]/.test(line[at] ?? "\n")) return null;
      const target = word();
      if (!target?.text) return null;
      (redirect[1] === "<" ? command.reads : command.writes).push(target);
    }
  }
  if (!command.words.length) return command.reads.length || command.writes.length || !commands.length ? null : commands;
  commands.push(command);
  return commands;
}
