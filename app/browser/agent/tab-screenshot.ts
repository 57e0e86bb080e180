/** Takes screenshots of a tab for the agent. Secrets and frames that the agent may not read are masked. */

import { createKeyedQueue } from "../../common/keyed-queue.ts";
import type { PageConnection } from "../page-connection.ts";
import { handleOf, onElement, type PageElement } from "./on-element.ts";
import type { Point } from "./page-element.ts";
import { framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { secretsOf } from "./page-secrets.ts";
import { readableFrames } from "./read-page.ts";
import type { Access } from "./site-policy.ts";

const MAX_WIDTH = 1_280;
const MAX_TRIES = 4;
/** Page script that returns the visible area. */
const VIEWPORT_SCRIPT = "({ width: innerWidth, height: innerHeight, x: scrollX, y: scrollY, dense: devicePixelRatio })";

type Area = { width: number; height: number; x: number; y: number };
export type TabScreenshot = { data: string; width: number; height: number };

const inQueue = createKeyedQueue<PageConnection>();
/**
 * Takes a screenshot, optionally of the area around a point. Screenshots of a page are queued. Without this, a race condition would show
 * secrets: the end of one screenshot removes the masks that the next one needs.
 */
export function captureTab(page: PageConnection, access: (url: string) => Access, around?: Point): Promise<TabScreenshot | null> {
  return inQueue(page, () => takePicture(page, access, around));
}

/** Returns the elements to mask: secret fields, texts that repeat them, and frames that the agent may not read. */
async function elementsToMask(page: PageConnection, access: (url: string) => Access): Promise<PageElement[]> {
  const frames = await framesOf(page);
  const readable = readableFrames(frames, access);
  const { of: secretsInFrame } = await secretsOf(page, frames);
  const isOpen = (frame: PageFrame) => readable.includes(frame) && secretsInFrame(frame) !== null;
  const unreadableFrames = frames.filter((frame) => !isOpen(frame) && isOpen(frame.parent!));
  const hidden = [
    // Some pages repeat secrets elsewhere, such as the card number on a drawn card.
    ...readable.flatMap((frame) =>
      [...(secretsInFrame(frame)?.fields ?? []), ...(secretsInFrame(frame)?.repeated ?? [])].map((node) => ({ frame, node })),
    ),
    ...unreadableFrames.map(({ parent, owner }) => ({ frame: parent!, node: owner! })),
  ];
  return Promise.all(hidden.map(async ({ frame, node }) => ({ frame, objectId: await handleOf(page, frame, node), name: "" })));
}

async function takePicture(page: PageConnection, access: (url: string) => Access, around?: Point): Promise<TabScreenshot | null> {
  const covered: PageElement[] = [];
  /** Masks the elements. Returns false if all of them were masked already. */
  async function maskElements(): Promise<boolean> {
    const found = await elementsToMask(page, access);
    covered.push(...found);
    return (await Promise.all(found.map((element) => onElement<boolean>(page, element, "cover")))).includes(true);
  }
  try {
    await maskElements();
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      const picture = await capture(page, around);
      // Race condition: take another screenshot if the page has replaced a masked field.
      if (!(await maskElements())) return picture;
    }
    throw new Error("The page keeps rebuilding a field for secrets, so it can't be pictured now. Use read_page instead.");
  } finally {
    await Promise.all(covered.map((element) => onElement(page, element, "uncover").catch(() => {})));
  }
}

/** The area around a point that fits into a prompt. It extends further up: a button is usually below the content it belongs to. */
function partAround({ width, height, x, y }: Area, at: Point): Area {
  const side = (middle: number, wanted: number, all: number) => {
    const length = Math.min(wanted, all);
    return [Math.min(Math.max(0, middle - length / 2), all - length), length] as const;
  };
  const [[left, wide], [top, high]] = [side(at.x, 640, width), side(at.y - 80, 280, height)];
  return { x: x + left, y: y + top, width: wide, height: high };
}

async function capture(page: PageConnection, around?: Point): Promise<TabScreenshot | null> {
  const [frame] = await framesOf(page);
  const { dense, ...whole } = await readIn<Area & { dense: number }>(page, frame!, VIEWPORT_SCRIPT);
  const area = around ? partAround(whole, around) : whole;
  const scale = Math.min(1, MAX_WIDTH / (area.width * dense));
  // Use `clip` only if needed: scaling makes Chromium redraw the page, which the person may be viewing.
  const clip = scale < 1 || around ? { clip: { ...area, scale } } : {};
  const { data } = await page.send("Page.captureScreenshot", { format: "jpeg", quality: 80, ...clip });
  const side = (length: number) => Math.round(length * dense * scale);
  return data && area.width ? { data, width: side(area.width), height: side(area.height) } : null;
}
