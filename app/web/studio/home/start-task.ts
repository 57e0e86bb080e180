/** Starts a task from a finished message. If that fails, the draft stays and the person sees the reason. */

import { referencesOf } from "../../chat/cloud-attachments.ts";
import type { Outgoing } from "../../chat/composer-props.ts";
import { type Copying, copyAttachments } from "../../chat/copy-attachments.ts";
import { partsOf } from "../../chat/task-attachments.ts";
import { LocalEngineError, requireLocalBridge } from "../../engine/engine-client.ts";
import { messageLengthError } from "../../engine/message-length.ts";
import { startLocalTask } from "../../engine/start-local-task.ts";
import { sha256 } from "../../foundation/base64.ts";
import { isDesktop } from "../../foundation/desktop.ts";
import { friendlyErrorMessage } from "../../foundation/errors.ts";
import type { AgentMode } from "../../foundation/limits.ts";
import { type WorkspaceStub, withNewWorkspace } from "../../foundation/open-workspace.ts";
import { confirmPasswordInMessage } from "../../foundation/secrets/password-in-message.ts";
import { connection } from "../../foundation/session/connection.ts";
import { callWithRetry, MAX_WAIT_MS } from "../../foundation/session/retry-call.ts";
import { messageLimitDetail } from "../../foundation/session/server-errors.ts";
import { addToast } from "../../ui/index.ts";
import { moveTaskToProject } from "../projects.ts";
import { applyKindInstruction, withInstructionHere } from "./kind-request.ts";
import type { StudioKind } from "./kinds.ts";
import { type NewTaskDraft, setInTask } from "./new-task-draft.ts";
import type { TaskPlace } from "./task-place.ts";

const NOT_STARTED = "Could not start the task";

function fail(title: string, description?: string): never {
  addToast({ title, description, variant: "error" });
  throw new Error(title);
}

type CloudStart = {
  kind: StudioKind | undefined;
  task: NewTaskDraft;
  /** Null lets the server choose. */
  mode: AgentMode | null;
  projectId: string | null;
  /** Named agent that the task runs as. */
  agentId: string | null;
  modelForMessage: () => Promise<string | null>;
};

/** Creates the first chat in the new workspace. Rejects after it has shown the error to the person. */
export async function startInCloud(request: Outgoing, { kind, task, mode, projectId, agentId, modelForMessage }: CloudStart) {
  const { message, capsules, formats } = request;
  const attachments = request.attachments.length ? referencesOf(request.attachments) : null;
  /** The message needs the draft's workspace, which has its uploaded files and connections. */
  const isBound = attachments !== null || Boolean(capsules?.length);
  const sent =
    typeof message === "string" ? applyKindInstruction(kind, message, capsules, formats) : { text: message, capsules, formats };
  try {
    if (connection.get().connectionLost) throw new Error("The connection was lost.");
    const modelId = request.modelId ?? (await modelForMessage());
    // The same request has the same key, also after a reload: the server then returns the task that it has already started.
    const hashes = request.attachments.map((file) => "hash" in file && file.hash);
    const content = JSON.stringify([task.key, sent.text, sent.formats, mode, agentId, hashes]);
    const key = await sha256(new TextEncoder().encode(content));
    const begin = (workspace: WorkspaceStub) =>
      Promise.all([
        workspace.newChat(sent.text, modelId, sent.capsules, attachments, sent.formats, mode, agentId, key),
        workspace.getMetadata(),
      ]);
    const workspaceKey = isBound ? task.key : key;
    const [chat, { id }] = await callWithRetry((api) => withNewWorkspace(api, workspaceKey, begin), MAX_WAIT_MS);
    setInTask(true);
    if (projectId) moveTaskToProject(id, projectId);
    return { id, chat };
  } catch (error) {
    console.error("Failed to start task:", error);
    return fail(
      isDesktop() ? NOT_STARTED : "Failed to create workspace",
      messageLimitDetail(error) ?? (friendlyErrorMessage(error, "") || undefined),
    );
  } finally {
    setInTask(false);
  }
}

/** "asking": the person must answer a question about the folder. "starting": the local engine is starting. */
export type StartStep = "asking" | "starting" | null;

type LocalStart = {
  kind: StudioKind | undefined;
  /** Folder of the task. If it is missing, a new folder is created. */
  dir: string | undefined;
  /** Receives the new folder, so that a retry uses it again. */
  onFolder: (place: TaskPlace) => void;
  onStep: (step: StartStep) => void;
  copying: Copying;
};

/** New folder whose task hasn't started yet. The next attempt uses it without asking, although it already contains the attached files. */
let folderOfFailedStart: string | null = null;

/** Starts a task on this computer and returns its id. Rejects if it failed or the person cancelled. The error has then been shown. */
export async function startOnThisComputer(request: Outgoing, { kind, dir, onFolder, onStep, copying }: LocalStart) {
  const { message, capsules } = request;
  if (typeof message !== "string" || capsules?.length) {
    return fail(
      "Tasks on this computer take text, pictures and files",
      "Leave out commands and connections, or switch to Cloud.",
    );
  }
  const text = withInstructionHere(kind, message);
  // Check the length before a folder is created.
  const tooLong = messageLengthError(text, partsOf(request.attachments));
  if (tooLong) return fail(NOT_STARTED, tooLong);
  if (!confirmPasswordInMessage(message)) throw new Error("The person took the message back.");
  let folder: string | null = dir ?? null;
  if (!dir) folder = folderOfFailedStart = await makeFolder(message);
  else if (dir !== folderOfFailedStart) {
    onStep("asking");
    folder = await confirmFolder(dir).finally(() => onStep(null));
  }
  if (!folder) throw new Error("No folder was chosen for the task.");
  if (folder !== dir) onFolder({ kind: "local", dir: folder });

  onStep("starting");
  try {
    const parts = await copyAttachments(folder, request.attachments, { ...copying, isAttached: false });
    const id = await startLocalTask(folder, text, parts, () => setInTask(true));
    folderOfFailedStart = null;
    return id;
  } catch (error) {
    if (copying.signal.aborted) throw error;
    console.error("Failed to start local task:", error);
    return fail(NOT_STARTED, error instanceof LocalEngineError ? error.message : undefined);
  } finally {
    setInTask(false);
    onStep(null);
  }
}

/** Confirms the use of a folder. The shell asks the person if the folder isn't empty. Returns null if they refuse. */
async function confirmFolder(dir: string): Promise<string | null> {
  const bridge = requireLocalBridge();
  // An older shell has no such question.
  if (!bridge.confirmFolder) return dir;
  const answer = await bridge.confirmFolder(dir);
  return answer.ok ? answer.dir || dir : null;
}

function makeFolder(text: string): Promise<string | null> {
  const bridge = requireLocalBridge();
  return bridge.newTaskFolder ? bridge.newTaskFolder(text) : bridge.pickFolder();
}
