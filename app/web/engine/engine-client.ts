/** The studio's way to the coding engine: through the desktop shell, which checks every call. */

import type { VelmoDesktop } from "../../bridge/channels.ts";
import { isRecord } from "../../common/is-record.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";
import type { EngineFile, LocalMessagePart, SessionDiff } from "./engine-records.ts";

export type LocalBridge = VelmoDesktop["local"];

/** A failure of the engine or the way to it, whose message is shown to the person as it is. */
export class LocalEngineError extends Error {
  override name = "LocalEngineError";
}

/** What the person answers is open no more. */
export class AnsweredBefore extends LocalEngineError {
  constructor(answer?: unknown) {
    const outcome = answer === "allowed" || answer === "denied" ? `: ${answer}` : "";
    super(`This was already answered in another window${outcome}.`);
  }
}

export const FOLDER_GONE = "This task’s folder was moved or deleted.";
export const TASK_DELETED = "This task was deleted.";

/** The sentence for any failure of an engine call. */
export const localEngineErrorText = (error: unknown) =>
  error instanceof LocalEngineError ? error.message : "Something went wrong talking to the coding engine.";

export const ENGINE_START_MESSAGES: Readonly<Record<string, string>> = {
  auth: "Sign in to Velmo to run tasks on this computer.",
  missing: "Velmo could not find its coding engine. Reinstall Velmo to repair it.",
  disk: "The disk is full. Free some space, then try again.",
  damaged:
    "The conversations of your tasks on this computer are damaged, and were set aside. The files that tasks made are as they were. Try again to go on with new tasks.",
  failed: "Velmo could not start its coding engine on this computer.",
};

/** The shell's side for tasks on this computer; null in a browser. */
export function getLocalBridge(): LocalBridge | null {
  const local = getDesktopBridge()?.local;
  return isRecord(local) ? (local as LocalBridge) : null;
}
export const hasLocalBridge = () => getLocalBridge() !== null;

export function requireLocalBridge(): LocalBridge {
  const bridge = getLocalBridge();
  if (!bridge) throw new LocalEngineError("Tasks on this computer need the Velmo desktop app.");
  return bridge;
}

/** Starts the engine unless it runs already. */
export async function ensureLocalEngine(bridge: Pick<LocalBridge, "start">): Promise<void> {
  const answer = await bridge.start();
  if (!answer.ok) throw new LocalEngineError(ENGINE_START_MESSAGES[answer.reason] ?? ENGINE_START_MESSAGES.failed);
}

/** One request to the engine; gives what it answered. A call that the shell refuses fails with the shell's own error. */
export async function callLocalEngine(
  bridge: Pick<LocalBridge, "call">,
  method: string,
  path: string,
  query?: Record<string, string | number | boolean>,
  body?: unknown,
): Promise<unknown> {
  const answer = await bridge.call(method, path, query, body).catch((error: unknown) => {
    // The way between page and shell puts its own words before the shell's sentence.
    const sentence = /^Error invoking remote method '[^']*': (?:Error: )?(.*)$/s.exec((error as Error).message)?.[1];
    throw sentence ? new LocalEngineError(sentence) : error;
  });
  if (answer.ok) return answer.data;
  if (answer.reason === "gone") throw new LocalEngineError(FOLDER_GONE);
  if (answer.reason) throw new LocalEngineError("The coding engine on this computer is not running.");
  // A missing part of a message doesn't mean that the task is gone.
  if (answer.status === 404 && /^\/session\/(?!.*\/part\/)/.test(path)) throw new LocalEngineError(TASK_DELETED);
  if (answer.status === 404 && /^\/(permission|question)\//.test(path)) throw new AnsweredBefore(answer.data);
  throw new LocalEngineError(
    answer.status === 413
      ? "The message is too large for the coding engine. Attach the long text as a file instead, or split it into shorter messages."
      : `The coding engine could not do that (${answer.status}).`,
  );
}

export type PromptPart = { type: "text"; text: string } | LocalMessagePart;
/** A message as the engine takes it: the words exactly as typed, then what is attached. */
export const promptParts = (text: string, attachments: readonly LocalMessagePart[] = []): PromptPart[] => [
  ...(text.trim() ? [{ type: "text" as const, text }] : []),
  ...attachments,
];

const listOf = <T>(answer: unknown) => (Array.isArray(answer) ? (answer as T[]) : []);

/** What is in one folder inside the task's own; the empty path is the task's folder itself. */
export const readEngineFile = async (directory: string, path: string): Promise<EngineFile[]> =>
  listOf(await callLocalEngine(requireLocalBridge(), "GET", "/file", { directory, path }));

/** What the task changed, as the engine has it. */
export const fetchSessionDiff = async (taskId: string, directory: string): Promise<SessionDiff[]> =>
  listOf(await callLocalEngine(requireLocalBridge(), "GET", `/session/${taskId}/diff`, { directory }));
