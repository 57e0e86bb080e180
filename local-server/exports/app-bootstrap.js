// Stands before the code of an app that is being exported, in the same module. The app finds these names.
// biome-ignore lint/correctness/noUnusedImports: the app stands in this module, below
import { RpcSession, RpcStub, RpcTarget } from "capnweb";

// The app's own object on the server: what is said to it leaves through `velmoSay`, and answers come in through `velmoHear`.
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
