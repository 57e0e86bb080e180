import { addToast } from "../ui/index.ts";
import { cloudDestination } from "./cloud-attachments.ts";
import { type CallWorkspace, uploadToWorkspace } from "./upload-to-workspace.ts";

/** Destination for messages of a cloud workspace. Reads the model at each upload, so that this object can stay the same. */
export const workspaceFiles = (getCall: () => CallWorkspace, modelId: () => string | null) =>
  cloudDestination({
    notify: addToast,
    upload: (file, isWanted) => uploadToWorkspace(getCall(), file, modelId(), isWanted),
  });
