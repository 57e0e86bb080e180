/** What the runtime tells of the phone's screen, and what lies where somebody presses. */
import { isRecord } from "../common/is-record.ts";

export type Box = [left: number, top: number, right: number, bottom: number];
export type Size = { width: number; height: number };
/** On a scale of 0 to 1000 across the screen's width and height. */
export type Point = [x: number, y: number];

export type Element = {
  box: Box;
  /** What it shows or announces, for people. */
  label: string;
  /** The same as one text for each way in which it says something. */
  said: string[];
  /** The words of its id, where an icon says nothing else. */
  idWords: string;
  clickable: boolean;
  isButton: boolean;
  pkg: string;
};
export type Hit = { elements: Element[]; labels: string[]; box: Box; pkg: string; hits: Element[]; button: Element | null };

const LONGEST_LABEL = 200;
/** Shares of the screen: what is larger is no button, no icon's caption and no dialog. */
const BUTTON = 0.25;
const ICON = 0.15;
const DIALOG = 0.7;

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const finite = (values: unknown[]) => values.length >= 4 && values.slice(0, 4).every((value) => Number.isFinite(value));

/** A label in the form in which phrases are compared. */
export function normalizeLabel(value: unknown): string {
  const words = String(value ?? "")
    .normalize("NFKC")
    .toLowerCase()
    // These leave no mark on the screen, and would part a word here.
    .replace(/\p{Cf}/gu, "");
  return words.replace(/[^\p{L}\p{N}\p{M}₹$€£]+/gu, " ").trim();
}

function boxOf({ bounds, parsed_bounds, rect }: Record<string, unknown>): Box | null {
  for (const given of [bounds, parsed_bounds, rect]) {
    let edges: unknown[] = [];
    if (Array.isArray(given)) edges = given.map(Number);
    else if (typeof given === "string")
      edges = (given.match(/\[(-?\d+),\s*(-?\d+)\]\s*\[(-?\d+),\s*(-?\d+)\]/) ?? []).slice(1).map(Number);
    else if (isRecord(given)) {
      const { left, top, right, bottom, x, y, width, height } = given as Record<string, number>;
      edges = [left, top, right, bottom];
      if (!finite(edges)) edges = [x, y, x! + width!, y! + height!];
    }
    if (finite(edges)) return edges.slice(0, 4) as Box;
  }
  return null;
}

function wordsOf(element: Record<string, unknown>): Pick<Element, "label" | "said"> {
  const spokenKeys = ["content-desc", "content_desc", "contentDescription", "accessibilityText", "desc"];
  // What is typed into a field is nobody's button.
  const isField = /edittext|textfield|autocomplete/i.test(text(element.class));
  const shown = isField ? "" : text(element.text);
  const spoken = text(spokenKeys.map((key) => element[key]).find((value) => typeof value === "string"));
  if (shown && spoken && normalizeLabel(shown) !== normalizeLabel(spoken))
    return { label: `${shown} (${spoken})`, said: [shown, spoken] };
  const label = (shown || spoken).slice(0, LONGEST_LABEL);
  return { label, said: label ? [label] : [] };
}

function idWordsOf(element: Record<string, unknown>): string {
  const id = text(element["resource-id"] ?? element.resource_id ?? element.resourceId);
  return id
    .slice(id.lastIndexOf(":id/") < 0 ? 0 : id.lastIndexOf(":id/") + 4)
    .replace(/(\p{Ll})(?=\p{Lu})/gu, "$1 ")
    .replace(/[_.-]+/g, " ")
    .toLowerCase()
    .trim();
}

export function readElements(elements: unknown): Element[] {
  return (Array.isArray(elements) ? elements : []).filter(isRecord).flatMap((element) => {
    const box = boxOf(element);
    if (!box || box[2] <= box[0] || box[3] <= box[1]) return [];
    return {
      box,
      ...wordsOf(element),
      idWords: idWordsOf(element),
      clickable: element.clickable === true || element.clickable === "true",
      isButton: /button/i.test(text(element.class)),
      pkg: text(element.package),
    };
  });
}

/** The screen's size in the elements' measure; null when it is not known. */
export function screenOf(elements: Element[], screen: unknown): Size | null {
  if (!isRecord(screen)) return null;
  const { width, height } = screen as Size;
  if (!(Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0)) return null;
  const reach = (edge: 2 | 3) => elements.reduce((most, { box }) => Math.max(most, box[edge]), 0);
  const right = reach(2);
  const across = right / width;
  const down = reach(3) / height;
  // Single elements may reach over an edge.
  if (across < 1.02 || down < 1.02) return { width, height };
  // Where they do so both ways, the size is that of a smaller picture. What fills the screen from side to side tells its scale.
  const fills = elements.some(({ box }) => box[0] <= 0 && box[2] === right) && down > across * 0.9 && down < across * 1.02;
  return fills ? { width: right, height: height * across } : null;
}

export function pointOf(value: unknown): Point | null {
  if (!Array.isArray(value) || value.length < 2) return null;
  const [x, y] = value;
  const isOnScale = (number: unknown) => typeof number === "number" && number >= 0 && number <= 1000;
  return isOnScale(x) && isOnScale(y) ? [x, y] : null;
}

const areaOf = ([left, top, right, bottom]: Box) => Math.max(0, right - left) * Math.max(0, bottom - top);
const isInside = (inner: Box, outer: Box) =>
  inner[0] >= outer[0] && inner[1] >= outer[1] && inner[2] <= outer[2] && inner[3] <= outer[3];
export const isSmall = ({ box }: Pick<Element, "box">, { width, height }: Size, share = BUTTON) =>
  areaOf(box) <= width * height * share;

/** What a tap lands on, and the words on it; those of a whole page never count as a button's. */
export function hitAt(point: Point, elements: Element[], size: Size): Hit | null {
  const x = (point[0] / 1000) * size.width;
  const y = (point[1] / 1000) * size.height;
  const hits = elements
    .filter(({ box: [left, top, right, bottom] }) => x >= left && x <= right && y >= top && y <= bottom)
    .sort((a, b) => areaOf(a.box) - areaOf(b.box));
  if (!hits.length) return null;
  const button = hits.find((element) => element.clickable && isSmall(element, size)) ?? null;
  const worded = hits.find((element) => element.label && isSmall(element, size));
  let named = [worded, button !== worded && button?.label ? button : null].filter((element) => element != null);
  if (!named.length && button && isSmall(button, size, ICON)) {
    named = elements.filter((element) => element !== button && element.label && isInside(element.box, button.box)).slice(0, 3);
  }
  if (!named.length) {
    const known = hits.find((element) => element.idWords && isSmall(element, size, ICON));
    if (known) named = [{ ...known, label: known.idWords, said: [known.idWords] }];
  }
  const target = button ?? worded ?? hits[0]!;
  return {
    elements: named,
    labels: named.map(({ label }) => label),
    box: target.box,
    pkg: target.pkg || (hits.find(({ pkg }) => pkg)?.pkg ?? ""),
    hits,
    button,
  };
}

/** The other words of the dialogs that a button may stand in, from the innermost outward. */
export function wordsAround({ hits, button, box }: Hit, elements: Element[], size: Size): Element[] {
  const own = button?.box ?? box;
  const around = hits.filter((element) => areaOf(element.box) > areaOf(own));
  const tooLarge = around.findIndex((element) => !isSmall(element, size, DIALOG));
  return around
    .slice(0, tooLarge < 0 ? undefined : tooLarge)
    .flatMap((dialog) =>
      elements.filter((element) => element.label && isInside(element.box, dialog.box) && !isInside(element.box, own)),
    );
}
