import type { Store } from "../store.ts";

/**
 * Maximum size in bytes of the unsaved code that a workspace stores of its deleted chats. Above it, the code of the chat that was deleted
 * first is removed. Without this limit, nobody could free this storage.
 */
const MAX_BYTES = 20_000_000;

/**
 * Removes unsaved code of deleted chats: code that another chat continues, and the oldest above the limit. The last deleted chat keeps its
 * code, whatever its size, because a page may still be editing it.
 */
export function trimDeletedCode(store: Store, workspaceId: string) {
  store.run(
    `update deleted_chats set content = null where workspace_id = ?1 and content is not null and rowid not in (
       select rowid from (
         select rowid, octet_length(content) as size, sum(octet_length(content)) over (order by rowid desc) as total
         from deleted_chats where workspace_id = ?1 and content is not null and heir is null
       ) where total - size < ?2)`,
    workspaceId,
    MAX_BYTES,
  );
}
