/** Browser partitions of the person's apps. Each project has its own, because the next project may get the same port. */
import { join } from "node:path";
import { removeFolder } from "../../common/remove-folder.ts";
import { sha256 } from "../../common/sha256.ts";

const folderOf = (storage: string) => `velmo-app-${sha256(storage).slice(0, 24)}`;

/** Returns the partition for a project's storage name. Without one, the partition is in memory. */
export const appPartition = (storage: string | null) => (storage ? `persist:${folderOf(storage)}` : "velmo-preview");

/** Deletes the data of an app that isn't running. */
export const deleteAppPartition = (userData: string, storage: string) =>
  removeFolder(join(userData, "Partitions", folderOf(storage)));
