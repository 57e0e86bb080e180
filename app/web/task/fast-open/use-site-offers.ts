import { useCallback, useEffect, useState } from "react";
import type { Result } from "../../../bridge/records.ts";
import { requestTaskPanel } from "../../engine/task-panel-request.ts";
import { getRemoteBridge } from "../../foundation/remote-bridge.ts";
import { useActivityEntries } from "../activity-entries.ts";
import type { SiteOffer } from "./open-intent.ts";

export type ShowSite = (offer: SiteOffer, url?: string) => Promise<Result>;

const NOT_SHOWN = "The page could not be shown.";

/** The sites of the person's servers, as they are known now. `shownServer` is the one whose page the Preview shows. */
export function useSiteOffers(taskId: string, busy: boolean, shownServer: string | null) {
  const [all, setAll] = useState<readonly SiteOffer[]>([]);
  const load = useCallback(() => {
    // Those that were known stay when the shell has no answer.
    getRemoteBridge()
      ?.siteOffers()
      .then(setAll, () => {});
  }, []);
  useEffect(load, [load, busy, shownServer]);
  useActivityEntries(taskId, ({ kind }) => {
    if (kind === "connection") load();
  });

  /** The person has asked for it, so nobody asks them again. */
  const show = useCallback<ShowSite>(
    async ({ hostId, url: front }, url = front) => {
      const remote = getRemoteBridge();
      if (!remote) return { ok: false, error: "Showing a page needs the desktop app." };
      try {
        const shown = await remote.showSite(hostId, url);
        // They asked to see it, whatever else is open beside the chat.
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
