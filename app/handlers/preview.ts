import type { BaseWindow } from "electron";
import { isLoopbackAppUrl, readRect } from "../bridge/page-input.ts";
import type { Rectangle, Result } from "../bridge/records.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

/** The page of a project that runs on this computer, laid over its window, and the picking of an element in it. */
export type LocalPreview = {
  showPreview: (window: BaseWindow, rect: Rectangle, url: string, run: number | null) => void;
  hidePreview: (window: BaseWindow) => void;
  /** Loads the page again, past every cache. */
  reloadPreview: (window: BaseWindow) => void;
  startPick: (window: BaseWindow) => Promise<Result>;
  cancelPick: (window: BaseWindow) => { ok: boolean };
};

export function registerPreviewIpc({ remoteHandle, onFromStudio }: Bridge, services: ShellServices) {
  onFromStudio("local:preview", ({ window }, { rect, url, run }) => {
    const place = readRect(rect);
    if (place && isLoopbackAppUrl(url))
      services.preview?.showPreview(window, place, url, Number.isInteger(run) ? (run as number) : null);
    else services.preview?.hidePreview(window);
  });
  onFromStudio("local:preview-reload", ({ window }) => services.preview?.reloadPreview(window));

  const notAllowed = { ok: false, error: "Not allowed." } as const;
  const noPage = { ok: false, error: "There is no page in the Preview to pick from." } as const;
  remoteHandle("preview:pick-start", ({ window }) => services.preview?.startPick(window) ?? noPage, notAllowed);
  remoteHandle("preview:pick-cancel", ({ window }) => services.preview?.cancelPick(window) ?? { ok: true }, { ok: false });
}
