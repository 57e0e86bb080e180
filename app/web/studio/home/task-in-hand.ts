/**
 * What a person is about to have made: their message with its files, and where it is to run. It is theirs and not a page's:
 * every page that starts tasks shows it, until it is sent or cleared.
 */
import { useSyncExternalStore } from "react";
import { isRecord } from "../../../common/is-record.ts";
import { lostFilesNotice, namesInTray } from "../../chat/lost-files.ts";
import { createMessage, ownWords } from "../../chat/message.ts";
import { taskDestination } from "../../chat/task-attachments.ts";
import { LOGO_SPACER } from "../../chat/tokens.ts";
import { workspaceFiles } from "../../chat/use-attachment-tray.ts";
import { looksLikePasswordMessage } from "../../foundation/secrets/password-in-message.ts";
import { containsPrivateKey } from "../../foundation/secrets/private-keys.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { getSessionToken } from "../../foundation/session/token-store.ts";
import { localStore } from "../../foundation/storage.ts";
import { addToast } from "../../ui/index.ts";
import { createNewWorkspace } from "./new-workspace.ts";
import type { TaskPlace } from "./task-place.ts";

const STORAGE_KEY = "velmo:task-in-hand";
/** Whoever signs in next must not find it. */
const account = () => getSessionToken()?.split(":")[0] ?? "";

type Around = { api: AccountStub; modelId: string | null };

function begin(first: Around) {
  // Uploads and connections ask for these later, and the session may be another one by then.
  let around = first;
  const held = createNewWorkspace();
  const workspace = { get: () => held.get(around.api), release: held.release };
  const toCloud = workspaceFiles(workspace.get, () => around.modelId);
  const toThisComputer = taskDestination({
    say: (notice) => notice && addToast({ title: notice, variant: "info" }),
    isNew: true,
  });
  return {
    account: account(),
    message: createMessage(toCloud),
    workspace,
    toCloud,
    toThisComputer,
    /** What the person chose for it, as far as they did. */
    chosen: { place: null as TaskPlace | null, projectId: null as string | null },
    follow(now: Around) {
      around = now;
    },
  };
}
type TaskInHand = ReturnType<typeof begin>;

let inHand: TaskInHand | null = null;
let isWithEngine = false;
/** The engine has the words, which the page still shows until it has answered. */
export function setWithEngine(isThere: boolean) {
  isWithEngine = isThere;
}

/** What was chosen for words or files that are there already; with neither, everything is open again. */
export function choicesSoFar(task: TaskInHand) {
  const untouched = !ownWords(task.message).text.trim() && !task.message.tray.get().length;
  if (untouched) task.chosen = { place: null, projectId: null };
  return task.chosen;
}

/** The one that is being written, or a new one. */
export function taskInHand(around: Around): TaskInHand {
  if (inHand?.account !== account()) {
    inHand?.message.tray.close();
    inHand?.workspace.release();
    inHand = begin(around);
    const { text, files } = takeWords(inHand.account);
    if (text) inHand.message.set({ draft: { text, tokens: [] } });
    const title = lostFilesNotice(files);
    // Not while a page is being drawn.
    if (title) queueMicrotask(() => addToast({ title, variant: "info" }, { timeout: 0 }));
  }
  inHand.follow(around);
  return inHand;
}

/** The words outlast a reload, also in the middle of being sent; what nobody should find on a disk doesn't. */
function keepWords() {
  if (!inHand || isWithEngine) return;
  const text = ownWords(inHand.message).text.replaceAll(LOGO_SPACER, "");
  const files = namesInTray(inHand.message.tray);
  if (!(text.trim() || files.length) || containsPrivateKey(text) || looksLikePasswordMessage(text)) return;
  localStore.set(STORAGE_KEY, JSON.stringify({ account: inHand.account, text, files }));
}
function takeWords(owner: string): { text?: string; files?: unknown } {
  const kept = localStore.read(STORAGE_KEY);
  localStore.remove(STORAGE_KEY);
  return isRecord(kept) && kept.account === owner && typeof kept.text === "string" ? kept : {};
}
globalThis.window?.addEventListener("pagehide", keepWords);

let runsHere = false;
const watchers = new Set<() => void>();
/** For what stands around the message box: a task on this computer has no use for some of it. */
export function tellWhetherItRunsHere(here: boolean) {
  runsHere = here;
  for (const watcher of watchers) watcher();
}
function watch(watcher: () => void) {
  watchers.add(watcher);
  return () => void watchers.delete(watcher);
}
export const useRunsHere = () => useSyncExternalStore(watch, () => runsHere);
