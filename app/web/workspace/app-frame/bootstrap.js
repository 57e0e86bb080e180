// brimlo-ui
// The app uses these imports by name.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { newMessagePortRpcSession, RpcStub, RpcTarget } from "capnweb";

const __velmoChannel = new MessageChannel();
window.parent.postMessage("handshake", "*", [__velmoChannel.port2]);
// Stub of the app's own object on the server.
// biome-ignore lint/correctness/noUnusedVariables: the app stands in this module, below
const brimlo = newMessagePortRpcSession(__velmoChannel.port1);

{
  const tell = (message) => {
    try {
      window.parent.postMessage(message, "*");
    } catch {
      // Logging must not throw.
    }
  };
  const inWords = (value) => {
    if (typeof value === "string") return value;
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  };
  /** Rate limit per second, because an app may log in a loop and slow down the studio. */
  const MAX_LINES = 200;
  const LONGEST_TEXT = 10_000;
  let lines = 0;
  setInterval(() => {
    if (lines > MAX_LINES) tell({ type: "console", level: "warn", message: ["The app logged more than is shown here."] });
    lines = 0;
  }, 1_000);
  const log = (level, values) => {
    const message = values.map((value) => inWords(value).slice(0, LONGEST_TEXT));
    tell({ type: "console", level, message });
  };
  for (const level of ["debug", "info", "log", "warn", "error"]) {
    const say = console[level];
    console[level] = (...values) => {
      if (++lines > MAX_LINES) return;
      say.apply(console, values);
      log(level, values);
    };
  }

  const open = () => {
    console.error("window.open() is disabled in app UIs. Use a link instead.");
    return null;
  };
  for (const place of [window, globalThis, Window.prototype]) {
    try {
      Object.defineProperty(place, "open", { value: open, configurable: false, writable: false });
    } catch {
      // `window` and `globalThis` are the same object, and `open` can be redefined only once.
    }
  }

  // Browsers block these in sandboxed frames without an error, so log one for the agent that repairs the app.
  for (const [name, answer] of Object.entries({ alert: undefined, confirm: false, prompt: null })) {
    window[name] = () => {
      console.error(`${name}() does nothing in app UIs. Ask and tell within the page instead.`);
      return answer;
    };
  }
  /** Browsers print only the first page of a frame. The studio prints a copy of the page instead. */
  window.print = () => {
    dispatchEvent(new Event("beforeprint"));
    const copy = document.documentElement.cloneNode(true);
    const [shown, copied] = [document, copy].map((root) => root.querySelectorAll("canvas,input,option,script,style,textarea"));
    // Canvas content, form values and script-generated styles aren't part of the HTML, so copy them.
    for (const [at, element] of copied.entries()) {
      const { offsetWidth, offsetHeight, className, value, checked, selected, sheet } = shown[at];
      if (element.localName === "canvas") {
        const picture = new Image(offsetWidth, offsetHeight);
        element.replaceWith(Object.assign(picture, { className, src: shown[at].toDataURL() }));
      } else if (element.localName === "script") element.remove();
      else if (sheet) element.textContent = [...sheet.cssRules].map(({ cssText }) => cssText).join("\n");
      else if (element.localName === "textarea") element.textContent = value;
      else if (element.localName === "option") element.toggleAttribute("selected", selected);
      else {
        element.setAttribute("value", value);
        element.toggleAttribute("checked", checked);
      }
    }
    tell({ type: "print", html: copy.outerHTML });
    dispatchEvent(new Event("afterprint"));
  };

  /** URLs that were already logged: a page may use the same blocked image a hundred times. */
  const refused = new Set();
  document.addEventListener("securitypolicyviolation", ({ blockedURI }) => {
    if (!/^(https?|wss?):/.test(blockedURI) || refused.has(blockedURI)) return;
    refused.add(blockedURI);
    console.error(`${blockedURI} is out of reach: app UIs have no network.`);
  });

  addEventListener(
    "keydown",
    (event) => {
      if (event.key === "Escape") tell({ type: "escape" });
      if (!event.ctrlKey && !event.metaKey) return;
      // Blocks the browser's Save and Print, which would miss input and later pages.
      if (event.key === "s" || event.key === "p") event.preventDefault();
      if (event.key === "p") print();
    },
    true,
  );
  let isWrittenIn = false;
  const look = () => {
    if (isWrittenIn === __velmoEntered.isLeft()) return;
    isWrittenIn = !isWrittenIn;
    tell({ type: "written", isWrittenIn });
  };
  addEventListener("input", look, true);
  setInterval(look, 500);
  addEventListener("message", ({ source, data }) => {
    if (source !== window.parent) return;
    if (data === "print") print();
    if (data !== "given") return;
    __velmoEntered.noteGiven();
    look();
  });

  addEventListener("error", ({ error, message }) => {
    if (++lines <= MAX_LINES) log("error", ["Uncaught", String(error?.stack || message)]);
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    if (++lines <= MAX_LINES) log("error", ["Unhandled promise rejection:", String(reason?.stack || reason)]);
  });
}
