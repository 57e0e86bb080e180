/** Stores which page of a server each task last showed in the Preview, and restores it with the task. */

import { useEffect, useRef } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import type { RemotePreviewState } from "../../../bridge/records.ts";
import { isRecord } from "../../../common/is-record.ts";
import { getRemoteBridge } from "../../foundation/remote-bridge.ts";
import { localStore } from "../../foundation/storage.ts";

export const MAX_TASK_PREVIEWS = 50;
const PAGES_KEY = "velmo:preview-by-task";
const OWNER_KEY = "velmo:preview-owner";

type Place = Pick<RemotePreviewState, "hostId" | "url">;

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
/** Decides at the opening of a task whether to close the current page, and which page to open. */
export function previewRestorePlan({ taskId, live, owner, saved }: Known): { close: boolean; reopen: Place | null } {
  return live && owner === taskId ? { close: false, reopen: null } : { close: live !== null, reopen: saved };
}

type Remote = Pick<VelmoDesktop["remote"], "previewState" | "previewAction" | "showSite">;
/** Settles after the previous task has restored its page. */
let previousRestore: Promise<unknown> = Promise.resolve();

/** Restores the task's page, then records page changes until the task is left. */
export function followTaskPreview(taskId: string, remote: Remote | null) {
  let current = true;
  let closing: string | null = null;
  let shown = false;
  // Until the task's own page is restored, the shown page belongs to another task and isn't recorded.
  let records = false;

  async function open() {
    if (!remote) return;
    await previousRestore;
    if (!current) return;
    const page = await remote.previewState();
    if (!current) return;
    const plan = previewRestorePlan({ taskId, live: page, owner: localStore.get(OWNER_KEY), saved: savedTaskPreview(taskId) });
    shown = page !== null && !plan.close;
    if (page && plan.close) {
      closing = page.url;
      remote.previewAction("close");
    }
    if (!plan.reopen) return;
    localStore.set(OWNER_KEY, taskId);
    previousRestore = remote.showSite(plan.reopen.hostId, plan.reopen.url).then(
      (answer) => {
        shown ||= answer.ok;
        if (!answer.ok) forgetTaskPreview(taskId);
      },
      () => {},
    );
  }
  const opened = open()
    // If the state can't be read, the Preview stays unchanged.
    .catch(() => {})
    .then(() => {
      records = true;
    });

  return {
    opened,
    record(page: Place | null) {
      if (!current || !records || (page && page.url === closing)) return;
      if (page) {
        closing = null;
        shown = true;
        rememberTaskPreview(taskId, page);
      } else if (shown) {
        shown = false;
        forgetTaskPreview(taskId);
      }
    },
    leave() {
      current = false;
    },
  };
}

/** Stores and restores the Preview's server page per task. `live` is the current page. */
export function usePreviewRestore(taskId: string, live: RemotePreviewState | null) {
  const task = useRef<ReturnType<typeof followTaskPreview>>(null);
  useEffect(() => {
    const followed = followTaskPreview(taskId, getRemoteBridge());
    task.current = followed;
    return followed.leave;
  }, [taskId]);

  const { hostId, url } = live ?? {};
  useEffect(() => {
    task.current?.record(hostId !== undefined && url !== undefined ? { hostId, url } : null);
  }, [hostId, url]);
}
