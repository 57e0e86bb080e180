import { addToast } from "../ui/index.ts";
import { cloudDestination } from "./cloud-attachments.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";

/** Destination for messages of a cloud workspace. Reads workspace and model at each upload, so that this object can stay the same. */
export const workspaceFiles = (getWorkspace: GetWorkspace, modelId: () => string | null) =>
  cloudDestination({
    notify: addToast,
    upload: (file, isWanted) => uploadToWorkspace(getWorkspace, file, modelId(), isWanted),
  });
