import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Command, Params } from "./devtools.ts";
import type { WebFrameMain } from "./frame.ts";
import { IpcMain } from "./ipc.ts";
import { KEY_SECRET, menuKeys } from "./keys.ts";
import type { Report } from "./renderer/page-world.ts";
import type { WebContents } from "./web-contents.ts";
import { decode, encode } from "./wire.ts";

/** Where the bridge script runs, and whatever else of the host the page must not reach. */
export const WORLD = "velmo-host";
export const BRIDGE_BINDING = "__velmoHostCall";
const here = dirname(fileURLToPath(import.meta.url));
let pageWorld: string | null = null;

export type IpcMainEvent = { sender: WebContents; senderFrame: WebFrameMain | null; returnValue: unknown };
export const ipcMain = new IpcMain<IpcMainEvent>();

type Send = <Name extends Command>(method: Name, params?: Params<Name>) => Promise<unknown>;
/** A call of the bridge script: its kind, the channel or what else it is about, and what comes with it. */
export type BridgeCall = [kind: string, channel: string, text: string, id: number];

/** What the shell and a page of the application say to each other, through a script that the page can't reach. */
export class PageBridge {
  readonly #page: WebContents;
  /** Hears what the page does that Chromium doesn't tell. */
  readonly #reported: (report: Report) => void;

  constructor(page: WebContents, reported: (report: Report) => void) {
    this.#page = page;
    this.#reported = reported;
  }

  /** Has the bridge script begin before each document of the page. */
  install(preload: string, send: Send): Promise<unknown>[] {
    pageWorld ??= readFileSync(join(here, "page-world.host.js"), "utf8");
    const { platform, version } = process;
    const argv = [process.execPath, ...(this.#page.preferences.additionalArguments ?? [])];
    const about = JSON.stringify({ platform, argv, env: {}, versions: { node: version.slice(1) } });
    const script = readFileSync(preload, "utf8");
    return [
      // Else Chromium reads the application's scripts again whenever they make an error, to say where.
      send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      send("Runtime.addBinding", { name: BRIDGE_BINDING, executionContextName: WORLD }),
      send("Page.addScriptToEvaluateOnNewDocument", { source: pageWorld }),
      // Frames inside the page get no bridge: what they show is not the application's own.
      send("Page.addScriptToEvaluateOnNewDocument", {
        worldName: WORLD,
        source: `if (window === window.top) { const process = ${about}, __velmoHostKeySecret = "${KEY_SECRET}";\n${script}\n}`,
      }),
    ];
  }

  /** To the page shown now; one without a bridge script hears nothing, and nothing is kept for later. */
  deliver(kind: "reply" | "fail" | "event", key: string, text: string) {
    this.#call("__velmoHostDeliver", kind, key, text);
  }

  /** Which keys the page leaves to the application menu. */
  watchKeys() {
    this.#call("__velmoHostKeys", menuKeys.all(), this.#page.listenerCount("before-input-event") > 0);
  }

  #call(name: string, ...args: unknown[]) {
    const contextId = this.#page.contextOf(WORLD);
    if (contextId === undefined) return;
    const expression = `${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
    void this.#page.cdp("Runtime.evaluate", { contextId, expression, silent: true }).catch(() => {});
  }

  async heard([kind, channel, text, id]: BridgeCall) {
    if (kind === "report") return this.#reported(channel as unknown as Report);
    if (kind === "key") return menuKeys.press(channel, this.#page);
    // As the frame was when it spoke: a page that has moved on since is answered nothing.
    const event: IpcMainEvent = { sender: this.#page, senderFrame: this.#page.mainFrame, returnValue: undefined };
    const args = decode(text) as unknown[];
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
