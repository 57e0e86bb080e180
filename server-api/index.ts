/**
 * What the product's server answers: the objects of its RPC session at `/api`, written once for the studio that calls
 * them and the server that implements them.
 */
import type { RpcTarget } from "capnweb";

export type ServerConfig = {
  siteName: string | null;
};

/** The session's first object; it needs no sign-in. */
export interface PublicApi extends RpcTarget {
  ping(): number;
  getServerConfig(): ServerConfig;
}
