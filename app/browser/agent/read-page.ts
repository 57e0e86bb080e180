/** Reads a page and the frames in it as one accessibility tree, without what the person typed into protected fields. */

import type { AxNode } from "./outline.ts";
import TEXT from "./page/text.js?raw";
import type { PageConnection } from "./page-connection.ts";
import { addressOf, framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { protectedFieldReason } from "./protected-fields.ts";
import type { Access } from "./site-policy.ts";
import { siteOf } from "./site-policy.ts";

const TEXT_OF = TEXT.trim().replace(/;$/, "");

/** What a frame says, for reading: its main part. */
export type PageText = { url: string; title: string; text: string; isSeen: boolean };
export const readText = (page: PageConnection, frame: PageFrame) => readIn<PageText>(page, frame, `(${TEXT_OF})()`);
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

/** Fields as the accessibility tree and their own attributes describe them. */
export async function fieldInfo(page: PageConnection, session: string, backendNodeId: number, label: string) {
  const { node } = await page.send("DOM.describeNode", { backendNodeId }, session);
  const attributes = node.attributes ?? [];
  const attribute = (name: string) => {
    const at = attributes.findIndex((item, at) => at % 2 === 0 && item === name);
    return at < 0 ? "" : attributes[at + 1]!;
  };
  const words = `${label} ${attribute("aria-label")} ${attribute("placeholder")}`;
  return {
    type: attribute("type"),
    autocomplete: attribute("autocomplete"),
    name: attribute("name"),
    id: attribute("id"),
    label: words,
  };
}

/** Those of the nodes that are protected fields with something in them. */
export async function protectedIn(page: PageConnection, frame: PageFrame, nodes: readonly AxNode[]): Promise<AxNode[]> {
  const filled = nodes.filter(({ value, backendDOMNodeId }) => backendDOMNodeId !== undefined && String(value?.value ?? ""));
  const found = await Promise.all(
    filled.map(async (node) => {
      const info = await fieldInfo(page, frame.session, node.backendDOMNodeId!, String(node.name?.value ?? "")).catch(() => null);
      // A field that can't be looked at now may be one.
      return !info || protectedFieldReason(info) ? node : null;
    }),
  );
  return found.filter((node) => node !== null);
}

async function withoutProtected(page: PageConnection, frame: PageFrame, nodes: AxNode[]): Promise<AxNode[]> {
  const fields = await protectedIn(page, frame, nodes);
  if (!fields.length) return nodes;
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
  return nodes.filter(({ nodeId }) => !hidden.has(nodeId));
}
