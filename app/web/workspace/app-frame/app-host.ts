import { newMessagePortRpcSession, type RpcStub } from "capnweb";
import type { Brimlo, ConsoleLogEntry, UiBundle } from "../../../../server-api/index.ts";
import { isRecord } from "../../../common/is-record.ts";
import { createListeners } from "../../../common/listeners.ts";
import { STALE_PAGE_ERROR } from "../../../common/stale-page-error.ts";
import { errorMessageOr, isConnectionError } from "../../foundation/errors.ts";
import { answerFrameReady } from "../../foundation/frames/frame-documents.ts";
import { AppLink, type Call } from "./app-link.ts";
import type { guardFocus, Keyboard } from "./focus-guard.ts";
import { buildFramePage } from "./frame-page.ts";
import { printPage } from "./print-page.ts";

const UI_BUNDLE_TIMEOUT = 20_000;
const APP_START_TIMEOUT = 15_000;
/** So soon after it was left, the app's frame says that it is there again, if it only loads anew. */
const RETURN_TIMEOUT = 5_000;
const LAST_CALLS = 2_000;
/** An app stays without an origin, and a form in it runs only the page's own code. */
export const APP_SANDBOX = "allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox";
const LEFT = "It led to another page, which can’t be shown in its place. A link opens one beside it.";
const TAKES_KEYBOARD = "It kept taking the keyboard from what you were writing elsewhere.";
const LEVELS = ["debug", "info", "log", "warn", "error"] as const;

/** What an agent can do about an app that doesn't start. */
export type Remedy = "combine" | "repair";
export type AppView =
  /** Nothing was fetched yet: the app has not been on screen. */
  | { kind: "asleep" }
  | { kind: "loading" }
  | { kind: "failed"; message: string; remedy?: Remedy }
  /** The app has no page yet. */
  | { kind: "empty" }
  /**
   * A new number means a new document. One whose code is old, or which began before an agent’s last work, stays while something
   * is written in it.
   */
  | { kind: "running"; frame: number; isOld: false | "code" | "work" };

export type Told = {
  onConsoleLog?: (entry: ConsoleLogEntry) => void;
  onEscape?: () => void;
  /** Whether the chat's version of the app is on screen, or the accepted one; null for no page. */
  onVersion?: (isChats: boolean | null) => void;
  /** Whether something stands in the page that somebody has written and would lose with it. */
  onWritten?: (isWrittenIn: boolean) => void;
  /** The page gives the app all that is written in it, as it is written. */
  savesAll?: boolean;
  /** What the page gave the app before it went, and the app has not taken since. */
  onLeft?: (calls: Call[], version: { chatId: number | null; page?: string }) => void;
};

/**
 * Runs the page of one app in a sandboxed frame. It survives what can be survived: a lost session, a new version of the server
 * side, a reload that brings the same code. Where somebody has written something in it, it also outlasts a new version of itself,
 * until they ask for that.
 */
export class AppHost {
  /** Read when something happens, so that a page may pass new functions each time it is drawn. */
  told: Told = {};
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
  /** What was found last in the chat on screen, whether it runs or not. */
  #found: UiBundle | null = null;
  #isWrittenIn = false;
  /** The page began before an agent's last work: it may show what isn't so any more. */
  #isOutdated = false;
  #page: string | null = null;
  #frame: HTMLIFrameElement | null = null;
  #guardFocus: typeof guardFocus;
  #keyboard: Keyboard | null = null;
  #presses: MessagePort | null = null;
  #link: AppLink | null = null;
  #session: Disposable | null = null;
  #startTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(watchKeyboard: typeof guardFocus) {
    this.#guardFocus = watchKeyboard;
  }

  subscribe = this.#listeners.subscribe;
  view = () => this.#view;
  #show(view: AppView) {
    this.#view = view;
    this.#listeners.tell();
  }

  /** The app, as a chat would change it or as it is accepted. A new object for the same app comes with each session. */
  use(app: RpcStub<Brimlo>, chatId: number | null) {
    this.#app = app;
    this.#chatId = chatId;
    if (this.#link) void this.#lead();
    this.reload();
  }

  /** Another chat is on screen, with its own version of the app. The one before isn't discarded by that. */
  changeChat() {
    this.#found = null;
  }

  /** Looks for another version behind the running one. */
  reload() {
    this.#stale = true;
    if (this.#visible) void this.#fetch();
  }

  /** Loads the page anew, also with the same code, unless somebody is writing in it. */
  showWork() {
    this.#isOutdated = this.#view.kind === "running";
    this.reload();
  }

  setVisible(visible: boolean) {
    this.#visible = visible;
    if (visible && this.#stale) void this.#fetch();
  }

  /** Whether something that somebody entered would be lost with the page. The app may refuse what is brought to it later. */
  get wouldLose() {
    return this.#isWrittenIn && !(this.told.savesAll && this.#link?.hasTaken);
  }
  /** Loads the newest version, whatever is written in the page. */
  renew() {
    this.#close("A new version is loaded.");
    this.#show({ kind: "loading" });
    this.reload();
  }

  /** Has the app hand over its page for that. */
  print() {
    this.#frame?.contentWindow?.postMessage("print", "*");
  }

  /** What the app's object holds has changed under it. */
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
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error("Timed out loading this view.")), UI_BUNDLE_TIMEOUT);
    });
    try {
      const bundle = await Promise.race([app.getUiBundle(this.#chatId), late]);
      if (load !== this.#load) return;
      const before = this.#bundle?.data?.id;
      const sameData = bundle?.data?.id === before || bundle?.data?.copyOf === before;
      // The page goes on, unless it shows data that is gone; its server side may be another one.
      const isSame = bundle?.jsCode === this.#bundle?.jsCode && sameData;
      // With changes that were accepted, the page would be the same.
      const isDiscarded = this.#found?.isChats && !bundle?.isChats && bundle?.jsCode !== this.#found.jsCode;
      this.#found = bundle;
      const isOld = !isSame ? "code" : this.#isOutdated && "work";
      if (running && (!isOld || (this.#isWrittenIn && !isDiscarded))) {
        if (isSame) this.#bundle = bundle;
        this.#tellVersion();
        if (running.isOld !== isOld) this.#show({ ...running, isOld });
        return this.reconnect();
      }
      this.#bundle = bundle;
      this.#page = bundle && buildFramePage(bundle.jsCode);
      this.#tellVersion();
      if (bundle) return this.#newFrame();
      this.#close("This app has no page any more.");
      this.#show({ kind: "empty" });
    } catch (error) {
      // Without a connection, the next session brings the app again.
      if (load !== this.#load || (running && (this.#isWrittenIn || isConnectionError(error)))) return;
      console.error("Failed to load UI bundle:", error);
      this.#fail(errorMessageOr(error, "Failed to load UI bundle"));
    } finally {
      clearTimeout(timer);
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

  #awaitStart() {
    const seconds = APP_START_TIMEOUT / 1000;
    const message = `The app did not start within ${seconds} seconds: its script was blocked or never ran.`;
    this.#failAfter(APP_START_TIMEOUT, message);
  }
  /** Unless the app's page begins before. */
  #failAfter(time: number, message: string, remedy?: Remedy) {
    clearTimeout(this.#startTimer);
    this.#startTimer = setTimeout(() => {
      this.told.onConsoleLog?.({ level: "error", message: [message] });
      this.#fail(message, remedy);
    }, time);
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

  /** For every message that reaches the window: only those of this frame, which has no origin, are taken. */
  receive = ({ source, origin, data, ports }: MessageEvent) => {
    const frame = this.#frame?.contentWindow;
    if (!frame || source !== frame || origin !== "null") return;
    if (answerFrameReady(data, frame, this.#page)) return this.#awaitStart();
    if (data === "presses") {
      // What comes later is no word of ours.
      const [port] = ports;
      if (!port || this.#presses) return;
      this.#presses = port;
      port.onmessage = ({ data }) => {
        // A frame that the host took away has left, too.
        if (this.#presses !== port) return;
        if (data !== "left") return this.#keyboard?.pressed();
        this.#presses = null;
        this.#failAfter(RETURN_TIMEOUT, LEFT, "repair");
      };
      return;
    }
    if (data === "handshake") {
      if (ports[0]) this.#connect(ports[0]);
      return;
    }
    if (!isRecord(data)) return;
    const { type, level, message } = data;
    if (type === "escape") this.told.onEscape?.();
    // Only for whoever has just asked for it: the browser's window stops everything else.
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
    this.#link = new AppLink(this.#bundle?.knowsKeys);
    this.#link.onFailure = (_name, error) => {
      // An app may ask more often than the line answers: each look would end the one before.
      const isKnown = this.#isLooking || (this.#view.kind === "running" && this.#view.isOld === "code");
      if (!isKnown && error instanceof Error && error.message === STALE_PAGE_ERROR) this.reload();
    };
    this.#link.onGiven = () => this.#frame?.contentWindow?.postMessage("given", "*");
    this.#session = newMessagePortRpcSession(port, this.#link.door) as Disposable;
    void this.#lead();
  }

  async #lead() {
    const link = this.#link;
    if (!link || !this.#app) return;
    try {
      const [app, chatId, version] = [this.#app, this.#chatId, this.#bundle?.version];
      await link.lead(() => app.connectToBrimlo(chatId, version));
    } catch (error) {
      // The app's page is told by the calls that fail; it may well go on without them.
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
    // As a page goes, it may still save what was written last.
    setTimeout(() => {
      if (link?.open.size) this.told.onLeft?.([...link.open], version);
      link?.close(reason);
      session?.[Symbol.dispose]();
    }, LAST_CALLS);
    this.#link = null;
    this.#session = null;
  }

  dispose() {
    this.#load++;
    this.#close("App RPC session was closed.");
  }
}
