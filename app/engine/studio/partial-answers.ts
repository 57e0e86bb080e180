import type { EngineEvent, EventProperties } from "../../bridge/engine-events.ts";
import { isRecord } from "../../common/is-record.ts";
import type { JsonFile } from "../../common/json-file.ts";
import { type EngineClient, sessionRoute } from "../client.ts";

type Part = EventProperties<"message.part.updated">["part"];
type Open = { part: Part; text: string; folder: string | null };
export type PartialAnswers = Record<string, Open>;

/** Delay in ms between changes and the next save. A crash may lose the last second of an answer, but not every word needs a write. */
const SAVE_DELAY = 1_000;

/**
 * Stores the texts and tool calls that the agent hasn't finished. The engine stores a text only when it is complete. Without this, a person
 * who opens a task during an answer would miss its beginning, and a crash of the engine would lose it. `file` preserves the data across
 * restarts.
 */
export function createPartialAnswers(client: Pick<EngineClient, "call">, file: Pick<JsonFile<PartialAnswers>, "load" | "save">) {
  const open = new Map<string, Open>(Object.entries(file.load() ?? {}));
  let timer: NodeJS.Timeout | undefined;
  function save() {
    clearTimeout(timer);
    timer = undefined;
    file.save(Object.fromEntries(open));
  }
  return {
    /** Saves immediately if there are unsaved changes. */
    save: () => void (timer && save()),
    follow({ type, directory, properties }: EngineEvent) {
      if (/^message\.part\.|^session\.idle$/.test(type)) timer ??= setTimeout(save, SAVE_DELAY).unref();
      if (type === "message.part.delta" && properties.field === "text") {
        const { sessionID, messageID, partID, delta } = properties;
        const known = open.get(partID);
        const part = known?.part ?? { id: partID, sessionID, messageID, type: "text", text: "", time: { start: Date.now() } };
        open.set(partID, { part, text: (known?.text ?? "") + delta, folder: directory });
      } else if (type === "message.part.updated") {
        const { part } = properties;
        const begins =
          part.type === "text" ? !part.text && !part.time?.end : part.type === "tool" && part.state.status === "running";
        if (begins) open.set(part.id, { part, text: "", folder: directory });
        else open.delete(part.id);
      } else if (type === "session.idle") {
        for (const [id, { part }] of open) if (part.sessionID === properties.sessionID) open.delete(id);
      }
    },
    /** Inserts the unfinished texts into a task's messages from the engine. */
    addTo(messages: unknown) {
      if (!open.size || !Array.isArray(messages)) return;
      for (const part of messages.flatMap((message: { parts?: { id?: unknown; text?: unknown }[] }) => message?.parts ?? [])) {
        const text = open.get(String(part.id))?.text;
        if (text && part.text === "") part.text = text;
      }
    },
    /** Stores the unfinished parts of the previous run in a new engine, so that the agent continues from what the person saw. */
    async restore() {
      const left = [...open.entries()];
      const end = Date.now();
      await Promise.all(
        left.map(async ([id, { part, text, folder }]) => {
          const whole = ended(part, text, end);
          const route = `${sessionRoute(part.sessionID)}/message/${part.messageID}/part/${id}`;
          if (whole) await client.call("PATCH", route, { dir: folder, body: whole }).catch(() => {});
          if (open.get(id)?.part === part) open.delete(id);
        }),
      );
      if (left.length) save();
    },
  };
}

/** Validates the stored data and drops invalid entries. */
export const parsePartialAnswers = (stored: unknown): PartialAnswers | null =>
  isRecord(stored)
    ? (Object.fromEntries(
        Object.entries(stored).filter(([, live]) => isRecord(live) && isRecord(live.part) && typeof live.text === "string"),
      ) as PartialAnswers)
    : null;

function ended(part: Part, text: string, end: number): Part | null {
  if (part.type === "text") return text ? { ...part, text, time: { start: part.time?.start ?? end, end } } : null;
  if (part.type !== "tool" || part.state.status !== "running") return null;
  const { input, time } = part.state;
  const error = "The coding engine stopped before this finished.";
  return { ...part, state: { status: "error", input, error, metadata: { interrupted: true }, time: { start: time.start, end } } };
}
