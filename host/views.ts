import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { offerChoosers, POINTER_BINDING } from "./choosers.ts";
import type { EventOf } from "./devtools.ts";
import { menuTakes } from "./keys.ts";
import { edit, shareClipboard } from "./page-clipboards.ts";
import type { ViewInput, ViewPlace } from "./renderer/views-wire.ts";
import type { WebContents } from "./web-contents.ts";
import type { WebContentsView } from "./web-contents-view.ts";

const WORLD = "velmo-host-views";
const BINDING = "__velmoHostViews";
const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const here = dirname(fileURLToPath(import.meta.url));

/** Idle time in ms before the screencast is restarted to get the last frame. */
const IDLE_MS = 100;

type Shown = { view: WebContentsView; stop: () => void; picture: string | null; isDrawing: boolean };

/**
 * Shows overlay pages above a window's own page. Each runs in a headless Chromium; its frames are drawn in the window's page, and the
 * person's input is sent back as real input events. `refresh` applies the window's current views, and may be called after every change.
 */
export function showOverlays(home: WebContents, views: () => readonly WebContentsView[]) {
  const shown = new Map<number, Shown>();
  let installed: Promise<unknown> | null = null;
  let refreshing = false;
  let density = 1;
  /** Queue of input: pasted text must arrive before the keys that follow it. */
  let before: Promise<unknown> = Promise.resolve();

  const call = (name: string, ...args: unknown[]) =>
    home.runIn(WORLD, `${name}(${args.map((arg) => JSON.stringify(arg)).join(",")})`).catch(() => {});

  async function install() {
    await home.ready;
    home.on("host-binding", (name: string, text: string) => {
      if (name === BINDING) take(JSON.parse(text));
    });
    await home.cdp("Runtime.addBinding", { name: BINDING, executionContextName: WORLD });
    const source = `if (window === window.top) {${readFileSync(join(here, "views.host.js"), "utf8")}\n}`;
    await home.cdp("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true });
  }

  function refresh() {
    if (refreshing) return;
    refreshing = true;
    // Combine all changes of one turn.
    queueMicrotask(() => {
      refreshing = false;
      void show();
    });
  }

  async function show() {
    const wanted = views().filter((view) => {
      const { width, height } = view.getBounds();
      return view.getVisible() && width > 0 && height > 0 && !view.webContents.isDestroyed();
    });
    for (const [id, item] of shown) {
      if (wanted.includes(item.view)) continue;
      shown.delete(id);
      item.stop();
    }
    if (!wanted.length && !installed) return;
    installed ??= install().catch(() => {});
    await installed;
    await place(wanted);
    for (const view of wanted) if (!shown.has(view.webContents.id)) follow(view);
  }

  function place(wanted: readonly WebContentsView[]) {
    const zoom = home.getZoomFactor();
    const places = wanted.map((view): ViewPlace => {
      const { x, y, width, height } = view.getBounds();
      const size = { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom };
      return { id: view.webContents.id, ...size, radius: view.borderRadius / zoom };
    });
    return call("__velmoViewPlace", places);
  }

  function follow(view: WebContentsView) {
    const { webContents: page } = view;
    const item: Shown = { view, stop, picture: null, isDrawing: false };
    shown.set(page.id, item);
    let answered = 0;
    let isBehind = false;
    let rest: NodeJS.Timeout | undefined;
    // Restart the screencast for each document: one that began on the previous document may never show the new one.
    const cast = () => {
      isBehind = false;
      page.cdp("Page.stopScreencast").catch(() => {});
      page.cdp("Page.startScreencast", { format: "jpeg", quality: 92, everyNthFrame: 1 }).catch(() => {});
    };
    const frame = ({ data, sessionId, metadata }: EventOf<"Page.screencastFrame">) => {
      page.cdp("Page.screencastFrameAck", { sessionId }).catch(() => {});
      // While several frames are being sent, Chromium drops others, possibly the last one.
      isBehind ||= (metadata.timestamp ?? 0) * 1_000 < answered;
      answered = Date.now();
      clearTimeout(rest);
      if (isBehind) rest = setTimeout(cast, IDLE_MS);
      item.picture = data;
      void draw(item);
    };
    const point = (name: string, text: string) => {
      if (name === POINTER_BINDING) void call("__velmoViewPoint", page.id, ...JSON.parse(text));
    };
    void offerChoosers(page);
    void page.ready.then(() => shareClipboard(page)).catch(() => {});
    page.showAt(density);
    function stop() {
      clearTimeout(rest);
      page.off("host-frame", frame).off("dom-ready", cast).off("destroyed", refresh).off("host-binding", point);
      page.cdp("Page.stopScreencast").catch(() => {});
    }
    page.on("host-frame", frame).on("dom-ready", cast).on("destroyed", refresh).on("host-binding", point);
    void page.cdp("Emulation.setFocusEmulationEnabled", { enabled: true }).catch(() => {});
    cast();
  }

  /** Draws one frame at a time. Of the frames that arrive meanwhile, only the newest is drawn. */
  async function draw(item: Shown) {
    if (item.isDrawing) return;
    item.isDrawing = true;
    for (let drawn: string | null = null; drawn !== item.picture; ) {
      drawn = item.picture;
      await call("__velmoViewDraw", item.view.webContents.id, drawn);
    }
    item.isDrawing = false;
  }

  function take(input: ViewInput) {
    if (input.kind === "ready") {
      density = input.density;
      for (const { view } of shown.values()) view.webContents.showAt(density);
      // The window has a new document: draw the last frames again.
      void show().then(() => {
        for (const [id, { picture }] of shown) if (picture) void call("__velmoViewDraw", id, picture);
      });
      return;
    }
    const view = shown.get(input.id)?.view;
    if (!view) return;
    if (input.kind === "focus") view.webContents.emit(input.on ? "focus" : "blur");
    before = before.then(() => {
      if (input.kind === "mouse") press(view, input);
      if (input.kind === "text") enter(view.webContents, input);
      if (input.kind === "key") return type(view.webContents, input);
    });
  }

  function press(view: WebContentsView, { type, x, y, button, ...more }: Extract<ViewInput, { kind: "mouse" }>) {
    const bounds = view.getBounds();
    // A zoomed page has its own CSS pixels.
    const zoom = view.webContents.getZoomFactor();
    const [width, height] = [bounds.width / zoom, bounds.height / zoom];
    if (type === "mouseReleased" && button === 2)
      void view.webContents.askForMenu(x * width, y * height, { left: more.screenX, top: more.screenY });
    const held = BUTTONS.find((_name, at) => more.buttons & [1, 4, 2, 8, 16][at]!) ?? "none";
    void view.webContents
      .cdp("Input.dispatchMouseEvent", {
        type,
        x: x * width,
        y: y * height,
        button: type === "mouseMoved" || type === "mouseWheel" ? held : BUTTONS[button],
        buttons: more.buttons,
        // The usual pressure of a mouse. With 0, pressure-sensitive drawing tools draw nothing.
        force: more.buttons ? 0.5 : 0,
        clickCount: more.clickCount,
        modifiers: more.modifiers,
        ...(type === "mouseWheel" ? { deltaX: more.deltaX, deltaY: more.deltaY } : {}),
      })
      .catch(() => {});
  }

  function type(page: WebContents, input: Extract<ViewInput, { kind: "key" }>) {
    const { key, code, keyCode, repeat, location, modifiers } = input;
    const [alt, control, meta, shift] = [1, 2, 4, 8].map((bit) => Boolean(modifiers & bit)) as [
      boolean,
      boolean,
      boolean,
      boolean,
    ];
    if (page.keepsKey({ type: input.type, key, code, isAutoRepeat: repeat, shift, control, alt, meta, location })) return;
    const command = control || meta;
    if (input.type === "keyDown" && menuTakes({ key, alt, shift, control: command }, home)) return;
    const text = key === "Enter" ? "\r" : key.length === 1 && !command ? key : undefined;
    const editing = { a: "selectAll", c: "copy", v: "paste", x: "cut", z: shift ? "redo" : "undo", y: "redo" }[key.toLowerCase()];
    const codes = { windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
    const about = { key, code, ...codes, autoRepeat: repeat, location, modifiers };
    if (command && editing && input.type === "keyDown") {
      const done = edit(page, editing, about).catch(() => {});
      return editing === "paste" ? done : undefined;
    }
    const kind = input.type === "keyUp" ? "keyUp" : text ? "keyDown" : "rawKeyDown";
    void page.cdp("Input.dispatchKeyEvent", { type: kind, ...about, text }).catch(() => {});
  }

  function enter(page: WebContents, { text, unfinished }: Extract<ViewInput, { kind: "text" }>) {
    const [selectionStart, selectionEnd] = [text.length, text.length];
    const entered =
      unfinished || !text
        ? page.cdp("Input.imeSetComposition", { text, selectionStart, selectionEnd })
        : page.cdp("Input.insertText", { text });
    void entered.catch(() => {});
  }

  return {
    refresh,
    /** Gives an overlay page the focus as soon as it is shown. */
    focus: (view: WebContentsView) => void show().then(() => call("__velmoViewFocus", view.webContents.id)),
    /** Returns the page with the focus, or the last one if another window has the focus now. */
    async inUse(): Promise<WebContents> {
      const id = shown.size ? await call("__velmoViewInUse") : 0;
      return shown.get(id)?.view.webContents ?? home;
    },
  };
}
