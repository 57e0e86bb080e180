/**
 * An app's connections are stored in one of its files, so that they are proposed, accepted and undone together with the code that uses
 * them. `connections.json` maps the names used in the code to connection ids. The id is empty if an app made from a blueprint still needs a
 * connection.
 */
export const CONNECTIONS_FILE = "connections.json";
/** The module that passes these names to the app's process. */
export const CONNECTIONS_MODULE = "velmo-connections.js";
const NAME = /^[A-Za-z_]\w{0,99}$/;

/**
 * All pairs of name and connection id in the text of `connections.json`. Reads each separately with a regular expression: invalid JSON, from
 * concurrent edits or while a person is typing, must not disable the other connections.
 */
export function connectionPairs(text: string): [name: string, id: string][] {
  const pairs = text.matchAll(/"([^"\\]*)"\s*:\s*"([^"\\]*)"/g);
  return [...pairs].flatMap(([, name, id]): [string, string][] => (isConnectionName(name!) ? [[name!, id!]] : []));
}
export const connectionsIn = (files: ReadonlyMap<string, string>): Record<string, string> =>
  Object.fromEntries(connectionPairs(files.get(CONNECTIONS_FILE) ?? ""));
/** Whether any of the apps has the connection. `files` contains the files of all apps. */
export const areConnectedTo = (id: string, files: Iterable<[file: string, text: string]>) =>
  [...files].some(([file, text]) => file.endsWith(CONNECTIONS_FILE) && text.includes(id));

/** The content of `connections.json`. */
export const connectionsText = (connections: Record<string, string>) => `${JSON.stringify(connections, null, 2)}\n`;
export const isConnectionName = (name: string) => NAME.test(name) && !(name in Object.prototype);
