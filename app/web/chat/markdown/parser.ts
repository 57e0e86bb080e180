/** Markdown parser for chats, with tables, task lists, automatic links, footnotes, and formulas between `$$`. */
import MarkdownIt from "markdown-it";

type Parser = InstanceType<typeof MarkdownIt>;
export type Token = ReturnType<Parser["parse"]>[number];
type BlockRule = Parameters<Parser["block"]["ruler"]["before"]>[2];
type InlineRule = Parameters<Parser["inline"]["ruler"]["before"]>[2];

/** Formula block between `$$` lines. An unclosed block extends to the end of the text. */
const mathBlock: BlockRule = (state, startLine, endLine, silent) => {
  const lineText = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trimEnd();
  const opening = lineText(startLine);
  if (!opening.startsWith("$$") || opening.includes("$", 2) || state.sCount[startLine]! - state.blkIndent >= 4) return false;
  if (silent) return true;
  const content = [opening.slice(2)];
  let line = startLine + 1;
  for (; line < endLine; line++) {
    const text = lineText(line);
    // End of the surrounding list or blockquote.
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

/** Inline texts without another closing `$$`. Without this cache, each `$$` would search the rest of the text again, in quadratic time. */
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
/** Treats `<script>` and `<style>` inside a sentence as HTML including their content, so that the content isn't shown. */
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

/** Maximum nesting level. Each nested list adds two levels. Deeper content is shown as plain text. */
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
/** `[^1]: Text` is a footnote. It is rendered as a paragraph at its position. */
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
/** `[^1]` is a footnote reference if the text defines this footnote. Otherwise it is plain text. */
const noteSign: InlineRule = (state, silent) => {
  const { whole, sign, colon = "", key } = noteAt(state.src, state.pos);
  if (!whole || !state.env.references?.[key]) return false;
  if (!silent) state.push("note_sign", "", 0).content = sign;
  state.pos += whole.length - (state.pos ? colon.length : 0);
  return true;
};

/** Characters of languages without spaces between words. */
const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff01-\uffee]/u;
/** Bold text can't start with a character of `ENDS` or end with one of `BEGINS`. The asterisks in 氏名*、電話* are literal. */
const ENDS = /[\s\p{Pe}\p{Pf}、。，．：；！？,.:;!?]/u;
const BEGINS = /[\s\p{Ps}\p{Pi}]/u;
/** CommonMark needs spaces or punctuation to recognize bold text. Japanese and Chinese have no spaces: これは**「これ」**です. */
class InlineState extends new MarkdownIt().inline.State {
  override scanDelims(start: number, canSplitWord: boolean) {
    const found = super.scanDelims(start, canSplitWord);
    const [before = " ", after = " "] = [this.src[start - 1], this.src[start + found.length]];
    if (!canSplitWord || !SPACELESS.test(before + after)) return found;
    return { ...found, can_open: found.can_open || !ENDS.test(after), can_close: found.can_close || !BEGINS.test(before) };
  }
}

function createParser(): Parser {
  // HTML is parsed so that the renderer can drop it.
  const parser = new MarkdownIt({ html: true, linkify: true });
  parser.inline.State = InlineState;
  // markdown-it drops text beyond `maxNesting`. The rule `tooDeep` prevents reaching this limit.
  parser.set({ maxNesting: 2 * DEEPEST });
  parser.block.ruler.before("table", "too-deep", tooDeep);
  // Only text with a scheme becomes a link: many file names look like domains.
  parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });
  // URLs are checked during rendering.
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

/**
 * Maximum paragraph length in characters. Longer paragraphs are split, because each streamed word changes the layout of the whole last
 * paragraph.
 */
const LONGEST = 10_000;
const PART = new RegExp(`^(?:[^]{1,${LONGEST}}(?!\\S)|[^]{1,${LONGEST}})`);
/** Unclosed bold text, code, formula or link at the end of the text. */
const BEGUN = /(?<!\S)(?:(\*\*?|__?|~~|`+|\$\$)(?=\S)(?:(?!\1).)*|\[[^\]]*)$/s;

function partsOf(paragraph: string): string[] {
  const parts: string[] = [];
  let rest = paragraph;
  while (rest.length > LONGEST) {
    const part = PART.exec(rest)![0];
    const begun = part.search(BEGUN);
    // A delimiter that far from the end is probably a literal character.
    parts.push(begun > LONGEST / 2 ? part.slice(0, begun) : part);
    rest = rest.slice(parts.at(-1)!.length);
  }
  return [...parts, rest];
}

/** Splits text into its top-level blocks. While an answer streams in, only the last block changes and must be parsed again. */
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

/** Parses one block. `references` are the link targets defined anywhere in the text. */
export const parseBlock = (source: string, references: References): Token[] => parser.parse(source, { references });
