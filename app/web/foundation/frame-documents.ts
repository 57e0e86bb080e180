/** The sandboxed documents in which foreign pages run, and the first step of talking to them. */
import { type DependencyList, useMemo } from "react";

/** Runs a workspace's app. */
export const BRIMLO_FRAME_URL = "/brimlo-frame.html";
/** Runs a connection's app. */
export const GATEKEEPER_FRAME_URL = "/gatekeeper-frame.html";

/**
 * Hands a frame its page when it says that it is ready; true when the message was that. The frame has no origin to name,
 * so the message goes to the window itself.
 */
export function answerFrameReady(message: unknown, frame: Pick<Window, "postMessage">, html: string): boolean {
  const type = typeof message === "object" && message !== null && "type" in message ? message.type : undefined;
  if (type !== "velmo-frame-ready") return false;
  if (html) frame.postMessage({ type: "velmo-frame-html", html }, "*");
  return true;
}

let frames = 0;
/** A key that no other frame ever had, new whenever a dependency changes: another document needs another frame. */
export const useRemountKey = (...dependencies: DependencyList): number => useMemo(() => ++frames, dependencies);
