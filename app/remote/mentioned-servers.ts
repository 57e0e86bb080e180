import type { LocalEngine } from "../engine/set-up.ts";

type Feed = { on: LocalEngine["feed"]["on"]; turns: Pick<LocalEngine["feed"]["turns"], "isHelper" | "onlyWorking"> };

const MAX_MESSAGES = 500;
/** Of what was written in one task, the latest. */
const MAX_TEXT = 100_000;

/** Whether the text, in small letters, speaks of the server: by its whole name, not as part of a longer one such as an address. */
function isNamed(text: string, server: string): boolean {
  const name = server.toLowerCase();
  if (name.length < 3) return false;
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const end = at + name.length;
    // A full stop ends a sentence as well: it belongs to a name only when that goes on.
    if (!/[\w.-]/.test(text.charAt(at - 1)) && !/^(?:[\w-]|\.\w)/.test(text.slice(end, end + 2))) return true;
  }
  return false;
}

/** Remembers what the person wrote in each task, to tell a server that they named from one that only a model or a file did. */
export function createMentionedServers({ on, turns }: Feed) {
  const messages = new Set<string>();
  const texts = new Map<string, string>();

  on("event", ({ type, properties }) => {
    if (type === "session.deleted") texts.delete(properties.info.id);
    if (type === "message.updated" && properties.info.role === "user") {
      messages.add(properties.info.id);
      if (messages.size > MAX_MESSAGES) messages.delete(messages.values().next().value as string);
    }
    if (type !== "message.part.updated") return;
    const { sessionID: task, part } = properties;
    // What a helper is told was written by the model, and a synthetic text by the application.
    if (part.type !== "text" || part.synthetic || !messages.has(part.messageID) || turns.isHelper(task)) return;
    texts.set(task, `${texts.get(task) ?? ""}\n${part.text ?? ""}`.slice(-MAX_TEXT).toLowerCase());
  });

  /** Whether the person named a server in the task that works now, by its address or by the name that their SSH config gives it. */
  return ({ host, alias = "" }: { host: string; alias?: string }): boolean => {
    const text = texts.get(turns.onlyWorking() ?? "") ?? "";
    return isNamed(text, host) || isNamed(text, alias);
  };
}
