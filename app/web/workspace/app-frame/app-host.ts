import type { RpcStub } from "capnweb";
import type { Brimlo, ConsoleLogEntry, UiBundle } from "../../../../server-api/index.ts";
import { isRecord } from "../../../common/is-record.ts";
import { createListeners } from "../../../common/listeners.ts";
import { STALE_PAGE_ERROR } from "../../../common/stale-page-error.ts";
import { errorMessageOr, isConnectionError } from "../../foundation/errors.ts";
import { answerFrameReady } from "../../foundation/frames/frame-documents.ts";
import { AppLink, type Call } from "./app-link.ts";
import type { FocusGuard, guardFocus } from "./focus-guard.ts";
import { buildFramePage } from "./frame-page.ts";
import { servePageSession } from "./page-session.ts";
import { printPage } from "./print-page.ts";

/** Time in ms after which a notice says that the app's page starts slowly. The page stays, and its start removes the notice. */
const SLOW_START = 15_000;
/**
 * Time in ms between the `load` event of a document that replaces the app's page and the error for it. The app has navigated to another page
 * unless the frame reports back: then the app has reloaded its own page.
 */
const RETURN_TIMEOUT = 5_000;
const FINAL_CALLS_TIMEOUT = 2_000;
/**
 * Without `allow-same-origin`, the app has an opaque origin. `allow-forms` is safe, because the page's CSP blocks submitting forms. Without
 * `allow-popups`, the app can't send its data away in the address of a new window.
 */
export const APP_SANDBOX = "allow-scripts allow-forms";
const LEFT = "It led to another page, which can’t be shown in its place. A link opens one beside it.";
const TAKES_KEYBOARD = "It kept taking the keyboard from what you were writing elsewhere.";
const LEVELS = ["debug", "info", "log", "warn", "error"] as const;

/** Opens a link that the person clicked in the app. */
function openLink(address: unknown) {
  if (typeof address === "string" && /^(?:https?|mailto):/i.test(address)) window.open(address, "_blank", "noopener,noreferrer");
}

/** What an agent can do if the app doesn't start. */
export type Remedy = "combine" | "repair";
export type AppView =
  /** Not loaded, because the app hasn't been visible yet. */
  | { kind: "asleep" }
  | { kind: "loading" }
  | { kind: "failed"; message: string; remedy?: Remedy }
  /** The app has no page yet. */
  | { kind: "empty" }
  /**
   * A new `frame` number means a new document. `isOld`: the document has old code, or was loaded before an agent's last work. It isn't
   * replaced while it contains unsaved input. `isSlow`: the document hasn't started within `SLOW_START`.
   */
  | { kind: "running"; frame: number; isOld: false | "code" | "work"; isSlow?: boolean };

export type AppEvents = {
  onConsoleLog?: (entry: ConsoleLogEntry) => void;
  onIframeEscape?: () => void;
  /** Called with true for the chat's version, false for the accepted version, and null if the app has no page. */
  onVersion?: (isChats: boolean | null) => void;
  /** Called with true while the page contains input that a reload would lose. */
  onWritten?: (isWrittenIn: boolean) => void;
  /** The page sends all input to the app while it is typed. */
  savesAll?: boolean;
  /** Called after a page was closed, with its calls that the app hasn't processed. */
  onLeft?: (calls: Call[], version: { chatId: number | null; page?: string }) => void;
};

/**
 * Runs the page of one app in a sandboxed frame. The page survives a lost session, a new version of the server side, and a reload that
 * returns the same code. While it contains unsaved input, it also survives new code, until the person asks for the new version.
 */
export class AppHost {
  /** Read at each event, so that a component can pass new functions in each render. */
  told: AppEvents = {};
  #listeners = createListeners();
  #view: AppView = { kind: "asleep" };
  #app: RpcStub<Brimlo> | null = null;
  #chatId: number | null = null;
  #visible = false;
  #stale = true;
  #load = 0;
  #isLooking = false;
  #frames = 0;
  #bundle: UiBundle | null = null;
  /** The last bundle loaded for the open chat, even if it isn't the running one. */
  #found: UiBundle | null = null;
  #isWrittenIn = false;
  /** The page was loaded before an agent's last work, so it may show outdated data. */
  #isOutdated = false;
  #page: string | null = null;
  #frame: HTMLIFrameElement | null = null;
  #guardFocus: typeof guardFocus;
  #keyboard: FocusGuard | null = null;
  #presses: MessagePort | null = null;
  #link: AppLink | null = null;
  #session: Disposable | null = null;
  #startTimer: ReturnType<typeof setTimeout> | undefined;
  /** The app's page was unloaded, and the next document hasn't reported back. */
  #hasLeft = false;

  constructor(watchKeyboard: typeof guardFocus) {
    this.#guardFocus = watchKeyboard;
  }

  subscribe = this.#listeners.subscribe;
  view = () => this.#view;
  #show(view: AppView) {
    this.#view = view;
    this.#listeners.tell();
  }

  /** Sets the app: a chat's version or the accepted one. Each new session provides a new stub for the same app. */
  use(app: RpcStub<Brimlo>, chatId: number | null) {
    this.#app = app;
    this.#chatId = chatId;
    if (this.#link) void this.#lead();
    this.reload();
  }

  /** Another chat with its own version of the app was opened. This doesn't mean that the previous chat's version was discarded. */
  changeChat() {
    this.#found = null;
  }

  /** Loads the latest version in the background while the current one keeps running. */
  reload() {
    this.#stale = true;
    if (this.#visible) void this.#fetch();
  }

  /** Reloads the page even if its code is unchanged, unless it contains unsaved input. */
  showWork() {
    this.#isOutdated = this.#view.kind === "running";
    this.reload();
  }

  setVisible(visible: boolean) {
    this.#visible = visible;
    if (visible && this.#stale) void this.#fetch();
  }

  /** Whether a reload would lose unsaved input. True after the app rejected a call, because it may also reject the remaining ones. */
  get wouldLose() {
    return this.#isWrittenIn && !(this.told.savesAll && this.#link?.hasTaken);
  }
  /** Whether the page contains input, or has sent some that the app hasn't processed yet. */
  get #hasUnsavedInput() {
    return this.#isWrittenIn || Boolean(this.#link?.isSaving);
  }
  /** Loads the latest version, even if unsaved input is lost. */
  renew() {
    this.#close("A new version is loaded.");
    this.#show({ kind: "loading" });
    this.reload();
  }

  /** Asks the app for a copy of its page, which is then printed. */
  print() {
    this.#frame?.contentWindow?.postMessage("print", "*");
  }

  /** Called after the data of the app's server object was replaced. */
  reconnect() {
    if (this.#link) void this.#lead();
  }

  async #fetch() {
    const app = this.#app;
    if (!app) return;
    const load = ++this.#load;
    this.#isLooking = true;
    this.#stale = false;
    const running = this.#view.kind === "running" ? this.#view : null;
    if (!running) this.#show({ kind: "loading" });
    try {
      // No timeout: on a slow line, a large app takes minutes. A lost connection rejects the call.
      const bundle = await app.getUiBundle(this.#chatId);
      if (load !== this.#load) return;
      const before = this.#bundle?.data?.id;
      const sameData = bundle?.data?.id === before || bundle?.data?.copyOf === before;
      // The page stays if its code and data are the same. It then only connects to the new server side.
      const isSame = bundle?.jsCode === this.#bundle?.jsCode && sameData;
      // The chat's version was discarded. If it had been accepted, the code would be the same.
      const isDiscarded = this.#found?.isChats && !bundle?.isChats && bundle?.jsCode !== this.#found.jsCode;
      this.#found = bundle;
      const isOld = !isSame ? "code" : this.#isOutdated && "work";
      if (running && (!isOld || (this.#hasUnsavedInput && !isDiscarded))) {
        if (isSame) this.#bundle = bundle;
        this.#tellVersion();
        if (running.isOld !== isOld) this.#updateRunning({ isOld });
        return this.reconnect();
      }
      this.#bundle = bundle;
      this.#page = bundle && buildFramePage(bundle.jsCode);
      this.#tellVersion();
      if (bundle) return this.#newFrame();
      this.#close("This app has no page any more.");
      this.#show({ kind: "empty" });
    } catch (error) {
      // On a lost connection, nothing changes: the next session loads the app again.
      if (load !== this.#load || isConnectionError(error) || (running && this.#hasUnsavedInput)) return;
      console.error("Failed to load UI bundle:", error);
      this.#fail(errorMessageOr(error, "Failed to load UI bundle"));
    } finally {
      if (load === this.#load) this.#isLooking = false;
    }
  }

  #tellVersion() {
    this.told.onVersion?.(this.#bundle && Boolean(this.#bundle.isChats));
  }

  #newFrame() {
    this.#close("App iframe reloaded.");
    this.#isOutdated = false;
    this.#show({ kind: "running", frame: ++this.#frames, isOld: false });
    this.#awaitStart();
  }

  #updateRunning(change: { isOld: false | "code" | "work" } | { isSlow: boolean }) {
    if (this.#view.kind === "running") this.#show({ ...this.#view, ...change });
  }

  #awaitStart() {
    this.#hasLeft = false;
    clearTimeout(this.#startTimer);
    this.#startTimer = setTimeout(() => {
      this.told.onConsoleLog?.({ level: "warn", message: [`The app has not started after ${SLOW_START / 1000} seconds.`] });
      this.#updateRunning({ isSlow: true });
    }, SLOW_START);
  }
  #fail(message: string, remedy?: Remedy) {
    this.#close("App UI failed.");
    this.#show({ kind: "failed", message, remedy });
  }

  setFrame = (frame: HTMLIFrameElement | null) => {
    this.#keyboard?.stop();
    this.#frame = frame;
    this.#keyboard = frame && this.#guardFocus(frame, () => this.#fail(TAKES_KEYBOARD, "repair"));
    this.#presses = null;
  };

  /** Handles the `load` event of the frame. */
  loaded = () => {
    if (!this.#hasLeft) return;
    clearTimeout(this.#startTimer);
    this.#startTimer = setTimeout(() => {
      this.told.onConsoleLog?.({ level: "error", message: [LEFT] });
      this.#fail(LEFT, "repair");
    }, RETURN_TIMEOUT);
  };

  /** Handles messages to the window. Accepts only those of this frame, whose origin is "null". */
  receive = ({ source, origin, data, ports }: MessageEvent) => {
    const frame = this.#frame?.contentWindow;
    if (!frame || source !== frame || origin !== "null") return;
    if (answerFrameReady(data, frame, this.#page)) return this.#awaitStart();
    if (data === "presses") {
      // Only the first port is trusted: boot-guard.js sends it before the app's code runs.
      const [port] = ports;
      if (!port || this.#presses) return;
      this.#presses = port;
      port.onmessage = ({ data }) => {
        // A frame that was removed by the host reports "left", too.
        if (this.#presses !== port) return;
        if (isRecord(data)) return openLink(data.link);
        if (data !== "left") return this.#keyboard?.pressed();
        this.#presses = null;
        this.#awaitStart();
        this.#hasLeft = true;
      };
      return;
    }
    if (data === "handshake") {
      if (ports[0]) this.#connect(ports[0]);
      return;
    }
    if (!isRecord(data)) return;
    const { type, level, message } = data;
    if (type === "escape") this.told.onIframeEscape?.();
    // Requires a user activation, so that an app can't open print dialogs by itself.
    else if (type === "print" && typeof data.html === "string" && navigator.userActivation.isActive) printPage(data.html);
    else if (type === "written") this.#noteWritten(data.isWrittenIn === true);
    else if (type === "console" && Array.isArray(message)) {
      this.told.onConsoleLog?.({ level: LEVELS.find((name) => name === level) ?? "log", message });
    } else if (type === "boot-error" && this.#view.kind === "running") {
      const text = typeof message === "string" && message ? message.slice(0, 4000) : "The app script failed.";
      this.told.onConsoleLog?.({ level: "error", message: ["The app could not start:", text] });
      const clash = "Others changed the same files since, and the app can't start with both edits.";
      if (this.#bundle?.isClash) this.#fail(`${clash} ${text}`, "combine");
      else this.#fail(`The app's code could not start: ${text}`, "repair");
    }
  };

  #connect(port: MessagePort) {
    this.#close("App iframe reloaded.");
    if (this.#view.kind === "running" && this.#view.isSlow) this.#updateRunning({ isSlow: false });
    this.#link = new AppLink(this.#bundle?.knowsKeys);
    this.#link.onFailure = (_name, error) => {
      // Ignores further errors while a new version is loading: a call in a fast loop would restart the load each time.
      const isKnown = this.#isLooking || (this.#view.kind === "running" && this.#view.isOld === "code");
      if (!isKnown && error instanceof Error && error.message === STALE_PAGE_ERROR) this.reload();
    };
    this.#link.onGiven = () => this.#frame?.contentWindow?.postMessage("given", "*");
    this.#session = servePageSession(port, this.#link.door);
    void this.#lead();
  }

  async #lead() {
    const link = this.#link;
    if (!link || !this.#app) return;
    try {
      const [app, chatId, version] = [this.#app, this.#chatId, this.#bundle?.version];
      await link.lead(() => app.connectToBrimlo(chatId, version));
    } catch (error) {
      // The page keeps running. Its calls fail and report the error to the app.
      console.error("Failed to establish RPC connection:", error);
      this.told.onConsoleLog?.({ level: "error", message: ["Failed to connect app to server", String(error)] });
    }
  }

  #noteWritten(isWrittenIn: boolean) {
    this.#isWrittenIn = isWrittenIn;
    this.told.onWritten?.(isWrittenIn);
  }

  #close(reason: string) {
    this.#noteWritten(false);
    clearTimeout(this.#startTimer);
    const [link, session] = [this.#link, this.#session];
    const version = { chatId: this.#chatId, page: this.#bundle?.version };
    if (link) link.isLeft = true;
    // A closing page may still send calls to save the last input.
    setTimeout(() => {
      if (link?.open.size) this.told.onLeft?.([...link.open], version);
      link?.close(reason);
      session?.[Symbol.dispose]();
    }, FINAL_CALLS_TIMEOUT);
    this.#link = null;
    this.#session = null;
  }

  dispose() {
    this.#load++;
    this.#close("App RPC session was closed.");
  }
}
