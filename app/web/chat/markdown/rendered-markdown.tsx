/** Renders parsed Markdown as React elements. HTML in the text is dropped, which prevents XSS. */
import { createElement, Fragment, memo, type ReactNode, useMemo } from "react";
import { MathFormula } from "./math.tsx";
import { normalizeMathDelimiters } from "./math-delimiters.ts";
import { type MentionMap, tokensToLinks } from "./mentions.ts";
import { type MarkdownOverrides, markdownOverrides } from "./overrides.tsx";
import { parseBlock, splitBlocks, type Token } from "./parser.ts";
import { safeHttpUrl } from "./safe-http-url.ts";

type Props = { text: string; breaks: boolean; mentions: MentionMap | null };

export function RenderedMarkdown({ text, breaks, mentions }: Props) {
  // Delimiters are normalized first, because the parser reads only `$$` as a formula and the block
  // borders depend on it: an open `$$` block runs on over blank lines.
  const { blocks, references } = useMemo(() => splitBlocks(normalizeMathDelimiters(text)), [text]);
  // Serialized, so that `memo` can compare it: each parse creates new objects.
  const targets = Object.keys(references).length ? JSON.stringify(references) : "";
  // Streaming only appends blocks, so the index is a stable key.
  return blocks.map((source, place) => (
    <Block key={place} source={source} targets={targets} breaks={breaks} mentions={mentions} />
  ));
}

/**
 * A block is skipped while its four props stay equal. `mentions` is compared by identity, so a
 * caller that builds a new map on each render makes all blocks draw again. A new link target or
 * footnote changes `targets` and has the same effect, since earlier text may refer to it.
 */
const Block = memo(({ source, targets, breaks, mentions }: Omit<Props, "text"> & { source: string; targets: string }) => {
  // Each parse gets its own copy of the references, because the footnote rule can write to that
  // object.
  const nodes = useMemo(() => nest(parseBlock(source, targets ? JSON.parse(targets) : {})), [source, targets]);
  // With mentions, each call creates a new link component. React would take it for another type
  // and mount the links again on each render, so the result is kept.
  const overrides = useMemo(() => markdownOverrides(mentions), [mentions]);
  return drawAll(nodes, { breaks, mentions, overrides });
});

type Node = { token: Token; children: Node[] };
/** Converts the flat token list into a tree. */
function nest(tokens: readonly Token[]): Node[] {
  const top: Node[] = [];
  // Stack of child lists, with the innermost open element last. An opening token pushes the list
  // of its own node, so that later tokens land there. The closing token pops it and leaves no
  // node: `paragraph_open`, `inline`, `paragraph_close` become one paragraph with one child.
  const open = [top];
  for (const token of tokens) {
    if (token.nesting < 0) {
      open.pop();
      continue;
    }
    const node = { token, children: token.children ? nest(token.children) : [] };
    open.at(-1)!.push(node);
    if (token.nesting > 0) open.push(node.children);
  }
  return top;
}

type Style = { inLink?: boolean; breaks: boolean; mentions: MentionMap | null; overrides: MarkdownOverrides };
const drawAll = (nodes: readonly Node[], style: Style): ReactNode[] =>
  nodes.map((node, place) => <Fragment key={place}>{draw(node, style)}</Fragment>);

const plainText = (nodes: readonly Node[]): string =>
  nodes.map(({ token, children }) => (children.length ? plainText(children) : token.content)).join("");

function draw({ token, children }: Node, style: Style): ReactNode {
  const { code: Code, table: Table, link: Link } = style.overrides;
  const inside = () => drawAll(children, style);
  switch (token.type) {
    case "text":
      // The second argument of `map` becomes `this` in `drawMention`.
      return style.mentions ? tokensToLinks(token.content, style.mentions).map(drawMention, style) : token.content;
    case "inline":
      return inside();
    case "paragraph_open": {
      // markdown-it hides the paragraphs of tight lists. Their text gets no `<p>`, and a lone
      // formula stays inline there.
      if (token.hidden) return inside();
      // A formula that is alone in its paragraph is rendered as a block.
      const [only, ...others] = children[0]?.children ?? [];
      if (only?.token.type === "math_inline" && !others.length) return <MathFormula tex={only.token.content} display />;
      return <p>{inside()}</p>;
    }
    case "math_inline":
    case "math_block":
      return <MathFormula tex={token.content} display={token.type === "math_block"} />;
    case "fence":
    case "code_block": {
      // Only the first word counts: `TypeScript title=a` gives `typescript`. Indented code has no
      // info string and gets an empty language.
      const language = /^[\w+#-]+/.exec(token.info.trim())?.[0].toLowerCase() ?? "";
      return <Code code={token.content.replace(/\n$/, "")} language={language} />;
    }
    case "code_inline":
      return <code>{token.content}</code>;
    case "note_sign":
      return <sup>{token.content}</sup>;
    case "softbreak":
      return style.breaks ? <br /> : "\n";
    case "hardbreak":
      return <br />;
    case "hr":
      return <hr />;
    case "link_open":
      // The flag is set on a copy of the style, so it reaches only the content of this link, where
      // an image must not open a second link.
      return <Link href={String(token.attrGet("href") ?? "")}>{drawAll(children, { ...style, inLink: true })}</Link>;
    case "image": {
      // Images aren't loaded, because a URL could leak data that the agent has read. They are rendered as links.
      const address = safeHttpUrl(String(token.attrGet("src")));
      const name = plainText(children);
      return address && !style.inLink ? <Link href={address}>{name || address}</Link> : name || address;
    }
    case "table_open":
      return <Table>{inside()}</Table>;
    case "th_open":
    case "td_open": {
      const align = /text-align:(left|center|right)/.exec(String(token.attrGet("style")))?.[1] as "left" | undefined;
      return createElement(token.tag, align && { style: { textAlign: align } }, ...inside());
    }
    // markdown-it sets `start` only if the list doesn't begin with 1. A list from 0 keeps its 0.
    case "ordered_list_open":
      return (
        <ol dir="auto" start={Number(token.attrGet("start") ?? 1)}>
          {inside()}
        </ol>
      );
    case "list_item_open":
      return drawListItem(children, style);
    // `dir="auto"` puts bullets and borders on the right side for right-to-left text.
    case "bullet_list_open":
    case "blockquote_open":
      return createElement(token.tag, { dir: "auto" }, ...inside());
    case "heading_open":
    case "thead_open":
    case "tbody_open":
    case "tr_open":
    case "em_open":
    case "strong_open":
    case "s_open":
      return createElement(token.tag, null, ...inside());
    // Token types without a case end here too, together with their children, so a new parser rule
    // needs its own case above.
    default:
      // HTML in the text is dropped.
      return null;
  }
}

function drawMention(this: Style, piece: ReturnType<typeof tokensToLinks>[number], place: number): ReactNode {
  const { link: Link } = this.overrides;
  if (typeof piece === "string") return piece;
  return (
    <Link key={place} href={piece.href}>
      {piece.label}
    </Link>
  );
}

/** A list item that starts with "[ ]" or "[x]" is rendered with a checkbox. */
function drawListItem(children: readonly Node[], style: Style): ReactNode {
  // The path is list item, paragraph, inline node, first piece of text. An item that starts with a
  // code block or a nested list finds no text there and gets no checkbox.
  const first = children[0]?.children[0]?.children[0]?.token;
  // For "[ ] Buy milk" the match is four characters long, which leaves "Buy milk". "[x]y" doesn't
  // match.
  const box = first?.type === "text" ? /^\[([ xX])\](?:\s+|$)/.exec(first.content) : null;
  if (!first || !box) return <li>{drawAll(children, style)}</li>;
  const done = box[1] !== " ";
  const rest = children.map((child, place) => (place ? child : withoutStart(child, box[0].length)));
  return (
    <li className="markdown-task">
      <input type="checkbox" checked={done} disabled aria-label={done ? "Done" : "To do"} />
      {drawAll(rest, style)}
    </li>
  );
}

/** Removes the first `length` characters of the node's text. */
function withoutStart({ token, children }: Node, length: number): Node {
  const [first, ...others] = children;
  if (first) return { token, children: [withoutStart(first, length), ...others] };
  // The token is copied, because `Block` keeps its nodes between renders and a changed token would
  // lose more characters each time. The copy keeps the prototype and thus methods such as
  // `attrGet`.
  const shorter = Object.assign(Object.create(Object.getPrototypeOf(token)), token, { content: token.content.slice(length) });
  return { token: shorter, children };
}
