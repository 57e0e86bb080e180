/*
 * Builds the parts of the file that define styles and lists. `stylesXml` is the same for each
 * document except for the East Asian font and language, which it picks from the texts.
 * `numberingXml` defines one bullet list and one numbered list as templates, then adds an instance
 * of the numbered one for each ordered list, so that each counts on its own. Paragraphs and runs
 * refer to these definitions by style id and list id, so the ids must stay in step with the
 * converters.
 */
import { XML_DECLARATION } from "../xml.ts";

export const MAIN = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
/**
 * Formats and bullets repeat every three levels: level 3 looks like level 0 again.
 */
const FORMATS = ["decimal", "lowerLetter", "lowerRoman"];
const BULLETS = ["•", "◦", "▪"];
const LEVELS = Array.from({ length: 9 }, (_, level) => level);

const fonts = (name: string, eastAsian = "") =>
  `<w:rFonts w:ascii="${name}" w:hAnsi="${name}" w:cs="${name}"${eastAsian && ` w:eastAsia="${eastAsian}"`}/>`;
/**
 * Word reads `szCs` instead of `sz` for complex scripts such as Arabic, so both are set.
 */
const size = (halfPoints: number) => `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`;

/**
 * `pPr` and `rPr` are raw XML. The file format prescribes the order of the child elements. `next`
 * is the style of the paragraph that follows when the user presses Enter.
 */
function paragraphStyle(id: string, name: string, pPr: string, rPr = "", { next = "", isQuick = false } = {}): string {
  return `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="Normal"/>${next && `<w:next w:val="${next}"/>`}${isQuick ? "<w:qFormat/>" : ""}<w:pPr>${pPr}</w:pPr>${rPr && `<w:rPr>${rPr}</w:rPr>`}</w:style>`;
}
/**
 * The line width is in eighths of a point: 18 is 2.25 pt.
 */
export const quoteLine = (side: "left" | "right") => `<w:${side} w:val="single" w:sz="18" w:space="8" w:color="E1632E"/>`;
const heading = (id: string, name: string, before: number, halfPoints: number) =>
  paragraphStyle(id, name, `<w:keepNext/><w:spacing w:before="${before}" w:after="120"/>`, `<w:b/><w:bCs/>${size(halfPoints)}`, {
    next: "Normal",
    isQuick: true,
  });

/**
 * Default fonts for East Asian languages, detected by their characters. Arial lacks these characters, and without a font name Word uses a
 * serif font.
 */
const EAST_ASIAN: [letters: RegExp, font: string, language: string][] = [
  [/[\u3041-\u30ff]/, "MS PGothic", "ja-JP"],
  [/[\uac00-\ud7a3]/, "Malgun Gothic", "ko-KR"],
  [/[\u4e00-\u9fff]/, "Microsoft YaHei", "zh-CN"],
];

/** Builds the style definitions. `texts` determines the East Asian font. */
export function stylesXml(texts: readonly string[]): string {
  // The first match wins, so the order of the table matters: Japanese text usually contains
  // Chinese characters too, and its kana must be found first. One matching text decides for the
  // whole document. Without a match, both values end up empty and their attributes are left out.
  const [, font, language = ""] = EAST_ASIAN.find(([letters]) => texts.some((text) => letters.test(text))) ?? [];
  // Line spacing is in 240ths of a line, so 384 means 1.6 lines.
  return [
    `${XML_DECLARATION}<w:styles xmlns:w="${MAIN}">`,
    `<w:docDefaults><w:rPrDefault><w:rPr>${fonts("Arial", font)}<w:color w:val="1D1D20"/>${size(24)}${language && `<w:lang w:eastAsia="${language}"/>`}</w:rPr></w:rPrDefault>`,
    '<w:pPrDefault><w:pPr><w:spacing w:after="160" w:line="384" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>',
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>',
    heading("Title", "Title", 0, 45),
    heading("Heading1", "heading 1", 360, 39),
    heading("Heading2", "heading 2", 280, 32),
    heading("Heading3", "heading 3", 240, 26),
    paragraphStyle("Quote", "Quote", `<w:pBdr>${quoteLine("left")}</w:pBdr>`, '<w:color w:val="6B6B73"/>', { isQuick: true }),
    paragraphStyle(
      "Code",
      "Code",
      '<w:shd w:val="clear" w:color="auto" w:fill="F3F3F1"/><w:spacing w:after="0" w:line="240" w:lineRule="auto"/>',
      `${fonts("Courier New")}${size(20)}`,
    ),
    paragraphStyle("ListParagraph", "List Paragraph", '<w:spacing w:after="60"/>'),
    '<w:style w:type="character" w:styleId="Hyperlink"><w:name w:val="Hyperlink"/><w:rPr><w:color w:val="E1632E"/><w:u w:val="single"/></w:rPr></w:style>',
    "</w:styles>",
  ].join("");
}

/**
 * Each level is indented by another 720 twips, half an inch, and its marker hangs 360 twips to the
 * left of the text.
 */
const levelXml = (level: number, kind: string, start = 1) =>
  `<w:lvl w:ilvl="${level}"><w:start w:val="${start}"/>${kind}<w:lvlJc w:val="left"/><w:pPr><w:ind w:left="${720 * (level + 1)}" w:hanging="360"/></w:pPr></w:lvl>`;
/**
 * `%2` stands for the current number of the second level, so level 1 gets `%2.` and shows "a.",
 * "b." by default.
 */
const numbered = (level: number, format = FORMATS[level % 3]) =>
  `<w:numFmt w:val="${format}"/><w:lvlText w:val="%${level + 1}."/>`;

/** Ordered list. Its own level starts at `start` in `format`, the other levels at 1 in the default format. */
export type OrderedList = { id: number; level: number; start: number; format?: string };

/**
 * The file format requires the templates (`abstractNum`) before the instances (`num`).
 */
export function numberingXml(lists: readonly OrderedList[]): string {
  const bullets = LEVELS.map((level) =>
    levelXml(level, `<w:numFmt w:val="bullet"/><w:lvlText w:val="${BULLETS[level % 3]}"/>`),
  ).join("");
  const numbers = LEVELS.map((level) => levelXml(level, numbered(level))).join("");
  const instances = lists.map(({ id, level, start, format }) => {
    const overrides = LEVELS.map((one) => {
      // Another format needs a complete level definition; otherwise the start override is enough.
      // For level 1, start 3 and `upperRoman`, level 1 begins at "III." while the other levels
      // keep their format and start at 1.
      const own = one === level && format ? levelXml(level, numbered(level, format), start) : "";
      return `<w:lvlOverride w:ilvl="${one}"><w:startOverride w:val="${one === level ? start : 1}"/>${own}</w:lvlOverride>`;
    });
    return `<w:num w:numId="${id}"><w:abstractNumId w:val="1"/>${overrides.join("")}</w:num>`;
  });
  return `${XML_DECLARATION}<w:numbering xmlns:w="${MAIN}"><w:abstractNum w:abstractNumId="0"><w:multiLevelType w:val="hybridMultilevel"/>${bullets}</w:abstractNum><w:abstractNum w:abstractNumId="1"><w:multiLevelType w:val="hybridMultilevel"/>${numbers}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>${instances.join("")}</w:numbering>`;
}
