import { RpcTarget } from "capnweb";
import type { PublicApi, ServerConfig } from "../server-api/index.ts";

/** What a studio page can ask for before anyone has signed in. */
export class PublicApiTarget extends RpcTarget implements PublicApi {
  ping(): number {
    return Date.now();
  }

  getServerConfig(): ServerConfig {
    return { siteName: null };
  }
}
