/**
 * Runs in the page's own world before its scripts. Converts what the preload script exposes into plain frozen objects, and imitates
 * Electron: a window title that the application sets, no `prompt`, and reports instead of external programs for non-web URLs.
 */
import { EXPOSE, REPORT, REQUEST, RESPONSE, type Report, type Shape, TO_PAGE } from "./page-world.ts";

type Callable = (...args: unknown[]) => unknown;

// Frames inside the page get none of this, because only the top window equals `window.top`.
if (window === window.top) install();

function install() {
  // Save the original functions: a page may replace them later.
  const dispatch = document.dispatchEvent.bind(document);
  const listen = document.addEventListener.bind(document);
  const emit = (type: string, detail: unknown) => dispatch(new CustomEvent(type, { detail }));
  const report = (detail: Report) => emit(REPORT, detail);

  // Functions handed outward stay here by number, so that a later TO_PAGE message can call them.
  const callbacks = new Map<number, Callable>();
  const ids = new WeakMap<Callable, number>();
  const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let next = 0;

  // A function can't be sent as data, so it travels as a number. The same function keeps its
  // number: the first gets 1, the second 2, and the first passed again is still 1.
  const outward = (value: unknown): Shape => {
    if (typeof value !== "function") return { value };
    const callable = value as Callable;
    const id = ids.get(callable) ?? ++next;
    ids.set(callable, id);
    callbacks.set(id, callable);
    return { fn: id };
  };

  const inward = (shape: Shape): unknown => {
    if (shape.fn !== undefined) {
      const fn = shape.fn;
      return (...args: unknown[]) => {
        let answer: { value?: Shape; error?: string } | undefined;
        // Event dispatch is synchronous, so the answer has to arrive while `emit` runs. The
        // listener must therefore be registered before the request goes out, or the call would
        // return undefined.
        const take = (event: Event) => {
          answer ??= (event as CustomEvent).detail;
        };
        listen(RESPONSE, take, { once: true });
        emit(REQUEST, { fn, args: args.map(outward) });
        if (answer?.error !== undefined) throw new Error(answer.error);
        return answer?.value ? inward(answer.value) : undefined;
      };
    }
    if (shape.promise !== undefined) {
      const id = shape.promise;
      // The executor runs at once, so the entry exists before the caller gets the promise. A
      // TO_PAGE message whose `settle` is the same number resolves or rejects it later.
      return new Promise((resolve, reject) => promises.set(id, { resolve, reject }));
    }
    if (shape.record) {
      // `Object.freeze` is shallow, but nested records come through `inward` too, so each level is
      // frozen.
      return Object.freeze(Object.fromEntries(Object.entries(shape.record).map(([key, item]) => [key, inward(item)])));
    }
    return shape.value;
  };

  listen(EXPOSE, (event) => {
    const { name, shape } = (event as CustomEvent<{ name: string; shape: Shape }>).detail;
    // A name that already exists in the window is kept. The defined property is neither writable
    // nor configurable, so page scripts can't replace it.
    if (name in window) return;
    Object.defineProperty(window, name, { value: inward(shape), enumerable: true });
  });
  listen(TO_PAGE, (event) => {
    const { call, args, settle, value, error } = (event as CustomEvent).detail;
    // One message can call a callback, settle a promise or do both. The callback's return value is
    // dropped, and unknown numbers are ignored.
    if (call !== undefined) callbacks.get(call)?.(...args.map(inward));
    if (settle === undefined) return;
    const promise = promises.get(settle);
    promises.delete(settle);
    if (error === undefined) promise?.resolve(inward(value));
    else promise?.reject(new Error(error));
  });

  // The application sets the window's title. The page's own title is stored here, as in Electron.
  let title = "";
  // Assigning a title only changes the variable and sends a report. Reading gives the last
  // assigned text, or an empty string before that, whatever the `<title>` element contains.
  Object.defineProperty(Document.prototype, "title", {
    configurable: true,
    get: () => title,
    set(text: unknown) {
      title = String(text);
      report({ type: "title", title });
    },
  });

  window.prompt = () => {
    throw new Error("prompt() is not supported.");
  };

  const leavesTheWeb = (address: string) => {
    // For " MAILTO:a" the scheme is "mailto", which leaves the web. A relative address such as
    // "/a" has no scheme, so the result is undefined and the browser handles it.
    const scheme = /^\s*([a-z][a-z0-9+.-]*):/i.exec(address)?.[1]?.toLowerCase();
    return scheme && !["http", "https", "about", "blob", "data", "javascript"].includes(scheme);
  };
  const open = window.open.bind(window);
  window.open = (url?: string | URL, target?: string, features?: string) => {
    if (!url || !leavesTheWeb(String(url))) return open(url, target, features);
    report({ type: "open", url: String(url), target: target ?? "" });
    return null;
  };
  // Registered last, so that the page's own click handlers run first.
  window.addEventListener("click", (event) => {
    const link = event.composedPath().find((item): item is HTMLAnchorElement => item instanceof HTMLAnchorElement);
    if (!link || event.defaultPrevented || !leavesTheWeb(link.href)) return;
    event.preventDefault();
    // A link without a target, or with one that names an existing frame level, is reported as
    // navigation. Others, such as `_blank`, are reported as opening.
    const inPlace = !link.target || ["_self", "_top", "_parent"].includes(link.target);
    report(inPlace ? { type: "navigate", url: link.href } : { type: "open", url: link.href, target: link.target });
  });

  const copied = (text: string) => report({ type: "copied", text });
  const clipboard = navigator.clipboard;
  if (clipboard) {
    const writeText = clipboard.writeText.bind(clipboard);
    // The text is reported before the write, and a failed write is swallowed, so the page's
    // promise still resolves.
    clipboard.writeText = async (text) => {
      copied(String(text));
      await writeText(text).catch(() => {});
    };
  }
  for (const type of ["copy", "cut"] as const) {
    document.addEventListener(type, (event) => {
      const set = event.clipboardData?.getData("text/plain");
      const field = document.activeElement as HTMLInputElement | null;
      // The document's selection doesn't cover text marked inside a field, so that is cut from the
      // field's value: "hello" with selection 1 to 3 gives "el". `selectionStart` is null for
      // input types without text selection.
      const marked =
        field && "selectionStart" in field && field.selectionStart !== null
          ? field.value.slice(field.selectionStart, field.selectionEnd ?? undefined)
          : String(document.getSelection() ?? "");
      // Text set by a page's handler only reaches the clipboard if the handler also cancelled the
      // event. Otherwise the browser copies the selection.
      copied(event.defaultPrevented && set ? set : marked);
    });
  }
}
