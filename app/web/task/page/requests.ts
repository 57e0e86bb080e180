/** What waits for the person, in the order in which it is asked. */

import { folderArgument } from "../../../bridge/folder-argument.ts";
import type { QuestionCard, WorkspaceSnapshot } from "../../../bridge/records.ts";
import { type EngineMessage, isToolPart, type PermissionRequest, type QuestionRequest } from "../../engine/engine-records.ts";
import { samePath } from "../../engine/paths.ts";

/** What the engine asks before the agent may run the project in the Preview. */
export const PREVIEW_RUN_PERMISSION = "velmo_preview_run";

export type OpenRequest =
  | { kind: "permission"; request: PermissionRequest }
  | { kind: "server"; card: QuestionCard }
  | { kind: "question"; request: QuestionRequest };

/** Whether it is another task that waits for the answer. */
export const isForOther = ({ task }: QuestionCard, id: string) => task !== undefined && task !== id;

/** The one request that is asked now, and how many come after it. What other tasks wait for comes last. */
export function pickFirstRequest(
  taskId: string,
  permissions: readonly PermissionRequest[],
  cards: readonly QuestionCard[],
  questions: readonly QuestionRequest[],
): { first: OpenRequest | null; more: number } {
  const own = cards.find((card) => !isForOther(card, taskId));
  const first: OpenRequest | null = permissions[0]
    ? { kind: "permission", request: permissions[0] }
    : own
      ? { kind: "server", card: own }
      : questions[0]
        ? { kind: "question", request: questions[0] }
        : cards[0]
          ? { kind: "server", card: cards[0] }
          : null;
  return { first, more: Math.max(0, permissions.length + cards.length + questions.length - 1) };
}

/** What the call that asks was given; undefined while the chat doesn't hold it. */
function inputOf(request: PermissionRequest, messages: readonly EngineMessage[]): Record<string, unknown> | undefined {
  const { callID, messageID } = request.tool ?? {};
  if (!callID) return undefined;
  const call = messages
    .findLast(({ info, parts }) => (!messageID || info.id === messageID) && parts.some((part) => part.callID === callID))
    ?.parts.find((part) => part.callID === callID);
  return call && isToolPart(call) ? call.state?.input : undefined;
}

/**
 * The folder whose project the agent wants to run: null for the task's own, undefined while the chat doesn't hold the call
 * that asks. The request itself doesn't say, and another folder has other commands.
 */
export function requestedFolder(request: PermissionRequest, messages: readonly EngineMessage[]): string | null | undefined {
  const input = inputOf(request, messages);
  return input && folderArgument(input);
}

export type PreviewRun = {
  /** For the task's own project: the commands that would run, and the scripts that these start. */
  runs: { text: string; starts: string[] }[];
  /** For a run elsewhere: the folder. Nothing is known of what would run there, so it can't be allowed for good. */
  elsewhere: string | null;
};

/** What is known of a run that is asked for. `folder` is the task's own. */
export function previewRunOf(
  request: PermissionRequest,
  messages: readonly EngineMessage[],
  folder: string | null,
  state: WorkspaceSnapshot | null,
): PreviewRun {
  const named = requestedFolder(request, messages);
  const isOwn = named === null || (named !== undefined && samePath(named, folder));
  if (!isOwn) return { runs: [], elsewhere: named ?? null };
  const project = folder && samePath(state?.folder?.dir, folder) ? state?.project : null;
  if (!project) return { runs: [], elsewhere: null };
  const runs = project.runs.map((text, at) => ({ text, starts: project.starts[at] ?? [] }));
  const install = `${project.packageManager} install`;
  const isAgain = inputOf(request, messages)?.reinstall === true && runs.length > 0 && !project.runs.includes(install);
  return { runs: [...(isAgain ? [{ text: install, starts: project.installs }] : []), ...runs], elsewhere: null };
}

/** The answers to a request in which only one question gets one label. */
export const singleChoiceAnswers = ({ questions }: QuestionRequest, question: number, label: string): string[][] =>
  questions.map((_, index) => (index === question ? [label] : []));
