/** Reads parts of the accessibility tree of long pages, because Chromium is slow to return the full tree. */
import type { PageConnection } from "../page-connection.ts";
import { scriptCall } from "../page-script.ts";
import { type AxNode, INTERACTIVE_ROLES } from "./accessibility-outline.ts";
import SEARCH from "./page/search.js?raw";
import { type PageFrame, readIn, worldIn } from "./page-frames.ts";

/** Pages with more elements than this are read in parts. */
const LONG = 10_000;
const AT_ONCE = 100;
/** Maximum number of nodes read in parts. Above it, reading the full tree is faster. */
const MAX = 10_000;
/** Maximum number of search matches to read. More than are reported, because some turn out not to match. */
const MAX_PLACES = 60;

/** Selector for elements that may be interactive. The accessibility tree has their actual roles. */
const CONTROLS = `a[href], area[href], button, input, select, option, textarea, [contenteditable], ${[...INTERACTIVE_ROLES].map((role) => `[role=${role}]`).join()}`;

type IsEnough = (nodes: readonly AxNode[]) => boolean;
/** The part to read: from the beginning until `isEnough` returns true, or the nodes that may match a query. */
export type Part = { isEnough: IsEnough; interactiveOnly: boolean } | { query: string };

/** Number of running reads per page. `Accessibility.disable` would end all of them, so only the last read sends it. */
const readers = new WeakMap<PageConnection, number>();
const described = new WeakSet<PageConnection>();

/** Returns the requested part of a long page. Short pages and frames are returned completely. */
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
      // If the page changes during the read, the full tree is read instead.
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

/** Returns handles of nodes that match a text or a selector, and of all frame elements. */
async function search(page: PageConnection, frame: PageFrame, wanted: { query?: string; kind?: string; most: number }) {
  const { session } = frame;
  const expression = scriptCall(SEARCH, wanted);
  const look = { expression, contextId: await worldIn(page, frame), objectGroup: "velmo-search" };
  const { result } = await page.send("Runtime.evaluate", look, session);
  const found = await page.send("Runtime.getProperties", { objectId: result.objectId!, ownProperties: true }, session);
  return found.result.flatMap(({ name, value }) => (/^\d+$/.test(name) && value?.objectId ? value.objectId : []));
}

/** Returns the nodes that may match, with their ancestors, and all frame elements. */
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

/** Returns the interactive elements as direct children of the root. Returns null if there are too many. */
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
  /** Stack of nodes whose children weren't read yet; the next one in document order is last. */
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
        // Children of text nodes (`InlineTextBox`) aren't needed.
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

/** Returns the nodes in document order, up to the first one whose children weren't read yet. */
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
