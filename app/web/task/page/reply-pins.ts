import { useCallback, useState } from "react";
import { localStore } from "../../foundation/storage.ts";

const keyOf = (taskId: string) => `velmo:local-reply-pins:${taskId}`;

export function readReplyPins(taskId: string): string[] {
  const pins = localStore.read(keyOf(taskId));
  return Array.isArray(pins) ? pins.filter((pin) => typeof pin === "string") : [];
}

/** Pins or unpins a reply. Returns the ids of all pinned replies. */
export function toggleReplyPin(taskId: string, replyId: string): string[] {
  const before = readReplyPins(taskId);
  const pins = before.includes(replyId) ? before.filter((pin) => pin !== replyId) : [...before, replyId];
  if (pins.length) localStore.set(keyOf(taskId), JSON.stringify(pins));
  else localStore.remove(keyOf(taskId));
  return pins;
}

/** Ids of the pinned replies of a task, oldest pin first. */
export function useReplyPins(taskId: string) {
  const [known, setKnown] = useState(() => ({ taskId, pins: readReplyPins(taskId) }));
  if (known.taskId !== taskId) setKnown({ taskId, pins: readReplyPins(taskId) });
  const toggle = useCallback((replyId: string) => setKnown({ taskId, pins: toggleReplyPin(taskId, replyId) }), [taskId]);
  return { pins: known.pins, toggle };
}

/** Id of the element below a reply that a pin scrolls to. */
export const replyAnchorId = (blockId: string) => `reply-${blockId.replace(/[^\w-]/g, "_")}`;
