import type { SavedBackup } from "../bridge/records.ts";
import { approvedFolder } from "./approved-folder.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerBuildIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("build:export-key", async ({ window }, { folder }): Promise<SavedBackup> => {
    const dir = approvedFolder(services, folder);
    if (!dir) return { ok: false, error: "That folder is not open in Velmo." };
    return services.signing.exportKeyInteractive(dir, { window });
  });
}
