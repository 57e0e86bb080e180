/**
 * What an app reaches outside stands among its files, so that it is proposed, accepted and taken back with the code that uses it:
 * `connections.json` gives each connection's id by the name under which the code sees it. The id is empty where an app that was made
 * from a template still waits for the person to connect something.
 */
export const CONNECTIONS_FILE = "connections.json";
/** The module that tells an app's program these names. */
export const CONNECTIONS_MODULE = "velmo-connections.js";
const NAME = /^[A-Za-z_]\w{0,99}$/;

/** Reads each pair by itself: what two people change at once, or somebody is writing, costs the app no other connection. */
export function connectionsIn(files: ReadonlyMap<string, string>): Record<string, string> {
  const pairs = (files.get(CONNECTIONS_FILE) ?? "").matchAll(/"([^"\\]*)"\s*:\s*"([^"\\]*)"/g);
  return Object.fromEntries([...pairs].flatMap(([, name, id]) => (isConnectionName(name!) ? [[name, id]] : [])));
}
/** Whether one of these apps has the connection; the files are those of all apps. */
export const areConnectedTo = (id: string, files: Iterable<[file: string, text: string]>) =>
  [...files].some(([file, text]) => file.endsWith(CONNECTIONS_FILE) && text.includes(id));

/** The file's text for these connections. */
export const connectionsText = (connections: Record<string, string>) => `${JSON.stringify(connections, null, 2)}\n`;
export const isConnectionName = (name: string) => NAME.test(name) && !(name in Object.prototype);
