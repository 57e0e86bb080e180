import { useEffect, useState, useSyncExternalStore } from "react";
import { addToast } from "../ui/index.ts";
import { type AttachmentTray, createAttachmentTray, type Destination } from "./attachment-tray.ts";
import { cloudDestination } from "./cloud-attachments.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";

/** A message box's files, which go where its message goes. They end with the box, unless somebody keeps their tray. */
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

/** Files for messages of a workspace in the cloud. Both are asked at each upload, so that this stays the same destination. */
export const workspaceFiles = (getWorkspace: GetWorkspace, modelId: () => string | null) =>
  cloudDestination({
    notify: addToast,
    upload: (file, isWanted) => uploadToWorkspace(getWorkspace, file, modelId(), isWanted),
  });
