import { useEffect, useState } from "react";
import type { AcceptedLoss } from "../../../server-api/index.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { objectionsIn } from "../foundation/session/server-errors.ts";

/**
 * Runs `work`. If the server objects because app data in the chat's version of an app would be lost, the person is asked to confirm first.
 * Returns false if they cancel.
 */
export async function confirmDataLoss(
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
 * Returns a sentence for an open confirmation dialog: which app data is lost if changes since `from` are reverted (`previewRevert`) or the
 * chat is rewound to `from` (`previewRewind`). Null if none.
 */
export function useDataLossPreview(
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
    // Ignore errors: the confirmed action then asks about data loss itself.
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
