/** Where the pages that people browse keep their cookies and sign-ins. */
import { readdirSync } from "node:fs";
import { join } from "node:path";

export const BROWSER_PARTITION = "persist:velmo-browser";
const SERVER_SITES = "velmo-remote-preview";

/** Cookies know no ports, so servers that are reached through this computer's own address each get a place of their own. */
export const serverSitePartition = (hostId: string) => `persist:${SERVER_SITES}-${hostId}`;

/** All that were ever used, also for servers that are gone from the list. */
export function browsingPartitions(userData: string): string[] {
  let used: string[] = [];
  try {
    used = readdirSync(join(userData, "Partitions"));
  } catch {
    // No page was opened yet.
  }
  return [BROWSER_PARTITION, ...used.filter((name) => name.startsWith(SERVER_SITES)).map((name) => `persist:${name}`)];
}
