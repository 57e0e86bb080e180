/*
 * Follows downloads from Chromium's events and moves finished files to the Downloads folder.
 * `followDownloads` finds the item for an event by its guid, and the item turns Chromium's states
 * into its own and emits `updated` and `done`. A cancellation is only a request to Chromium: the
 * item stays in progress until a final event arrives.
 */
import { EventEmitter } from "node:events";
import { copyFileSync, existsSync, mkdirSync, rmSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { app, Preventable } from "./app.ts";
import type { EventOf } from "./devtools.ts";
import type { Session } from "./session.ts";

type State = "progressing" | "completed" | "cancelled" | "interrupted";

/** A file that a page downloads. It is saved in the Downloads folder, unless a listener of `will-download` sets another path. */
export class DownloadItem extends EventEmitter {
  readonly getFilename: () => string;
  readonly #stop: () => void;
  #state: State = "progressing";
  #savePath = "";
  /**
   * Kept apart from `#state`, because the file may still be completed after the request to cancel.
   */
  #isCancelled = false;

  constructor(filename: string, stop: () => void) {
    super();
    this.getFilename = () => filename;
    this.#stop = stop;
  }

  getSavePath = () => this.#savePath;
  getState = () => this.#state;
  cancel() {
    if (this.#state !== "progressing") return;
    this.#isCancelled = true;
    this.#stop();
  }

  progress({ state, filePath }: EventOf<"Browser.downloadProgress">) {
    if (this.#state !== "progressing") return;
    if (state === "inProgress") {
      this.emit("updated", new Preventable(), "progressing");
      return;
    }
    // A small file is complete before Chromium receives the cancellation.
    if (this.#isCancelled && filePath) rmSync(filePath, { force: true });
    this.#state = state === "canceled" || this.#isCancelled ? "cancelled" : "completed";
    // Runs before `done` is emitted, because it sets the save path and can change the state to
    // "interrupted".
    if (this.#state === "completed" && filePath) this.#keep(filePath);
    this.emit("done", new Preventable(), this.#state);
  }

  #keep(from: string) {
    // Slashes become underscores, so a suggested name can't point to another folder: `a/b.txt` is
    // saved as `a_b.txt`.
    this.#savePath = freeName(join(app.getPath("downloads"), this.getFilename().replaceAll(/[/\\]/g, "_")));
    try {
      mkdirSync(dirname(this.#savePath), { recursive: true });
      // Copying and then removing also works between file systems, where a rename would fail.
      copyFileSync(from, this.#savePath);
      rmSync(from);
    } catch (error) {
      console.error("[host] download:", (error as Error).message);
      this.#state = "interrupted";
    }
  }
}

/**
 * Returns the path itself if it is free, else the first free numbered one: `report.pdf`, then
 * `report (2).pdf`.
 */
function freeName(path: string): string {
  const { dir, name, ext } = parse(path);
  for (let number = 1; ; number++) {
    const free = number === 1 ? path : join(dir, `${name} (${number})${ext}`);
    if (!existsSync(free)) return free;
  }
}

/** Handles the downloads of one Chromium process. Each is first offered to its partition, which may cancel it. */
export function followDownloads(stop: (guid: string) => void) {
  const items = new Map<string, DownloadItem>();
  return {
    begin({ guid, suggestedFilename }: EventOf<"Browser.downloadWillBegin">, session: Session | undefined, contents: unknown) {
      const item = new DownloadItem(suggestedFilename, () => stop(guid));
      // Stored before the listeners run, so that later progress events find the item.
      items.set(guid, item);
      const event = new Preventable();
      session?.emit("will-download", event, item, contents);
      if (event.defaultPrevented) item.cancel();
    },
    progress(params: EventOf<"Browser.downloadProgress">) {
      items.get(params.guid)?.progress(params);
      // The item handles its final event first; after that, its guid is forgotten.
      if (params.state !== "inProgress") items.delete(params.guid);
    },
  };
}
