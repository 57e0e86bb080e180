/** Markdown as chats write it: tables, task lists and addresses as links, and mathematics between double dollars. */
import MarkdownIt from "markdown-it";

type Parser = InstanceType<typeof MarkdownIt>;
export type Token = ReturnType<Parser["parse"]>[number];
type BlockRule = Parameters<Parser["block"]["ruler"]["before"]>[2];
type InlineRule = Parameters<Parser["inline"]["ruler"]["before"]>[2];

/** `$$`, the formula over any number of lines, `$$`. One that is not closed yet goes on to the end. */
const mathBlock: BlockRule = (state, startLine, endLine, silent) => {
  const lineText = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trimEnd();
  const opening = lineText(startLine);
  if (!opening.startsWith("$$") || opening.includes("$", 2) || state.sCount[startLine]! - state.blkIndent >= 4) return false;
  if (silent) return true;
  const content = [opening.slice(2)];
  let line = startLine + 1;
  for (; line < endLine; line++) {
    const text = lineText(line);
    // The list or quotation around it ends here.
    if (text && state.sCount[line]! < state.blkIndent) break;
    const closed = text.endsWith("$$");
    content.push(closed ? text.slice(0, -2) : text);
    if (!closed) continue;
    line++;
    break;
  }
  const token = state.push("math_block", "", 0);
  token.content = content.join("\n").trim();
  token.map = [startLine, line];
  state.line = line;
  return true;
};

/** Texts in which nothing closes a formula any more: looking again at every `$$` would take forever. */
const unclosed = new WeakSet<object>();
const mathInline: InlineRule = (state, silent) => {
  if (!state.src.startsWith("$$", state.pos) || unclosed.has(state)) return false;
  const start = state.pos + 2;
  const end = state.src.indexOf("$$", start);
  if (end < 0) unclosed.add(state);
  const content = end < 0 ? "" : state.src.slice(start, end).trim();
  if (!content) return false;
  if (!silent) state.push("math_inline", "", 0).content = content;
  state.pos = end + 2;
  return true;
};

const withoutEnd = new WeakSet<object>();
/** What a program or a style sheet amid a sentence holds is part of the markup. */
const program: InlineRule = (state, silent) => {
  if (withoutEnd.has(state) || !/^<(?:script|style)[\s>]/i.test(state.src.slice(state.pos, state.pos + 8))) return false;
  const end = /<\/(?:script|style)>/gi;
  end.lastIndex = state.pos;
  if (!end.test(state.src)) {
    withoutEnd.add(state);
    return false;
  }
  if (!silent) state.push("html_inline", "", 0).content = state.src.slice(state.pos, end.lastIndex);
  state.pos = end.lastIndex;
  return true;
};

function addParagraph(state: Parameters<BlockRule>[0], startLine: number, endLine: number): true {
  state.push("paragraph_open", "p", 1).map = [startLine, endLine];
  const inline = state.push("inline", "", 0);
  inline.content = state.getLines(startLine, endLine, state.blkIndent, false).trim();
  inline.map = [startLine, endLine];
  inline.children = [];
  state.push("paragraph_close", "p", -1);
  state.line = endLine;
  return true;
}

/** A list in a list is two levels deeper. What lies deeper than this is shown as it is written. */
const DEEPEST = 160;
const tooDeep: BlockRule = (state, startLine, endLine, silent) => {
  if (silent || state.level < DEEPEST) return false;
  let line = startLine + 1;
  while (line < endLine && (state.isEmpty(line) || state.sCount[line]! >= state.blkIndent)) line++;
  return addParagraph(state, startLine, line);
};

const { normalizeReference } = new MarkdownIt().utils;
const NOTE = /\[\^([^\s[\]]{1,40})\](:)?/y;
function noteAt(text: string, place: number) {
  NOTE.lastIndex = place;
  const [whole = "", sign = "", colon] = NOTE.exec(text) ?? [];
  return { whole, sign, colon, key: normalizeReference(`^${sign}`) };
}
/** `[^1]: Words` is a note: a paragraph where it stands, behind its sign. */
const note: BlockRule = (state, startLine, endLine, silent) => {
  const noteOn = (line: number) => noteAt(state.src, state.bMarks[line]! + state.tShift[line]!);
  const { colon, key } = noteOn(startLine);
  if (!colon || state.sCount[startLine]! - state.blkIndent >= 4) return false;
  if (silent) return true;
  state.env.references ??= {};
  state.env.references[key] ??= { title: "", href: "" };
  let line = startLine + 1;
  while (line < endLine && !state.isEmpty(line) && state.sCount[line]! >= state.blkIndent && !noteOn(line).colon) line++;
  return addParagraph(state, startLine, line);
};
/** `[^1]` is the sign of a note that the text has; any other is only brackets. */
const noteSign: InlineRule = (state, silent) => {
  const { whole, sign, colon = "", key } = noteAt(state.src, state.pos);
  if (!whole || !state.env.references?.[key]) return false;
  if (!silent) state.push("note_sign", "", 0).content = sign;
  state.pos += whole.length - (state.pos ? colon.length : 0);
  return true;
};

/** Letters and signs of languages that write no spaces. */
const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff01-\uffee]/u;
/** No bold words begin with the one or end with the other: the stars of 氏名*、電話* are a form's. */
const ENDS = /[\s\p{Pe}\p{Pf}、。，．：；！？,.:;!?]/u;
const BEGINS = /[\s\p{Ps}\p{Pi}]/u;
/** Markdown tells by spaces where bold words begin and end. Amid Japanese and Chinese there are none: これは**「これ」**です. */
class InlineState extends new MarkdownIt().inline.State {
  override scanDelims(start: number, canSplitWord: boolean) {
    const found = super.scanDelims(start, canSplitWord);
    const [before = " ", after = " "] = [this.src[start - 1], this.src[start + found.length]];
    if (!canSplitWord || !SPACELESS.test(before + after)) return found;
    return { ...found, can_open: found.can_open || !ENDS.test(after), can_close: found.can_close || !BEGINS.test(before) };
  }
}

function createParser(): Parser {
  // Markup of its own is recognised, so that it can be left out.
  const parser = new MarkdownIt({ html: true, linkify: true });
  parser.inline.State = InlineState;
  // Beyond this depth the parser drops text, so the limit is never reached: see `tooDeep`.
  parser.set({ maxNesting: 2 * DEEPEST });
  parser.block.ruler.before("table", "too-deep", tooDeep);
  // Names of files end like addresses do: only what begins like an address becomes a link.
  parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });
  // Where links may lead is decided when they are drawn.
  parser.validateLink = () => true;
  parser.block.ruler.before("fence", "math", mathBlock, { alt: ["paragraph", "reference", "blockquote", "list"] });
  parser.block.ruler.before("reference", "note", note, { alt: ["paragraph", "reference"] });
  parser.inline.ruler.before("link", "note-sign", noteSign);
  parser.inline.ruler.before("escape", "math", mathInline);
  parser.inline.ruler.before("html_inline", "program", program);
  return parser;
}

const parser = createParser();
const outline = createParser();
outline.core.ruler.enableOnly(["normalize", "block"]);

type Environment = NonNullable<Parameters<Parser["parse"]>[1]>;
export type References = NonNullable<Environment["references"]>;

/** A paragraph longer than this is drawn as several: with each word that comes, the browser lays out the last one anew. */
const LONGEST = 10_000;
const PART = new RegExp(`^(?:[^]{1,${LONGEST}}(?!\\S)|[^]{1,${LONGEST}})`);
/** Bold words, code, a formula or a link that has begun and not ended yet. */
const BEGUN = /(?<!\S)(?:(\*\*?|__?|~~|`+|\$\$)(?=\S)(?:(?!\1).)*|\[[^\]]*)$/s;

function partsOf(paragraph: string): string[] {
  const parts: string[] = [];
  let rest = paragraph;
  while (rest.length > LONGEST) {
    const part = PART.exec(rest)![0];
    const begun = part.search(BEGUN);
    // What begins that early may be a lone sign.
    parts.push(begun > LONGEST / 2 ? part.slice(0, begun) : part);
    rest = rest.slice(parts.at(-1)!.length);
  }
  return [...parts, rest];
}

/**
 * The text's top-level blocks, each as it is written. While an answer grows only its last block changes, so only that one
 * needs to be read again.
 */
export function splitBlocks(text: string): { blocks: string[]; references: References } {
  const environment: Environment = {};
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const blocks = outline
    .parse(text, environment)
    .filter(({ level, nesting, map }) => level === 0 && nesting >= 0 && map)
    .flatMap(({ type, map }) => {
      const block = lines.slice(map![0], map![1]).join("\n");
      return type === "paragraph_open" ? partsOf(block) : block;
    });
  return { blocks, references: environment.references ?? {} };
}

/** One block's tokens. `references` are the link targets that the text names elsewhere. */
export const parseBlock = (source: string, references: References): Token[] => parser.parse(source, { references });
