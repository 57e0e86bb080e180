import { useEffect, useMemo, useState } from "react";
import type { BrimloSummary, ChatSearchHit } from "../../../../server-api/index.ts";
import { openWorkspace } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

const WORKSPACE_SEARCH_LIMIT = 30;
const WORKSPACE_SEARCH_DEBOUNCE_MS = 300;
const NO_HITS: ReadonlyMap<string, ChatSearchHit> = new Map();

async function firstHit(api: AccountStub, workspaceId: string, query: string): Promise<[string, ChatSearchHit] | null> {
  const workspace = openWorkspace(api, workspaceId);
  try {
    const [hit] = await workspace.searchChats(query);
    return hit ? [workspaceId, hit] : null;
  } catch {
    // Leave out workspaces that can't be searched.
    return null;
  } finally {
    workspace[Symbol.dispose]();
  }
}

/**
 * Searches the chats of the 30 most recently active workspaces and returns the first hit of each. Debounced by 300 ms, and needs at least
 * two characters. `limit` is a notice that older workspaces weren't searched.
 */
export function useChatSearch(api: AccountStub, workspaces: readonly BrimloSummary[], text: string) {
  const [hits, setHits] = useState(NO_HITS);
  const [searching, setSearching] = useState(false);
  const query = text.trim();
  // A string, so that reloading an unchanged list doesn't start a new search.
  const ids = useMemo(
    () =>
      workspaces
        .toSorted((a, b) => Number(b.lastActive) - Number(a.lastActive))
        .slice(0, WORKSPACE_SEARCH_LIMIT)
        .map(({ id }) => id)
        .join(" "),
    [workspaces],
  );
  useEffect(() => {
    if (query.length < 2) {
      setHits(NO_HITS);
      setSearching(false);
      return;
    }
    let current = true;
    setSearching(true);
    const timer = setTimeout(async () => {
      const found = await Promise.all(
        ids
          .split(" ")
          .filter(Boolean)
          .map((id) => firstHit(api, id, query)),
      );
      if (!current) return;
      setHits(new Map(found.filter((hit) => hit !== null)));
      setSearching(false);
    }, WORKSPACE_SEARCH_DEBOUNCE_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [api, ids, query]);
  const isLimited = query.length >= 2 && !searching && workspaces.length > WORKSPACE_SEARCH_LIMIT;
  const limit = isLimited ? `Only messages in your ${WORKSPACE_SEARCH_LIMIT} latest workspaces were searched.` : null;
  return { hits, searching, limit };
}
