/**
 * What a person is about to have made: their message with its files, and where it is to run. It is theirs and not a page's:
 * every page that starts tasks shows it, until it is sent or cleared.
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

/** Whoever signs in next must not find it. */
const account = () => signedInAccount() ?? "";

type Around = { api: AccountStub; modelId: string | null };
/** As it is now: uploads and connections ask for these later, and the session may be another one by then. */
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
    /** What the person chose for the wish in hand: it ends only with that. */
    meant: {} as Partial<Choices>,
    choose(choice: Partial<Choices>) {
      Object.assign(task.meant, choice);
      task.fit(choice);
    },
    /** For what follows from something else than the person's choice. */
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
/** Opens again what nobody chose for the wish in hand. */
const openChoices = (task: NewTaskDraft): Choices => ({ ...nothingChosen(), page: task.chosen.page, ...task.meant });
/** A folder that came back with its words is not meant for others that take their place. */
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
  // Not while a page is being drawn.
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

/** What is chosen for the words or files that are there; a page that finds neither begins with what the person chose for them. */
export function useChoices(task: NewTaskDraft): Choices {
  useState(() => {
    if (isUntouched(task)) task.chosen = openChoices(task);
  });
  return useSyncExternalStore(watch, () => task.chosen);
}

/** The one that is being written, or a new one. */
export function useNewTaskDraft(now: Around): NewTaskDraft {
  around = now;
  return useSyncExternalStore(watch, () => {
    if (inHand?.account === account()) return inHand;
    keep();
    return takeInHand(keptTask(account()));
  });
}

/** In a window that has just opened: goes on with what one left that is gone, and answers the page that it belongs to. */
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
/** The task has the words, which the page still shows for a moment. */
export function setInTask(isThere: boolean) {
  isInTask = isThere;
  if (isThere) keep();
}

/** The words outlast their page, also in the middle of being sent. */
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
/** For what stands around the message box: a task on this computer has no use for some of it. */
export function tellWhetherItRunsHere(here: boolean) {
  runsHere = here;
  tellWatchers();
}
export const useRunsHere = () => useSyncExternalStore(watch, () => runsHere);
