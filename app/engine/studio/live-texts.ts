import type { EngineEvent, EventProperties } from "../../bridge/engine-events.ts";
import { type EngineClient, sessionRoute } from "../client.ts";

type Part = EventProperties<"message.part.updated">["part"];
type Open = { part: Part; text: string; folder: string | null };

/**
 * What the agent is writing at the moment. The engine keeps a text only when it is complete, so somebody who opens a task
 * in the middle of an answer would miss how it began, and an engine that ends by itself would take the half answer with it.
 */
export function createLiveTexts(client: Pick<EngineClient, "call">) {
  const open = new Map<string, Open>();
  return {
    follow({ type, directory, properties }: EngineEvent) {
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
    },
  };
}

function ended(part: Part, text: string, end: number): Part | null {
  if (part.type === "text") return text ? { ...part, text, time: { start: part.time?.start ?? end, end } } : null;
  if (part.type !== "tool" || part.state.status !== "running") return null;
  const { input, time } = part.state;
  const error = "The coding engine stopped before this finished.";
  return { ...part, state: { status: "error", input, error, time: { start: time.start, end } } };
}
