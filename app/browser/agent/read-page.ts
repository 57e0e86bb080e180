/** Reads a page with its frames as one accessibility tree. Values of protected fields are removed. */

import { HIDDEN } from "../../common/secret-masks.ts";
import type { PageConnection } from "../page-connection.ts";
import { scriptCall } from "../page-script.ts";
import type { AxNode } from "./accessibility-outline.ts";
import TEXT from "./page/text.js?raw";
import { frameSiteUrl, framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { type Secrets, secretsOf } from "./page-secrets.ts";
import { type Part, treeOf } from "./partial-accessibility-tree.ts";
import type { Access } from "./site-policy.ts";
import { siteOf } from "./site-policy.ts";

type AccessTo = (url: string) => Access;

/** Returns the frames whose sites the agent may use, and whose parents are readable too. */
export const readableFrames = (frames: readonly PageFrame[], access: AccessTo) => {
  const isOpen = (frame: PageFrame): boolean =>
    !frame.parent || (isOpen(frame.parent) && access(frameSiteUrl(frame)) === "allowed");
  return frames.filter(isOpen);
};

/** Whether the tab shows a PDF. Its text isn't in the DOM, which only contains the buttons of Chromium's viewer. */
export async function isPdf(page: PageConnection): Promise<boolean> {
  const [frame] = await framesOf(page);
  return frame !== undefined && (await readIn(page, frame, "document.contentType")) === "application/pdf";
}

/** Returns the main text of a page and its frames. */
export async function readText(page: PageConnection, access: AccessTo): Promise<string> {
  const frames = await framesOf(page);
  const said = await Promise.all(
    readableFrames(frames, access).map(async (frame) => {
      const reading = readIn<{ text: string; isSeen: boolean }>(page, frame, scriptCall(TEXT));
      return { frame, ...(frame.parent ? await reading.catch(() => ({ text: "", isSeen: false })) : await reading) };
    }),
  );
  const { hide, of } = await secretsOf(page, frames);
  const parts = said.flatMap(({ frame, text, isSeen }) => {
    if (!text || !of(frame)) return [];
    return frame.parent ? (isSeen ? `[In a frame of the page]\n${text}` : []) : text;
  });
  return hide(parts.join("\n\n"));
}

/** Whether the text is anywhere on the page or in its frames. Masked secrets never match, so the agent can't confirm a guess. */
export async function pageIncludes(page: PageConnection, access: AccessTo, words: string): Promise<boolean> {
  const frames = await framesOf(page);
  const texts = await Promise.all(
    readableFrames(frames, access).map((frame) =>
      readIn<{ all: string }>(page, frame, scriptCall(TEXT, true)).then(
        ({ all }) => all,
        () => "",
      ),
    ),
  );
  const text = texts.join("\n");
  return text.includes(words) && (await secretsOf(page, frames)).hide(text).includes(words);
}

/** Returns the accessibility tree of a page, or the requested part of a long one. */
export async function readTree(page: PageConnection, access: AccessTo, part: Part | null = null): Promise<AxNode[]> {
  const frames = await framesOf(page);
  const readable = readableFrames(frames, access);
  const told = await Promise.all(
    readable.map((frame) => {
      const tree = treeOf(page, frame, part);
      return frame.parent ? tree.catch(() => []) : tree;
    }),
  );
  const secrets = await secretsOf(page, frames, new Map(readable.map((frame, at) => [frame, valuesIn(told[at]!)])));
  const trees = told.map((nodes, at) => withoutProtected(nodes, readable[at]!, secrets));
  const all = trees[0] ?? [];
  for (const [at, frame] of readable.entries()) if (at > 0) attachFrameTree(trees[at]!, frame);
  for (const frame of frames) {
    if (readable.includes(frame) || !readable.includes(frame.parent!)) continue;
    const place = ownerOf(frame);
    const site = siteOf(frameSiteUrl(frame));
    const how = access(frameSiteUrl(frame)) === "ask" ? "click it to ask the user whether you may read it" : "not yours to read";
    if (place) place.note = `a page of ${site ?? "another program"}: ${how}`;
  }
  return all;

  function ownerOf({ parent, owner }: PageFrame): AxNode | undefined {
    return all.find((node) => node.backendDOMNodeId === owner && (node.frame ?? readable[0]) === parent);
  }
  /** Adds a frame's tree below its frame element. */
  function attachFrameTree(nodes: AxNode[], frame: PageFrame) {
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

/** Returns the text nodes in reading order. */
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

const valuesIn = (nodes: readonly AxNode[]) =>
  new Map(nodes.flatMap(({ backendDOMNodeId: id, value }) => (id && value ? [[id, String(value.value ?? "")] as const] : [])));

function withoutProtected(nodes: AxNode[], frame: PageFrame, { of, isNone, hide: hideIn, hideInRow }: Secrets): AxNode[] {
  const found = of(frame);
  if (!found) return [];
  if (!found.fields.size && isNone) return nodes;
  const fields = new Set(nodes.filter(({ backendDOMNodeId }) => found.fields.has(backendDOMNodeId!)));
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
  const repeated = new Set(found.repeated);
  const said = texts.map(({ name }) => String(name?.value ?? ""));
  const told = new Map(
    hideInRow(said).map((text, at) => {
      const node = texts[at]!;
      // If the page was read in part, this text may be one piece of a secret that spans several texts.
      return [node, text === said[at] && repeated.has(node.backendDOMNodeId!) ? HIDDEN : text];
    }),
  );
  // Accessible names of cells, headings and labels repeat their content, including field values.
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
