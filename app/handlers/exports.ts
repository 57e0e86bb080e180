import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import { app, type BaseWindow, type DownloadItem, dialog, type Session, shell, type WebContents } from "electron";
import type { PayloadOf } from "../bridge/channels.ts";
import type { SavedFile } from "../bridge/records.ts";
import { exportTarget, readExtension, sanitizeFileName, uniquePath, withExtension } from "../exports/file-names.ts";
import { savedFiles } from "../exports/revealable-files.ts";
import { removeLeftoverPartials, SaveError, toBuffer, writeFileAtomically } from "../exports/write-export.ts";
import type { Bridge } from "./bridge.ts";

const failed = (error: unknown): SavedFile => ({ ok: false, error: (error as Error).message });

/**
 * Handlers that save the studio's exports where the person wants them, report downloads of pages, and reveal saved files in their folder.
 */
export function registerExportIpc({ handleFromStudio, onFromStudio, primaryWindow, sendToStudio }: Bridge) {
  let lastSaveFolder: string | null = null;

  async function askWhere(window: BaseWindow, name: string, extension: string, description: unknown): Promise<string | null> {
    const home = app.getPath("home");
    const folder = [lastSaveFolder, app.getPath("downloads")].find((path) => path && existsSync(path)) ?? home;
    const type = typeof description === "string" && description ? description : extension.slice(1).toUpperCase();
    const { canceled, filePath } = await dialog.showSaveDialog(window, {
      defaultPath: uniquePath(folder, name, existsSync),
      filters: extension ? [{ name: type, extensions: [extension.slice(1)] }] : [],
      properties: ["createDirectory", "showOverwriteConfirmation"],
    });
    return canceled || !filePath ? null : filePath;
  }

  async function save(window: BaseWindow, request: PayloadOf<"shell:save-file">): Promise<SavedFile> {
    const extension = readExtension(request.extension);
    let bytes: Buffer;
    try {
      bytes = toBuffer(request.bytes);
    } catch (error) {
      return failed(error);
    }
    const suggested = withExtension(sanitizeFileName(request.suggestedName), extension);
    const chosen = await askWhere(window, suggested, extension, request.description);
    if (!chosen) return { ok: false, canceled: true };

    const folder = dirname(chosen);
    const { target, overwrite } = exportTarget(chosen, { suggested, extension, exists: existsSync });
    try {
      await removeLeftoverPartials(folder);
      const size = await writeFileAtomically(target, bytes, { overwrite });
      lastSaveFolder = folder;
      savedFiles.add(target);
      console.log(`[velmo] saved ${size} bytes to ${target}`);
      return { ok: true, path: target, size };
    } catch (error) {
      console.warn(`[velmo] could not save ${target}:`, error instanceof SaveError ? (error.cause ?? error) : error);
      return failed(error);
    }
  }

  function tellOfDownload(_event: unknown, item: DownloadItem) {
    item.once("done", (_done: unknown, state: string) => {
      if (state === "cancelled") return;
      const path = state === "completed" ? item.getSavePath() : null;
      if (path) savedFiles.add(path);
      const window = primaryWindow();
      if (window) sendToStudio(window, "shell:downloaded", { name: path ? basename(path) : item.getFilename(), path });
    });
  }
  const followed = new WeakSet<Session>();
  app.on("web-contents-created", (_event, { session }: WebContents) => {
    if (followed.has(session)) return;
    followed.add(session);
    session.on("will-download", tellOfDownload);
  });

  handleFromStudio("shell:save-file", ({ window }, request) => save(window, request), { ok: false, error: "Not allowed." });
  onFromStudio("shell:show-saved-file", (_message, file) => {
    if (typeof file === "string" && savedFiles.has(file)) shell.showItemInFolder(file);
  });
}
