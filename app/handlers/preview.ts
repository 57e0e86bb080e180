import { isLoopbackAppUrl, readRect } from "../bridge/page-input.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerPreviewIpc({ handleFromStudio, onFromStudio }: Bridge, services: ShellServices) {
  onFromStudio("local:preview", ({ window }, { rect, url, run }) => {
    const place = readRect(rect);
    if (place && isLoopbackAppUrl(url))
      services.preview?.showPreview(window, place, url, Number.isInteger(run) ? (run as number) : null);
    else services.preview?.hidePreview(window);
  });
  onFromStudio("local:preview-reload", ({ window }) => services.preview?.reloadPreview(window));

  const notAllowed = { ok: false, error: "Not allowed." } as const;
  const noPage = { ok: false, error: "There is no page in the Preview to pick from." } as const;
  handleFromStudio("preview:pick-start", ({ window }) => services.preview?.startPick(window) ?? noPage, notAllowed);
  handleFromStudio("preview:pick-cancel", ({ window }) => services.preview?.cancelPick(window) ?? { ok: true }, { ok: false });
}
