/**
 * Draft of a new task: message, files, and where the task will run. All pages that start tasks share this draft, until it is sent or
 * cleared.
 */
import { useState, useSyncExternalStore } from "react";
import { loadAgentMode } from "../../chat/agent-modes.ts";
import { createMessageDraft, draftWithoutFormat, type MessageDraft } from "../../chat/message-draft.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import { lostFilesNotice, namesInTray } from "../../chat/unsent-attachments.ts";
import { workspaceFiles } from "../../chat/workspace-files.ts";
import { getLocalBridge, hasLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { openWindow } from "../../foundation/desktop.ts";
import { newWorkspace, type WorkspaceStub, withNewWorkspace } from "../../foundation/open-workspace.ts";
import { callWithRetry } from "../../foundation/session/retry-call.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { signedInAccount } from "../../foundation/session/token-store.ts";
import { addToast } from "../../ui/index.ts";
import { readStudioProjects } from "../projects.ts";
import { type Choices, findLeftDraft, keepTask, keptTask, type StoredDraft } from "./new-task-recovery.ts";
import { initialTaskPlace } from "./task-place.ts";

/** Drafts belong to the account, so that the next person who signs in can't see them. */
const account = () => signedInAccount() ?? "";

/** Current session. Stored in a variable, because connections read it later, when it may have changed. */
let session: AccountStub;

function createDraft(kept: StoredDraft | null) {
  let opened: { api: AccountStub; stub: WorkspaceStub } | null = null;
  /** The draft's workspace, for its connections. Created on first use. Uploads open the same workspace by its key. */
  const workspace = {
    get() {
      if (opened?.api !== session) opened = { api: session, stub: newWorkspace(session, task.key) };
      return opened.stub;
    },
    release() {
      opened?.stub[Symbol.dispose]();
      opened = null;
    },
  };
  const toCloud = workspaceFiles(
    () => {
      const { key } = task;
      return (work) => callWithRetry((api) => withNewWorkspace(api, key, work));
    },
    () => message.modelId,
  );
  const toThisComputer = taskDestination({ say: (notice) => notice && addToast({ title: notice, variant: "info" }) });
  const message: MessageDraft = createMessageDraft(toCloud);
  if (kept) message.set({ draft: { text: kept.text, tokens: [] } });
  message.subscribe(keep);
  message.tray.subscribe(keep);
  const task = {
    id: crypto.randomUUID(),
    account: account(),
    /** Idempotency key, stored with the draft. An empty draft gets a new key, because the next text is another task. */
    key: kept?.key ?? crypto.randomUUID(),
    message,
    workspace,
    toCloud,
    toThisComputer,
    chosen: kept?.chosen ?? nothingChosen(),
    /** Choices that the person made explicitly for this draft. They last until the task is sent. */
    meant: {} as Partial<Choices>,
    choose(choice: Partial<Choices>) {
      Object.assign(task.meant, choice);
      task.fit(choice);
    },
    /** Applies a choice that the person didn't make explicitly, for example because the output format requires the cloud. */
    fit(choice: Partial<Choices>) {
      task.chosen = { ...task.chosen, ...choice };
      keep();
      tellWatchers();
    },
  };
  if (kept) resetChoicesForNewText(task, kept.text);
  return task;
}
export type NewTaskDraft = ReturnType<typeof createDraft>;
const nothingChosen = (): Choices => ({
  place: initialTaskPlace(undefined, hasLocalBridge()),
  projectId: null,
  mode: loadAgentMode(),
  page: "/",
});
/** Returns the default choices, overridden by the person's explicit ones. */
const defaultChoices = (task: NewTaskDraft): Choices => ({ ...nothingChosen(), page: task.chosen.page, ...task.meant });
/**
 * A restored draft includes its folder. If the person replaces the restored text completely, that folder no longer applies, so reset it.
 */
function resetChoicesForNewText(task: NewTaskDraft, before: string) {
  const stop = task.message.subscribe(() => {
    const { text } = draftWithoutFormat(task.message);
    const goesOn = text.startsWith(before.slice(0, 3)) || text.endsWith(before.slice(-3));
    before = text;
    if (goesOn) return;
    stop();
    task.fit(defaultChoices(task));
  });
}
const isUntouched = ({ message }: NewTaskDraft) => !draftWithoutFormat(message).text.trim() && !message.tray.get().length;

let currentDraft: NewTaskDraft | null = null;
function replaceDraft(kept: StoredDraft | null): NewTaskDraft {
  currentDraft?.workspace.release();
  currentDraft = createDraft(kept);
  // Deferred, because this function runs during a React render, where toasts can't be added.
  if (kept) queueMicrotask(() => void notifyMissingFiles(kept));
  return currentDraft;
}
async function notifyMissingFiles({ files, chosen: { place } }: StoredDraft) {
  const title = lostFilesNotice(files);
  if (title) addToast({ title, variant: "info" }, { timeout: 0 });
  if (place.kind !== "local" || !place.dir) return;
  const known = await getLocalBridge()?.folders();
  if (known?.recent.some(({ dir, exists }) => dir === place.dir && !exists)) {
    addToast(
      {
        title: `The folder ${baseName(place.dir)} was moved or deleted`,
        description: "Choose another for this task.",
        variant: "info",
      },
      { timeout: 0 },
    );
  }
}

/** Returns the draft's choices. If the draft is empty when a page opens, only explicit choices are kept. */
export function useChoices(task: NewTaskDraft): Choices {
  useState(() => {
    if (isUntouched(task)) task.chosen = defaultChoices(task);
  });
  return useSyncExternalStore(watch, () => task.chosen);
}

/** Returns the current draft, or creates one. */
export function useNewTaskDraft(api: AccountStub): NewTaskDraft {
  session = api;
  return useSyncExternalStore(watch, () => {
    if (currentDraft?.account === account()) return currentDraft;
    keep();
    return replaceDraft(keptTask(account()));
  });
}

/**
 * Restores the draft of a closed window when a new window opens. Returns the path of the page where it was written. Null if nothing was
 * restored or that page no longer exists.
 */
export async function restoreLeftDraft(): Promise<string | null> {
  const before = currentDraft;
  const left = before && (await findLeftDraft(before.account));
  if (!left || currentDraft !== before || !isUntouched(before) || Object.keys(before.meant).length) return null;
  left.goOn();
  replaceDraft(left.task);
  tellWatchers();
  if (left.others) {
    const title = "What you wrote in another window is kept, too";
    addToast({ title, variant: "info", action: { label: "Open it", onClick: () => openWindow("/") } }, { timeout: 0 });
  }
  const { page } = left.task.chosen;
  const isGone = page.startsWith("/projects/") && !readStudioProjects().some(({ id }) => page === `/projects/${id}`);
  return isGone ? null : page;
}

let isInTask = false;
/**
 * Call this with true when the new task has received the message, although the message box still shows it. The draft is then no longer
 * persisted.
 */
export function setInTask(isThere: boolean) {
  isInTask = isThere;
  if (isThere) keep();
}

/** Persists the draft, so that it survives closing the page, even while it is being sent. */
function keep() {
  if (!currentDraft) return;
  const { account, message, chosen, workspace } = currentDraft;
  const { text } = draftWithoutFormat(message);
  const draft = isInTask ? { text: "", files: [] } : { text, files: namesInTray(message.tray) };
  if (!draft.text && !draft.files.length) {
    currentDraft.key = crypto.randomUUID();
    workspace.release();
  }
  keepTask(account, { ...draft, chosen, key: currentDraft.key });
}

let runsHere = false;
const watchers = new Set<() => void>();
function tellWatchers() {
  for (const watcher of watchers) watcher();
}
function watch(watcher: () => void) {
  watchers.add(watcher);
  return () => void watchers.delete(watcher);
}
/** Reports whether the task will run on this computer, so that elements outside the message box can adapt. */
export function setRunsHere(here: boolean) {
  runsHere = here;
  tellWatchers();
}
export const useRunsHere = () => useSyncExternalStore(watch, () => runsHere);
