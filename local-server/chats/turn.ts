import type { ChatStreamEvent } from "../../server-api/index.ts";

/** What a finished entry of the chat takes over from the events before it. */
const TAKEN_OVER: Partial<Record<string, ChatStreamEvent["type"][]>> = {
  message: [
    "textDelta",
    "reasoningDelta",
    "modelBusy",
    "toolCallStarted",
    "toolCodeDelta",
    "toolOutputDelta",
    "toolCallFinished",
    "toolCallOutputFormat",
    "toolCallTarget",
  ],
  changes: ["codeUpdate", "codeReset", "setActiveFile"],
};

/** An agent's turn as it stands: the events that a page needs which comes in the middle. */
export class Turn {
  readonly modelId: string;
  /** Its words are about to be written down. */
  isKeeping = false;
  #events: ChatStreamEvent[] = [];
  constructor(modelId: string) {
    this.modelId = modelId;
  }

  add(event: ChatStreamEvent) {
    if (event.type === "codeReset") this.finished("changes");
    if (event.type === "modelBusy") this.finished("message");
    if (event.type === "compacted") this.#events = this.#events.filter(({ type }) => type !== "compacting");
    else if (event.type !== "codeReset") this.#events.push(event);
  }
  /** An entry of this type is in the chat now. */
  finished(entry: string) {
    const taken = entry === "error" ? [...TAKEN_OVER.message!, ...TAKEN_OVER.changes!] : (TAKEN_OVER[entry] ?? []);
    this.#events = this.#events.filter(({ type }) => !taken.includes(type));
  }
  /** The check was answered; nobody needs to make it any more. */
  verified(requestId: string) {
    this.#events = this.#events.filter((event) => event.type !== "verifyApp" || event.requestId !== requestId);
  }
  /** What the agent has said since its last entry. */
  said(): string {
    return this.#events.map((event) => (event.type === "textDelta" ? event.delta : "")).join("");
  }
  /** The events so far, with the pieces of one text in one event. */
  replay(): ChatStreamEvent[] {
    const events: ChatStreamEvent[] = [];
    for (const event of this.#events) {
      const last = events.at(-1);
      const continues =
        last &&
        "delta" in last &&
        "delta" in event &&
        last.type === event.type &&
        ("toolCallId" in last ? last.toolCallId : "") === ("toolCallId" in event ? event.toolCallId : "");
      if (continues) events[events.length - 1] = { ...last, delta: last.delta + event.delta };
      else events.push(event);
    }
    return events;
  }
}
