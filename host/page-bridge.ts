import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Command, Params } from "./devtools.ts";
import type { WebFrameMain } from "./frame.ts";
import { IpcMain } from "./ipc.ts";
import { KEY_SECRET, menuKeys } from "./keys.ts";
import { FILE_PATHS, type Report } from "./renderer/page-world.ts";
import type { WebContents } from "./web-contents.ts";
import { decode, encode } from "./wire.ts";

/** Isolated world for the preload script and everything else of the host that the page must not access. */
export const WORLD = "velmo-host";
export const BRIDGE_BINDING = "__velmoHostCall";
const here = dirname(fileURLToPath(import.meta.url));
let pageWorld: string | null = null;

export type IpcMainEvent = { sender: WebContents; senderFrame: WebFrameMain | null; returnValue: unknown };
export const ipcMain = new IpcMain<IpcMainEvent>();

type Send = <Name extends Command>(method: Name, params?: Params<Name>) => Promise<unknown>;
/** A call of the preload script: kind, channel or other subject, encoded arguments, and id. */
export type BridgeCall = [kind: string, channel: string, text: string, id: number];

/** Transports messages between the application and one of its pages, through a script that the page can't access. */
export class PageBridge {
  readonly #page: WebContents;
  /** Receives reports about the page that Chromium has no events for. */
  readonly #reported: (report: Report) => void;

  constructor(page: WebContents, reported: (report: Report) => void) {
    this.#page = page;
    this.#reported = reported;
  }

  /** Runs the preload script before each document of the page. */
  install(preload: string, send: Send): Promise<unknown>[] {
    pageWorld ??= readFileSync(join(here, "page-world.host.js"), "utf8");
    const { platform, version } = process;
    const argv = [process.execPath, ...(this.#page.preferences.additionalArguments ?? [])];
    const about = JSON.stringify({ platform, argv, env: {}, versions: { node: version.slice(1) } });
    const script = readFileSync(preload, "utf8");
    return [
      // Otherwise Chromium parses the application's scripts again for the stack trace of each error.
      send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      send("Runtime.addBinding", { name: BRIDGE_BINDING, executionContextName: WORLD }),
      send("Page.addScriptToEvaluateOnNewDocument", { source: pageWorld }),
      // Only the top frame gets the preload script: the content of other frames may be external.
      send("Page.addScriptToEvaluateOnNewDocument", {
        worldName: WORLD,
        source: `if (window === window.top) { const process = ${about}, __velmoHostKeySecret = "${KEY_SECRET}";\n${script}\n}`,
      }),
    ];
  }

  /** Sends a message to the current page. It is dropped if the page has no preload script. */
  deliver(kind: "reply" | "fail" | "event", key: string, text: string) {
    this.#call("__velmoHostDeliver", kind, key, text);
  }

  /** Tells the page which keys belong to the application menu. */
  watchKeys() {
    this.#call("__velmoHostKeys", menuKeys.all(), this.#page.listenerCount("before-input-event") > 0);
  }

  #call(name: string, ...args: unknown[]) {
    const contextId = this.#page.contextOf(WORLD);
    if (contextId === undefined) return;
    const expression = `${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
    void this.#page.cdp("Runtime.evaluate", { contextId, expression, silent: true }).catch(() => {});
  }

  /** Replaces the placeholders of `webUtils.getPathForFile` with the paths of the files. */
  async #withFilePaths(text: string): Promise<string> {
    const paths: string[] = [];
    for (const [, index] of text.matchAll(FILE_PATHS)) paths.push(await this.#pathOf(Number(index)).catch(() => ""));
    return text.replace(FILE_PATHS, () => JSON.stringify(paths.shift()));
  }

  async #pathOf(file: number): Promise<string> {
    const contextId = this.#page.contextOf(WORLD)!;
    const { result } = await this.#page.cdp("Runtime.evaluate", { contextId, expression: `__velmoHostFile(${file})` });
    return (await this.#page.cdp("DOM.getFileInfo", { objectId: result.objectId! })).path;
  }

  async heard([kind, channel, text, id]: BridgeCall) {
    if (kind === "report") return this.#reported(channel as unknown as Report);
    if (kind === "key") return menuKeys.press(channel, this.#page);
    // Use the frame as it was at the time of the message. A page that has navigated since gets no response.
    const event: IpcMainEvent = { sender: this.#page, senderFrame: this.#page.mainFrame, returnValue: undefined };
    // Awaited only for messages with files, so that all others stay in order.
    const args = decode(text.search(FILE_PATHS) >= 0 ? await this.#withFilePaths(text) : text) as unknown[];
    if (kind === "send") {
      this.#page.emit("ipc-message", event, channel, ...args);
      ipcMain.emit(channel, event, ...args);
      return;
    }
    try {
      this.deliver("reply", String(id), encode(await ipcMain.answer(channel, event, args)));
    } catch (error) {
      this.deliver("fail", String(id), `Error invoking remote method '${channel}': ${error}`);
    }
  }
}
