import { newMessagePortRpcSession, type RpcTarget } from "capnweb";
import { rpcMessageProblem } from "../../../common/rpc-message-check.ts";

/** Serves an RPC session to an app's page, which may be hostile. An unsafe message ends the session, and the page's calls fail. */
export function servePageSession(port: MessagePort, main: RpcTarget): Disposable {
  // Added before the RPC library's own listener, so that an unsafe message never reaches the library.
  port.addEventListener("message", (event) => {
    const problem = rpcMessageProblem(event.data);
    if (!problem) return;
    event.stopImmediatePropagation();
    port.postMessage(["abort", ["error", "TypeError", problem]]);
    session[Symbol.dispose]();
  });
  const session = newMessagePortRpcSession(port, main) as Disposable;
  return session;
}
