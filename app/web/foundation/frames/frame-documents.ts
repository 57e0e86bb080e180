/** The sandboxed documents in which foreign pages run, and the first step of talking to them. */

/** Runs a workspace's app. */
export const BRIMLO_FRAME_URL = "/brimlo-frame.html";
/** Runs one that may hang, without the others standing still. */
export const LONE_FRAME_URL = "/brimlo-frame.html?alone";

/** Runs a page of an outside service. */
export const GATEKEEPER_FRAME_URL = "/gatekeeper-frame.html";

/** What a sandboxed page of ours says to begin a conversation: the port on which it is held. */
export function handshakePort({ data, ports }: Pick<MessageEvent, "data" | "ports">): MessagePort | null {
  return typeof data === "object" && data?.type === "handshake" ? (ports[0] ?? null) : null;
}

/**
 * Hands a frame its page when it says that it is ready; true when the message was that. The frame has no origin to name,
 * so the message goes to the window itself.
 */
export function answerFrameReady(message: unknown, frame: Pick<Window, "postMessage">, html: string | null): boolean {
  const type = typeof message === "object" && message !== null && "type" in message ? message.type : undefined;
  if (type !== "velmo-frame-ready") return false;
  if (html) frame.postMessage({ type: "velmo-frame-html", html }, "*");
  return true;
}
