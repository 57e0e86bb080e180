/** Finds elements that the agent has read before, and the points at which to click them. */
import { setTimeout as pause } from "node:timers/promises";
import type { PageConnection } from "../page-connection.ts";
import { type AxNode, type SeenElement, toSeenElement } from "./accessibility-outline.ts";
import { callOn, handleOf, onElement, type PageElement } from "./on-element.ts";
import { framesOf, type PageFrame, readIn, worldIn } from "./page-frames.ts";
import { lastingType, secretsOf } from "./page-secrets.ts";
import { type FieldInfo, protectedFieldReason } from "./protected-fields.ts";
import { readableFrames } from "./read-page.ts";
import type { ElementContext, Surroundings } from "./risk.ts";
import type { Access } from "./site-policy.ts";

export const CHANGED = "The page has changed since you read it. Call read_page or find again for fresh refs.";
const HIDDEN =
  "That element has no visible box (it is hidden, collapsed or not on the page). Scroll, or open what hides it, then read again.";
const COVERED = "Something else covers that element (a dialog, banner or menu). Close it or scroll, then read again.";

export type Point = { x: number; y: number };
type Place = Point | { error: "hidden" | "covered" };
export type ElementInfo = FieldInfo &
  Surroundings & {
    tag: string;
    editable: boolean;
    /** Whether Enter may insert a new line. */
    manyLines: boolean;
    /** Whether text goes to an invisible field, as in terminals. */
    isHidden: boolean;
    isSearch: boolean;
    /** Labels of the buttons that submit the field's form. The label of a button without text is empty. */
    buttons: string[];
    /** Whether there are such buttons. */
    submits: boolean;
    /** Whether Enter picks a suggestion, or takes the text as it is. */
    hasSuggestions: boolean;
    /** Label of the list entry that Enter picks while the field keeps the focus (`aria-activedescendant`). */
    option: string;
    /** Whether a filled message field is in the same form or nearby, which a click may send. */
    isByLetter: boolean;
    connected: boolean;
    isFrame: boolean;
    language: string;
  };
/** The element's role and name in the browser's accessibility tree. */
async function describe(page: PageConnection, { frame, objectId }: PageElement): Promise<SeenElement | null> {
  const asked = page.send("Accessibility.getPartialAXTree", { objectId, fetchRelatives: false }, frame.session);
  const node = (await asked.catch(() => null))?.nodes[0] as AxNode | undefined;
  return node ? toSeenElement(node) : null;
}

/** Frames whose sites the agent may use. */
export const openFrames = async (page: PageConnection, access: (url: string) => Access) =>
  readableFrames(await framesOf(page), access);

/** Finds an element by its earlier description; for a label, its field. Throws if the role or name has changed. */
export async function findElement(page: PageConnection, wanted: SeenElement, frames: readonly PageFrame[]): Promise<PageElement> {
  const frame = wanted.frame ? frames.find(({ id }) => id === wanted.frame!.id) : frames[0];
  if (!frame || (wanted.frame && frame.document !== wanted.frame.document)) throw new Error(CHANGED);
  const element = { frame, objectId: await handleOf(page, frame, wanted.node), name: wanted.name };
  const now = await describe(page, element);
  if (now && (now.role !== wanted.role || now.name !== (wanted.said ?? wanted.name))) throw new Error(CHANGED);
  const { objectId } = await callOn(page, element, ["labelled"], false);
  return { ...element, objectId: objectId! };
}

/** Describes a field. Its accessible name is added to the label. */
export async function infoOf(page: PageConnection, element: PageElement): Promise<ElementInfo> {
  const { objectId, frame, name } = element;
  const info = await onElement<ElementInfo>(page, element, "info");
  const { node } = await page.send("DOM.describeNode", { objectId }, frame.session);
  const type = lastingType(page, frame, node.backendNodeId, info.type);
  return { ...info, type, label: info.label.includes(name) ? info.label : `${info.label} ${name}`.trim() };
}

/** Returns the point to click in the element's own frame, once the element has stopped moving. */
async function placeInFrame(page: PageConnection, element: PageElement): Promise<Point> {
  const { objectId, frame } = element;
  await page.send("DOM.scrollIntoViewIfNeeded", { objectId }, frame.session).catch(() => {});
  let place = await stablePoint(page, element);
  if ("error" in place && place.error === "covered") {
    // Sticky headers and footers don't cover the middle of the viewport.
    await onElement(page, element, "toMiddle");
    place = await stablePoint(page, element);
  }
  if ("error" in place) throw new Error(place.error === "hidden" ? HIDDEN : COVERED);
  return place;
}
async function stablePoint(page: PageConnection, element: PageElement): Promise<Place> {
  let place = await onElement<Place>(page, element, "point");
  for (let tries = 0; tries < 12; tries++) {
    await pause(50);
    const now = await onElement<Place>(page, element, "point");
    const isStill = "error" in now ? "error" in place : !("error" in place) && now.x === place.x && now.y === place.y;
    place = now;
    if (isStill) break;
  }
  return place;
}

/** Converts a point in a frame to page coordinates, or with `inSession` to those of the outermost frame in the same process. */
async function placeAround(page: PageConnection, frame: PageFrame, point: Point, inSession = false) {
  let at = point;
  let inner = frame;
  for (; inner.parent && !(inSession && inner.parent.session !== frame.session); inner = inner.parent) {
    const owner = { frame: inner.parent, objectId: await handleOf(page, inner.parent, inner.owner!), name: "" };
    const around = await onElement<Place>(page, owner, "through", at.x, at.y);
    if ("error" in around) throw new Error(COVERED);
    at = around;
  }
  return { at, outer: inner };
}

/** Returns the node at a point of a frame, including closed shadow roots that scripts can't access. */
async function nodeAt(page: PageConnection, frame: PageFrame, inside: Point) {
  const { at, outer } = await placeAround(page, frame, inside, true);
  const scrolled = await readIn<Point>(page, outer, "({ x: scrollX, y: scrollY })");
  const place = { x: Math.floor(at.x + scrolled.x), y: Math.floor(at.y + scrolled.y) };
  return page.send("DOM.getNodeForLocation", place, frame.session);
}

/** Whether a click at this point would hit a nested frame. */
export async function isFrameAt(page: PageConnection, { frame }: PageElement, inside: Point): Promise<boolean> {
  const { backendNodeId, frameId } = await nodeAt(page, frame, inside);
  if (frameId !== frame.id) return true;
  const { node } = await page.send("DOM.describeNode", { backendNodeId }, frame.session);
  return /^(?:i?frame|object|embed)$/i.test(node.nodeName);
}

/** The point to click, in coordinates of the element's frame and of the page. */
export async function pointOf(page: PageConnection, element: PageElement): Promise<{ inside: Point; at: Point }> {
  const inside = await placeInFrame(page, element);
  return { inside, at: (await placeAround(page, element.frame, inside)).at };
}

export type ElementText = ElementContext & {
  words: string;
  isDisabled?: boolean;
  isEditable?: boolean;
  /** Whether a click picks an entry of an open list. */
  isListEntry?: boolean;
  /** Whether a click opens a file chooser. */
  isForFile?: boolean;
};
export const EMPTY_ELEMENT_TEXT: ElementText = { words: "" };

/** All text on an element and its accessible name. Secrets from fields are masked. */
export async function readElementText(page: PageConnection, element: PageElement): Promise<ElementText> {
  const name = (await describe(page, element))?.name ?? "";
  const { tellsField, holdsFields, ...found } = await onElement<ElementText & { tellsField: boolean; holdsFields: boolean }>(
    page,
    element,
    "words",
    name,
  );
  const words = !name || found.words.includes(name) ? found.words : found.words ? `${name} · ${found.words}` : name;
  return { ...found, words: tellsField ? (await secretsOf(page, await framesOf(page))).hide(words, holdsFields) : words };
}

/** The element that a click at a point would activate, with its text; null if the point isn't part of `element`. */
export async function clickTargetAt(
  page: PageConnection,
  element: PageElement,
  { x, y }: Point,
): Promise<(ElementText & { element: PageElement }) | null> {
  const { frame } = element;
  const { objectId } = await callOn(page, element, ["pressed", x, y], false);
  if (!objectId) return null;
  const { backendNodeId, frameId } = await nodeAt(page, frame, { x, y });
  const deepest = frameId === frame.id ? await handleOf(page, frame, backendNodeId) : objectId;
  const button = await callOn(page, { ...element, objectId: deepest }, ["actionable"], false);
  const pressed = { ...element, objectId: button.objectId ?? objectId };
  return { ...(await readElementText(page, pressed)), element: pressed };
}

/** Returns the element, or the one with the same role and name that replaced it under the pointer, otherwise null. */
export async function findReplacement(
  page: PageConnection,
  element: PageElement,
  inside: Point,
  wanted: SeenElement,
): Promise<PageElement | null> {
  if (await onElement<boolean>(page, element, "isThere")) return element;
  const { backendNodeId, frameId } = await nodeAt(page, element.frame, inside);
  if (frameId !== element.frame.id) return null;
  const found = { ...element, objectId: await handleOf(page, element.frame, backendNodeId) };
  const { objectId } = await callOn(page, found, ["actionable"], false);
  const now = { ...element, objectId: objectId ?? found.objectId };
  const about = await describe(page, now);
  return about?.role === wanted.role && about.name === (wanted.said ?? wanted.name) ? now : null;
}

/** The text that Enter or a click on this button may send. Shown to the person in the prompt. */
export async function textToSend(page: PageConnection, element: PageElement): Promise<string> {
  const { objectId } = await callOn(page, element, ["written"], false);
  if (!objectId) return "";
  const field = { ...element, objectId, name: "" };
  field.name = (await describe(page, field))?.name ?? "";
  return protectedFieldReason(await infoOf(page, field)) ? "" : onElement<string>(page, field, "value");
}

export type Focus = { element: PageElement; info: ElementInfo; words: ElementText } | null;

/** Returns the focused element inside an element, including closed shadow roots that scripts can't access. */
async function deepestFocused(page: PageConnection, frame: PageFrame, focused: string): Promise<string> {
  let objectId = focused;
  for (;;) {
    const { node } = await page.send("DOM.describeNode", { objectId }, frame.session);
    const root = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType !== "user-agent");
    if (!root) return objectId;
    const look = {
      objectId: await handleOf(page, frame, root.backendNodeId),
      functionDeclaration: "function () { return this.activeElement; }",
      objectGroup: "velmo-agent",
    };
    const { result } = await page.send("Runtime.callFunctionOn", look, frame.session);
    if (!result.objectId) return objectId;
    objectId = result.objectId;
  }
}

/**
 * Returns the focused element, including those in web components and frames. Throws if the focus is in a frame that the agent may not read.
 */
export async function focusedElement(page: PageConnection, frames: readonly PageFrame[]): Promise<Focus> {
  // `body` counts as focused only if it is editable.
  const FOCUSED = `(() => {
    const at = document.activeElement;
    return at !== document.body && at !== document.documentElement || at?.isContentEditable ? at : null;
  })()`;
  for (let frame = frames[0]; frame; ) {
    const contextId = await worldIn(page, frame);
    const look = { expression: FOCUSED, contextId, objectGroup: "velmo-agent" };
    const { result } = await page.send("Runtime.evaluate", look, frame.session);
    if (!result.objectId) return null;
    const element: PageElement = { frame, objectId: await deepestFocused(page, frame, result.objectId), name: "" };
    const info = await onElement<ElementInfo>(page, element, "info");
    if (!info.isFrame) {
      element.name = (await describe(page, element))?.name ?? "";
      const words = await readElementText(page, element).catch(() => EMPTY_ELEMENT_TEXT);
      return { element, info: await infoOf(page, element), words };
    }
    const { node } = await page.send("DOM.describeNode", { objectId: element.objectId }, frame.session);
    const inner = frames.find(({ owner, parent }) => owner === node.backendNodeId && parent === frame);
    if (!inner) throw new Error("The focus is in a frame of another site. Read the page, and use the refs of what you may use.");
    frame = inner;
  }
  return null;
}
