import type { ChatStreamEvent } from "../../server-api/index.ts";

/** For each type of chat entry, the stream events that it replaces. */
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

/** A running turn: the stream events that a page needs if it subscribes in the middle. */
export class Turn {
  readonly modelId: string;
  /** Whether saving the partial text is scheduled. */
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
  /** An entry of this type was added to the chat. Drops the events that it replaces. */
  finished(entry: string) {
    const taken = entry === "error" ? [...TAKEN_OVER.message!, ...TAKEN_OVER.changes!] : (TAKEN_OVER[entry] ?? []);
    this.#events = this.#events.filter(({ type }) => !taken.includes(type));
  }
  /** Drops the request to check an app after a page has answered it. */
  verified(requestId: string) {
    this.#events = this.#events.filter((event) => event.type !== "verifyApp" || event.requestId !== requestId);
  }
  /** The agent's text since its last entry. */
  said(): string {
    return this.#events.map((event) => (event.type === "textDelta" ? event.delta : "")).join("");
  }
  /** The events so far, with consecutive pieces of one text merged. */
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
