import { isLoopbackAppUrl, readRect } from "../bridge/page-input.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerPreviewIpc({ handleFromStudio, onFromStudio }: Bridge, services: ShellServices) {
  onFromStudio("local:preview", ({ window }, { rect, url, run, layout }) => {
    const place = readRect(rect);
    const whole = (value: unknown) => (Number.isInteger(value) ? (value as number) : null);
    if (place && isLoopbackAppUrl(url)) services.preview.showPreview(window, place, url, whole(run), whole(layout));
    else services.preview.hidePreview(window);
  });
  onFromStudio("local:preview-reload", ({ window }, isAsked) => services.preview.reloadPreview(window, isAsked === true));

  handleFromStudio("local:preview-picture", ({ window }) => services.preview.picturePreview(window), null);

  const notAllowed = { ok: false, error: "Not allowed." } as const;
  handleFromStudio("preview:pick-start", ({ window }) => services.preview.startPick(window), notAllowed);
  handleFromStudio("preview:pick-cancel", ({ window }) => services.preview.cancelPick(window), { ok: false });
}
