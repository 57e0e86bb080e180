import { createRequire } from "node:module";
import { dirname, join } from "node:path";

/** Where the session library lies in one file: for a page, or for the program of an app. */
export const sessionLibrary = (build: "index.js" | "index-workers.js"): string =>
  join(dirname(createRequire(import.meta.url).resolve("capnweb")), build);
