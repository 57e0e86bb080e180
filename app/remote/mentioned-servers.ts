import type { LocalEngine } from "../engine/set-up.ts";

type Feed = { on: LocalEngine["feed"]["on"]; turns: Pick<LocalEngine["feed"]["turns"], "isHelper"> };

const MAX_MESSAGES = 500;
/** Maximum text length in characters stored per task. The oldest text is dropped. */
const MAX_TEXT = 100_000;

/** Whether the lower-case text mentions a server by its full name, not as part of a longer one, such as a subdomain. */
function isNamed(text: string, server: string): boolean {
  const name = server.toLowerCase();
  if (name.length < 3) return false;
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const end = at + name.length;
    // A dot after the name may also end a sentence. It continues the name only if a letter or digit follows.
    if (!/[\w.-]/.test(text.charAt(at - 1)) && !/^(?:[\w-]|\.\w)/.test(text.slice(end, end + 2))) return true;
  }
  return false;
}

/**
 * Stores the person's own messages per task, to tell servers that the person mentioned from those that only a model or a file did. `taskNow`
 * returns the task of the running tool call.
 */
export function createMentionedServers({ on, turns }: Feed, taskNow: () => Promise<string | null>) {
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
    // Messages to subagents are written by the model, and synthetic ones by the application.
    if (part.type !== "text" || part.synthetic || !messages.has(part.messageID) || turns.isHelper(task)) return;
    texts.set(task, `${texts.get(task) ?? ""}\n${part.text ?? ""}`.slice(-MAX_TEXT).toLowerCase());
  });

  /** Whether the person mentioned a server in the task that wants to connect, by its address or its alias in their SSH config. */
  return async ({ host, alias = "" }: { host: string; alias?: string }): Promise<boolean> => {
    const text = texts.get((await taskNow()) ?? "") ?? "";
    return isNamed(text, host) || isNamed(text, alias);
  };
}
