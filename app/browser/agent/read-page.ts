/** Reads a page and the frames in it as one accessibility tree, without what the person typed into protected fields. */

import { callOn, handleOf, on, rootOf } from "./on-element.ts";
import type { AxNode } from "./outline.ts";
import TEXT from "./page/text.js?raw";
import type { PageConnection } from "./page-connection.ts";
import { addressOf, framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { type FieldInfo, hideHeld, protectedFieldReason } from "./protected-fields.ts";
import type { Access } from "./site-policy.ts";
import { siteOf } from "./site-policy.ts";

const TEXT_OF = TEXT.trim().replace(/;$/, "");

/** What a frame says, for reading: its main part. */
export type PageText = { text: string; isSeen: boolean };
export async function readText(page: PageConnection, frame: PageFrame): Promise<PageText> {
  const [{ hide }, { text, isSeen }] = await Promise.all([
    secretsOf(page, frame),
    readIn<PageText>(page, frame, `(${TEXT_OF})()`),
  ]);
  return { text: hide(text), isSeen };
}
/** Everything that a frame says. */
export const readAllText = async (page: PageConnection, frame: PageFrame) =>
  (await readIn<{ all: string }>(page, frame, `(${TEXT_OF})(true)`)).all;

type AccessTo = (url: string) => Access;

/** The frames whose sites the agent may use; those of the page's own site are among them. */
export const readableFrames = (frames: readonly PageFrame[], access: AccessTo) => {
  const isOpen = (frame: PageFrame): boolean => !frame.parent || (isOpen(frame.parent) && access(addressOf(frame)) === "allowed");
  return frames.filter(isOpen);
};

export async function readTree(page: PageConnection, access: AccessTo): Promise<AxNode[]> {
  const frames = await framesOf(page);
  const readable = readableFrames(frames, access);
  const trees = await Promise.all(
    readable.map(async (frame) => {
      const asked = page.send("Accessibility.getFullAXTree", { frameId: frame.id }, frame.session);
      const { nodes = [] } = frame.parent ? await asked.catch(() => ({ nodes: [] })) : await asked;
      return (await withoutProtected(page, frame, nodes as AxNode[])) satisfies AxNode[];
    }),
  );
  const all = trees[0] ?? [];
  for (const [at, frame] of readable.entries()) if (at > 0) hang(trees[at]!, frame);
  for (const frame of frames) {
    if (readable.includes(frame) || !readable.includes(frame.parent!)) continue;
    const place = ownerOf(frame);
    const site = siteOf(addressOf(frame));
    const how = access(addressOf(frame)) === "ask" ? "click it to ask the user whether you may read it" : "not yours to read";
    if (place) place.note = `a page of ${site ?? "another program"}: ${how}`;
  }
  return all;

  function ownerOf({ parent, owner }: PageFrame): AxNode | undefined {
    return all.find((node) => node.backendDOMNodeId === owner && (node.frame ?? readable[0]) === parent);
  }
  /** Puts a frame's tree under the element that shows it. */
  function hang(nodes: AxNode[], frame: PageFrame) {
    const place = ownerOf(frame);
    if (!place || !nodes.length) return;
    const named = (id: string) => `${frame.id} ${id}`;
    const [root] = nodes;
    for (const { nodeId, parentId, childIds = [], ...node } of nodes) {
      const above = parentId === undefined ? place.nodeId : named(parentId);
      all.push({ ...node, nodeId: named(nodeId), parentId: above, childIds: childIds.map(named), frame });
    }
    place.childIds = [named(root!.nodeId)];
  }
}

/** The fields that were seen to take a password, by their documents and nodes. */
const passwords = new WeakMap<PageConnection, Set<string>>();
/** The type of a field. One for passwords stays one, also when its page shows in clear what it holds. */
export function lastingType(page: PageConnection, { document }: PageFrame, backendNodeId: number, type: string): string {
  const known = passwords.get(page) ?? new Set();
  passwords.set(page, known);
  const field = `${document} ${backendNodeId}`;
  if (type.toLowerCase() === "password") known.add(field);
  return known.has(field) ? "password" : type;
}

/** Fields that show dots of their own take passwords too. */
async function noteDotted(page: PageConnection, frame: PageFrame) {
  const { objectId } = await callOn(page, await rootOf(page, frame), ["dotted"], false);
  const { result } = await page.send("Runtime.getProperties", { objectId: objectId!, ownProperties: true }, frame.session);
  const fields = result.flatMap(({ name, value }) => (/^\d+$/.test(name) && value?.objectId ? [value.objectId] : []));
  for (const objectId of fields) {
    const { node } = await page.send("DOM.describeNode", { objectId }, frame.session);
    lastingType(page, frame, node.backendNodeId, "password");
  }
}

/** Fields as the accessibility tree and their own attributes describe them. */
async function fieldInfo(page: PageConnection, frame: PageFrame, backendNodeId: number, label: string): Promise<FieldInfo> {
  const { node } = await page.send("DOM.describeNode", { backendNodeId }, frame.session);
  const attributes = node.attributes ?? [];
  const attribute = (name: string) => {
    const at = attributes.findIndex((item, at) => at % 2 === 0 && item === name);
    return at < 0 ? "" : attributes[at + 1]!;
  };
  const words = `${label} ${attribute("aria-label")} ${attribute("placeholder")}`;
  const isInCodeRow = async () =>
    on<boolean>(page, { frame, objectId: await handleOf(page, frame, backendNodeId), name: "" }, "isInCodeRow");
  return {
    type: lastingType(page, frame, backendNodeId, attribute("type")),
    inCodeRow: attribute("maxlength") === "1" && (await isInCodeRow()),
    autocomplete: attribute("autocomplete"),
    name: attribute("name"),
    id: attribute("id"),
    label: words,
  };
}

/** Those of the nodes that are protected fields with something in them. */
export async function protectedIn(page: PageConnection, frame: PageFrame, nodes: readonly AxNode[]): Promise<AxNode[]> {
  const isFilled = ({ value }: AxNode) => Boolean(String(value?.value ?? ""));
  // An empty field is looked at too: once filled, it may not look like one for passwords any more.
  const fields = nodes.filter(
    (node) => node.backendDOMNodeId !== undefined && (isFilled(node) || node.role?.value === "textbox"),
  );
  if (fields.length) await noteDotted(page, frame);
  const found = await Promise.all(
    fields.map(async (node) => {
      const info = await fieldInfo(page, frame, node.backendDOMNodeId!, String(node.name?.value ?? "")).catch(() => null);
      // A field that can't be looked at now may be one.
      return isFilled(node) && (!info || protectedFieldReason(info)) ? node : null;
    }),
  );
  return found.filter((node) => node !== null);
}

/** The way to hide what the fields hold in other words. */
async function hidingWhat(page: PageConnection, frame: PageFrame, fields: readonly AxNode[]) {
  const held = fields.map(async ({ value, backendDOMNodeId }) => {
    const told = String(value?.value ?? "");
    // The tree has dots for a password, and the page may repeat it in letters.
    if (!/^•+$/.test(told)) return told;
    const element = { frame, objectId: await handleOf(page, frame, backendDOMNodeId!), name: "" };
    return (await on<string | undefined>(page, element, "value")) ?? "";
  });
  return hideHeld(await Promise.all(held.map((text) => text.catch(() => ""))));
}

/** A frame's fields with secrets in them, and the way to hide these in other words there. */
export async function secretsOf(page: PageConnection, frame: PageFrame) {
  const { nodes } = await page.send("Accessibility.getFullAXTree", { frameId: frame.id }, frame.session);
  const fields = await protectedIn(page, frame, nodes as AxNode[]);
  return { nodes: nodes as AxNode[], fields, hide: await hidingWhat(page, frame, fields) };
}

async function withoutProtected(page: PageConnection, frame: PageFrame, nodes: AxNode[]): Promise<AxNode[]> {
  const fields = await protectedIn(page, frame, nodes);
  if (!fields.length) return nodes;
  const hideIn = await hidingWhat(page, frame, fields);
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const hidden = new Set<string>();
  const around = new Set<AxNode>();
  for (const field of fields) {
    for (let at = byId.get(field.parentId ?? ""); at && !around.has(at); at = byId.get(at.parentId ?? "")) around.add(at);
  }
  // Cells, headings and labels are called by what stands in them, also in a field.
  for (const node of nodes) {
    if (fields.includes(node)) continue;
    for (const words of [node.name, node.value]) {
      if (typeof words?.value !== "string") continue;
      const told = hideIn(words.value, around.has(node));
      if (words === node.name && told !== words.value) node.said = words.value;
      words.value = told;
    }
  }
  const hide = (ids: readonly string[] = []) => {
    for (const id of ids) {
      hidden.add(id);
      hide(byId.get(id)?.childIds);
    }
  };
  for (const field of fields) {
    hide(field.childIds);
    field.childIds = [];
    field.value = undefined;
  }
  return nodes.filter(({ nodeId }) => !hidden.has(nodeId));
}
