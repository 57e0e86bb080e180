import { isNamed } from "../engine/prompts/prompt-scope.ts";
import type { LocalEngine } from "../engine/set-up.ts";

type Feed = { on: LocalEngine["feed"]["on"]; turns: Pick<LocalEngine["feed"]["turns"], "isHelper" | "onlyWorking"> };

const MOST_MESSAGES = 500;
/** Of what was written in one task, the latest. */
const MOST_TEXT = 100_000;

/** Remembers what the person wrote in each task, to tell a server that they named from one that only a model or a file did. */
export function createPersonWords({ on, turns }: Feed) {
  const messages = new Set<string>();
  const texts = new Map<string, string>();

  on("event", ({ type, properties }) => {
    if (type === "session.deleted") texts.delete(properties.info.id);
    if (type === "message.updated" && properties.info.role === "user") {
      messages.add(properties.info.id);
      if (messages.size > MOST_MESSAGES) messages.delete(messages.values().next().value as string);
    }
    if (type !== "message.part.updated") return;
    const { sessionID: task, part } = properties;
    // What a helper is told was written by the model, and a synthetic text by the application.
    if (part.type !== "text" || part.synthetic || !messages.has(part.messageID) || turns.isHelper(task)) return;
    texts.set(task, `${texts.get(task) ?? ""}\n${part.text ?? ""}`.slice(-MOST_TEXT).toLowerCase());
  });

  /** Whether the person named a server in the task that works now, by its address or by the name that their SSH config gives it. */
  return ({ host, alias = "" }: { host: string; alias?: string }): boolean => {
    const text = texts.get(turns.onlyWorking() ?? "") ?? "";
    return isNamed(text, host) || isNamed(text, alias);
  };
}
