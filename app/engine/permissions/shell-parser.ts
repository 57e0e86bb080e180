/**
 * Parses shell commands for the permission rules. Each word says which parts of it the shell expands. Functions, `case`, arrays and most
 * arithmetic can't be checked by their text, so a script that contains them isn't certain.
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

/** Placeholder in a word for text that the shell inserts. */
export const EXPANSION_PLACEHOLDER = "\0";
export type Word = {
  text: string;
  /** Whether `*` and `?` in the text are wildcards for file names. */
  pattern: boolean;
  /** Names of the expanded variables, or "" for other expansions, such as file names that may look like options. */
  from: string[];
  /** Whether the expansion may produce several words. */
  splits: boolean;
};
export const plainWord = (text: string): Word => ({ text, pattern: false, from: [], splits: false });

export type ShellCommand = {
  /** The words of the command. Assignments such as `name=value` come first. */
  words: Word[];
  /** Files that the shell opens for redirections. */
  reads: Word[];
  writes: Word[];
  /** All redirections in order, such as `2>&1`. */
  redirections: string[];
  /** The content of its here-document. */
  given?: string;
  /** The operator between this command and the next one, such as `&&`. */
  joint?: string | undefined;
};
export type Script = {
  /** All commands that may run, whatever conditions they depend on. A loop sets its variable with a command of its own. */
  commands: ShellCommand[];
  /** Whether the commands run in this order with exactly these words. */
  isPlain: boolean;
  /** Whether every part of the script was understood. */
  isCertain: boolean;
};

const VARIABLE = /^\$(?:([A-Za-z_]\w*|[\d?#$!@*-])|\{#?([A-Za-z_]\w*)((?::?[-+]|%%?|##?|\/\/?)[^$`'"\\{}]*)?\})$/;
/** Arithmetic without names and brackets, which could run a command. */
const SUM = /^\$\(\([\d\s+*/%-]+\)\)$/;
/** Characters that have a special meaning outside quotes, at least in some shells. */
const UNPLAIN = /[$`(){}[\]!]|(?:^|[=:])~/;
/** Maximum number of command substitutions. The parser needs seconds for deeper nesting, which no real command has. */
const MAX_WITHIN = 1_000;
/** Matches a bracket after a command's name. The parser ignores it if it is never closed. */
const BRACKET = /(?:[ \t]|\\\n)*\(/y;
/** Nodes that do nothing but run the commands in them. */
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
          // A name that matches `*.php` may begin with "-", but isn't an option that matters for read-only commands.
          if (!word.text && !/^\*\.\w/.test(text)) word.from.push("");
          script.isPlain &&= part.kind !== "bracket";
          word.pattern = true;
          word.text += part.text;
          break;
        default:
          script.isPlain = false;
          word.text += part.type === "BraceExpansion" ? part.text : EXPANSION_PLACEHOLDER;
          word.from.push(sourceOf(part));
      }
    }
    for (const part of parts) {
      // A single bracket belongs to a test, and `{}` to `find`.
      if (part.type === "Literal" && !/^(?:[[\]]|\{\})$/.test(text))
        script.isPlain &&= !UNPLAIN.test(part.text.replace(/\\./gs, ""));
      take(part);
    }
    // The word has wildcards as well as quoted `*` or `?`, and its text no longer shows which is which.
    if (word.pattern && /[*?]/.test(quoted)) script.isPlain = false;
    return word;
  }

  /** Returns the name of the expanded variable, or "" for anything else. */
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
        // `$_` and `$1` contain text of other words.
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
    command.redirections.push(`${descriptor?.type === "FileDescriptor" ? descriptor.value : ""}${operator}${target?.text}`);
    if (!target?.text || descriptor?.type === "FileDescriptorVariable") script.isCertain = false;
    else if (operator === ">&" && /^\d$/.test(target.text)) script.isPlain &&= /[12]/.test(target.text);
    else {
      (operator === "<" ? command.reads : command.writes).push(target);
      script.isPlain &&= !operator.startsWith("&");
      script.isCertain &&= /^(?:<|&?>>?)$/.test(operator);
    }
  }

  function add(words: Word[], redirections: readonly Redirection[] = [], joint?: string) {
    const command: ShellCommand = { words, reads: [], writes: [], redirections: [], joint };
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
        const values = node.wordlist?.map(wordOf) ?? [{ ...plainWord(EXPANSION_PLACEHOLDER), from: [""] }];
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
        // A nested script with a source text of its own can't be checked: its positions don't refer to `text`.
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
    // The text is nested too deeply for the parser.
    if (!(error instanceof RangeError)) throw error;
    script.isCertain = false;
  }
  return script;
}

/**
 * Returns all commands that can be found in a text, also an uncertain one. For checks where a missed command is worse than a false match.
 */
export const commandsIn = (text: string): ShellCommand[] => read(text).commands;

/** Returns null if any part of the script is uncertain. */
export function readScript(text: string): Script | null {
  const script = read(text);
  return script.isCertain ? script : null;
}

/** Returns the commands of a line in order. Returns null if the line contains expansions, loops or background commands. */
export function readShellLine(line: string): ShellCommand[] | null {
  const script = readScript(line);
  return script?.isPlain && script.commands.length && script.commands.every(({ given }) => given === undefined)
    ? script.commands
    : null;
}
