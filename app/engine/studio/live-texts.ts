import type { EngineEvent } from "../../bridge/engine-events.ts";

type Part = { id?: unknown; text?: unknown };

/**
 * What the agent is writing at the moment. The engine keeps a text only when it is complete, so somebody who opens a task
 * in the middle of an answer would miss how it began.
 */
export function createLiveTexts() {
  const texts = new Map<string, { task: unknown; text: string }>();
  const forget = (task: unknown) => {
    for (const [id, live] of texts) if (live.task === task) texts.delete(id);
  };
  return {
    follow({ type, properties }: EngineEvent) {
      if (type === "message.part.delta" && properties.field === "text") {
        const { sessionID, partID, delta } = properties;
        texts.set(partID, { task: sessionID, text: (texts.get(partID)?.text ?? "") + delta });
      } else if (type === "message.part.updated") texts.delete(properties.part.id);
      else if (type === "session.idle") forget(properties.sessionID);
    },
    /** Adds them to a task's messages as the engine gave them. */
    addTo(messages: unknown) {
      if (!texts.size || !Array.isArray(messages)) return;
      for (const part of messages.flatMap((message: { parts?: Part[] }) => message?.parts ?? [])) {
        const live = texts.get(String(part.id));
        if (live && part.text === "") part.text = live.text;
      }
    },
    clear: () => texts.clear(),
  };
}
