/** Parses the UI elements of the phone's screen, and finds what a press at a point hits. */
import { isRecord } from "../common/is-record.ts";

export type Box = [left: number, top: number, right: number, bottom: number];
export type Size = { width: number; height: number };
/** Coordinates from 0 to 1000 across the screen's width and height. */
export type Point = [x: number, y: number];

export type Element = {
  box: Box;
  /** Visible text or accessibility description. */
  label: string;
  /** The parts of the label as separate texts. */
  said: string[];
  /** Words from the resource id, for icons without text. */
  idWords: string;
  /** Text in an input field. */
  typed: string;
  clickable: boolean;
  isField: boolean;
  /** Its class is a button, but not an image, radio or toggle button. */
  isButton: boolean;
  isFocused: boolean;
  /** A row in a list. Its text is content, such as a chat's last message, not a button label. */
  isRow: boolean;
  pkg: string;
};
/** Where a text is found. "sign": a short hint such as an icon's id, where any word counts. */
export type Place = "button" | "row" | "text" | "sign";
type Words = {
  element: Element;
  label: string;
  said: string[];
  on: Place;
};
export type Press = { words: Words[]; box: Box; pkg: string; hits: Element[] };

const LONGEST_LABEL = 200;
/** Maximum sizes as a share of the screen area. Larger elements aren't buttons, icon captions or dialogs. */
const BUTTON = 0.25;
const ICON = 0.15;
const DIALOG = 0.7;
/** Minimum width of a row, as a share of the list's width. */
const ROW = 0.6;

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const finite = (values: unknown[]) => values.length >= 4 && values.slice(0, 4).every((value) => Number.isFinite(value));

/** Normalizes a label for comparison with phrases. */
export function normalizeLabel(value: unknown): string {
  const words = String(value ?? "")
    .normalize("NFKC")
    .toLowerCase()
    // Remove invisible characters, which could split a word to avoid detection.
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

const isFieldClass = (element: Record<string, unknown>) => /edittext|textfield|autocomplete/i.test(text(element.class));
const isTrue = (value: unknown) => value === true || value === "true";

function elementLabel(element: Record<string, unknown>): Pick<Element, "label" | "said"> {
  const spokenKeys = ["content-desc", "content_desc", "contentDescription", "accessibilityText", "desc"];
  // Text in an input field isn't a button label.
  const shown = isFieldClass(element) ? "" : text(element.text);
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
    .replace(/(?<!\p{L})(?:btn|button|ic|icon|ib|fab)(?![\p{L}\d])/gu, "")
    .replace(/ +/g, " ")
    .trim();
}

export function readElements(given: unknown): Element[] {
  const lists: Box[] = [];
  const elements = (Array.isArray(given) ? given : []).filter(isRecord).flatMap((element) => {
    const box = boxOf(element);
    if (!box || box[2] <= box[0] || box[3] <= box[1]) return [];
    if (/listview|recyclerview|gridview/i.test(text(element.class))) lists.push(box);
    const isField = isFieldClass(element);
    const clickable = isTrue(element.clickable);
    return {
      box,
      ...elementLabel(element),
      idWords: idWordsOf(element),
      typed: isField ? text(element.text) : "",
      clickable,
      isField,
      isButton: /(?<!image|radio|toggle)button$/i.test(text(element.class)),
      isFocused: isTrue(element.focused),
      isRow: clickable && !/button/i.test(text(element.class)),
      pkg: text(element.package),
    };
  });
  // Elements narrower than the list are buttons inside a row.
  const isRow = ({ box }: Element) => lists.some((list) => isInside(box, list) && box[2] - box[0] > (list[2] - list[0]) * ROW);
  return elements.map((element) => ({ ...element, isRow: element.isRow && isRow(element) }));
}

/** Returns the screen size in the coordinates of the elements. Null if it's unknown. */
export function screenOf(elements: Element[], screen: unknown): Size | null {
  if (!isRecord(screen)) return null;
  const { width, height } = screen as Size;
  if (!(Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0)) return null;
  const reach = (edge: 2 | 3) => elements.reduce((most, { box }) => Math.max(most, box[edge]), 0);
  const right = reach(2);
  const across = right / width;
  const down = reach(3) / height;
  // A single element may extend beyond the screen's edge.
  if (across < 1.02 || down < 1.02) return { width, height };
  // The elements exceed the size in both directions: the screenshot is scaled down. An element with the full width gives the scale.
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
export const isInside = (inner: Box, outer: Box) =>
  inner[0] >= outer[0] && inner[1] >= outer[1] && inner[2] <= outer[2] && inner[3] <= outer[3];
export const isSmall = ({ box }: Pick<Element, "box">, { width, height }: Size, share = BUTTON) =>
  areaOf(box) <= width * height * share;

const hasLetters = ({ label }: Element) => /\p{L}/u.test(label);
/** Height of the top bar as a share of the screen. */
const TOP = 0.1;
export const isOnTop = ({ box }: Element, { height }: Size) => (box[1] + box[3]) / 2 <= height * TOP;

/**
 * Returns all texts that tell what a press does: of the elements at the point and of those inside the pressed button. Icons without text
 * use the words of their id. Elements as large as a page are ignored.
 */
export function hitAt(point: Point, elements: Element[], size: Size): Press | null {
  const x = (point[0] / 1000) * size.width;
  const y = (point[1] / 1000) * size.height;
  const hits = elements
    .filter(({ box: [left, top, right, bottom] }) => x >= left && x <= right && y >= top && y <= bottom)
    .sort((a, b) => areaOf(a.box) - areaOf(b.box));
  if (!hits.length) return null;
  const small = hits.filter((element) => isSmall(element, size));
  const buttons = small.filter(({ clickable }) => clickable);
  const button = buttons[0];
  // Clickable elements inside the button, but not at the point, are separate buttons.
  const inside = button ? elements.filter((element) => !element.clickable && isInside(element.box, button.box)) : [];
  const words = [...new Set([...small, ...inside])].flatMap((element): Words[] => {
    const { label, said, idWords } = element;
    const owner = buttons.find(({ box }) => isInside(element.box, box));
    const own: Words[] = label ? [{ element, label, said, on: !owner ? "text" : owner.isRow ? "row" : "button" }] : [];
    const isIcon = idWords && !element.isField && isSmall(element, size, ICON);
    // Next to other text, an icon's id counts only if it's a single word: "send", but not "post like".
    const isPlain = element === button && !idWords.includes(" ");
    if (!isIcon || (!isPlain && elements.some((other) => hasLetters(other) && isInside(other.box, element.box)))) return own;
    return [...own, { element, label: idWords, said: [idWords], on: "sign" }];
  });
  const target = button ?? small.find(({ label }) => label) ?? hits[0]!;
  return { words, box: target.box, pkg: target.pkg || (hits.find(({ pkg }) => pkg)?.pkg ?? ""), hits };
}

/** Centre of an element. */
export const middleOf = ({ box: [left, top, right, bottom] }: Element, { width, height }: Size): Point => [
  ((left + right) / 2 / width) * 1000,
  ((top + bottom) / 2 / height) * 1000,
];

/** Returns all labelled buttons, without input fields and list rows. */
export const answersOn = (elements: Element[], size: Size) =>
  elements.filter(
    (element) =>
      element.clickable &&
      !element.isField &&
      !element.isRow &&
      isSmall(element, size) &&
      (hasLetters(element) ||
        elements.some((other) => !other.clickable && hasLetters(other) && isInside(other.box, element.box))),
  );

export type Dialog = { box: Box; texts: Element[]; answers: Element[]; hasNo: boolean };

/**
 * Returns areas that ask the person something, smallest first: they contain a text and buttons. In any language, a dialog floats above the
 * page and contains most of its buttons, or one of its buttons is a clear "no".
 */
export function dialogsOn(elements: Element[], answers: Element[], size: Size, isNo: (answer: Element) => boolean): Dialog[] {
  const things = [...answers, ...elements.filter(({ isField }) => isField)];
  const boxes = elements.filter((element) => isSmall(element, size, DIALOG)).sort((a, b) => areaOf(a.box) - areaOf(b.box));
  return boxes.flatMap(({ box }) => {
    const isOwn = (element: Element) => isInside(element.box, box) && areaOf(element.box) < areaOf(box);
    const own = answers.filter(isOwn);
    const floats = () => box[0] > 0 && box[2] < size.width && things.filter(isOwn).length > things.length / 2;
    const hasNo = own.some(isNo);
    if (!own.length || !(hasNo || floats())) return [];
    const texts = elements.filter(
      (element) =>
        !element.clickable && hasLetters(element) && isOwn(element) && !own.some((answer) => isInside(element.box, answer.box)),
    );
    return texts.length ? { box, texts, answers: own, hasNo } : [];
  });
}

/** Texts on the page that aren't labels of clickable elements. */
export const textsOn = (elements: Element[]) =>
  elements.filter(
    ({ label, clickable, box }) => label && !clickable && !elements.some((row) => row.isRow && isInside(box, row.box)),
  );
