/** Reads a page and the frames in it as one accessibility tree, without what the person typed into protected fields. */

import type { AxNode } from "./outline.ts";
import TEXT from "./page/text.js?raw";
import type { PageConnection } from "./page-connection.ts";
import { addressOf, framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { secretsOf } from "./page-secrets.ts";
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

/** The runs of text in the order in which they are read. */
function textsIn(nodes: readonly AxNode[], byId: ReadonlyMap<string, AxNode>): AxNode[] {
  const texts: AxNode[] = [];
  const open = nodes.slice(0, 1);
  while (open.length) {
    const node = open.pop()!;
    if (node.role?.value === "StaticText") texts.push(node);
    else for (const id of (node.childIds ?? []).toReversed()) if (byId.has(id)) open.push(byId.get(id)!);
  }
  return texts;
}

async function withoutProtected(page: PageConnection, frame: PageFrame, nodes: AxNode[]): Promise<AxNode[]> {
  const values = nodes.flatMap(({ backendDOMNodeId: id, value }) =>
    id && value ? [[id, String(value.value ?? "")] as const] : [],
  );
  const { fields: secret, hide: hideIn, hideInRow } = await secretsOf(page, frame, new Map(values));
  if (!secret.size) return nodes;
  const fields = new Set(nodes.filter(({ backendDOMNodeId }) => secret.has(backendDOMNodeId!)));
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const hidden = new Set<string>();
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
  const around = new Set<AxNode>();
  for (const field of fields) {
    for (let at = byId.get(field.parentId ?? ""); at && !around.has(at); at = byId.get(at.parentId ?? "")) around.add(at);
  }
  const texts = textsIn(nodes, byId);
  const told = new Map(hideInRow(texts.map(({ name }) => String(name?.value ?? ""))).map((text, at) => [texts[at]!, text]));
  // Cells, headings and labels are called by what stands in them, also in a field.
  for (const node of nodes) {
    if (fields.has(node)) continue;
    for (const words of [node.name, node.value]) {
      if (typeof words?.value !== "string") continue;
      const shown = told.get(node) ?? hideIn(words.value, around.has(node));
      if (words === node.name && shown !== words.value) node.said = words.value;
      words.value = shown;
    }
  }
  return nodes.filter(({ nodeId }) => !hidden.has(nodeId));
}
