/** Migration, once per installation: approves the folders of existing tasks, so that these tasks still open. */
import type { WorkspaceStore } from "./workspace-state.ts";

const MAX_PAGES = 50;
const PAGE_TIMEOUT = 10_000;

async function taskFolders(origin: string, authorization: string | null): Promise<unknown[]> {
  const folders: unknown[] = [];
  let cursor: string | null = null;
  for (let page = 0; page < MAX_PAGES; page++) {
    const url = new URL("/experimental/session", origin);
    url.searchParams.set("limit", "1000");
    if (cursor) url.searchParams.set("cursor", cursor);
    const headers: Record<string, string> = authorization ? { authorization } : {};
    const answer = await fetch(url, { headers, signal: AbortSignal.timeout(PAGE_TIMEOUT) });
    if (!answer.ok) throw new Error(`the engine answered ${answer.status}`);
    const sessions: unknown = await answer.json();
    if (!Array.isArray(sessions)) throw new Error("the engine did not list its sessions");
    folders.push(...sessions.map((session) => session?.directory));
    cursor = answer.headers.get("x-next-cursor");
    if (!cursor) break;
  }
  return folders;
}

/** Never rejects. If the list can't be read completely, approves nothing; the next start of the engine tries again. */
export async function seedApprovedFolders(store: WorkspaceStore, origin: string | null, authorization: string | null) {
  if (store.approvedSeeded || !origin) return;
  try {
    const folders = await taskFolders(origin, authorization);
    store.seedApprovedFolders([...folders, store.currentFolder, ...store.data.recentFolders.map(({ dir }) => dir)]);
  } catch (error) {
    console.warn("[velmo] could not read existing tasks to approve their folders:", (error as Error).message);
  }
}
