/**
 * Checks whether an IPC message comes from the application. Every page in the home view has the preload script, including external sign-in
 * pages, so a message alone proves nothing. The parsed URLs of the sending frame and all its parents decide.
 */
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { BUNDLED_UI_URL } from "../window/studio-scheme.ts";

/** Origin of the built-in studio. */
export const APP_ORIGIN = BUNDLED_UI_URL;
const MAX_FRAMES = 32;

export type Frame = { readonly url: string; readonly parent: Frame | null };
export type Message = { readonly senderFrame: Frame | null };
export type Refusal = { origin: string | null; reason: string };

/** Returns scheme and host with port in lower case. Returns null for an invalid URL or one with a user name. */
export function frameOrigin(url: unknown): string | null {
  if (typeof url !== "string" || !URL.canParse(url)) return null;
  const { protocol, host, username, password } = new URL(url);
  return username || password ? null : `${protocol}//${host}`.toLowerCase();
}

const withoutUser = (url: string) => url.replace(/\/\/[^/?#]*@/, "//");

/** Returns the reason to reject a message, or null if it is allowed. */
export function senderRejection(message: Message, allowedOrigins: readonly string[] = [APP_ORIGIN]): Refusal | null {
  if (!message.senderFrame) return { origin: null, reason: "no sender frame" };
  const allowed = new Set(allowedOrigins.map(frameOrigin));
  const outside = "sender is inside a page that is not the app";
  let frame: Frame | null = message.senderFrame;
  for (let depth = 0; depth < MAX_FRAMES; depth++) {
    let url: string;
    let parent: Frame | null;
    try {
      ({ url, parent } = frame);
    } catch {
      return { origin: null, reason: "sender frame is gone" };
    }
    const origin = frameOrigin(url);
    if (origin === null || !allowed.has(origin)) {
      return { origin: origin ?? withoutUser(String(url)), reason: depth === 0 ? "sender is not the app" : outside };
    }
    if (!parent) return null;
    frame = parent;
  }
  return { origin: null, reason: outside };
}

/**
 * Creates the sender check of the process, which logs rejected messages. In development the studio may have another origin; a packaged
 * application ignores it.
 */
export function appSenderCheck(isPackaged: boolean, uiUrl: string) {
  const development = isPackaged ? null : frameOrigin(uiUrl);
  const allowed = development && development !== APP_ORIGIN ? [APP_ORIGIN, development] : [APP_ORIGIN];
  function refusalOf(message: Message): Refusal | null {
    const refusal = senderRejection(message, allowed);
    if (refusal) console.warn(`[velmo] IPC refused: ${refusal.reason} (origin ${refusal.origin ?? "unknown"})`);
    return refusal;
  }
  return {
    allowed,
    /** Whether the message may be handled. */
    allows: (message: Message) => refusalOf(message) === null,
    /** Throws an error with the code `IPC_SENDER_REFUSED` if the message isn't allowed. */
    assert(message: Message) {
      const refusal = refusalOf(message);
      if (!refusal) return;
      const error = new Error(`Not allowed: IPC from ${refusal.origin ?? "an unknown frame"} (${refusal.reason}).`);
      throw Object.assign(error, { code: "IPC_SENDER_REFUSED" });
    },
  };
}

/** Whether the message comes from the offline page as the top frame. */
export function isOfflinePageSender({ senderFrame }: Message, offlinePage: string): boolean {
  try {
    if (!senderFrame || senderFrame.parent) return false;
    const { protocol, host, username, password, pathname } = new URL(senderFrame.url);
    if (protocol !== "file:" || host || username || password) return false;
    const path = (file: string) => (process.platform === "win32" ? resolve(file).toLowerCase() : resolve(file));
    return path(fileURLToPath(`file://${pathname}`)) === path(offlinePage);
  } catch {
    return false;
  }
}
