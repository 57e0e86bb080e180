import { useCallback, useState } from "react";
import { localStore } from "../../foundation/storage.ts";

const keyOf = (taskId: string) => `velmo:local-reply-pins:${taskId}`;

export function readReplyPins(taskId: string): string[] {
  const pins = localStore.read(keyOf(taskId));
  return Array.isArray(pins) ? pins.filter((pin) => typeof pin === "string") : [];
}

/** Pins a reply, or takes the pin off, and gives the ids that are pinned now. */
export function toggleReplyPin(taskId: string, replyId: string): string[] {
  const before = readReplyPins(taskId);
  const pins = before.includes(replyId) ? before.filter((pin) => pin !== replyId) : [...before, replyId];
  if (pins.length) localStore.set(keyOf(taskId), JSON.stringify(pins));
  else localStore.remove(keyOf(taskId));
  return pins;
}

/** The replies that the person keeps at the top of a task, oldest pin first. */
export function useReplyPins(taskId: string) {
  const [known, setKnown] = useState(() => ({ taskId, pins: readReplyPins(taskId) }));
  if (known.taskId !== taskId) setKnown({ taskId, pins: readReplyPins(taskId) });
  const toggle = useCallback((replyId: string) => setKnown({ taskId, pins: toggleReplyPin(taskId, replyId) }), [taskId]);
  return { pins: known.pins, toggle };
}

/** The id of the element under a reply, to which a pin leads. */
export const replyAnchorId = (blockId: string) => `reply-${blockId.replace(/[^\w-]/g, "_")}`;
