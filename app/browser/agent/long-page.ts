/** Reads the accessibility tree of a long page from its beginning: Chromium takes long to describe the whole of it. */
import type { PageConnection } from "../page-connection.ts";
import type { AxNode } from "./outline.ts";
import { type PageFrame, readIn } from "./page-frames.ts";

/** A page with more elements is a long one. */
const LONG = 10_000;
const AT_ONCE = 100;
/** Whoever has to look at more of them gets the whole at once sooner. */
const MOST = 10_000;

/** As much as is enough, or all of it. */
export async function treeOf(
  page: PageConnection,
  frame: PageFrame,
  isEnough: ((nodes: readonly AxNode[]) => boolean) | null,
): Promise<AxNode[]> {
  const length = () => readIn<number>(page, frame, "document.getElementsByTagName('*').length");
  if (isEnough && !frame.parent && (await length()) > LONG) {
    // Where two read at once, one ends what the other needs.
    const nodes = await beginningOf(page, frame, isEnough).catch(() => null);
    if (nodes) return nodes;
  }
  return (await page.send("Accessibility.getFullAXTree", { frameId: frame.id }, frame.session)).nodes as AxNode[];
}

async function beginningOf(page: PageConnection, frame: PageFrame, isEnough: (nodes: readonly AxNode[]) => boolean) {
  const { id: frameId, session } = frame;
  await page.send("Accessibility.enable", undefined, session);
  try {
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
          // Of a child that nobody is told of, its own children are named as well.
          if (known.has(child.nodeId)) continue;
          known.set(child.nodeId, child);
          // What a run of text consists of is told by nobody.
          if (child.childIds?.length && child.role?.value !== "StaticText") open.push(child.nodeId);
        }
      }
      if (looked > MOST) return null;
      if (looked < next) continue;
      const nodes = upTo(root.nodeId, known, new Set(open));
      if (isEnough(nodes)) return nodes;
      next = looked * 1.3;
    }
    return upTo(root.nodeId, known, new Set());
  } finally {
    void page.send("Accessibility.disable", undefined, session).catch(() => {});
  }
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
