import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";

export type RemoteSettings = {
  /** Connect without a prompt to servers that the person mentions in a task. */
  connectWithoutAsking: boolean;
};

/** Settings for all servers. Only the value `true` turns a setting on. */
export function createRemoteSettings(file: string) {
  const stored = new JsonFile<RemoteSettings>(file, {
    what: "the server settings",
    understand: (value) => (isRecord(value) ? { connectWithoutAsking: value.connectWithoutAsking === true } : null),
  });
  const read = (): RemoteSettings => stored.load() ?? { connectWithoutAsking: false };
  return {
    read,
    /** Returns the settings that are now valid: the old ones if the file couldn't be written. */
    write(next: unknown): RemoteSettings {
      read();
      stored.save({ connectWithoutAsking: isRecord(next) && next.connectWithoutAsking === true });
      return read();
    },
  };
}
