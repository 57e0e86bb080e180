/**
 * Whether a message's caller is the application. Every page that the home view loads has the bridge script, sign-in pages
 * of others included, so arriving proves nothing: the sending frame and every frame above it decide, by parsed address.
 */
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { BUNDLED_UI_URL } from "../window/studio-scheme.ts";

/** The origin of the built-in studio. */
export const APP_ORIGIN = BUNDLED_UI_URL;
const MAX_FRAMES = 32;

export type Frame = { readonly url: string; readonly parent: Frame | null };
export type Message = { readonly senderFrame: Frame | null };
export type Refusal = { origin: string | null; reason: string };

/** Scheme, `//` and host with port in lower case; none for what does not parse or names a user before its host. */
export function frameOrigin(url: unknown): string | null {
  if (typeof url !== "string" || !URL.canParse(url)) return null;
  const { protocol, host, username, password } = new URL(url);
  return username || password ? null : `${protocol}//${host}`.toLowerCase();
}

const withoutUser = (url: string) => url.replace(/\/\/[^/?#]*@/, "//");

/** Why the message may not be handled, or null when it may. */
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
 * The process's one checker; it logs what it refuses. A development studio may have an address of its own; a packaged
 * application's may not.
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
    /** Fails with the code `IPC_SENDER_REFUSED` when it may not. */
    assert(message: Message) {
      const refusal = refusalOf(message);
      if (!refusal) return;
      const error = new Error(`Not allowed: IPC from ${refusal.origin ?? "an unknown frame"} (${refusal.reason}).`);
      throw Object.assign(error, { code: "IPC_SENDER_REFUSED" });
    },
  };
}

/** Whether the message comes from the offline page, shown on its own and not inside another page. */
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
