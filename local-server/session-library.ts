import { createRequire } from "node:module";
import { dirname, join } from "node:path";

/** Path of the RPC library's bundle, for a browser page or for a Workers program. */
export const sessionLibrary = (build: "index.js" | "index-workers.js"): string =>
  join(dirname(createRequire(import.meta.url).resolve("capnweb")), build);
