import { useCallback, useEffect, useState } from "react";
import type { Result } from "../../../bridge/records.ts";
import { requestTaskPanel } from "../../engine/task-panel-request.ts";
import { getRemoteBridge } from "../../foundation/remote-bridge.ts";
import { useActivityEntries } from "../activity-entries.ts";
import type { SiteOffer } from "./open-intent.ts";

export type ShowSite = (offer: SiteOffer, url?: string) => Promise<Result>;

const NOT_SHOWN = "The page could not be shown.";

/**
 * Websites on the person's servers. The list is loaded again when `busy` or `shownServer` changes, the server whose page the Preview shows.
 */
export function useSiteOffers(taskId: string, busy: boolean, shownServer: string | null) {
  const [all, setAll] = useState<readonly SiteOffer[]>([]);
  const load = useCallback(() => {
    // On an error, the previous list stays.
    getRemoteBridge()
      ?.siteOffers()
      .then(setAll, () => {});
  }, []);
  useEffect(load, [load, busy, shownServer]);
  useActivityEntries(taskId, ({ kind }) => {
    if (kind === "connection") load();
  });

  /** Shows a site in the Preview. The person asked for it, so no confirmation is needed. */
  const show = useCallback<ShowSite>(
    async ({ hostId, url: front }, url = front) => {
      const remote = getRemoteBridge();
      if (!remote) return { ok: false, error: "Showing a page needs the desktop app." };
      try {
        const shown = await remote.showSite(hostId, url);
        // Switches to the Preview tab, whichever tab is open.
        if (shown.ok) requestTaskPanel(taskId, "preview");
        return shown;
      } catch (error) {
        return { ok: false, error: (error as Error).message || NOT_SHOWN };
      }
    },
    [taskId],
  );
  return { all, show };
}
