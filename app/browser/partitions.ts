/** Where the pages that people browse keep their cookies and sign-ins. */
import { join } from "node:path";
import { namesIn } from "../common/file-stats.ts";

export const BROWSER_PARTITION = "persist:velmo-browser";
const SERVER_SITES = "velmo-remote-preview";

/** Cookies know no ports, so servers that are reached through this computer's own address each get a place of their own. */
export const serverSitePartition = (hostId: string) => `persist:${SERVER_SITES}-${hostId}`;

/** All that were ever used, also for servers that are gone from the list. */
export function browsingPartitions(userData: string): string[] {
  const used = namesIn(join(userData, "Partitions"));
  return [BROWSER_PARTITION, ...used.filter((name) => name.startsWith(SERVER_SITES)).map((name) => `persist:${name}`)];
}
