import { type RefObject, useEffect, useState } from "react";
import { addToast } from "../ui/index.ts";
import { createAttachmentTray, type UploadedFile } from "./attachment-tray.ts";
import { COMPOSER_ATTACHMENTS, type ComposerProps } from "./composer-props.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";

/** The box's files, which live and end with it. */
export function useAttachmentTray(host: RefObject<ComposerProps>, stages: boolean) {
  const [tray] = useState(() =>
    createAttachmentTray({
      maxAttachments: () => host.current.maxAttachments ?? COMPOSER_ATTACHMENTS,
      notify: addToast,
      async upload(file): Promise<UploadedFile> {
        const { stageAttachment, discardAttachment } = host.current;
        if (stageAttachment) {
          const ref = await stageAttachment(file);
          const discard = () => discardAttachment?.(ref);
          if (host.current.stageAttachment) return { ref, staged: true, discard };
          // The message has changed its place meanwhile.
          discard();
        }
        const { getOverseer, selectedModel = null } = host.current;
        const { ref, discard } = await uploadToWorkspace(getOverseer, file, selectedModel);
        return { ref, discard: () => host.current.discardAttachment?.(ref) || discard() };
      },
    }),
  );
  useEffect(() => {
    tray.open();
    return tray.close;
  }, [tray]);
  useEffect(() => {
    if (!stages) tray.uploadStaged();
  }, [tray, stages]);
  return tray;
}
