import { CONNECTIONS_MODULE, connectionsIn, isConnectionName } from "./app-connections.ts";
import { serverModules } from "./server-modules.ts";

/** Matches destructuring of `env`, as in `const { PLAN, MODEL: model } = this.env` or `constructor(ctx, { PLAN })`. */
const TAKEN_OUT = /(?<=\bconstructor\s*\(\s*\w+\s*,\s*)\{[^{}]*\}|\{[^{}]*\}(?=\s*=\s*(?:\w+\.)?env\b)/g;
const modulesOf = (files: ReadonlyMap<string, string>) =>
  Object.entries(serverModules(files)).filter(([name]) => name !== CONNECTIONS_MODULE);

/** The name of the missing connection, if the code uses exactly one name without a connection. Otherwise null. */
export function awaitedName(files: ReadonlyMap<string, string>): string | null {
  const known = connectionsIn(files);
  const used = modulesOf(files).flatMap(([, text]) => [
    ...[...text.matchAll(/\benv\s*\??\.\s*(\w+)/g)].map(([, name]) => name!),
    ...[...text.matchAll(TAKEN_OUT)].flatMap(([names]) => [...names.matchAll(/[{,]\s*(\w+)/g)].map(([, name]) => name!)),
  ]);
  const missing = new Set(used.filter((name) => isConnectionName(name) && !(name in known)));
  return missing.size === 1 ? [...missing][0]! : null;
}

/** The modules that use the connection, with its new name, and the names of modules whose use can't be renamed automatically. */
export function renamedModules(files: ReadonlyMap<string, string>, from: string, to: string) {
  const reached = new RegExp(`(\\benv\\s*\\??\\.\\s*)${from}\\b|(\\benv\\s*(?:\\?\\.)?\\[\\s*["'\`])${from}(?=["'\`])`, "g");
  const changed: Record<string, string> = {};
  const unclear: string[] = [];
  for (const [name, text] of modulesOf(files)) {
    const next = text
      .replace(reached, (_, property = "", key = "") => `${property}${key}${to}`)
      .replace(TAKEN_OUT, (names) =>
        names.replace(new RegExp(`([{,]\\s*)${from}\\b(\\s*:)?`), (_, before, colon) => before + to + (colon ?? `: ${from}`)),
      );
    if (next !== text) changed[name] = next;
    if (new RegExp(`(?<!\\bthis)\\.${from}\\b|\\[\\s*["'\`]${from}["'\`]\\s*\\]`).test(next)) unclear.push(name);
  }
  return { changed, unclear };
}
