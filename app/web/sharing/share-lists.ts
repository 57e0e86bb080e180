import { useCallback, useEffect, useRef } from "react";
import type { Collaborator, ShareLink } from "../../../server-api/index.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { getSiteOrigin } from "../foundation/downloads.ts";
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

/** Who has access and which links there are, with the row that a change has just touched. */
export function useShareLists(overseer: WorkspaceStub, workspaceId: string) {
  const { value, failed, reload } = useQuery(shareData, overseer, workspaceId);
  /** One person or one link is shown as changed, for a moment. */
  const [touched, highlight] = useTemporaryState<string>(HIGHLIGHT);
  const keptOld = failed && value !== undefined;
  useEffect(() => {
    if (keptOld) addToast({ title: "Failed to load sharing info", variant: "error" });
  }, [keptOld]);
  /** Settles when the lists are as the server has them now. */
  const refresh = useCallback(() => shareData.load(overseer, [workspaceId]), [overseer, workspaceId]);
  return { lists: value, failed: failed && value === undefined, reload, refresh, touched, highlight };
}

export const workspaceUrl = (workspaceId: string) => `${getSiteOrigin()}/workspace/${workspaceId}`;

/** The addresses of links, known for as long as the dialog is open: a link that was made or copied keeps its key. */
export function useShareUrls(overseer: WorkspaceStub, workspaceId: string) {
  const urls = useRef(new Map<string, string>());
  const remember = useCallback(
    (linkId: string, key: string) => {
      const url = `${workspaceUrl(workspaceId)}#share=${key}`;
      urls.current.set(linkId, url);
      return url;
    },
    [workspaceId],
  );
  const find = useCallback(
    async (linkId: string) => urls.current.get(linkId) ?? remember(linkId, (await overseer.newShareLinkKey(linkId)).key),
    [overseer, remember],
  );
  return { remember, find };
}

/** Whether it is on the clipboard; says so when it isn't. */
export async function copyOrTell(text: string, failure: string): Promise<boolean> {
  const copied = await copyToClipboard(text);
  if (!copied) addToast({ title: failure, variant: "error" });
  return copied;
}
