/*
 * Tests the path from Markdown text to HTML: normalizing math, replacing mentions, splitting into
 * blocks, parsing and rendering. Most tests compare the static HTML of `RenderedMarkdown`; others
 * call the single steps directly. The last two cover run time and streaming, where text must be
 * parsed quickly and earlier blocks must stay the same as it grows.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, test } from "vitest";
import { normalizeMathDelimiters } from "./math-delimiters.ts";
import { mentionsToMarkdown } from "./mentions.ts";
import { parseBlock, splitBlocks } from "./parser.ts";
import { RenderedMarkdown } from "./rendered-markdown.tsx";

/**
 * With `mentions`, their Markdown is drawn and `text` is ignored.
 */
const draw = (text: string, { breaks = false, mentions = null as ReturnType<typeof mentionsToMarkdown> | null } = {}) =>
  renderToStaticMarkup(
    <RenderedMarkdown text={mentions?.markdown ?? text} breaks={breaks} mentions={mentions?.mentionsByToken ?? null} />,
  );

// Prices, escaped dollars and code stay as they are, even in a fence that isn't closed yet. A line
// in plain brackets becomes a formula in the case that also has `$a$`, but not when it stands
// alone, and `[ see a ]` stays text.
test.each([
  ["Price $5 and $10", "Price $5 and $10"],
  ["area $x^2$ here, \\$x$ there", "area $$x^2$$ here, \\$x$ there"],
  ["a \\(x+1\\) b", "a $$x+1$$ b"],
  ["so \\[ x \\\\[4pt]\ny \\] holds", "so \n$$\nx \\\\[4pt]\ny\n$$\n holds"],
  ["[ E = mc^2 ]", "[ E = mc^2 ]"],
  ["$a$\n  [ E = mc^2 ]\n[ see a ]", "$$a$$\n$$\nE = mc^2\n$$\n[ see a ]"],
  ["`$x$` and $y$\n```\n$z$\n```", "`$x$` and $$y$$\n```\n$z$\n```"],
  ["$y$\n```sh\necho $a$b", "$$y$$\n```sh\necho $a$b"],
])("mathematics in %j", (text, normal) => expect(normalizeMathDelimiters(text)).toBe(normal));

describe("only safe links are clickable, and no images are loaded", () => {
  // Rejected addresses leave only their text, and an image becomes a link to its address or just
  // its alternative text. Tags are dropped but their text is kept, except inside a closed script;
  // after an unclosed one, the "c" remains.
  test.each([
    ["[site](https://a.dev/x)", '<p><a href="https://a.dev/x" target="_blank" rel="noopener noreferrer nofollow">site</a></p>'],
    [
      "see https://a.dev",
      '<p>see <a href="https://a.dev/" target="_blank" rel="noopener noreferrer nofollow">https://a.dev</a></p>',
    ],
    ["[a](javascript:alert(1)) [b](/settings) [c](file:///etc/passwd) [d](mailto:a@b.c)", "<p>a b c d</p>"],
    ["[e](/__brimlos_capsule__/%zz) readme.md ![f](data:image/svg+xml,x)", "<p>e readme.md f</p>"],
    [
      "![Chart](https://example.com/c.png?secret=1)",
      '<p><a href="https://example.com/c.png?secret=1" target="_blank" rel="noopener noreferrer nofollow">Chart</a></p>',
    ],
    [
      "[![Chart](https://example.com/c.png)](https://a.dev/)",
      '<p><a href="https://a.dev/" target="_blank" rel="noopener noreferrer nofollow">Chart</a></p>',
    ],
    ["a <script>alert(1)</script>b <script>c", "<p>a b c</p>"],
    ["one <b onclick=x>two</b>\n\n<script>alert(1)</script>\n\n<img src=x onerror=y>", "<p>one two</p>"],
  ])("%s", (text, html) => expect(draw(text)).toBe(html));
});

test("tables, task lists, lists and line breaks", () => {
  const table = draw("| a | b |\n|---|--:|\n| 1 | ~~2~~ ~3~ |");
  expect(table).toContain(
    '<div class="markdown-table" dir="auto"><table><thead><tr><th>a</th><th style="text-align:right">b</th>',
  );
  // Only double tildes strike text out.
  expect(table).toContain("<s>2</s> ~3~");
  expect(draw("- [x] sown\n- [ ] reaped")).toMatch(
    /^<ul[^>]*><li[^>]*><input [^>]*checked=""\/>sown<\/li><li[^>]*><input [^>]*do"\/>reaped/,
  );
  expect(draw("3. x\n4. y")).toBe('<ol dir="auto" start="3"><li>x</li><li>y</li></ol>');
  expect([draw("a\nb"), draw("a\nb", { breaks: true })]).toEqual(["<p>a\nb</p>", "<p>a<br/>b</p>"]);
  expect(draw("See [it][1].\n\n[1]: https://a.dev/")).toContain('href="https://a.dev/"');
});

// By the standard CommonMark rules, `**` between punctuation and a letter, as in `」**で`, can't
// close bold text. Japanese has no spaces there, so it needs a wider rule, which must still leave
// single asterisks such as `氏名*、` alone.
test.each([
  ["これは**「強調」**です。**一つ。**二つ", "これは<strong>「強調」</strong>です。<strong>一つ。</strong>二つ"],
  ["**PDF(資料)**は*『春』*だ。~~（古い）~~新", "<strong>PDF(資料)</strong>は<em>『春』</em>だ。<s>（古い）</s>新"],
  ["３ * ４ * ５、＊は ** のまま。2*3*4", "３ * ４ * ５、＊は ** のまま。2<em>3</em>4"],
  ["氏名*、電話番号*：必須。価格は**¥500**です", "氏名*、電話番号*：必須。価格は<strong>¥500</strong>です"],
])("without spaces, %s has its bold words", (text, html) => expect(draw(text)).toBe(`<p>${html}</p>`));

test("footnote references are recognized, other brackets stay", () => {
  const notes = "[^1]: https://a.dev/old says\n  so.\n[^b]: Hearsay";
  // Link tags are removed before comparing, so only the visible text is checked. `[^a-z]` has no
  // definition and therefore stays.
  expect(draw(`Tea is old[^1], and good[^b]: try [^a-z].\n\n${notes}`).replace(/<a .*?>|<\/a>/g, "")).toBe(
    "<p>Tea is old<sup>1</sup>, and good<sup>b</sup>: try [^a-z].</p>" +
      "<p><sup>1</sup> https://a.dev/old says\nso.</p><p><sup>b</sup> Hearsay</p>",
  );
});

test.each([50, 400])("a list with %i levels and the text after it are complete", (depth) => {
  // The period ends each item's text, so that "item 1." isn't found in "item 10.".
  const items = Array.from({ length: depth }, (_, level) => `${"  ".repeat(level)}- item ${level}.`);
  const html = draw(`${items.join("\n")}\n\nAfter it.\n\n${"> ".repeat(depth)}quoted`);
  for (const words of [...items.map((item) => item.trim().slice(2)), "<p>After it.</p>", "quoted"]) expect(html).toContain(words);
});

test("code keeps its text and names its language", () => {
  const html = draw("```TS title=x\nconst a = '<b>';\n\n```\n\n```\nx\n```");
  // Only the first word after the fence is the language, in lower case.
  expect(html).toContain("<span>ts</span>");
  // One of the two line breaks at the end is kept, since the last one belongs to the closing
  // fence.
  expect(html).toContain("<code>const a = &#x27;&lt;b&gt;&#x27;;\n</code>");
  expect(html).toContain("<span>code</span>");
});

test("mentions are rendered at their position, but not in code", () => {
  const description = { title: "Sales", url: "https://sheets.dev/1" };
  const capsule = (position: number) => ({ position, length: 3, gatekeeperId: "g", description }) as never;
  const format = { position: 4, length: 3, noun: "Doc", icon: "fileText" };
  // The capsule and the format both claim position 4, and the capsule wins. Position 13 is inside
  // the backticks, so its placeholder must turn back into plain code.
  const mentions = mentionsToMarkdown("see [0] and `[1]`", [capsule(4), capsule(13)], [format]);
  const html = draw("", { mentions });
  expect(html).toMatch(/^<p>see <a class="markdown-mention" href="https:\/\/sheets.dev\/1"[^>]*>Sales<\/a> and <code>BRIM/);
  expect(html).not.toContain("Doc");
});

test("text with many unclosed delimiters is parsed quickly", () => {
  // Each takes milliseconds. With quadratic run time, it would take minutes.
  const marks = "\\[ \\( $$_ $a [_ [ ![ `a **a _a_ < <a_ ~~a | &gt; - www. a@ \\"
    .split(" ")
    .map((mark) => mark.replace("_", " "));
  // Nothing is asserted here: slow parsing fails the test by its timeout.
  for (const mark of marks) {
    normalizeMathDelimiters(`${mark.repeat(300_000)} $`);
    const text = mark.repeat(30_000);
    parseBlock(text, splitBlocks(text).references);
  }
});

test.each(["word ", "x", "all **two words** ", "a [long link](https://a.dev/b) ", "`x y` and "])(
  "of a paragraph without end, made of %j, a new word changes only the last part",
  (piece) => {
    const text = piece.repeat(Math.ceil(30_000 / piece.length));
    const [before, after] = [text, `${text}and on`].map((grown) => splitBlocks(grown).blocks);
    // The blocks must join to the exact text, so splitting may not lose or add a character.
    expect(before!.join("")).toBe(text);
    expect(before!.length).toBeGreaterThan(2);
    // Blocks before the last one must not change when text is added, so that their rendering can
    // be reused.
    expect(after!.slice(0, before!.length - 1)).toEqual(before!.slice(0, -1));
    // A leftover delimiter would show that a split fell inside bold text, a link or code.
    expect(draw(text)).not.toMatch(/[*`[]/);
  },
);
