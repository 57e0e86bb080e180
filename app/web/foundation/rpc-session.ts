import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import type { PublicApi } from "../../../server-api/index.ts";

const LOOPBACK = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;

/** The address of the server's session, from the host this studio was built for. */
export function sessionAddress(host: string, page: { protocol: string; host: string; hostname: string }): string {
  const target = host.trim() || (page.hostname === "localhost" ? "localhost:8787" : page.host);
  const secure = page.protocol === "https:" || !LOOPBACK.test(target);
  return `${secure ? "wss:" : "ws:"}//${target}/api`;
}

export function openRpcSession(): RpcStub<PublicApi> {
  return newWebSocketRpcSession<PublicApi>(sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location));
}
