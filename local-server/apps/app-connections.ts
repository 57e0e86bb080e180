/**
 * What an app reaches outside stands among its files, so that it is proposed, accepted and taken back with the code that uses it:
 * `connections.json` gives each connection's id by the name under which the code sees it.
 */
export const CONNECTIONS_FILE = "connections.json";
/** The module that tells an app's program these names. */
export const CONNECTIONS_MODULE = "velmo-connections.js";
const NAME = /^[A-Za-z_]\w{0,99}$/;

export function connectionsIn(files: ReadonlyMap<string, string>): Record<string, string> {
  try {
    const entries = Object.entries(JSON.parse(files.get(CONNECTIONS_FILE) ?? "{}") as Record<string, unknown>);
    return Object.fromEntries(
      entries.filter((entry): entry is [string, string] => NAME.test(entry[0]) && typeof entry[1] === "string"),
    );
  } catch {
    // Somebody is writing it by hand: until it can be read, the app reaches nothing.
    return {};
  }
}

/** The file with one more connection, or another one under the same name. */
export function withConnection(files: ReadonlyMap<string, string>, name: string, id: string): string {
  return `${JSON.stringify({ ...connectionsIn(files), [name]: id }, null, 2)}\n`;
}
export const isConnectionName = (name: string) => NAME.test(name) && !(name in Object.prototype);
