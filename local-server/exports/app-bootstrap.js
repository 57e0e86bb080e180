// Runs before the code of an exported app, in the same module. The app uses the names defined here.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { RpcSession, RpcStub, RpcTarget } from "capnweb";

// RPC stub of the app's object on the server. Messages are sent with `velmoSay` and received with `velmoHear`.
// biome-ignore lint/correctness/noUnusedVariables: the app stands in this module, below
const brimlo = (() => {
  const heard = [];
  let listening = null;
  const say = globalThis.velmoSay;
  globalThis.velmoHear = (message) => {
    if (!listening) return void heard.push(message);
    listening(message);
    listening = null;
  };
  const receive = () => (heard.length ? Promise.resolve(heard.shift()) : new Promise((resolve) => (listening = resolve)));
  return new RpcSession({ send: (message) => say(message), receive }).getRemoteMain();
})();
