import { RpcTarget } from "capnweb";
import type { PublicApi, ServerConfig } from "../server-api/index.ts";

/** What a studio page can ask for before anyone has signed in. */
export class PublicApiTarget extends RpcTarget implements Pick<PublicApi, "ping" | "getServerConfig"> {
  ping(): number {
    return Date.now();
  }

  getServerConfig(): ServerConfig {
    return { siteName: null };
  }
}
