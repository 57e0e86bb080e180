/** What Send does on the home: a finished message becomes a task, or everything stays and the person hears why. */
import type { AttachmentReference, MessageCapsule, MessageFormat, SlashCommandRequest } from "../../../../server-api/index.ts";
import { messageLimitDetail } from "../../chat/agent-modes.ts";
import { type AttachmentStagingStore, messageLengthError } from "../../chat/local-attachments.ts";
import type { WorkspaceStub } from "../../chat/slash-commands.ts";
import type { AgentMode } from "../../foundation/limits.ts";
import { confirmPasswordInMessage } from "../../foundation/password-in-message.ts";
import { LocalEngineError, requireLocalBridge } from "../../task/engine-client.ts";
import { startLocalTask } from "../../task/start-local-task.ts";
import { addToast } from "../../ui/index.ts";
import { moveTaskToProject } from "../projects.ts";
import { applyKindInstruction, withKindInstruction } from "./kind-request.ts";
import type { StudioKind } from "./kinds.ts";
import type { TaskPlace } from "./task-place.ts";

export type Request = {
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  attachments: AttachmentReference[] | null;
  formats: MessageFormat[] | null;
};

const NOT_STARTED = "Could not start the task";

function refuse(title: string, description?: string): never {
  addToast({ title, description, variant: "error" });
  throw new Error(title);
}

type CloudStart = {
  kind: StudioKind | undefined;
  workspace: { get: () => WorkspaceStub; release: () => void };
  staging: AttachmentStagingStore;
  mode: AgentMode;
  projectId: string | null;
};

/** Begins the first chat of the new workspace. Fails when the person has been told why not. */
export async function startInCloud(request: Request, { kind, workspace, staging, mode, projectId }: CloudStart) {
  const { message, modelId, capsules, attachments, formats } = request;
  if (attachments?.some(staging.has)) {
    refuse(
      "Attach the files again",
      "They were added for a task on this computer. Remove them and add them again for the cloud.",
    );
  }
  const sent =
    typeof message === "string" ? applyKindInstruction(kind, message, capsules, formats) : { text: message, capsules, formats };
  try {
    const stub = workspace.get();
    const [chat, { id }] = await Promise.all([
      stub.newChat(sent.text, modelId, sent.capsules, attachments, sent.formats, mode),
      stub.getMetadata(),
    ]);
    workspace.release();
    if (projectId) moveTaskToProject(id, projectId);
    return { id, chat };
  } catch (error) {
    console.error("Failed to start task:", error);
    // What was uploaded or connected is there for the next try.
    if (!attachments?.length && !capsules?.length) workspace.release();
    return refuse(NOT_STARTED, messageLimitDetail(error) ?? undefined);
  }
}

type LocalStart = {
  kind: StudioKind | undefined;
  /** The folder; without one a new folder is made. */
  dir: string | undefined;
  staging: AttachmentStagingStore;
  /** Told of the folder that was made, so that the next try works in it too. */
  onFolder: (place: TaskPlace) => void;
  onStarting: (starting: boolean) => void;
};

/** Starts the engine's task and gives its id. Fails when the person knows why: they were told, or said no themselves. */
export async function startOnThisComputer(request: Request, { kind, dir, staging, onFolder, onStarting }: LocalStart) {
  const { message, capsules } = request;
  const attachments = request.attachments ?? [];
  if (typeof message !== "string" || capsules?.length) {
    return refuse(
      "Tasks on this computer take text, pictures and files",
      "Leave out commands and connections, or switch to Cloud.",
    );
  }
  const parts = staging.parts(attachments);
  if (!parts) {
    return refuse(
      "Attach the files again",
      "They were added for a cloud task. Remove them and add them again for this computer.",
    );
  }
  const text = withKindInstruction(kind, message);
  // Before a folder is made for it.
  const tooLong = messageLengthError(text, parts);
  if (tooLong) return refuse(NOT_STARTED, tooLong);
  if (!confirmPasswordInMessage(message)) throw new Error("The person took the message back.");
  const folder = dir ? await confirmFolder(dir) : await makeFolder(message);
  if (!folder) throw new Error("No folder was chosen for the task.");
  if (folder !== dir) onFolder({ kind: "local", dir: folder });

  onStarting(true);
  try {
    const id = await startLocalTask(folder, text, parts);
    attachments.forEach(staging.discard);
    return id;
  } catch (error) {
    console.error("Failed to start local task:", error);
    return refuse(NOT_STARTED, error instanceof LocalEngineError ? error.message : undefined);
  } finally {
    onStarting(false);
  }
}

/** The shell asks about a folder that holds something already. */
async function confirmFolder(dir: string): Promise<string | null> {
  const bridge = requireLocalBridge();
  // An older shell doesn't ask.
  if (!bridge.confirmFolder) return dir;
  const answer = await bridge.confirmFolder(dir);
  return answer.ok ? answer.dir || dir : null;
}

function makeFolder(text: string): Promise<string | null> {
  const bridge = requireLocalBridge();
  return bridge.newTaskFolder ? bridge.newTaskFolder(text) : bridge.pickFolder();
}
