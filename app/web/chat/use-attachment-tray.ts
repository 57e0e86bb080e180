import { useEffect, useState, useSyncExternalStore } from "react";
import { addToast } from "../ui/index.ts";
import { type AttachmentTray, createAttachmentTray, type Destination } from "./attachment-tray.ts";
import { cloudDestination } from "./cloud-attachments.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";

/** Attachments of a message box. The tray is closed on unmount, unless it was passed as `kept`. */
export function useAttachmentTray(destination: Destination, kept?: AttachmentTray) {
  const [tray] = useState(() => kept ?? createAttachmentTray(destination));
  useEffect(() => {
    if (tray === kept) return;
    tray.open();
    return tray.close;
  }, [tray, kept]);
  useEffect(() => tray.sendTo(destination), [tray, destination]);
  return { tray, attachments: useSyncExternalStore(tray.subscribe, tray.get) };
}

/** Destination for messages of a cloud workspace. Reads workspace and model at each upload, so that this object can stay the same. */
export const workspaceFiles = (getWorkspace: GetWorkspace, modelId: () => string | null) =>
  cloudDestination({
    notify: addToast,
    upload: (file, isWanted) => uploadToWorkspace(getWorkspace, file, modelId(), isWanted),
  });
