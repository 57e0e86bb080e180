/** Which page of a person's own server each task last showed in the Preview, and its return with the task. */

import { useEffect, useRef } from "react";
import type { LiveSite } from "../../../bridge/records.ts";
import { isRecord } from "../../../common/is-record.ts";
import { getRemoteBridge } from "../../foundation/remote-bridge.ts";
import { localStore } from "../../foundation/storage.ts";

export const MAX_TASK_PREVIEWS = 50;
const PAGES_KEY = "velmo:preview-by-task";
const OWNER_KEY = "velmo:preview-owner";

type Place = Pick<LiveSite, "hostId" | "url">;

function readPages(): Record<string, unknown> {
  const pages = localStore.read(PAGES_KEY);
  return isRecord(pages) ? pages : {};
}

function writePages(pages: Record<string, unknown>) {
  const at = (page: unknown) => (isRecord(page) && typeof page.at === "number" ? page.at : 0);
  const newest = Object.entries(pages).sort(([, a], [, b]) => at(b) - at(a));
  localStore.set(PAGES_KEY, JSON.stringify(Object.fromEntries(newest.slice(0, MAX_TASK_PREVIEWS))));
}

export function savedTaskPreview(taskId: string): Place | null {
  const pages = readPages();
  const page = Object.hasOwn(pages, taskId) ? pages[taskId] : null;
  if (!isRecord(page) || typeof page.hostId !== "string" || typeof page.url !== "string") return null;
  return { hostId: page.hostId, url: page.url };
}

export function rememberTaskPreview(taskId: string, { hostId, url }: Place, at = Date.now()) {
  writePages({ ...readPages(), [taskId]: { hostId, url, at } });
  localStore.set(OWNER_KEY, taskId);
}

export function forgetTaskPreview(taskId: string) {
  const { [taskId]: _forgotten, ...others } = readPages();
  writePages(others);
}

type Known = { taskId: string; live: Place | null; owner: string | null; saved: Place | null };
/** What becomes of the page that is shown when a task opens, and which one takes its place. */
export function previewRestorePlan({ taskId, live, owner, saved }: Known): { close: boolean; reopen: Place | null } {
  return live && owner === taskId ? { close: false, reopen: null } : { close: live !== null, reopen: saved };
}

/** Keeps the Preview's server page with the task that showed it. `live` is the page shown now. */
export function usePreviewRestore(taskId: string, live: LiveSite | null) {
  const record = useRef<((page: Place | null) => void) | null>(null);

  useEffect(() => {
    let current = true;
    let closing: string | null = null;
    let shown = false;
    // What was shown before the task's own page was decided on belongs to another task.
    const begin = () => {
      record.current = (page) => {
        if (page && page.url === closing) return;
        if (page) {
          closing = null;
          shown = true;
          rememberTaskPreview(taskId, page);
        } else if (shown) {
          shown = false;
          forgetTaskPreview(taskId);
        }
      };
    };
    async function open() {
      const remote = getRemoteBridge();
      if (!remote) return;
      const page = await remote.previewState();
      if (!current) return;
      const plan = previewRestorePlan({ taskId, live: page, owner: localStore.get(OWNER_KEY), saved: savedTaskPreview(taskId) });
      shown = page !== null && !plan.close;
      if (page && plan.close) {
        closing = page.url;
        remote.previewAction("close");
      }
      if (!plan.reopen || typeof remote.showSite !== "function") return;
      const { hostId, url } = plan.reopen;
      remote.showSite(hostId, url).then(
        (answer) => {
          if (!answer.ok) forgetTaskPreview(taskId);
        },
        () => {},
      );
    }
    open()
      // Nobody knows what is shown: it is left alone.
      .catch(() => {})
      .then(() => {
        if (current) begin();
      });
    return () => {
      current = false;
      record.current = null;
    };
  }, [taskId]);

  const { hostId, url } = live ?? {};
  useEffect(() => {
    record.current?.(hostId !== undefined && url !== undefined ? { hostId, url } : null);
  }, [hostId, url]);
}
