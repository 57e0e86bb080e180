/**
 * Draft of a new task: message, files, and where the task will run. All pages that start tasks share this draft, until it is sent or
 * cleared.
 */
import { useState, useSyncExternalStore } from "react";
import { loadAgentMode } from "../../chat/agent-modes.ts";
import { createMessageDraft, ownWords } from "../../chat/message-draft.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import { lostFilesNotice, namesInTray } from "../../chat/unsent-attachments.ts";
import { workspaceFiles } from "../../chat/use-attachment-tray.ts";
import { getLocalBridge, hasLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { openWindow } from "../../foundation/desktop.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { signedInAccount } from "../../foundation/session/token-store.ts";
import { addToast } from "../../ui/index.ts";
import { readStudioProjects } from "../projects.ts";
import { type Choices, type KeptTask, keepTask, keptTask, leftTask } from "./new-task-recovery.ts";
import { createNewWorkspace } from "./new-workspace.ts";
import { initialTaskPlace } from "./task-place.ts";

/** Drafts belong to the account, so that the next person who signs in can't see them. */
const account = () => signedInAccount() ?? "";

type Around = { api: AccountStub; modelId: string | null };
/** Current session and model. Stored in a variable, because uploads and connections read them later, when the session may have changed. */
let around: Around;

function begin(kept: KeptTask | null) {
  const held = createNewWorkspace();
  const workspace = { get: () => held.get(around.api), release: held.release };
  const toCloud = workspaceFiles(workspace.get, () => around.modelId);
  const toThisComputer = taskDestination({
    say: (notice) => notice && addToast({ title: notice, variant: "info" }),
    isNew: true,
  });
  const message = createMessageDraft(toCloud);
  if (kept) message.set({ draft: { text: kept.text, tokens: [] } });
  message.subscribe(keep);
  message.tray.subscribe(keep);
  const task = {
    id: crypto.randomUUID(),
    account: account(),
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
  if (kept) openChoicesForOtherWords(task, kept.text);
  return task;
}
export type NewTaskDraft = ReturnType<typeof begin>;
const nothingChosen = (): Choices => ({
  place: initialTaskPlace(undefined, hasLocalBridge()),
  projectId: null,
  mode: loadAgentMode(),
  page: "/",
});
/** Returns the default choices, overridden by the person's explicit ones. */
const openChoices = (task: NewTaskDraft): Choices => ({ ...nothingChosen(), page: task.chosen.page, ...task.meant });
/**
 * A restored draft includes its folder. If the person replaces the restored text completely, that folder no longer applies, so reset it.
 */
function openChoicesForOtherWords(task: NewTaskDraft, before: string) {
  const stop = task.message.subscribe(() => {
    const { text } = ownWords(task.message);
    const goesOn = text.startsWith(before.slice(0, 3)) || text.endsWith(before.slice(-3));
    before = text;
    if (goesOn) return;
    stop();
    task.fit(openChoices(task));
  });
}
const isUntouched = ({ message }: NewTaskDraft) => !ownWords(message).text.trim() && !message.tray.get().length;

let inHand: NewTaskDraft | null = null;
function takeInHand(kept: KeptTask | null): NewTaskDraft {
  inHand?.message.tray.close();
  inHand?.workspace.release();
  inHand = begin(kept);
  // Deferred, because this function runs during a React render, where toasts can't be added.
  if (kept) queueMicrotask(() => void tellWhatIsGone(kept));
  return inHand;
}
async function tellWhatIsGone({ files, chosen: { place } }: KeptTask) {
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
    if (isUntouched(task)) task.chosen = openChoices(task);
  });
  return useSyncExternalStore(watch, () => task.chosen);
}

/** Returns the current draft, or creates one. */
export function useNewTaskDraft(now: Around): NewTaskDraft {
  around = now;
  return useSyncExternalStore(watch, () => {
    if (inHand?.account === account()) return inHand;
    keep();
    return takeInHand(keptTask(account()));
  });
}

/**
 * Restores the draft of a closed window when a new window opens. Returns the path of the page where it was written. Null if nothing was
 * restored or that page no longer exists.
 */
export async function goOnWithLeftTask(): Promise<string | null> {
  const before = inHand;
  const left = before && (await leftTask(before.account));
  if (!left || inHand !== before || !isUntouched(before) || Object.keys(before.meant).length) return null;
  left.goOn();
  takeInHand(left.task);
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
  if (!inHand) return;
  const { account, message, chosen } = inHand;
  const { text } = ownWords(message);
  keepTask(account, isInTask ? { text: "", files: [], chosen } : { text, files: namesInTray(message.tray), chosen });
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
export function tellWhetherItRunsHere(here: boolean) {
  runsHere = here;
  tellWatchers();
}
export const useRunsHere = () => useSyncExternalStore(watch, () => runsHere);
