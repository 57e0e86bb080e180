import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";

export type RemoteSettings = {
  /** A server that the person names in a task is connected to without a question. */
  connectWithoutAsking: boolean;
};

/** What the person decided about all of their servers at once. Only the value true switches something on. */
export function createRemoteSettings(file: string) {
  const stored = new JsonFile<RemoteSettings>(file, {
    what: "the server settings",
    understand: (value) => (isRecord(value) ? { connectWithoutAsking: value.connectWithoutAsking === true } : null),
  });
  const read = (): RemoteSettings => stored.load() ?? { connectWithoutAsking: false };
  return {
    read,
    /** Gives what is in force then, which is the old value when the new one could not be written. */
    write(next: unknown): RemoteSettings {
      read();
      stored.save({ connectWithoutAsking: isRecord(next) && next.connectWithoutAsking === true });
      return read();
    },
  };
}
