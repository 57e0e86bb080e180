/** Lists the frames of a page, and runs scripts in them. */
import type { Protocol } from "devtools-protocol";
import { WORLD } from "../form-input-script.ts";
import type { PageConnection } from "../page-connection.ts";

export type PageFrame = {
  id: string;
  url: string;
  /** Origin of the document, also for URLs without a site, such as about:blank. */
  origin: string;
  /** Id of the document. A reload changes it. */
  document: string;
  /** DevTools session of the frame's process; empty for the page's own. */
  session: string;
  parent: PageFrame | null;
  /** Backend node id of the frame element in the parent. */
  owner: number | null;
};

/** Returns the main frame, then all other frames, parents first. */
export async function framesOf({ send, frameSessions }: PageConnection): Promise<PageFrame[]> {
  const sessions = ["", ...frameSessions()];
  const trees = await Promise.all(
    // A frame may be removed while its tree is read.
    sessions.map((session) =>
      send("Page.getFrameTree", undefined, session).catch((error) => (session ? null : Promise.reject(error))),
    ),
  );
  const found = new Map<string, { frame: Protocol.Page.Frame; session: string }>();
  const add = ({ frame, childFrames = [] }: Protocol.Page.FrameTree, session: string) => {
    found.set(frame.id, { frame, session });
    for (const child of childFrames) add(child, session);
  };
  for (const [at, tree] of trees.entries()) if (tree) add(tree.frameTree, sessions[at]!);

  const frames = new Map<string, PageFrame>();
  const place = (id: string): PageFrame | null => {
    const known = frames.get(id);
    const item = found.get(id);
    if (known || !item) return known ?? null;
    const { frame, session } = item;
    const parent = frame.parentId ? place(frame.parentId) : null;
    if (frame.parentId && !parent) return null;
    const url = frame.url + (frame.urlFragment ?? "");
    const placed: PageFrame = { id, url, origin: frame.securityOrigin, document: frame.loaderId, session, parent, owner: null };
    frames.set(id, placed);
    return placed;
  };
  for (const id of found.keys()) place(id);
  await Promise.all(
    [...frames.values()].map(async (frame) => {
      if (!frame.parent) return;
      const owner = await send("DOM.getFrameOwner", { frameId: frame.id }, frame.parent.session).catch(() => null);
      frame.owner = owner?.backendNodeId ?? null;
    }),
  );
  return [...frames.values()].filter(({ parent, owner }) => !parent || owner !== null);
}

/** URL that decides which site a frame belongs to. about:blank and similar frames belong to the page that created them. */
export function frameSiteUrl({ url, origin, parent }: PageFrame): string {
  return [url, origin].find((address) => /^https?:/.test(address)) ?? (parent ? frameSiteUrl(parent) : url);
}

/** Returns an isolated world of a frame: scripts there can read the DOM, and the page's own scripts can't affect them. */
export async function worldIn({ send }: PageConnection, frame: PageFrame): Promise<number> {
  const { executionContextId } = await send("Page.createIsolatedWorld", { frameId: frame.id, worldName: WORLD }, frame.session);
  return executionContextId;
}

/** Evaluates an expression in the frame's isolated world and returns its value. */
export async function readIn<Value>(page: PageConnection, frame: PageFrame, expression: string): Promise<Value> {
  const contextId = await worldIn(page, frame);
  const { result, exceptionDetails } = await page.send(
    "Runtime.evaluate",
    { expression, contextId, returnByValue: true, awaitPromise: true },
    frame.session,
  );
  if (exceptionDetails) throw new Error("The page would not let that happen.");
  return result.value as Value;
}
