/** Reads the accessibility tree of a long page in parts: Chromium takes long to describe the whole of it. */
import type { PageConnection } from "../page-connection.ts";
import { callOf } from "../page-script.ts";
import { type AxNode, INTERACTIVE_ROLES } from "./accessibility-outline.ts";
import SEARCH from "./page/search.js?raw";
import { type PageFrame, readIn, worldIn } from "./page-frames.ts";

/** A page with more elements is a long one. */
const LONG = 10_000;
const AT_ONCE = 100;
/** Beyond this number, reading the whole page is faster. */
const MAX = 10_000;
/** More than are reported, since some turn out not to match. */
const MAX_PLACES = 60;

/** What may be acted on: Chromium tells what each of them really is. */
const CONTROLS = `a[href], area[href], button, input, select, option, textarea, [contenteditable], ${[...INTERACTIVE_ROLES].map((role) => `[role=${role}]`).join()}`;

type IsEnough = (nodes: readonly AxNode[]) => boolean;
/** What of a page is wanted: its beginning, up to where that is enough, or the places that may match some words. */
export type Part = { isEnough: IsEnough; interactiveOnly: boolean } | { query: string };

/** How many are reading each page now: ending the page's description ends it for all of them. */
const readers = new WeakMap<PageConnection, number>();
const described = new WeakSet<PageConnection>();

/** That part of a long page; all of a short one, and of a frame. */
export async function treeOf(page: PageConnection, frame: PageFrame, part: Part | null): Promise<AxNode[]> {
  const length = () => readIn<number>(page, frame, "document.getElementsByTagName('*').length");
  readers.set(page, (readers.get(page) ?? 0) + 1);
  try {
    if (part && !frame.parent && (await length()) > LONG) {
      described.add(page);
      await page.send("Accessibility.enable");
      const reading =
        "query" in part
          ? placesOf(page, frame, part.query)
          : (part.interactiveOnly ? controlsOf : beginningOf)(page, frame, part.isEnough);
      // The page may change meanwhile.
      const nodes = await reading.catch(() => null);
      if (nodes) return nodes;
    }
    return (await page.send("Accessibility.getFullAXTree", { frameId: frame.id }, frame.session)).nodes as AxNode[];
  } finally {
    const others = readers.get(page)! - 1;
    readers.set(page, others);
    if (!others && described.delete(page)) {
      void page.send("Accessibility.disable").catch(() => {});
      void page.send("Runtime.releaseObjectGroup", { objectGroup: "velmo-search" }).catch(() => {});
    }
  }
}

/** Looks for some words, or for elements of a kind, and for all frames. */
async function search(page: PageConnection, frame: PageFrame, wanted: { query?: string; kind?: string; most: number }) {
  const { session } = frame;
  const expression = callOf(SEARCH, wanted);
  const look = { expression, contextId: await worldIn(page, frame), objectGroup: "velmo-search" };
  const { result } = await page.send("Runtime.evaluate", look, session);
  const found = await page.send("Runtime.getProperties", { objectId: result.objectId!, ownProperties: true }, session);
  return found.result.flatMap(({ name, value }) => (/^\d+$/.test(name) && value?.objectId ? value.objectId : []));
}

/** The places that may match, each with what it lies in, and those of all frames. */
async function placesOf(page: PageConnection, frame: PageFrame, query: string): Promise<AxNode[]> {
  const { session } = frame;
  const places = await search(page, frame, { query, most: MAX_PLACES });
  const lines = await Promise.all(
    places.map((objectId) => page.send("Accessibility.getAXNodeAndAncestors", { objectId }, session).catch(() => null)),
  );
  const { node: root } = await page.send("Accessibility.getRootAXNode", { frameId: frame.id }, session);
  const nodes = new Map([[root.nodeId, root as AxNode]]);
  for (const line of lines) {
    for (const node of (line?.nodes as AxNode[] | undefined)?.toReversed() ?? []) {
      if (!nodes.has(node.nodeId)) nodes.set(node.nodeId, node);
    }
  }
  return [...nodes.values()];
}

/** What can be acted on, one after the other right under the page itself. */
async function controlsOf(page: PageConnection, frame: PageFrame, isEnough: IsEnough): Promise<AxNode[] | null> {
  const { session, id: frameId } = frame;
  const places = await search(page, frame, { kind: CONTROLS, most: MAX });
  const isAll = places.length < MAX;
  const { node } = await page.send("Accessibility.getRootAXNode", { frameId }, session);
  const root: AxNode & { childIds: string[] } = { ...(node as AxNode), childIds: [] };
  const nodes = [root];
  for (let next = 500; places.length; ) {
    const asked = places
      .splice(0, AT_ONCE)
      .map((objectId) =>
        page.send("Accessibility.getPartialAXTree", { objectId, fetchRelatives: false }, session).catch(() => null),
      );
    for (const told of await Promise.all(asked)) {
      const [control] = (told?.nodes ?? []) as AxNode[];
      if (!control) continue;
      root.childIds.push(control.nodeId);
      nodes.push({ ...control, parentId: root.nodeId, childIds: [] });
    }
    if (nodes.length < next) continue;
    if (isEnough(nodes)) return nodes;
    next = nodes.length * 1.3;
  }
  return isAll ? nodes : null;
}

async function beginningOf(page: PageConnection, frame: PageFrame, isEnough: IsEnough) {
  const { id: frameId, session } = frame;
  const { node: root } = await page.send("Accessibility.getRootAXNode", { frameId }, session);
  const known = new Map([[root.nodeId, root as AxNode]]);
  /** Those whose children are still to be read; the first of the page is the last here. */
  const open = [root.nodeId];
  let looked = 0;
  for (let next = 500; open.length; ) {
    const now = open.splice(-AT_ONCE);
    looked += now.length;
    const found = await Promise.all(now.map((id) => page.send("Accessibility.getChildAXNodes", { id, frameId }, session)));
    for (const { nodes } of found) {
      for (const child of (nodes as AxNode[]).toReversed()) {
        // Chromium lists the children of an ignored child as well, so a node may come twice.
        if (known.has(child.nodeId)) continue;
        known.set(child.nodeId, child);
        // The pieces of a run of text aren't needed.
        if (child.childIds?.length && child.role?.value !== "StaticText") open.push(child.nodeId);
      }
    }
    if (looked > MAX) return null;
    if (looked < next) continue;
    const nodes = upTo(root.nodeId, known, new Set(open));
    if (isEnough(nodes)) return nodes;
    next = looked * 1.3;
  }
  return upTo(root.nodeId, known, new Set());
}

/** The nodes in their order, up to the first that is not known whole. */
function upTo(root: string, known: ReadonlyMap<string, AxNode>, open: ReadonlySet<string>): AxNode[] {
  const nodes: AxNode[] = [];
  const ahead = [root];
  while (ahead.length) {
    const node = known.get(ahead.pop()!);
    if (!node) continue;
    if (open.has(node.nodeId)) break;
    nodes.push(node);
    for (const id of (node.childIds ?? []).toReversed()) ahead.push(id);
  }
  return nodes;
}
