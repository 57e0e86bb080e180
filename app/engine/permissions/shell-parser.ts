/**
 * Reads commands as the shell does, for all who decide by them. A word says what the shell will fill in. Functions, `case`, lists
 * and most sums can't be judged by their text: a script with one of them isn't certain.
 */
import {
  type Assignment,
  forEachChild,
  type Word as ParsedWord,
  parse,
  type Redirection,
  type SyntaxNode,
  type WordPart,
} from "unbash";

/** Stands in a word for what the shell fills in there. */
export const FILLED = "\0";
export type Word = {
  text: string;
  /** `*` and `?` in it stand for names of files. */
  pattern: boolean;
  /** The variables that are filled in; "" for anything else, names of files that may be options among it. */
  from: string[];
  /** Whether that may become several words. */
  splits: boolean;
};
export const plainWord = (text: string): Word => ({ text, pattern: false, from: [], splits: false });

export type ShellCommand = {
  /** Variables that are set for it come first, as `name=value`. */
  words: Word[];
  /** Files that the shell itself opens for it. */
  reads: Word[];
  writes: Word[];
  /** What it is given to read on its next lines. */
  given?: string;
  /** What joins it to the next one of its chain. */
  joint?: string | undefined;
};
export type Script = {
  /** All that it may run, whatever that depends on; a loop sets its variable by a command of its own. */
  commands: ShellCommand[];
  /** Whether these run one after the other, each with the words that stand there. */
  isPlain: boolean;
  /** Whether each part of it is read for certain. */
  isCertain: boolean;
};

const VARIABLE = /^\$(?:([A-Za-z_]\w*|[\d?#$!@*-])|\{#?([A-Za-z_]\w*)((?::?[-+]|%%?|##?|\/\/?)[^$`'"\\{}]*)?\})$/;
/** With names or brackets in it, it could run a command. */
const SUM = /^\$\(\([\d\s+*/%-]+\)\)$/;
/** Outside of quotes these mean more than themselves to some shells, or may. */
const UNPLAIN = /[$`(){}[\]!]|(?:^|[=:])~/;
/** The parser takes seconds for commands that are nested more deeply than this, which nobody writes. */
const MAX_WITHIN = 1_000;
/** After a command's name the parser passes over it when it is left open. */
const BRACKET = /(?:[ \t]|\\\n)*\(/y;
/** They do no more than the commands within them. */
const GROUPS = new Set(
  "Script CompoundList If Elif While Subshell BraceGroup Time Negation TestCommand TestLogical TestNot TestGroup".split(" "),
);

function read(text: string): Script {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: a control character is what is looked for.
  const isCertain = !/[\u0000-\u0008\u000b-\u001f\u007f]/.test(text);
  const script: Script = { commands: [], isPlain: true, isCertain };

  function wordOf({ text, value, parts = [{ type: "Literal", pos: 0, end: 0, text, value }] }: ParsedWord): Word {
    const word = plainWord("");
    word.splits = parts.some(({ type }) => /Expansion$|^Glob$/.test(type));
    let quoted = "";
    function take(part: WordPart) {
      switch (part.type) {
        case "Literal":
        case "SingleQuoted":
          word.text += part.value;
          quoted += part.value;
          break;
        case "DoubleQuoted":
          part.parts.forEach(take);
          break;
        case "Glob":
          // Of names like `*.php` none is an option that matters to what only looks.
          if (!word.text && !/^\*\.\w/.test(text)) word.from.push("");
          script.isPlain &&= part.kind !== "bracket";
          word.pattern = true;
          word.text += part.text;
          break;
        default:
          script.isPlain = false;
          word.text += part.type === "BraceExpansion" ? part.text : FILLED;
          word.from.push(sourceOf(part));
      }
    }
    for (const part of parts) {
      // A bracket alone belongs to a test, and `{}` to `find`.
      if (part.type === "Literal" && !/^(?:[[\]]|\{\})$/.test(text))
        script.isPlain &&= !UNPLAIN.test(part.text.replace(/\\./gs, ""));
      take(part);
    }
    // Which of them stand for names can't be told from the text any more.
    if (word.pattern && /[*?]/.test(quoted)) script.isPlain = false;
    return word;
  }

  /** The variable that is filled in; "" for anything else. */
  function sourceOf(part: WordPart): string {
    switch (part.type) {
      case "BraceExpansion":
        return "";
      case "CommandExpansion":
        if (part.script) visit(part.script);
        else script.isCertain = false;
        return "";
      case "ArithmeticExpansion":
        script.isCertain &&= SUM.test(part.text);
        return "?";
      default: {
        const [whole, name = "", braced = "", more] = VARIABLE.exec(part.text) ?? [];
        script.isCertain &&= whole !== undefined;
        // `$_` and `$1` hold what other words said.
        return more || /^[\d@*_]$/.test(name) ? "" : name || braced;
      }
    }
  }

  function set({ text, name, append, index, value }: Assignment): Word {
    if (index || value.type === "ArrayValue") {
      script.isCertain = false;
      return plainWord(text);
    }
    const word = wordOf(value);
    return { ...word, text: `${name}${append ? "+" : ""}=${word.text}` };
  }

  function open(redirection: Redirection, command: ShellCommand) {
    const { type, operator, descriptor } = redirection;
    if (type === "HereDoc") {
      const { delimiter, body, closing } = redirection;
      command.given = body.text;
      script.isCertain &&= closing !== undefined && (delimiter?.quoted === true || !/[$`\\]/.test(body.text));
      return;
    }
    const target = redirection.target && wordOf(redirection.target);
    if (!target?.text || descriptor?.type === "FileDescriptorVariable") script.isCertain = false;
    else if (operator === ">&" && /^\d$/.test(target.text)) script.isPlain &&= /[12]/.test(target.text);
    else {
      (operator === "<" ? command.reads : command.writes).push(target);
      script.isPlain &&= !operator.startsWith("&");
      script.isCertain &&= /^(?:<|&?>>?)$/.test(operator);
    }
  }

  function add(words: Word[], redirections: readonly Redirection[] = [], joint?: string) {
    const command: ShellCommand = { words, reads: [], writes: [], joint };
    for (const redirection of redirections) open(redirection, command);
    script.isPlain &&= words.length > 0;
    script.commands.push(command);
  }

  function visit(node: SyntaxNode, joint?: string) {
    switch (node.type) {
      case "Statement":
        script.isPlain &&= !node.background;
        visit(node.command);
        break;
      case "Pipeline":
      case "AndOr":
        if (node.type === "Pipeline" && (node.prefixes.length || node.operators.includes("|&"))) script.isPlain = false;
        for (const [at, command] of node.commands.entries()) visit(command, node.operators[at] ?? joint);
        break;
      case "Command": {
        const values = node.prefix.filter((one) => one.type === "Assignment");
        const words = [...values, ...(node.name ? [node.name] : []), ...node.args];
        add(
          words.map((word) => (word.type === "Word" ? wordOf(word) : set(word))),
          node.redirects,
          joint,
        );
        BRACKET.lastIndex = node.name?.end ?? text.length;
        script.isCertain &&= !BRACKET.test(text);
        break;
      }
      case "Redirected":
        add([], node.redirects);
        visit(node.command);
        break;
      case "For": {
        const values = node.wordlist?.map(wordOf) ?? [{ ...plainWord(FILLED), from: [""] }];
        add(values.map((value) => ({ ...value, text: `${node.name.value}=${value.text}` })));
        script.isPlain = false;
        visit(node.body);
        break;
      }
      case "TestUnary":
        add([plainWord("[["), plainWord(node.operator), wordOf(node.operand), plainWord("]]")]);
        break;
      case "TestBinary":
        add([plainWord("[["), wordOf(node.left), plainWord(node.operator), wordOf(node.right), plainWord("]]")]);
        break;
      default:
        // With a text of its own, its places aren't those of this one.
        if (node.type === "Script") script.isCertain &&= !node.errors?.length && node.source === undefined;
        else script.isPlain = false;
        script.isCertain &&= GROUPS.has(node.type);
        forEachChild(node, (child) => visit(child));
    }
  }
  if (text.split(/[$<>]\(/).length > MAX_WITHIN) return { ...script, isCertain: false };
  try {
    visit(parse(text));
  } catch (error) {
    // It is nested too deeply for the parser.
    if (!(error instanceof RangeError)) throw error;
    script.isCertain = false;
  }
  return script;
}

/** All commands that can be told from a text; for where a word too many does no harm, and one too few does. */
export const commandsIn = (text: string): ShellCommand[] => read(text).commands;

/** Null when any part of it can't be read for certain. */
export function readScript(text: string): Script | null {
  const script = read(text);
  return script.isCertain ? script : null;
}

/** The commands of a line in their order, where nothing is filled in, repeated or left to run beside them; null for any other. */
export function readShellLine(line: string): ShellCommand[] | null {
  const script = readScript(line);
  return script?.isPlain && script.commands.length && script.commands.every(({ given }) => given === undefined)
    ? script.commands
    : null;
}
