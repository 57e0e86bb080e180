import { useEffect, useState } from "react";
import type { AcceptedLoss } from "../../../server-api/index.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { objectionsIn } from "../foundation/session/server-errors.ts";

/**
 * Does what may cost entries that people made in a chat's version of an app, and asks them first where it does. Answers whether it
 * was done.
 */
export async function askBeforeLoss(
  question: { title: string; confirmLabel: string; comesBack?: boolean },
  work: (agreed: AcceptedLoss) => PromiseLike<unknown>,
  agreed: AcceptedLoss = {},
): Promise<boolean> {
  try {
    await work(agreed);
  } catch (error) {
    const message = objectionsIn(error)?.lost;
    if (!message) throw error;
    if (!(await askToConfirm({ ...question, message }))) return false;
    await work({ acceptLoss: true });
  }
  return true;
}

/**
 * For a question that stands already: what else goes with the chat's changes from the sequence on, or, for another answer, with
 * that part of the chat. Null asks nothing.
 */
export function useLoss(
  overseer: WorkspaceStub,
  chatId: number | null,
  from: number | null,
  preview: "previewRevert" | "previewRewind" = "previewRevert",
): string | null {
  const [lost, setLost] = useState<string | null>(null);
  useEffect(() => {
    setLost(null);
    if (chatId === null || from === null) return;
    let over = false;
    // If this fails, pressing the button still asks.
    overseer[preview](chatId, from).then(
      (sentence) => !over && setLost(sentence),
      () => {},
    );
    return () => {
      over = true;
    };
  }, [overseer, chatId, from, preview]);
  return lost;
}
