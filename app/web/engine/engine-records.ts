/** What the studio reads of the coding engine's records; every other field passes through unread. */

/** An error of the engine or of the model behind it. */
export type EngineError = { name?: string; data?: { statusCode?: unknown; message?: unknown; responseBody?: unknown } };

export type EngineSession = {
  id: string;
  /** The task's folder. */
  directory: string;
  title?: string;
  parentID?: string;
  time?: TaskTimes;
};
/** Milliseconds since 1970. */
export type TaskTimes = { created?: number; updated?: number; archived?: number };

export type ToolState = {
  status: "pending" | "running" | "completed" | "error";
  /** What the model asked for: any of it may be missing or of another type. */
  input?: Record<string, unknown>;
  metadata?: Record<string, unknown>;
  title?: string;
  output?: string;
  error?: string;
  time?: { start?: number; end?: number };
};

export type EnginePart = {
  id: string;
  messageID: string;
  sessionID?: string;
  /** `text`, `tool`, `file` and others. */
  type: string;
  text?: string;
  /** Written by the application and not by the person or the agent. */
  synthetic?: boolean;
  ignored?: boolean;
  tool?: string;
  callID?: string;
  state?: ToolState;
  mime?: string;
  url?: string;
  filename?: string;
};
export type ToolPart = EnginePart & { type: "tool" };
export const isToolPart = (part: EnginePart): part is ToolPart => part.type === "tool";
/** Words that somebody wrote in the chat. */
export const isVisibleText = (part: EnginePart): part is EnginePart & { text: string } =>
  part.type === "text" && !part.synthetic && !part.ignored && typeof part.text === "string";

export type MessageInfo = {
  id: string;
  role: "user" | "assistant";
  sessionID?: string;
  /** Milliseconds since 1970. */
  time?: { created?: number; completed?: number };
  error?: EngineError;
  /** True for what the engine wrote for itself to have a long chat in short. With a request it keeps something else here. */
  summary?: unknown;
  /** Why an answer's step ended; missing for one that was stopped while the model could not be reached. */
  finish?: string;
  /** Noted by the studio when the next request is sent: nobody works at this unfinished answer any more. */
  brokenOff?: true;
};
/** An answer that has no end, and perhaps never will: the engine may be gone that wrote it. */
export const isUnfinished = ({ time, error }: MessageInfo) =>
  time?.created !== undefined && time.completed === undefined && !error;
/** Nobody will add to it, and it is not whole: the engine is gone, or the model said as much as it may at once. */
export const isCutOff = (answer: MessageInfo) => isUnfinished(answer) || answer.finish === "length";
/** An answer without an end at which the engine works, as far as the studio knows. */
export const isUnderWay = (answer: MessageInfo) => isUnfinished(answer) && !answer.brokenOff;
export type EngineMessage = { info: MessageInfo; parts: EnginePart[] };

/** What the engine may not do without the person's word. */
export type PermissionRequest = {
  id: string;
  sessionID: string;
  permission: string;
  patterns?: string[];
  metadata?: Record<string, unknown>;
  /** What an answer for good lets pass. */
  always?: string[];
  /** The tool call that waits for it. */
  tool?: { messageID?: string; callID?: string };
};
export type PermissionReply = "once" | "always" | "reject";

export type QuestionOption = { label: string; description?: string; recommended?: boolean };
/** What the agent wants to know from the person before it goes on. */
export type QuestionRequest = {
  id: string;
  sessionID: string;
  questions: { question: string; header?: string; options?: QuestionOption[]; multiple?: boolean; custom?: boolean }[];
  /** The tool call that waits for it. */
  tool?: { messageID?: string; callID?: string };
};

export type EngineFile = { name: string; path: string; type: string; ignored?: boolean };
export type SessionDiff = { file: string; status?: string; additions: number; deletions: number; patch?: string };

/** What goes with a message to the engine beside its words. */
export type PicturePart = { type: "file"; mime: string; filename?: string; url: string };
export type TextFilePart = { type: "text"; synthetic: true; text: string };
export type LocalMessagePart = PicturePart | TextFilePart;
