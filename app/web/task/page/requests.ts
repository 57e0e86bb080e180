/** Selects the open request to show, and collects what its card needs. */

import { folderArgument } from "../../../bridge/folder-argument.ts";
import type { QuestionCard, WorkspaceSnapshot } from "../../../bridge/records.ts";
import { type EngineMessage, isToolPart, type PermissionRequest, type QuestionRequest } from "../../engine/engine-records.ts";
import { samePath } from "../../engine/paths.ts";

/** Permission name for running the project in the Preview. */
export const PREVIEW_RUN_PERMISSION = "velmo_preview_run";

export type OpenRequest =
  | { kind: "permission"; request: PermissionRequest }
  | { kind: "server"; card: QuestionCard }
  | { kind: "question"; request: QuestionRequest };

/** Returns whether the question belongs to another task. */
export const isForOtherTask = ({ task }: QuestionCard, id: string) => task !== undefined && task !== id;

/** Returns the request to show now and the number of further requests. Questions of other tasks come last. */
export function pickFirstRequest(
  taskId: string,
  permissions: readonly PermissionRequest[],
  cards: readonly QuestionCard[],
  questions: readonly QuestionRequest[],
): { first: OpenRequest | null; more: number } {
  const own = cards.find((card) => !isForOtherTask(card, taskId));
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

/** Returns the input of the tool call that made the request. Undefined if the chat doesn't contain the call yet. */
function toolCallInput(request: PermissionRequest, messages: readonly EngineMessage[]): Record<string, unknown> | undefined {
  const { callID, messageID } = request.tool ?? {};
  if (!callID) return undefined;
  const call = messages
    .findLast(({ info, parts }) => (!messageID || info.id === messageID) && parts.some((part) => part.callID === callID))
    ?.parts.find((part) => part.callID === callID);
  return call && isToolPart(call) ? call.state?.input : undefined;
}

/**
 * Returns the folder of the project that the agent wants to run: null for the task's own folder, undefined if the chat doesn't contain the
 * tool call yet. The request itself has no folder, and other folders have other commands.
 */
export function requestedFolder(request: PermissionRequest, messages: readonly EngineMessage[]): string | null | undefined {
  const input = toolCallInput(request, messages);
  return input && folderArgument(input);
}

export type PreviewRun = {
  /** For the task's own project: the commands that would run, and the scripts that each of them starts. */
  runs: { text: string; starts: string[] }[];
  /** Another folder whose project would run. Its commands are unknown, so it can't be allowed permanently. */
  elsewhere: string | null;
};

/** Returns the commands that the requested run would start. `folder` is the task's own folder. */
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
  const isAgain = toolCallInput(request, messages)?.reinstall === true && runs.length > 0 && !project.runs.includes(install);
  return { runs: [...(isAgain ? [{ text: install, starts: project.installs }] : []), ...runs], elsewhere: null };
}

/** Answers a request with one label for one question. All other questions get no answer. */
export const singleChoiceAnswers = ({ questions }: QuestionRequest, question: number, label: string): string[][] =>
  questions.map((_, index) => (index === question ? [label] : []));
