/** Session partitions (cookies, storage, logins) of the web pages that the person browses. */
import { join } from "node:path";
import { namesIn } from "../common/file-stats.ts";

export const BROWSER_PARTITION = "persist:velmo-browser";
/** Pages of this computer in tabs that the agent opened. Other partitions have no proxy for them. */
export const LOCAL_PAGES_PARTITION = "persist:velmo-browser-local";
const SERVER_SITES = "velmo-remote-preview";

/**
 * Cookies ignore ports, so sites of different servers that are tunnelled to localhost would share them. Each server has its own partition.
 */
export const serverSitePartition = (hostId: string) => `persist:${SERVER_SITES}-${hostId}`;
/**
 * Staging copies and tunnels of a server. The agent may have written these pages, so the partition's proxy asks the person about the hosts
 * to which they connect.
 */
export const serverTunnelPartition = (hostId: string) => `persist:${SERVER_SITES}-tunnel-${hostId}`;

/** All browsing partitions on disk, including those of removed servers. */
export function browsingPartitions(userData: string): string[] {
  const used = namesIn(join(userData, "Partitions"));
  const others = used.map((name) => `persist:${name}`);
  return [
    BROWSER_PARTITION,
    ...others.filter((name) => name === LOCAL_PAGES_PARTITION || name.startsWith(`persist:${SERVER_SITES}`)),
  ];
}
