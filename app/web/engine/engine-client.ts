/** Calls the coding engine through the desktop shell, which checks every call. */

import type { VelmoDesktop } from "../../bridge/channels.ts";
import type { LocalStart } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";
import type { EngineFile, LocalMessagePart, SessionDiff } from "./engine-records.ts";

export type LocalBridge = VelmoDesktop["local"];

/** A failure of the engine or of the connection to it. The message is shown to the person unchanged. */
export class LocalEngineError extends Error {
  override name = "LocalEngineError";
}

/** A permission request or question that is no longer open. */
export class AlreadyAnsweredError extends LocalEngineError {
  constructor(answer?: unknown) {
    const outcome = answer === "allowed" || answer === "denied" ? `: ${answer}` : "";
    super(`This was already answered in another window${outcome}.`);
  }
}

export const FOLDER_GONE = "This task’s folder was moved or deleted.";
export const TASK_DELETED = "This task was deleted.";

/** A message for any failure of an engine call. */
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

/** The desktop bridge for local tasks; null in a browser. */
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

/** Throws if the engine didn't start. */
export function checkEngineStart(result: LocalStart): void {
  if (!result.ok) throw new LocalEngineError(ENGINE_START_MESSAGES[result.reason] ?? ENGINE_START_MESSAGES.failed);
}

/** Starts the engine if it isn't running. */
export const ensureLocalEngine = async (bridge: Pick<LocalBridge, "start">) => checkEngineStart(await bridge.start());

/** Sends one request to the engine and resolves with the response data. Calls that the shell rejects throw the shell's error. */
export async function callLocalEngine(
  bridge: Pick<LocalBridge, "call">,
  method: string,
  path: string,
  query?: Record<string, string | number | boolean>,
  body?: unknown,
): Promise<unknown> {
  const answer = await bridge.call(method, path, query, body).catch((error: unknown) => {
    // Electron prefixes errors of IPC calls with its own text: remove it.
    const sentence = /^Error invoking remote method '[^']*': (?:Error: )?(.*)$/s.exec((error as Error).message)?.[1];
    throw sentence ? new LocalEngineError(sentence) : error;
  });
  if (answer.ok) return answer.data;
  if (answer.reason === "gone") throw new LocalEngineError(FOLDER_GONE);
  if (answer.reason) throw new LocalEngineError("The coding engine on this computer is not running.");
  // Only a missing session means that the task was deleted, not a missing message part.
  if (answer.status === 404 && /^\/session\/(?!.*\/part\/)/.test(path)) throw new LocalEngineError(TASK_DELETED);
  if (answer.status === 404 && /^\/(permission|question)\//.test(path)) throw new AlreadyAnsweredError(answer.data);
  throw new LocalEngineError(
    answer.status === 413
      ? "The message is too large for the coding engine. Attach the long text as a file instead, or split it into shorter messages."
      : `The coding engine could not do that (${answer.status}).`,
  );
}

export type PromptPart = { type: "text"; text: string } | LocalMessagePart;
/** Message parts as the engine expects them: first the text exactly as typed, then attachments. */
export const promptParts = (text: string, attachments: readonly LocalMessagePart[] = []): PromptPart[] => [
  ...(text.trim() ? [{ type: "text" as const, text }] : []),
  ...attachments,
];

const listOf = <T>(answer: unknown) => (Array.isArray(answer) ? (answer as T[]) : []);

/** Lists a folder by its path relative to the task's folder; the empty path is the task's folder. */
export const readEngineFile = async (directory: string, path: string): Promise<EngineFile[]> =>
  listOf(await callLocalEngine(requireLocalBridge(), "GET", "/file", { directory, path }));

/** The task's file changes as the engine records them. */
export const fetchSessionDiff = async (taskId: string, directory: string): Promise<SessionDiff[]> =>
  listOf(await callLocalEngine(requireLocalBridge(), "GET", `/session/${taskId}/diff`, { directory }));
