/**
 * Replaces the module "electron" for preload scripts: `ipcRenderer` uses a DevTools binding that exists only in this isolated world, and
 * `contextBridge` gives the page plain functions and values (see page-world.ts).
 */
import { decode, encode } from "../wire.ts";
import { EXPOSE, FILE_PATH, KEY_HEADER, KEY_QUESTION, REPORT, REQUEST, RESPONSE, type Shape, TO_PAGE } from "./page-world.ts";

declare const __velmoHostCall: (text: string) => void;
/** The host inserts this constant into the script. */
declare const __velmoHostKeySecret: string;

type Listener = (event: { sender: typeof ipcRenderer }, ...args: never[]) => void;

const listeners = new Map<string, Set<Listener>>();
const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
let calls = 0;

/** The main process calls this function to deliver a message. */
Object.defineProperty(globalThis, "__velmoHostDeliver", {
  value(kind: "reply" | "fail" | "event", key: string, text: string) {
    if (kind === "event") {
      const args = decode(text) as never[];
      for (const listener of [...(listeners.get(key) ?? [])]) listener({ sender: ipcRenderer }, ...args);
      return;
    }
    const call = waiting.get(Number(key));
    waiting.delete(Number(key));
    if (kind === "reply") call?.resolve(decode(text));
    else call?.reject(new Error(text));
  },
});

export const ipcRenderer = {
  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = ++calls;
    return new Promise((resolve, reject) => {
      const call = JSON.stringify(["invoke", channel, encode(args), id]);
      waiting.set(id, { resolve, reject });
      __velmoHostCall(call);
    });
  },
  send(channel: string, ...args: unknown[]) {
    __velmoHostCall(JSON.stringify(["send", channel, encode(args)]));
  },
  on(channel: string, listener: Listener) {
    const set = listeners.get(channel) ?? new Set();
    listeners.set(channel, set.add(listener));
    return ipcRenderer;
  },
  removeListener(channel: string, listener: Listener) {
    listeners.get(channel)?.delete(listener);
    return ipcRenderer;
  },
};

const files: File[] = [];
/** The main process calls this function to read a file's path. */
Object.defineProperty(globalThis, "__velmoHostFile", { value: (index: number) => files[index] });

export const webUtils = {
  /** Returns a placeholder, which becomes the file's path in a message to the main process. A file without a path becomes "". */
  getPathForFile(file: File): string {
    if (!(file instanceof File)) throw new TypeError("getPathForFile expects a file.");
    return `${FILE_PATH}${files.push(file) - 1}`;
  },
};

type Callable = (...args: unknown[]) => unknown;

// Functions and promises can't be passed between the worlds. Each side stores its own and sends an id.
const ours = new Map<number, Callable>();
let kept = 0;

function describe(value: unknown): Shape {
  if (typeof value === "function") {
    ours.set(++kept, value as Callable);
    return { fn: kept };
  }
  if (value instanceof Promise) {
    const promise = ++kept;
    value.then(
      (result) => toPage({ settle: promise, value: describe(result) }),
      (error) => toPage({ settle: promise, error: error instanceof Error ? error.message : String(error) }),
    );
    return { promise };
  }
  if (value && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype) {
    return { record: Object.fromEntries(Object.entries(value).map(([key, item]) => [key, describe(item)])) };
  }
  return { value };
}

const theirs = new Map<number, Callable>();

function receive(shape: Shape): unknown {
  if (shape.fn !== undefined) {
    const id = shape.fn;
    // The same page function must always give the same function here, so that it can be unsubscribed.
    const known = theirs.get(id);
    if (known) return known;
    const call = (...args: unknown[]) => toPage({ call: id, args: args.map(describe) });
    theirs.set(id, call);
    return call;
  }
  return shape.value;
}

function toPage(detail: unknown) {
  document.dispatchEvent(new CustomEvent(TO_PAGE, { detail }));
}

export const contextBridge = {
  exposeInMainWorld(name: string, api: unknown) {
    document.dispatchEvent(new CustomEvent(EXPOSE, { detail: { name, shape: describe(api) } }));
  },
};

document.addEventListener(REQUEST, (event) => {
  const { fn, args } = (event as CustomEvent<{ fn: number; args: Shape[] }>).detail;
  let detail: { value?: Shape; error?: string };
  try {
    detail = { value: describe(ours.get(fn)?.(...args.map(receive))) };
  } catch (error) {
    detail = { error: error instanceof Error ? error.message : String(error) };
  }
  document.dispatchEvent(new CustomEvent(RESPONSE, { detail }));
});
// Forward reports of the page, such as a non-web link or a copied text, to the main process.
document.addEventListener(REPORT, (event) => {
  __velmoHostCall(JSON.stringify(["report", (event as CustomEvent).detail]));
});

// Shortcuts of the application menu are handled after the page. Keys that the application wants to intercept are handled before it.
let keys = new Set(["F10"]);
let asks = false;
Object.defineProperty(globalThis, "__velmoHostKeys", {
  value(list: string[], shellAsks: boolean) {
    keys = new Set(list);
    asks = shellAsks;
  },
});

/**
 * Asks the main process whether it intercepts a key. This needs a synchronous request, because the page's own handlers must wait. Plain
 * typing is never sent.
 */
function shellKeeps(event: KeyboardEvent): boolean {
  const command = event.ctrlKey || event.metaKey || event.altKey || /^F\d+$/.test(event.key);
  if (!asks || !command || !location.hostname.endsWith(".localhost")) return false;
  const { type, key, code, repeat, shiftKey, ctrlKey, altKey, metaKey } = event;
  const request = new XMLHttpRequest();
  request.open("POST", KEY_QUESTION, false);
  request.setRequestHeader(KEY_HEADER, __velmoHostKeySecret);
  const held = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey };
  request.send(JSON.stringify({ type: type === "keyup" ? "keyUp" : "keyDown", key, code, isAutoRepeat: repeat, ...held }));
  return request.responseText === "kept";
}

/** Ignores events that the page's scripts created, and those of overlay pages, which are handled separately. */
const isPressed = ({ isTrusted, target }: KeyboardEvent) => isTrusted && !(target as HTMLElement | null)?.dataset?.velmoView;
window.addEventListener(
  "keydown",
  (event) => {
    if (!isPressed(event) || !shellKeeps(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  { capture: true },
);
window.addEventListener("keydown", (event) => {
  if (!isPressed(event) || event.defaultPrevented) return;
  const key = event.key.length > 1 ? event.key.toUpperCase() : event.key.toLowerCase();
  const pressed = [(event.ctrlKey || event.metaKey) && "Ctrl", event.altKey && "Alt", event.shiftKey && "Shift", key];
  const name = pressed.filter(Boolean).join("+");
  if (!keys.has(name)) return;
  event.preventDefault();
  __velmoHostCall(JSON.stringify(["key", name]));
});
