/** Screenshots of web pages for the agent. Each page is loaded in an empty session, without the person's cookies and logins. */

import { setTimeout as pause } from "node:timers/promises";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { session, type WebContents } from "electron";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { openHiddenWindow, refuseDownloads } from "../../window/hidden-window.ts";
import { isOnThisComputer, resolveDomain } from "../addresses.ts";
import { guardUnload } from "../before-unload.ts";
import { allowOpenedPort, blockLocalFrames, type OutsideDecisions, useOutsideProxy } from "../outside-proxy.ts";
import { attach } from "../page-connection.ts";
import { scriptCall } from "../page-script.ts";
import { type CaptureRequest, MAX_DIMENSION, MEDIA_TYPES } from "./capture-request.ts";
import SETTLE_SCRIPT from "./page/settle.js?raw";

const PARTITION = "velmo-capture";
/** For pages of this computer. The agent may have written them, so they reach only hosts that the person has allowed. */
const LOCAL_PARTITION = "velmo-capture-local";
const ANIMATION_BUDGET_MS = 2_000;
const QUIET_MS = 250;
/** Timeout in ms for the selected element to appear after the page has loaded. */
const APPEARS_MS = 5_000;
const BOOTSTRAP_PAGE = "data:text/html;charset=utf-8,%3C!doctype%20html%3E%3Ctitle%3EVelmo%3C/title%3E";

export type CaptureResult = {
  data: Buffer;
  mediaType: string;
  framed: "viewport" | "element" | "full page";
  url: string;
  /** Size of the image in pixels. */
  width: number;
  height: number;
  /** Hosts that the page wanted to connect to, and that the person hasn't allowed yet. */
  notAllowed: string[];
};
type Box = { x: number; y: number; width: number; height: number };
type Commands = ProtocolMapping.Commands;

const inQueue = createKeyedQueue();

type Decisions = Pick<OutsideDecisions, "isOwnPort"> & {
  /** Whether the person has allowed pages of this computer to connect to a host or port. */
  mayReach: (host: string) => boolean;
  /** Whether the person has allowed the agent to open a URL. */
  isSiteAllowed: (url: string) => boolean;
};

export function createCapture({ mayReach, isOwnPort, isSiteAllowed }: Decisions) {
  const prepared = new Set<string>();
  const notAllowed = new Set<string>();
  function isAllowed(host: string): boolean {
    const isReachable = mayReach(host);
    if (!isReachable) notAllowed.add(host);
    return isReachable;
  }
  async function emptySession(partition: string) {
    const browsing = session.fromPartition(partition, { cache: false });
    if (!prepared.has(partition)) {
      browsing.setPermissionCheckHandler(() => false);
      refuseDownloads(browsing);
      if (partition === LOCAL_PARTITION) await useOutsideProxy(browsing, { mayReach: isAllowed, isOwnPort });
    }
    prepared.add(partition);
    await browsing.clearStorageData().catch(() => {});
  }

  /**
   * Takes a screenshot of a URL that the person has allowed. Throws errors that the agent can read. Calls are queued, because each one clears
   * the shared session first.
   */
  return async function capture(request: CaptureRequest): Promise<CaptureResult> {
    await resolveDomain(request.url);
    const partition = isOnThisComputer(request.url) ? LOCAL_PARTITION : PARTITION;
    return inQueue("screenshot", async () => {
      await emptySession(partition);
      notAllowed.clear();
      const picture = await shoot(request, partition, isSiteAllowed);
      return { ...picture, notAllowed: [...notAllowed] };
    });
  };
}

async function shoot(
  request: CaptureRequest,
  partition: string,
  isSiteAllowed: Decisions["isSiteAllowed"],
): Promise<Omit<CaptureResult, "notAllowed">> {
  const { url, width, height, timeoutMs } = request;
  const { window, webContents, load } = openHiddenWindow({ partition, width, height });
  const over = new AbortController();
  const late = pause(timeoutMs, undefined, { signal: over.signal }).then(() => {
    throw new Error(`The page took longer than ${timeoutMs}ms to draw.`);
  });
  late.catch(() => {});
  let endWith = (_error: Error) => {};
  const left = new Promise<never>((_resolve, reject) => {
    endWith = reject;
  });
  left.catch(() => {});
  try {
    return await Promise.race([picture(), late, left]);
  } finally {
    over.abort();
    // Destroying the window also rejects all pending commands.
    if (!window.isDestroyed()) window.destroy();
  }

  async function picture() {
    // The debugger can't be used before a first page has loaded.
    await load(BOOTSTRAP_PAGE);
    attach(webContents);
    blockLocalFrames(webContents);
    guardUnload(webContents, async () => true).limitSites({
      isAllowed: isSiteAllowed,
      async ask(to) {
        endWith(
          new Error(`The page leads on to ${new URL(to).host}, which was not opened. To see that site, give its own address.`),
        );
        return false;
      },
    });
    await applyEmulation(webContents, request);
    allowOpenedPort(webContents.session, url);
    await load(url);
    if (webContents.getURL().startsWith("data:")) throw new Error("The address opens no page: it may be a file to save.");
    const { clip, framed } = await frame(webContents, request);
    const { format, quality, scale } = request;
    const { data } = await send(webContents, "Page.captureScreenshot", {
      format,
      ...(quality !== null && { quality }),
      clip: { ...clip, scale: 1 },
      captureBeyondViewport: framed !== "viewport",
    });
    if (!data) throw new Error("The browser returned an empty image.");
    const size = { width: Math.round(clip.width * scale), height: Math.round(clip.height * scale) };
    return { data: Buffer.from(data, "base64"), mediaType: MEDIA_TYPES[format], framed, url, ...size };
  }
}

const send = <Name extends keyof Commands>(
  page: WebContents,
  method: Name,
  params?: Commands[Name]["paramsType"][0],
): Promise<Commands[Name]["returnType"]> => page.debugger.sendCommand(method, params);

/** Sets theme and size before the page loads, so that it is never rendered with others. */
async function applyEmulation(page: WebContents, request: CaptureRequest) {
  const { colorScheme, height } = request;
  const features = [{ name: "prefers-color-scheme", value: colorScheme }];
  await send(page, "Emulation.setEmulatedMedia", { media: "screen", features });
  await send(page, "Emulation.setScrollbarsHidden", { hidden: true });
  await resize(page, request, height);
}
const resize = (page: WebContents, { width, scale }: CaptureRequest, height: number) =>
  send(page, "Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: scale, mobile: false });

/** Hidden height in pixels of a scrollable element that fills most of the window, as in web applications. */
const INNER_REST = `Math.max(0, ...[...document.querySelectorAll("body *")]
  .filter((part) => part.clientHeight > innerHeight / 2 && part.clientWidth > innerWidth / 2 && part.scrollHeight > part.clientHeight)
  .filter((part) => /auto|scroll/.test(getComputedStyle(part).overflowY)).map((part) => part.scrollHeight - part.clientHeight))`;

/** Evaluates an expression in an isolated world: the page can't change the result or the error message. */
async function run<Value>(page: WebContents, expression: string): Promise<Value> {
  const { frameTree } = await send(page, "Page.getFrameTree");
  const world = { frameId: frameTree.frame.id, worldName: "velmo-capture" };
  const { executionContextId: contextId } = await send(page, "Page.createIsolatedWorld", world);
  const { result, exceptionDetails } = await send(page, "Runtime.evaluate", {
    expression,
    contextId,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description?.split("\n")[0] ?? exceptionDetails.text);
  return result.value as Value;
}

/**
 * Waits until the page is stable and returns the area to capture. The viewport isn't resized to the full page: sections with a height of
 * 100vh would grow.
 */
async function frame(page: WebContents, request: CaptureRequest): Promise<{ clip: Box; framed: CaptureResult["framed"] }> {
  const { selector, fullPage, width, height, padding, timeoutMs } = request;
  const settle = async (depth: number) => {
    await run(page, scriptCall(SETTLE_SCRIPT, ANIMATION_BUDGET_MS, depth));
    await pause(QUIET_MS);
  };
  await settle(fullPage ? MAX_DIMENSION : 0);
  if (fullPage) {
    let all = await run<number>(page, "Math.max(document.documentElement.scrollHeight, document.body?.scrollHeight ?? 0)");
    const inner = all > height ? 0 : await run<number>(page, INNER_REST);
    if (inner) {
      all = Math.min(MAX_DIMENSION, height + inner);
      await resize(page, request, all);
      await settle(0);
    }
    const clip = { x: 0, y: 0, width, height: Math.min(MAX_DIMENSION, Math.max(height, Math.ceil(all))) };
    return { clip, framed: "full page" };
  }
  if (selector === null) return { clip: { x: 0, y: 0, width, height }, framed: "viewport" };

  const find = (then: string) =>
    run<Box | null>(
      page,
      `(() => { const found = document.querySelector(${JSON.stringify(selector)}); if (!found) return null; ${then}
        const { x, y, width, height } = found.getBoundingClientRect(); return { x: x + scrollX, y: y + scrollY, width, height }; })()`,
    );
  const end = Date.now() + Math.min(APPEARS_MS, timeoutMs / 2);
  while (Date.now() < end && !(await find(""))?.height) await pause(100);
  // Scroll to the element once to trigger lazy loading, then back to the top, where sticky headers don't cover the element.
  const isThere = await find('found.scrollIntoView({ block: "start", inline: "nearest", behavior: "instant" });');
  if (isThere) await settle(0);
  const box = isThere && (await find('scrollTo({ top: 0, left: 0, behavior: "instant" });'));
  if (!box || box.width < 1 || box.height < 1) throw new Error(`No element matches ${selector} (or it has no size on the page).`);
  await pause(QUIET_MS);
  const side = (length: number) => Math.ceil(Math.min(MAX_DIMENSION, length + padding * 2));
  const clip = {
    x: Math.max(0, Math.floor(box.x - padding)),
    y: Math.max(0, Math.floor(box.y - padding)),
    width: side(box.width),
    height: side(box.height),
  };
  return { clip, framed: "element" };
}
