/** The fields of the coding engine's records that the studio uses. Other fields are passed through. */

/** An error of the engine, or of the model's provider. */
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
  /** The model's arguments: any field may be missing or have another type. */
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
  /** Written by the application, not by the person or the agent. */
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
/** Text of the person or the agent that is shown in the chat. */
export const isVisibleText = (part: EnginePart): part is EnginePart & { text: string } =>
  part.type === "text" && !part.synthetic && !part.ignored && typeof part.text === "string";

export type MessageInfo = {
  id: string;
  role: "user" | "assistant";
  sessionID?: string;
  /** Milliseconds since 1970. */
  time?: { created?: number; completed?: number };
  error?: EngineError;
  /** `true` for a summary that the engine wrote to compact a long chat. In the person's messages, the engine stores other data here. */
  summary?: unknown;
  /** Why the answer's last step ended. Missing if the answer was stopped while the model was unreachable. */
  finish?: string;
  /** Set by the studio when the next request is sent: the engine no longer works on this unfinished answer. */
  brokenOff?: true;
};
/** An answer without completion time or error. It may stay so, if the engine was ended while writing it. */
export const isUnfinished = ({ time, error }: MessageInfo) =>
  time?.created !== undefined && time.completed === undefined && !error;
/** An incomplete answer that won't continue: the engine ended, or the model reached its output limit. */
export const isCutOff = (answer: MessageInfo) => isUnfinished(answer) || answer.finish === "length";
/** An unfinished answer that the engine is still working on, as far as the studio knows. */
export const isUnderWay = (answer: MessageInfo) => isUnfinished(answer) && !answer.brokenOff;
export type EngineMessage = { info: MessageInfo; parts: EnginePart[] };

/** An action of the engine that needs the person's permission. */
export type PermissionRequest = {
  id: string;
  sessionID: string;
  permission: string;
  patterns?: string[];
  metadata?: Record<string, unknown>;
  /** The patterns that the reply "always" allows. */
  always?: string[];
  /** The tool call that waits for the reply. */
  tool?: { messageID?: string; callID?: string };
};
export type PermissionReply = "once" | "always" | "reject";

export type QuestionOption = { label: string; description?: string; recommended?: boolean };
/** Questions of the agent that the person must answer before the task continues. */
export type QuestionRequest = {
  id: string;
  sessionID: string;
  questions: { question: string; header?: string; options?: QuestionOption[]; multiple?: boolean; custom?: boolean }[];
  /** The tool call that waits for the answers. */
  tool?: { messageID?: string; callID?: string };
};

export type EngineFile = { name: string; path: string; type: string; ignored?: boolean };
export type SessionDiff = { file: string; status?: string; additions: number; deletions: number; patch?: string };

/** Attachments of a message to the engine. */
export type PicturePart = { type: "file"; mime: string; filename?: string; url: string };
export type TextFilePart = { type: "text"; synthetic: true; text: string };
export type LocalMessagePart = PicturePart | TextFilePart;
