/** A picture of what a tab shows, without what is not the agent's to see. */

import { handleOf, on } from "./on-element.ts";
import type { AxNode } from "./outline.ts";
import type { PageConnection } from "./page-connection.ts";
import { framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { protectedIn, readableFrames } from "./read-page.ts";
import type { Access } from "./site-policy.ts";

const MAX_WIDTH = 1_280;

export type TabPicture = { data: string; width: number; height: number };

/** The last picture that was asked for of each page. */
const last = new WeakMap<PageConnection, Promise<unknown>>();
/** Pictures of one page are taken in turn: the end of one would show what the next has covered. */
export function pictureOf(page: PageConnection, access: (url: string) => Access): Promise<TabPicture | null> {
  const picture = (last.get(page) ?? Promise.resolve()).then(() => takePicture(page, access));
  last.set(
    page,
    picture.catch(() => {}),
  );
  return picture;
}

async function takePicture(page: PageConnection, access: (url: string) => Access): Promise<TabPicture | null> {
  const frames = await framesOf(page);
  const readable = readableFrames(frames, access);
  const fields = readable.map(async (frame) => {
    const { nodes } = await page.send("Accessibility.getFullAXTree", { frameId: frame.id }, frame.session);
    return (await protectedIn(page, frame, nodes as AxNode[])).map(({ backendDOMNodeId }) => ({
      frame,
      node: backendDOMNodeId!,
    }));
  });
  const closed = frames.filter((frame) => !readable.includes(frame) && readable.includes(frame.parent!));
  const hidden = [
    ...(await Promise.all(fields)).flat(),
    ...closed.map(({ parent, owner }) => ({ frame: parent!, node: owner! })),
  ];
  const covered: { frame: PageFrame; objectId: string; name: string }[] = [];
  try {
    for (const { frame, node } of hidden) {
      const element = { frame, objectId: await handleOf(page, frame, node), name: "" };
      covered.push(element);
      await on(page, element, "cover");
    }
    const now = "({ width: innerWidth, height: innerHeight, x: scrollX, y: scrollY, dense: devicePixelRatio })";
    const { dense, ...area } = await readIn<{ width: number; height: number; x: number; y: number; dense: number }>(
      page,
      frames[0]!,
      now,
    );
    const scale = Math.min(1, MAX_WIDTH / (area.width * dense));
    // Only a picture that is too wide is drawn anew: the person may be looking at the page.
    const clip = scale < 1 ? { clip: { ...area, scale } } : {};
    const { data } = await page.send("Page.captureScreenshot", { format: "jpeg", quality: 80, ...clip });
    const side = (length: number) => Math.round(length * dense * scale);
    return data && area.width ? { data, width: side(area.width), height: side(area.height) } : null;
  } finally {
    await Promise.all(covered.map((element) => on(page, element, "uncover").catch(() => {})));
  }
}
