import { createHash } from "node:crypto";
import { CONNECTIONS_MODULE, connectionsIn } from "./app-connections.ts";
import { resolveFile } from "./page-bundle.ts";

/** The code that an app runs on the server, and its digest. */
export type ServerSide = { modules: Record<string, string>; digest: string };

const IMPORTS = /(?:\bfrom|\bimport)\s*\(?\s*["'](\.{1,2}\/[^"']+)["']/g;

/**
 * The modules of an app's server side: `server.js` and the scripts that it imports. They aren't bundled, so that errors have the right line
 * numbers. Modules that only the page uses are left out, so errors there don't affect the server side.
 */
export function serverModules(files: ReadonlyMap<string, string>): Record<string, string> {
  const modules: Record<string, string> = {};
  const waiting = ["server.js"];
  for (let name = waiting.pop(); name; name = waiting.pop()) {
    const text = files.get(name);
    if (text === undefined || name in modules || !name.endsWith(".js")) continue;
    modules[name] = text;
    for (const [, path] of text.matchAll(IMPORTS)) {
      const found = resolveFile(files, name, path!);
      if (found) waiting.push(found);
    }
  }
  const names = Object.keys(connectionsIn(files));
  if (names.length) modules[CONNECTIONS_MODULE] = `export default ${JSON.stringify(names)};`;
  return modules;
}

export const digestOf = (text: string) => createHash("sha256").update(text).digest("base64url");
export function serverSide(files: ReadonlyMap<string, string>): ServerSide {
  const modules = serverModules(files);
  return { modules, digest: digestOf(JSON.stringify(modules)) };
}
