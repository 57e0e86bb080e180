// brimlo-ui-boot
// Runs before the app's own module, so that errors at its start are reported.
const report = (value) => {
  if (globalThis.__velmoAppDrawn) return;
  window.parent.postMessage({ type: "boot-error", message: String(value).slice(0, 4000) }, "*");
};
addEventListener("error", ({ error, message }) => report(error ?? (message || "The app script failed.")));
addEventListener("unhandledrejection", ({ reason }) => report(reason));
document.addEventListener(
  "error",
  ({ target }) => {
    if (target instanceof HTMLScriptElement) report("The app script could not be loaded.");
  },
  true,
);

// After the page has content, errors are no longer start errors.
const drawn = () => {
  const { body } = document;
  const hasContent = body.textContent?.trim() || body.querySelector("canvas,img,svg,input,textarea,select,button,video");
  if (!hasContent) return false;
  globalThis.__velmoAppDrawn = true;
  return true;
};
new MutationObserver((_changes, observer) => {
  if (drawn()) observer.disconnect();
}).observe(document, { childList: true, subtree: true, characterData: true });

// Blocks network access that the CSP doesn't cover: WebRTC, and frames inside the page, which would have their own WebRTC.
for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection", "RTCDataChannel"]) delete globalThis[name];
const FRAMES = "iframe,frame,object,embed,fencedframe";
const keepOut = (root) =>
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) {
      for (const node of addedNodes) {
        if (!(node instanceof Element)) continue;
        if (node.matches(FRAMES)) node.remove();
        else for (const frame of node.querySelectorAll(FRAMES)) frame.remove();
      }
    }
  }).observe(root, { childList: true, subtree: true });
keepOut(document);
const { attachShadow } = Element.prototype;
Element.prototype.attachShadow = function (options) {
  const root = attachShadow.call(this, options);
  keepOut(root);
  return root;
};
// These methods create shadow roots or documents that the observers above don't see.
for (const [type, names] of [
  [Element.prototype, ["setHTMLUnsafe", "setHTML"]],
  [ShadowRoot.prototype, ["setHTMLUnsafe", "setHTML"]],
  [Document, ["parseHTMLUnsafe", "parseHTML"]],
  [Document.prototype, ["write", "writeln", "open"]],
]) {
  for (const name of names) delete type[name];
}

// Blocks focus theft: an app can move the focus only after it has the focus, by a click or by Tab.
const focusWindow = window.focus;
// The app can't use this port: its code isn't loaded yet.
const { port1, port2 } = new MessageChannel();
const tellStudio = port1.postMessage.bind(port1);
window.parent.postMessage("presses", "*", [port2]);
// `persisted`: the page is in the back/forward cache and comes back with the whole studio.
addEventListener("pagehide", ({ persisted }) => persisted || tellStudio("left"));
/** The person has just clicked in this frame, and the focus event follows. */
let isComing = false;
addEventListener(
  "pointerdown",
  ({ isTrusted }) => {
    if (!isTrusted) return;
    tellStudio(null);
    if (document.hasFocus()) return;
    isComing = true;
    // Takes the focus even if the app cancels the pointer event, so that the focus state is known.
    focusWindow.call(window);
  },
  true,
);
for (const name of ["focus", "blur"])
  addEventListener(name, ({ target }) => {
    if (target === window) isComing = false;
  });
const mayMove = () => isComing || document.hasFocus();
for (const [type, name] of [
  [HTMLElement, "focus"],
  [SVGElement, "focus"],
  [HTMLInputElement, "select"],
  [HTMLTextAreaElement, "select"],
]) {
  const move = type.prototype[name];
  type.prototype[name] = function (...options) {
    if (mayMove()) move.apply(this, options);
  };
}

window.focus = () => {
  if (mayMove()) focusWindow.call(window);
};
for (const name of ["show", "showModal"]) {
  const open = HTMLDialogElement.prototype[name];
  HTMLDialogElement.prototype[name] = function () {
    // Opening a dialog focuses an element inside it, unless the dialog is inert.
    const wasInert = this.inert;
    this.inert ||= !mayMove();
    open.call(this);
    this.inert = wasInert;
  };
}

// The sandbox blocks new windows, so the studio opens the links that the person clicks. Scripts must not click links: the address may
// contain the app's data, and the frame would leave its page.
const linkOf = (target) => (target instanceof Element ? target.closest("a[href],area[href]") : null);
/** Downloads don't work in app frames, so this logs an error for the agent that repairs the app. */
const tellOfFile = (link) => {
  if (!link.hasAttribute("download") && !/^(blob|data):/i.test(link.href)) return;
  console.error("App pages can't save files. Show what people want to keep as text that they can copy.");
};
const { click } = HTMLElement.prototype;
HTMLElement.prototype.click = function () {
  const link = linkOf(this);
  if (link) tellOfFile(link);
  else click.call(this);
};
const { dispatchEvent } = EventTarget.prototype;
EventTarget.prototype.dispatchEvent = function (event) {
  const link = event.type === "click" && linkOf(this);
  if (!link) return dispatchEvent.call(this, event);
  tellOfFile(link);
  return false;
};
const STAYS = /^\s*($|#|javascript:)/i;
addEventListener(
  "click",
  (event) => {
    const link = linkOf(event.target);
    // In text that is being edited, a click only places the cursor.
    if (!link || link.isContentEditable) return;
    tellOfFile(link);
    const address = link.getAttribute("href");
    if (STAYS.test(address)) return;
    // Keeps the frame on its page, where the person may have unsaved input.
    link.setAttribute("target", "_blank");
    // With these keys, browsers open a new tab also from a sandbox.
    const isPlain = event.isTrusted && !event.ctrlKey && !event.metaKey && !event.shiftKey;
    if (!isPlain || !URL.canParse(address, document.baseURI)) return;
    const { href } = new URL(address, document.baseURI);
    // The app's own handlers run first, and may cancel the click.
    setTimeout(() => event.defaultPrevented || tellStudio({ link: href }));
  },
  true,
);
