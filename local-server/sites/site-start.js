// Stands before the code of a published app, in the same module. The app finds these names.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { newWebSocketRpcSession, RpcStub, RpcTarget } from "capnweb";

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
  for (const deed of ["input", "click"]) addEventListener(deed, () => (isUsed = true), true);
  const WORDS = "velmo-written-words";
  __velmoWords.putBack(JSON.parse(sessionStorage.getItem(WORDS) ?? "[]"));
  sessionStorage.removeItem(WORDS);
  let notice = null;
  const renew = ({ message }) => {
    if (message !== "old-page" || notice) return;
    if (!isUsed) return location.reload();
    notice = document.createElement("button");
    notice.textContent = "There is a new version of this page. Load it";
    notice.style.cssText =
      "position:fixed;inset:auto 16px 16px;z-index:2147483647;padding:12px;border:0;border-radius:8px;background:#222;color:#fff;font:15px system-ui";
    notice.onclick = () => {
      sessionStorage.setItem(WORDS, JSON.stringify(__velmoWords.read()));
      location.reload();
    };
    document.documentElement.append(notice);
  };

  const call =
    (name) =>
    (...values) => {
      const answer = connect()[name](...values);
      answer.then(() => {
        // The old version may be back.
        notice?.remove();
        notice = null;
      }, renew);
      return answer;
    };
  // With a `then`, the object would be taken for a promise.
  return new Proxy({}, { get: (_, name) => (typeof name === "symbol" || name === "then" ? undefined : call(name)) });
})();
