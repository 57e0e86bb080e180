import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { offerChoosers } from "./choosers.ts";
import type { EventOf } from "./devtools.ts";
import { menuTakes } from "./keys.ts";
import type { ViewInput, ViewPlace } from "./renderer/views-wire.ts";
import type { WebContents } from "./web-contents.ts";
import type { WebContentsView } from "./web-contents-view.ts";

const WORLD = "velmo-host-views";
const BINDING = "__velmoHostViews";
const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const here = dirname(fileURLToPath(import.meta.url));

type Shown = { view: WebContentsView; stop: () => void; picture: string | null };

/**
 * Shows pages over a window's own page as one picture with it. Each runs in a Chromium without a window; its frames are
 * drawn in the window's page, and what a person does there goes back as real input. `refresh` follows what the window
 * has now; it may be called as often as anything changes.
 */
export function layViews(home: WebContents, views: () => readonly WebContentsView[]) {
  const shown = new Map<number, Shown>();
  let installed: Promise<unknown> | null = null;
  let refreshing = false;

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
    // What changes in one turn is shown in one step.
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
    const item: Shown = { view, stop, picture: null };
    shown.set(page.id, item);
    // Begun anew with each document: a cast that began on the one before may never see this one.
    const cast = () => {
      page.cdp("Page.stopScreencast").catch(() => {});
      page.cdp("Page.startScreencast", { format: "jpeg", quality: 92, everyNthFrame: 1 }).catch(() => {});
    };
    const frame = async ({ data, sessionId }: EventOf<"Page.screencastFrame">) => {
      item.picture = data;
      await call("__velmoViewDraw", page.id, data);
      // The next frame is asked for when this one is on screen, so a slow window is never flooded.
      page.cdp("Page.screencastFrameAck", { sessionId }).catch(() => {});
    };
    void offerChoosers(page);
    function stop() {
      page.off("host-frame", frame).off("dom-ready", cast).off("destroyed", refresh);
      page.cdp("Page.stopScreencast").catch(() => {});
    }
    page.on("host-frame", frame).on("dom-ready", cast).on("destroyed", refresh);
    void page.cdp("Emulation.setFocusEmulationEnabled", { enabled: true }).catch(() => {});
    cast();
  }

  function take(input: ViewInput) {
    if (input.kind === "ready") {
      // A new document in the window: what was drawn on the old one is drawn again.
      void show().then(() => {
        for (const [id, { picture }] of shown) if (picture) void call("__velmoViewDraw", id, picture);
      });
      return;
    }
    const view = shown.get(input.id)?.view;
    if (!view) return;
    if (input.kind === "focus") view.webContents.emit(input.on ? "focus" : "blur");
    if (input.kind === "mouse") press(view, input);
    if (input.kind === "key") type(view.webContents, input);
    if (input.kind === "text") enter(view.webContents, input);
  }

  function press(view: WebContentsView, { type, x, y, button, ...more }: Extract<ViewInput, { kind: "mouse" }>) {
    const bounds = view.getBounds();
    // A zoomed page counts in pixels of its own.
    const zoom = view.webContents.getZoomFactor();
    const [width, height] = [bounds.width / zoom, bounds.height / zoom];
    if (type === "mouseReleased" && button === 2) void view.webContents.askForMenu(x * width, y * height);
    const held = BUTTONS.find((_name, at) => more.buttons & [1, 4, 2, 8, 16][at]!) ?? "none";
    void view.webContents
      .cdp("Input.dispatchMouseEvent", {
        type,
        x: x * width,
        y: y * height,
        button: type === "mouseMoved" || type === "mouseWheel" ? held : BUTTONS[button],
        buttons: more.buttons,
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
    if (input.type === "keyDown" && menuTakes({ key, alt, shift, control: command })) return;
    const text = key === "Enter" ? "\r" : key.length === 1 && !command ? key : undefined;
    const editing = { a: "selectAll", c: "copy", v: "paste", x: "cut", z: shift ? "redo" : "undo", y: "redo" }[key.toLowerCase()];
    void page
      .cdp("Input.dispatchKeyEvent", {
        type: input.type === "keyUp" ? "keyUp" : text ? "keyDown" : "rawKeyDown",
        key,
        code,
        windowsVirtualKeyCode: keyCode,
        nativeVirtualKeyCode: keyCode,
        text,
        autoRepeat: repeat,
        location,
        modifiers,
        commands: command && editing && input.type === "keyDown" ? [editing] : [],
      })
      .catch(() => {});
  }

  function enter(page: WebContents, { text, unfinished }: Extract<ViewInput, { kind: "text" }>) {
    const [selectionStart, selectionEnd] = [text.length, text.length];
    const entered =
      unfinished || !text
        ? page.cdp("Input.imeSetComposition", { text, selectionStart, selectionEnd })
        : page.cdp("Input.insertText", { text });
    void entered.catch(() => {});
  }

  return { refresh, focus: (view: WebContentsView) => void call("__velmoViewFocus", view.webContents.id) };
}
