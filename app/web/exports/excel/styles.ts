/*
 * Turns the looks of cells into the style part of a workbook. A caller asks for the style of each
 * cell, which registers its font, fill, number format and cell format in shared lists and gives
 * back an index. The XML is written from the same lists, so it has to be requested after the last
 * cell: a style added later would be absent from it. Elements refer to each other by position,
 * which is why the lists only grow and keep their order.
 */
import type { CellFormat } from "../../../common/cells/typed-value.ts";
import { normalizeColor } from "../colors.ts";
import { escapeXml, XML_DECLARATION } from "../xml.ts";

/** Format of a cell in the app's data model. */
export type CellLook = CellFormat & {
  b?: unknown;
  i?: unknown;
  s?: unknown;
  u?: unknown;
  /** Text colour and background colour. */
  c?: unknown;
  bg?: unknown;
  /** Font size in px. */
  fs?: unknown;
  /** Alignment: "l", "c" or "r". */
  a?: unknown;
  wrap?: unknown;
};

export const SHEET_NAMESPACE = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const TEXT_FORMAT = 49;
/**
 * Lower ids are reserved for the built-in formats, such as the text format above.
 */
const FIRST_OWN_FORMAT = 164;
const LARGEST_FONT = 409;
const ALIGNMENTS: Partial<Record<string, string>> = { l: "left", c: "center", r: "right" };

/**
 * Cell data is untyped, so a number or an object is treated like no colour at all.
 */
const colorOf = (value: unknown) => normalizeColor(typeof value === "string" ? value : null);

/** List of unique XML elements, which are referred to by index. */
function createList(...items: string[]) {
  // The given items must be distinct: a duplicate would leave a gap between the places and the
  // positions in the XML.
  const places = new Map(items.map((item, place) => [item, place]));
  return {
    placeOf(item: string): number {
      // The size before insertion is the next free index. Setting a known item again changes
      // neither its place nor its order.
      const place = places.get(item) ?? places.size;
      places.set(item, place);
      return place;
    },
    toXml: (name: string) => `<${name} count="${places.size}">${[...places.keys()].join("")}</${name}>`,
    items: () => [...places.keys()],
  };
}

function fontXml({ b, i, s, u, c, fs }: CellLook): string {
  const color = colorOf(c);
  // Converts px to points in steps of half a point: 15 px are 11.25 points, which become 11.5.
  // Text that isn't a number gives NaN, which ends up as 10.
  const size = Math.min(LARGEST_FONT, Math.max(1, Math.round(Number(fs) * 0.75 * 2) / 2)) || 10;
  return `<font>${b ? "<b/>" : ""}${i ? "<i/>" : ""}${s ? "<strike/>" : ""}${u ? "<u/>" : ""}${
    color ? `<color rgb="FF${color}"/>` : ""
  }<sz val="${Number(fs) ? size : 10}"/><name val="Arial"/></font>`;
}

/** Collects the cell styles of a workbook. */
export function createStyles() {
  const fonts = createList(fontXml({}));
  // The file format reserves the first two fills, so the first background colour of a cell gets
  // index 2.
  const fills = createList('<fill><patternFill patternType="none"/></fill>', '<fill><patternFill patternType="gray125"/></fill>');
  const codes = createList();
  const formats = createList('<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>');
  const known = new Map<string, number>();

  function formatXml(look: CellLook, code: string | null): string {
    const font = fonts.placeOf(fontXml(look));
    const ground = colorOf(look.bg);
    const fill = ground
      ? fills.placeOf(
          `<fill><patternFill patternType="solid"><fgColor rgb="FF${ground}"/><bgColor indexed="64"/></patternFill></fill>`,
        )
      : 0;
    // The first distinct code gets id 164, the second 165. Without a code, the cell keeps the
    // general format 0.
    const number = code === null ? 0 : code === "@" ? TEXT_FORMAT : FIRST_OWN_FORMAT + codes.placeOf(code);
    const horizontal = ALIGNMENTS[String(look.a)];
    const alignment = `${horizontal ? ` horizontal="${horizontal}"` : ""}${look.wrap ? ' wrapText="1"' : ""}`;
    // Index 0 is the default in each list, so it needs no flag.
    const applied = `${number ? ' applyNumberFormat="1"' : ""}${font ? ' applyFont="1"' : ""}${fill ? ' applyFill="1"' : ""}`;
    const start = `<xf numFmtId="${number}" fontId="${font}" fillId="${fill}" borderId="0" xfId="0"${applied}`;
    return alignment ? `${start} applyAlignment="1"><alignment${alignment}/></xf>` : `${start}/>`;
  }

  return {
    /** Returns the style index for a cell; 0 for the default style. `code` is the number format. */
    styleFor(look: CellLook, code: string | null): number {
      // Looks with the same values in another property order get different keys, but still share
      // one style because their XML is equal.
      const key = `${JSON.stringify(look)}${code}`;
      const style = known.get(key) ?? formats.placeOf(formatXml(look, code));
      known.set(key, style);
      return style;
    },
    toXml(): string {
      // Numbers the codes by position, which must give the same ids as in the cell formats.
      const own = codes
        .items()
        .map((code, at) => `<numFmt numFmtId="${FIRST_OWN_FORMAT + at}" formatCode="${escapeXml(code)}"/>`);
      return `${XML_DECLARATION}<styleSheet xmlns="${SHEET_NAMESPACE}">${
        own.length ? `<numFmts count="${own.length}">${own.join("")}</numFmts>` : ""
      }${fonts.toXml("fonts")}${fills.toXml("fills")}<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>${formats.toXml("cellXfs")}<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>`;
    },
  };
}
