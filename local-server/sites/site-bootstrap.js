// Runs before the code of a published app, in the same module. The app uses the names defined here.
import { newWebSocketRpcSession, RpcStub, RpcTarget } from "capnweb";

// Shows a message if the page fails before it renders anything. Visitors would see a blank page otherwise.
{
  const words = Object.assign(document.createElement("p"), {
    textContent: "site-broken",
    style: "position: fixed; top: 0; margin: 48px; font: 16px system-ui",
  });
  const look = () => {
    const { body } = document;
    // Compare `nodeName`: the app may define its own `Text`.
    const isSeen = (node) => (node.nodeName === "#text" ? node.data.trim() : node.getBoundingClientRect?.().height);
    const isEmpty = ![...body.childNodes, ...body.querySelectorAll("*")].some(isSeen);
    // Appended outside the body, because the app controls the body.
    if (isEmpty !== words.isConnected) isEmpty ? document.documentElement.append(words) : words.remove();
  };
  const changes = new MutationObserver(look);
  const follow = () => {
    look();
    changes.observe(document.body, { childList: true, subtree: true });
  };
  // After a minor error, the app may still be loading its content.
  for (const event of ["error", "unhandledrejection"]) addEventListener(event, () => setTimeout(follow, 2_000), { once: true });
}

// RPC stub of the app's object on the server. After a lost connection, the next call opens a new one.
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

  /** Shows an element above the page, in a shadow root that the app's styles don't affect. */
  const show = (html) => {
    const place = document.createElement("div");
    place.style.all = "initial";
    place.attachShadow({ mode: "open" }).innerHTML = `<style>
button, dialog, .notice { padding: 12px; border: 0; border-radius: 8px; background: #222; color: #fff; font: 15px/1.4 system-ui }
button { cursor: pointer }
.notice { position: fixed; inset: auto 16px 16px; z-index: 2147483647; margin: 0 }
dialog { box-sizing: border-box; width: min(400px, 100% - 32px); padding: 24px; background: #fff; color: #222 }
dialog p { margin: 0 0 16px }
</style>${html}`;
    document.documentElement.append(place);
    return place;
  };

  // Reload an outdated page automatically only before the first click or input. Later, unsent input would be lost.
  let isUsed = false;
  for (const event of ["input", "click"]) addEventListener(event, () => (isUsed = true), true);
  let notice = null;
  const renew = ({ message }) => {
    if (message !== "old-page" || notice) return;
    if (!isUsed) return location.reload();
    notice = show(`<button class="notice">There is a new version of this page. Load it</button>
<dialog><p>What you have written or chosen here and not sent yet will be lost. You can copy it first.</p>
<button>Stay on this page</button> <button>Load it</button></dialog>`);
    const [load, stay, leave] = notice.shadowRoot.querySelectorAll("button");
    const question = notice.shadowRoot.querySelector("dialog");
    load.onclick = () => (__velmoEntered.isLeft() ? question.showModal() : location.reload());
    stay.onclick = () => question.close();
    leave.onclick = () => location.reload();
  };

  let reaching = null;
  /** Waits until the server can be reached. Returns whether it still serves this site. */
  const reach = async () => {
    const words = show(`<p class="notice" role="status">No connection. Stay on this page: it goes on once there is one.</p>`);
    try {
      for (;;) {
        await new Promise((over) => setTimeout(over, 1_000));
        const answer = await fetch("/.velmo/rpc.js", { method: "HEAD", cache: "no-store" }).catch(() => null);
        if (answer && answer.status < 500) return answer.ok;
      }
    } finally {
      words.remove();
      reaching = null;
    }
  };

  const page = crypto.getRandomValues(new Uint32Array(4)).join("-");
  let calls = 0;
  let waiting = 0;
  const lost = () => new Error("The connection was lost. Try again in a moment.");
  /** Retries a call after a lost connection, with the same idempotency key: the server runs the call once. */
  const ask = async (name, values) => {
    const key = `${page}/${++calls}`;
    for (let left = 5; ; left--) {
      const opened = connect();
      try {
        return await opened["call-once"](key, name, ...values);
      } catch (error) {
        if (session === opened) throw error;
        reaching ??= reach();
        // Apps poll for data. After a long time offline, waiting polls (calls without arguments) would all be sent at once, so their number
        // is limited. Calls with input always wait.
        if (waiting >= 100 && !values.length) throw lost();
        waiting++;
        const isServed = await reaching;
        waiting--;
        if (!isServed) throw new Error("This site isn’t served any more.");
        if (!left) throw lost();
      }
    }
  };
  const call =
    (name) =>
    (...values) => {
      const answer = ask(name, values);
      answer.then(() => {
        if (values.length) __velmoEntered.noteGiven();
        // An outdated page works again if the server returns to its version.
        notice?.remove();
        notice = null;
      }, renew);
      return answer;
    };
  // Supports promise pipelining, as in the studio: `brimlo.list().map(…)`.
  const methods = { get: (own, name) => (typeof name === "symbol" || name === "then" ? own[name] : call(name)) };
  return new RpcStub(new Proxy(new RpcTarget(), methods));
})();
