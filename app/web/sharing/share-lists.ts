import { useCallback, useEffect, useRef } from "react";
import type { Collaborator, ShareLink } from "../../../server-api/index.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { useLinkOrigin } from "../foundation/links-for-others.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useTemporaryState } from "../foundation/use-temporary-state.ts";
import { addToast } from "../ui/index.ts";

const shareData = defineQuery(
  async (overseer: WorkspaceStub, _workspaceId: string) => {
    const [people, links] = await Promise.all([overseer.listCollaborators(), overseer.listShareLinks()]);
    return { people: people as Collaborator[], links: links as ShareLink[] };
  },
  { what: "share data", freshFor: 0 },
);

const HIGHLIGHT = 2_200;

/** People with access and share links. `touched` is the row to highlight after a change. */
export function useShareLists(overseer: WorkspaceStub, workspaceId: string) {
  const { value, failed, reload } = useQuery(shareData, overseer, workspaceId);
  /** The id of the person or link that is highlighted for a moment. */
  const [touched, highlight] = useTemporaryState<string>(HIGHLIGHT);
  const isStale = failed && value !== undefined;
  useEffect(() => {
    if (isStale) addToast({ title: "Failed to load sharing info", variant: "error" });
  }, [isStale]);
  /** Resolves when the lists are up to date. */
  const refresh = useCallback(() => shareData.load(overseer, [workspaceId]), [overseer, workspaceId]);
  return { lists: value, failed: failed && value === undefined, reload, refresh, touched, highlight };
}

export const useWorkspaceUrl = (workspaceId: string) => `${useLinkOrigin()}/workspace/${workspaceId}`;

/**
 * URLs of share links. A URL contains a key that is known only after creating or copying the link, so it is cached while the dialog is
 * open.
 */
export function useShareUrls(overseer: WorkspaceStub, workspaceId: string) {
  const base = useWorkspaceUrl(workspaceId);
  const urls = useRef(new Map<string, string>());
  const remember = useCallback(
    (linkId: string, key: string) => {
      const url = `${base}#share=${key}`;
      urls.current.set(linkId, url);
      return url;
    },
    [base],
  );
  const find = useCallback(
    async (linkId: string) => urls.current.get(linkId) ?? remember(linkId, (await overseer.newShareLinkKey(linkId)).key),
    [overseer, remember],
  );
  return { remember, find };
}

/** Returns whether the text was copied, and shows a toast if not. */
export async function copyOrShowError(text: string, failure: string): Promise<boolean> {
  const copied = await copyToClipboard(text);
  if (!copied) addToast({ title: failure, variant: "error" });
  return copied;
}
