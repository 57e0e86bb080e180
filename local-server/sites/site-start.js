// Stands before the code of a published app, in the same module. The app finds these names.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { newWebSocketRpcSession, RpcStub, RpcTarget } from "capnweb";

// A page that fails before it shows anything would leave its visitors with a white one.
{
  const words = Object.assign(document.createElement("p"), {
    textContent: "site-broken",
    style: "position: fixed; top: 0; margin: 48px; font: 16px system-ui",
  });
  const look = () => {
    const { body } = document;
    // The app may have a “Text” of its own.
    const isSeen = (node) => (node.nodeName === "#text" ? node.data.trim() : node.getBoundingClientRect?.().height);
    const isEmpty = ![...body.childNodes, ...body.querySelectorAll("*")].some(isSeen);
    // Beside the body, which belongs to the app.
    if (isEmpty !== words.isConnected) isEmpty ? document.documentElement.append(words) : words.remove();
  };
  const changes = new MutationObserver(look);
  const follow = () => {
    look();
    changes.observe(document.body, { childList: true, subtree: true });
  };
  // After a small mistake, it may only be waiting for what it shows.
  for (const event of ["error", "unhandledrejection"]) addEventListener(event, () => setTimeout(follow, 2_000), { once: true });
}

// The app's own object on the server. After a lost connection, the next call opens another.
// biome-ignore lint/correctness/noUnusedVariables: the app stands in this module, below
const brimlo = (() => {
  let session = null;
  const connect = () => {
    if (session) return session;
    const opened = newWebSocketRpcSession(`${location.origin.replace("http", "ws")}/.velmo/app?${"page-version"}`);
    opened.onRpcBroken(() => {
      if (session === opened) session = null;
    });
    session = opened;
    return opened;
  };

  // The page is renewed by itself only while nobody has done anything in it: what they pressed would be lost without a word.
  let isUsed = false;
  for (const event of ["input", "click"]) addEventListener(event, () => (isUsed = true), true);
  let notice = null;
  const renew = ({ message }) => {
    if (message !== "old-page" || notice) return;
    if (!isUsed) return location.reload();
    notice = document.createElement("div");
    notice.style.all = "initial";
    // The app's own styles don't reach in there.
    const inside = notice.attachShadow({ mode: "open" });
    inside.innerHTML = `<style>
button, dialog { padding: 12px; border: 0; border-radius: 8px; background: #222; color: #fff; font: 15px/1.4 system-ui }
button { cursor: pointer }
.notice { position: fixed; inset: auto 16px 16px; z-index: 2147483647 }
dialog { box-sizing: border-box; width: min(400px, 100% - 32px); padding: 24px; background: #fff; color: #222 }
p { margin: 0 0 16px }
</style>
<button class="notice">There is a new version of this page. Load it</button>
<dialog><p>What you have written or chosen here and not sent yet will be lost. You can copy it first.</p>
<button>Stay on this page</button> <button>Load it</button></dialog>`;
    const [load, stay, leave] = inside.querySelectorAll("button");
    const question = inside.querySelector("dialog");
    load.onclick = () => (__velmoEntered.isLeft() ? question.showModal() : location.reload());
    stay.onclick = () => question.close();
    leave.onclick = () => location.reload();
    document.documentElement.append(notice);
  };

  const call =
    (name) =>
    (...values) => {
      const answer = connect()[name](...values);
      answer.then(() => {
        if (values.length) __velmoEntered.noteGiven();
        // The old version may be back.
        notice?.remove();
        notice = null;
      }, renew);
      return answer;
    };
  // With a `then`, the object would be taken for a promise.
  return new Proxy({}, { get: (_, name) => (typeof name === "symbol" || name === "then" ? undefined : call(name)) });
})();
