import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

let client = "";
/** The session library as an address: a page in the studio's sandboxed frame loads nothing from anywhere. */
function clientAddress(): string {
  if (!client) {
    const folder = dirname(createRequire(import.meta.url).resolve("capnweb"));
    client = `data:text/javascript;base64,${readFileSync(join(folder, "index.js")).toString("base64")}`;
  }
  return client;
}

/** A page of a service, whole in one text. Its script imports "capnweb". */
export const framePage = (html: string): string => html.replace('"capnweb"', () => JSON.stringify(clientAddress()));
