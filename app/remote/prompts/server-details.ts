import type { BaseWindow } from "electron";
import { isRecord } from "../../common/is-record.ts";
import type { ServerDetails } from "../keys/key-store.ts";
import { askInWindow } from "./prompt-window.ts";
import PAGE from "./server-details.html?raw";

const LONGEST_VALUE = 300;

type Question = {
  /** Initial field values. */
  hint: Partial<ServerDetails>;
  /** Error of the last answer; empty the first time. */
  error: string;
  /** The person's text around the key, if they pasted several keys; otherwise empty. */
  about: string;
  parent: BaseWindow | null;
  preload: string;
};

/** Asks the person which server a pasted key is for. Resolves with the unvalidated answer, or null if there is none. */
export async function askServerDetails({ hint, error, about, parent, preload }: Question): Promise<ServerDetails | null> {
  const { name = "", host = "", port, username = "" } = hint;
  const words = { error, about, name, host, port: port || "22", username };
  const answer = await askInWindow({
    title: "Server details",
    width: 460,
    height: about ? 460 : 400,
    minWidth: 400,
    minHeight: 360,
    page: PAGE,
    words,
    channel: "server-details:answer",
    preload,
    parent,
  });
  if (!isRecord(answer)) return null;
  const text = (value: unknown) => (typeof value === "string" ? value.slice(0, LONGEST_VALUE) : "");
  return { name: text(answer.name), host: text(answer.host), port: text(answer.port), username: text(answer.username) };
}
