import type { EngineEvent, EventProperties } from "../../bridge/engine-events.ts";
import { isRecord } from "../../common/is-record.ts";
import type { JsonFile } from "../../common/json-file.ts";
import { type EngineClient, sessionRoute } from "../client.ts";

type Part = EventProperties<"message.part.updated">["part"];
type Open = { part: Part; text: string; folder: string | null };
export type PartialAnswers = Record<string, Open>;

/** Losing the last words of an answer to a crash is bearable; writing a file for each word isn't. */
const SAVE_DELAY = 1_000;

/**
 * What the agent is writing at the moment. The engine keeps a text only when it is complete, so somebody who opens a task
 * in the middle of an answer would miss how it began, and an engine that ends by itself would take the half answer with it. `file` keeps it past the application's end.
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
    /** Writes down what there is, if it has changed. */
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
    /** Adds them to a task's messages as the engine gave them. */
    addTo(messages: unknown) {
      if (!open.size || !Array.isArray(messages)) return;
      for (const part of messages.flatMap((message: { parts?: { id?: unknown; text?: unknown }[] }) => message?.parts ?? [])) {
        const text = open.get(String(part.id))?.text;
        if (text && part.text === "") part.text = text;
      }
    },
    /** Gives a new engine what the one before it had not written down: the person saw it, and the agent goes on from there. */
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

/** The half answers of an earlier run, as far as they can be read. */
export const understandLiveTexts = (stored: unknown): PartialAnswers | null =>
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
