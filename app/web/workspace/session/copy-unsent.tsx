import { useEffect, useState } from "react";
import * as Y from "yjs";
import { draftKeys, readDraft } from "../../chat/draft-storage.ts";
import { messageText, queuedMessage } from "../../conversation/queued-message.ts";
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { localStore } from "../../foundation/storage.ts";
import { addToast, Button } from "../../ui/index.ts";
import { unsentCode } from "../code/outbox.ts";
import { unsavedFiles } from "../code/shared-code.ts";

/** Unsaved text of the person in a workspace: message drafts, a queued message and code edits. */
function unsentText(keptAs: string): string {
  const messages = localStore.keys(draftKeys.chat(keptAs, "")).map((place) => readDraft(place)?.text ?? "");
  const queued = queuedMessage(keptAs).get();
  const files = unsavedFiles(keptAs);
  // If the files aren't loaded, only the inserted text can be recovered from the updates.
  const waiting = files.length ? [] : unsentCode(keptAs);
  const code = waiting.map(({ update }) =>
    Y.decodeUpdate(update)
      .structs.map((struct) => (struct instanceof Y.Item && struct.content instanceof Y.ContentString ? struct.content.str : ""))
      .join(""),
  );
  return [...messages, queued ? messageText(queued) : "", ...files, code.join("")].filter((text) => text.trim()).join("\n\n");
}

/** Lets people who lost access to a workspace copy their unsaved text. Renders nothing if there is none. */
export function CopyUnsent({ workspaceId }: { workspaceId: string }) {
  const { currentUser } = useAuthenticatedApi();
  const [words, setWords] = useState("");
  // Reads the text in an effect: by then, the previous page has unmounted and stored its drafts.
  useEffect(() => setWords(unsentText(`${currentUser?.id}/${workspaceId}`)), [currentUser?.id, workspaceId]);
  if (!words) return null;
  async function copy() {
    if (await copyToClipboard(words)) addToast({ title: "Copied", variant: "success" });
    else addToast({ title: "Couldn’t copy it", variant: "error" });
  }
  return <Button onClick={() => void copy()}>Copy what you hadn’t sent</Button>;
}
