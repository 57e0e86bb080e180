import { useParams } from "@tanstack/react-router";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { localTaskTitle } from "../../../common/local-task-title.ts";
import { copyAttachments } from "../../chat/copy-attachments.ts";
import { FOLDER_GONE } from "../../engine/engine-client.ts";
import type { LocalMessagePart } from "../../engine/engine-records.ts";
import { baseName, samePath } from "../../engine/paths.ts";
import { noteTaskSeen } from "../../engine/task-badges.ts";
import { filesVersionOf } from "../../engine/use-local-folder-state.ts";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { notifyTaskFinished } from "../../foundation/notify-finished.ts";
import { PAGE_MIN_WIDTH, useOwnPanelWidth } from "../../studio/panel-layout.ts";
import { StudioTopBar } from "../../studio/top-bar.tsx";
import { addToast, Button, IconButton, Laptop, PanelResizeHandle, PanelRight } from "../../ui/index.ts";
import { collectEditedFiles } from "../edited-files.ts";
import { useFastOpen } from "../fast-open/use-fast-open.ts";
import { useRetriedPush } from "../git/git-commands.ts";
import { GitHubSignInCard } from "../github/github-sign-in-card.tsx";
import { isGithubRemote } from "../github/needs-github.ts";
import { useGitHubSignInAssist } from "../github/use-sign-in-assist.ts";
import { MIN_TASK_PANEL_WIDTH } from "../panel/panel-width.ts";
import { usePreviewRestore } from "../panel/preview-restore.ts";
import { TaskSidePanel } from "../panel/task-side-panel.tsx";
import { SiteStatusLine, useFolderSite } from "../publish/publish-site-button.tsx";
import { useRemotePreviewState } from "../remote-preview.ts";
import { showError } from "../show-error.ts";
import { deriveTaskStatus, type TaskStatus } from "../task-status.ts";
import { TaskStatusPill } from "../task-status-mark.tsx";
import { isReminder, sentText } from "../timeline.ts";
import { countChanges } from "../tool-call-labels.ts";
import { useLocalTask } from "../use-local-task.ts";
import { type LocalWorkspace, useLocalWorkspace } from "../use-local-workspace.ts";
import { isForOtherTask } from "./requests.ts";
import { TaskComposer } from "./task-composer.tsx";
import { dropSentDraft, taskComposerState } from "./task-view-state.ts";
import { Transcript } from "./transcript.tsx";
import { type ServerQuestions, useServerQuestions } from "./use-server-questions.ts";
import { useTaskPanel } from "./use-task-panel.ts";

/** Page at `/local/$id`. */
export function LocalTaskRoute() {
  const { id } = useParams({ from: "/local/$id" });
  // Outside the keyed component, so that open questions stay when the person switches to another task.
  const asksOfShell = useServerQuestions();
  return <LocalTaskPage key={id} id={id} asksOfShell={asksOfShell} />;
}

/** Page of a local task: the chat, and a side panel with the results. */
function LocalTaskPage({ id, asksOfShell }: { id: string; asksOfShell: ServerQuestions }) {
  const task = useLocalTask(id);
  const workspace = useLocalWorkspace();
  useRetriedPush(workspace.state);
  const box = taskComposerState(id);
  const { phase, session, chat } = task;
  const { messages } = chat;
  const asks = chat.permissions.length + chat.questions.length > 0 || asksOfShell.cards.some((card) => !isForOtherTask(card, id));
  const folder = session?.directory ?? null;
  const busy = chat.status !== "idle";
  const deleted = phase.kind === "unavailable" && phase.deleted;
  const title = deleted ? "Deleted task" : localTaskTitle(chat.title);
  const status = useMemo(() => deriveTaskStatus(chat), [chat.messages, chat.status, chat.error]);
  useDocumentTitle(title);
  const isShown = session !== null;
  const asked = messages.findLastIndex((message) => message.info.role === "user" && !isReminder(message));
  useEffect(() => {
    if (!isShown) return;
    noteTaskSeen(id);
    dropSentDraft(id, sentText(messages[asked]?.parts ?? []));
  }, [id, isShown]);
  useEffect(() => {
    if (deleted) box.write(() => "");
  }, [deleted, box]);
  useFinishedNotice(title, status);
  usePreviewRestore(id, useRemotePreviewState());

  const offer = workspace.state?.resume;
  const awaitsNetwork = status === "failed" && offer?.sessionId === id && offer.auto && !offer.sent;

  const panel = useTaskPanel({ id, folder, busy, state: workspace.state });
  useOwnPanelWidth(panel.open, PAGE_MIN_WIDTH + MIN_TASK_PANEL_WIDTH);
  const { edits, onServer } = useMemo(() => countChanges(messages), [messages]);
  // Depends on the number of finished edits, not on `messages`, which change with each streamed word.
  const editedFiles = useMemo(() => collectEditedFiles(messages), [edits]);
  const justEdited = useMemo(() => collectEditedFiles(messages.slice(asked + 1)), [edits, asked]);

  const [takenBack, setTakenBack] = useState(0);
  const refreshKey = edits + takenBack;
  const site = useFolderSite({ folder: folder ?? "", workspace }, `${refreshKey} ${filesVersionOf(workspace.state)}`, busy);

  const [sentAt, setSentAt] = useState<number | null>(null);
  const follow = useRef(() => {});
  const { send: sendToEngine, stop } = task;
  const send = useCallback(
    async (text: string, parts: LocalMessagePart[] = []) => {
      setSentAt(Date.now());
      follow.current();
      await sendToEngine(text, parts);
    },
    [sendToEngine],
  );

  const github = useGitHubSignInAssist({
    sessionId: id,
    busy,
    stopped: status === "stopped",
    repoOnGitHub: isOnGitHub(workspace, folder),
    send: (text) => send(text).catch((error) => showError("Could not send", error)),
    onFallback: (title) => void addToast({ title, variant: "error" }),
  });

  const fastOpen = useFastOpen({ id, busy, messages });
  const { takeBack: takeFromEngine } = task;
  const { row } = panel;
  const takeBack = useCallback(
    (messageId: string) => {
      takeFromEngine(messageId).then(
        ({ text, files }) => {
          box.insert(text);
          if (files.length) void box.tray.addFiles(files);
          // Finds no message box if another task is shown by now.
          row.current?.querySelector<HTMLElement>("form textarea[aria-label=Message]")?.focus();
        },
        (error) => showError("Could not take it back", error),
      );
    },
    [takeFromEngine, box, row],
  );

  return (
    <div
      ref={row}
      className={`h-full min-w-0 overflow-hidden ${panel.over ? "grid grid-cols-1 grid-rows-[auto_minmax(0,1fr)]" : "flex"}`}
    >
      <div className={panel.over ? "contents" : "flex min-w-75 flex-1 flex-col"}>
        <StudioTopBar
          left={
            // On narrow windows, the folder is hidden first and the title last.
            <div className="flex h-6 min-w-0 flex-wrap items-center gap-x-2.5 gap-y-4 overflow-hidden max-sm:flex-[99_1_9rem]">
              <div className="flex h-6 max-w-full min-w-0 items-center gap-2.5">
                <h1 className="truncate" title={title}>
                  {title}
                </h1>
                {(phase.kind === "ready" || task.stopping) && (
                  <TaskStatusPill
                    status={status}
                    waits={busy && asks ? "you" : awaitsNetwork ? "the connection" : null}
                    stopping={task.stopping}
                  />
                )}
              </div>
              {folder && <FolderChip dir={folder} workspace={workspace} />}
            </div>
          }
          ownPanel
          right={
            <IconButton
              label={panel.open ? "Hide the panel" : "Show the panel"}
              size="small"
              aria-pressed={panel.open}
              disabled={!session}
              onClick={panel.toggle}
            >
              <PanelRight />
            </IconButton>
          }
        />
        <div className={`flex min-h-0 flex-1 flex-col ${panel.over ? "invisible col-start-1 row-start-2" : ""}`}>
          <Transcript
            id={id}
            task={task}
            workspace={workspace}
            asksOfShell={asksOfShell}
            status={status}
            awaitsNetwork={awaitsNetwork}
            send={send}
            sentAt={sentAt}
            follow={follow}
            fastOpen={fastOpen}
            onOpenChange={session ? panel.showChange : null}
            takeBack={takeBack}
            signIn={
              github.card && (
                <GitHubSignInCard
                  state={github.card}
                  onCancel={github.cancel}
                  onDismiss={github.dismiss}
                  onAgain={github.again}
                  onRetry={github.retry}
                />
              )
            }
          />
          {!deleted && (
            // Same width as the transcript, which reserves space for a scroll bar.
            <div className="-mt-2 flex-none overflow-hidden pt-2 [scrollbar-gutter:stable_both-edges]">
              <div className="mx-auto w-full max-w-[804px] px-4 pb-3">
                {panel.showApp && (
                  <div className="flex min-h-7 items-center gap-2 px-2 pb-2 text-small text-ink-soft">
                    <span className="size-1.5 flex-none rounded-full bg-good" aria-hidden="true" />
                    <p className="min-w-0 flex-1">The app is running.</p>
                    <Button size="small" onClick={panel.showApp}>
                      Show the app
                    </Button>
                  </div>
                )}
                <SiteStatusLine site={site} />
                <TaskComposer
                  box={box}
                  disabled={phase.kind !== "ready"}
                  busy={busy}
                  onSend={async (text, attachments, copying) => {
                    if (!attachments.length && (await fastOpen.tryFastOpen(text))) return follow.current();
                    try {
                      const parts = await copyAttachments(folder ?? "", attachments, { ...copying, isAttached: true });
                      github.message(text);
                      await send(text, parts);
                    } catch (error) {
                      // The page already shows the missing folder and what to do about it.
                      const isShown = copying.signal.aborted || (error as Error).message === FOLDER_GONE;
                      if (!isShown) showError("Could not send", error);
                      throw error;
                    }
                  }}
                  onStop={() => void stop().catch((error) => showError("Could not stop", error))}
                />
              </div>
            </div>
          )}
        </div>
      </div>
      {panel.open && session && (
        <>
          {!panel.over && <PanelResizeHandle label="Resize the panel" {...panel.handle} />}
          <div
            className={panel.over ? "col-start-1 row-start-2 min-w-0 border-t border-line" : "min-w-0 flex-none"}
            style={panel.over ? undefined : { width: panel.width }}
          >
            <TaskSidePanel
              sessionId={id}
              folder={session.directory}
              workspace={workspace}
              refreshKey={refreshKey}
              onFilesChanged={() => setTakenBack((count) => count + 1)}
              site={site}
              toolChanges={editedFiles}
              latestToolChanges={justEdited}
              workedOnServer={onServer}
              todos={chat.todos}
              task={status}
              working={busy}
              folderGone={phase.kind === "unavailable" && phase.folderGone === true}
              onTab={panel.onTab}
              {...panel.asked}
            />
          </div>
        </>
      )}
    </div>
  );
}

/** The task's folder. A click opens it in the file manager. */
function FolderChip({ dir, workspace: { state, act } }: { dir: string; workspace: LocalWorkspace }) {
  return (
    <button
      type="button"
      className="flex h-6 max-w-max min-w-0 flex-[1_1_72px] items-center gap-1.5 text-small text-ink-soft enabled:hover:text-ink"
      title={dir}
      aria-label={`Show the folder ${baseName(dir)}`}
      disabled={!state?.folder?.exists || !samePath(state.folder.dir, dir)}
      onClick={() => void act({ type: "folder:reveal" })}
    >
      <Laptop className="size-3.5 flex-none" />
      <span className="truncate">{baseName(dir)}</span>
    </button>
  );
}

function isOnGitHub({ state }: LocalWorkspace, folder: string | null): boolean {
  const git = state && samePath(state.folder?.dir, folder) ? state.git : null;
  return Boolean(git?.ok && git.repo && git.remotes.some(({ url }) => isGithubRemote(url)));
}

/** Notifies the person when a running task ends. Tasks that had already ended don't notify. */
function useFinishedNotice(title: string, status: TaskStatus) {
  const before = useRef(status);
  const shown = useRef(title);
  shown.current = title;
  useEffect(() => {
    const was = before.current;
    before.current = status;
    if (was !== "running" || status === "running" || status === "pending") return;
    notifyTaskFinished(shown.current, status).catch(() => {});
  }, [status]);
}
