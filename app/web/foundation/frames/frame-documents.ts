/** URLs of the sandboxed documents for untrusted pages, and the first messages exchanged with them. */

/** Runs an app of a workspace. */
export const BRIMLO_FRAME_URL = "/brimlo-frame.html";
/** Runs an app in a process of its own, so that an app that hangs doesn't block the studio. */
export const ISOLATED_FRAME_URL = "/brimlo-frame.html?alone";

/** Runs a page of a connector for an external service. */
export const GATEKEEPER_FRAME_URL = "/gatekeeper-frame.html";

/** Returns the message port that a sandboxed page sends in its handshake; null for other messages. */
export function handshakePort({ data, ports }: Pick<MessageEvent, "data" | "ports">): MessagePort | null {
  return typeof data === "object" && data?.type === "handshake" ? (ports[0] ?? null) : null;
}

/**
 * Sends the frame its HTML when the frame reports that it is ready. Returns false for other messages. The target origin is `*`, because a
 * sandboxed frame has an opaque origin.
 */
export function answerFrameReady(message: unknown, frame: Pick<Window, "postMessage">, html: string | null): boolean {
  const type = typeof message === "object" && message !== null && "type" in message ? message.type : undefined;
  if (type !== "velmo-frame-ready") return false;
  if (html) frame.postMessage({ type: "velmo-frame-html", html }, "*");
  return true;
}
