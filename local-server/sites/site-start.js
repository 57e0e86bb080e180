// Stands before the code of a published app, in the same module. The app finds these names.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { newWebSocketRpcSession, RpcStub, RpcTarget } from "capnweb";

// The app's own object on the server. After a lost connection, the next call opens another.
// biome-ignore lint/correctness/noUnusedVariables: the app stands in this module, below
const brimlo = (() => {
  let session = null;
  const connect = () => {
    if (session) return session;
    const opened = newWebSocketRpcSession(`${location.origin.replace("http", "ws")}/.velmo/app`);
    opened.onRpcBroken(() => {
      if (session === opened) session = null;
    });
    session = opened;
    return opened;
  };
  const call =
    (name) =>
    (...values) =>
      connect()[name](...values);
  // With a `then`, the object would be taken for a promise.
  return new Proxy({}, { get: (_, name) => (typeof name === "symbol" || name === "then" ? undefined : call(name)) });
})();
