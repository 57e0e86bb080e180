import { type RefObject, useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import type { ActionRecord, ChatMetadata, Workpiece } from "../../../server-api/index.ts";
import { OutOfTokensDialog } from "../billing/out-of-tokens-dialog.tsx";
import { PlanUsageButton } from "../billing/plan-usage-button.tsx";
import { ChatComposer } from "../chat/composer.tsx";
import type { ComposerProps } from "../chat/composer-props.ts";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, oneOf, type Setting, useSetting } from "../foundation/setting.ts";
import { useNow } from "../foundation/use-now.ts";
import { useStudio } from "../studio/studio-context.tsx";
import { ModelMenu } from "../studio/top-bar.tsx";
import {
  ArrowLeft,
  addToast,
  Button,
  ChevronDown,
  EmptyState,
  IconButton,
  Link,
  MessageCircle,
  MessageCirclePlus,
  Pencil,
  Spinner,
  Trash2,
} from "../ui/index.ts";
import { blockedReason } from "./action-rows.tsx";
import { downloadAttachment } from "./attachments.ts";
import { PendingChanges } from "./change-rows.tsx";
import { type ChatCode, useChatCode } from "./chat-code.ts";
import type { ChatControls } from "./chat-controls.ts";
import { chatDraft, unqueueMessage, useDeletedDrafts } from "./chat-drafts.ts";
import { ChatList, RenameField } from "./chat-list.tsx";
import { AcceptAnyway, AnswerAgain, DeleteChat, UndoAccepted } from "./chat-questions.tsx";
import { type ChatReports, useReports } from "./chat-reports.ts";
import { ChatStore, type DraftEntry } from "./chat-store.ts";
import { type ConsoleLogs, formatConsoleLogs, severityOf } from "./console-logs.ts";
import { notifyDiscarded } from "./discarded-edits.ts";
import { appsMadeSince } from "./proposed-changes.ts";
import { cancelQueuedMessage, messageText, queuedMessage } from "./queued-message.ts";
import { ShareChatDialog } from "./share-chat.tsx";
import { nextPromptSuggestions } from "./timeline.ts";
import { runProgressText } from "./tool-call-labels.ts";
import { NextPrompts, Transcript } from "./transcript.tsx";
import { useChanges } from "./use-changes.ts";
import { canEdit, isEditedSinceQuestion, isQuestion, useSending } from "./use-sending.ts";

const LiveConversation = lazyComponent(() => import("./live-conversation.tsx").then((module) => module.LiveConversation));

type Props = {
  workspaceId: string;
  /** Replaced after each reconnect. */
  overseer: WorkspaceStub;
  selectedChatId: number | null;
  /** What to show if `selectedChatId` is null: the list of chats, or an empty box for a new chat. Null while the chat to open is unknown. */
  place: "all" | "new" | null;
  /** Sequence of the message to scroll to. */
  focusSequence: number | null;
  /** All actions and observations of the workspace's connections; null while loading. */
  actions: readonly ActionRecord[] | null;
  /** Console output of the apps, which can be sent with a message. */
  logs: ConsoleLogs;
  /** Must stay the same array until an app changes. */
  apps: readonly Workpiece[];
  onReport: (reports: ChatReports) => void;
  /** Receives the code changes of the chat on screen. Must be a stable function. */
  onChatCode: (code: ChatCode) => void;
  onNavigateToChat: (chat: number | "all" | "new", options?: { replace?: boolean }) => void;
  onOpenBrimlo: (appId: number) => void;
  /** Receives the code of a running tool call in the chat on screen, complete up to now; null when the call ends. */
  onStreamingCode: (code: string | null) => void;
  /** A tool call may have changed what an app shows. */
  onBrimloPreviewStale: () => void;
  /** A turn ended in the chat on screen in which the agent worked on apps. */
  onAppsWorkedOn: () => void;
  /** Set by this panel: sends a message to the agent of the chat on screen. */
  askAgent: RefObject<(wish: string) => void>;
  /** The agent asks for a check whether an app works. The result is sent with `requestId`. */
  onVerifyAppRequested: (chatId: number, requestId: string, appId: number) => void;
  /** Returns why an app doesn't start with the chat's changes, or null if it starts. */
  findProblem: (chatId: number) => Promise<string | null>;
};

type ChatModelProps = { modelId: string | null; working: boolean; onChange: (id: string) => void };
/** Model menu of the chat. */
function ChatModel({ modelId, working, onChange }: ChatModelProps) {
  const { models } = useStudio();
  if (!models.length) return null;
  const name = models.find(({ id }) => id === modelId)?.name ?? "Choose a model";
  return (
    <ModelMenu
      value={modelId}
      onChange={onChange}
      trigger={
        <Button variant="quiet" className="min-w-0 shrink px-2.5" aria-label={`Model: ${name}`} disabled={working}>
          <span className="truncate">{name}</span>
          <ChevronDown className="size-3.5" />
        </Button>
      }
    />
  );
}

const thinkingShown = defineSetting("showThinkingTraces", oneOf("false", "true"));
const usageShown = defineSetting("showUsage", oneOf("false", "true"));
const useSwitch = (setting: Setting<"false" | "true">) => {
  const [on, set] = useSetting(setting);
  const shown = on === "true";
  return { shown, toggle: () => set(shown ? "false" : "true") };
};

/** The chats of a cloud workspace: the list, or one chat with its message box. Needs a `key` per workspace. */
export function ConversationPanel(props: Props) {
  const { workspaceId, overseer, selectedChatId: chatId, onNavigateToChat: onNavigate, logs } = props;
  const { currentUser } = useAuthenticatedApi();
  // Storage scope for drafts and queued messages. The account id keeps them from the next person who signs in on this computer.
  const keptAs = `${currentUser?.id}/${workspaceId}`;
  const host = useRef(props);
  host.current = props;
  const getWorkspace = useCallback(() => host.current.overseer, []);
  const box = chatDraft(keptAs, chatId);
  const moveToNewChat = useDeletedDrafts(keptAs, chatId);
  const [queued] = useSetting(useMemo(() => queuedMessage(keptAs), [keptAs]));
  /** The chat that this person is deleting. They need no message that it is gone. */
  const removing = useRef<number | null>(null);
  const chatGone = useRef((_id: number, _drafts: DraftEntry[]) => {});
  chatGone.current = (id, drafts) => {
    const shown = id === chatId;
    const hadCode = drafts.some(({ author }) => author.id === currentUser?.id);
    moveToNewChat(id, (hadWords) => {
      if (!shown || id === removing.current) return;
      addToast({
        title: "This conversation is no longer there",
        description:
          [
            hadWords ? "What you were writing is in the message box." : "",
            hadCode ? "The code that you were writing is in a new conversation." : "",
          ]
            .join(" ")
            .trim() || undefined,
        variant: "info",
      });
    });
    if (shown) onNavigate("all", { replace: true });
  };
  const [store] = useState(
    () =>
      new ChatStore(() => ({
        deleted: (id, drafts) => chatGone.current(id, drafts),
        discarded: (entry) => notifyDiscarded(getWorkspace, currentUser?.id, entry),
        code: (id, code) => id === host.current.selectedChatId && host.current.onStreamingCode(code),
        appsChanged: () => host.current.onBrimloPreviewStale(),
        appsWorkedOn: (id) => id === host.current.selectedChatId && host.current.onAppsWorkedOn(),
        verify: (id, requestId, appId) => host.current.onVerifyAppRequested(id, requestId, appId),
      })),
  );
  useEffect(() => store.follow(overseer), [store, overseer]);
  useEffect(() => () => store.close(), [store]);
  const { actions } = props;
  useEffect(() => {
    if (actions) store.showActions(actions);
  }, [store, actions]);
  const version = useSyncExternalStore(store.subscribe, store.version);

  const chat = chatId === null ? null : store.chat(chatId);
  const metadata = chat?.metadata ?? null;
  const working = Boolean(metadata?.activeAgent);
  const revision = chat?.revision;
  const messages = useMemo(() => (chat ? store.messagesOf(chat) : []), [store, chat, revision]);
  const all = useMemo(() => [...store.chats.values()].flatMap((item) => item.metadata ?? []), [store, version]);
  useReports({ store, version, chatId, onReport: props.onReport });
  useChatCode({ store, version, chatId, chat, messages, onChatCode: props.onChatCode });
  const opening = useOpening(store, overseer, chatId, chatGone);

  useEffect(() => {
    if (!queued?.isReturned || !store.listed) return;
    void unqueueMessage(keptAs, store.chats.get(queued.chatId)?.metadata ? queued.chatId : null);
  }, [queued, store.listed]);

  /** The chat that was open before its last message arrived. */
  const followed = useRef<number | null>(null);
  useEffect(() => {
    box.onBegun = (id) => {
      followed.current = id;
      onNavigate(id);
    };
    return () => {
      box.onBegun = undefined;
    };
  });
  const sending = useSending({ keptAs, store, overseer, chatId, messages, box });

  const changes = useChanges({ overseer, chatId, chat, messages, findProblem: props.findProblem });
  const [deleting, setDeleting] = useState<ChatMetadata | null>(null);
  const [sharing, setSharing] = useState<ChatMetadata | null>(null);
  const [undoing, setUndoing] = useState<number | null>(null);
  /** Titles of the apps that regenerating the answer would delete; null closes the dialog. */
  const [regenerating, setRegenerating] = useState<string | null>(null);
  const composerFrame = useRef<HTMLFieldSetElement>(null);
  const focusBox = () => composerFrame.current?.querySelector("textarea")?.focus();
  const lostByEditing = sending.editing === null ? null : appsMadeSince(messages, sending.editing);

  const thinking = useSwitch(thinkingShown);
  const usage = useSwitch(usageShown);
  const [outOfTokens, setOutOfTokens] = useState(false);
  const [live, setLive] = useState(false);
  const last = messages.at(-1);
  const limitAt = last?.type === "error" && last.code === "usage_limit" ? last.sequence : null;
  const isAsker = messages.findLast(isQuestion)?.author.id === currentUser?.id;
  // Show the usage limit dialog only to the person who sent the prompt, and only when the error arrives, not when an old chat is opened.
  useEffect(() => {
    if (limitAt !== null && followed.current === chatId && isAsker) setOutOfTokens(true);
    if (followed.current !== chatId) followed.current = chat?.loaded ? chatId : null;
  }, [limitAt, chatId, chat?.loaded, isAsker]);

  const { apps } = props;
  const userId = currentUser?.id;
  const now = useRef({ messages, sending, changes });
  now.current = { messages, sending, changes };
  const { discardable, trailing, undoable, drafts } = changes;
  const isEdited = isEditedSinceQuestion(messages);
  const controls = useMemo<ChatControls>(
    () => ({
      userId,
      working,
      thinkingOpen: thinking.shown,
      thought: chat?.thought ?? new Map(),
      outputOf: ({ output }) =>
        typeof output === "object" && output ? apps.find(({ id }) => id === output.brimloId)?.output : undefined,
      appOf: (id) => apps.find((app) => app.id === id),
      workspace: getWorkspace,
      changes: {
        discardable,
        trailing,
        undoable,
        drafts,
        // These actions remove the button that was clicked, so move the focus to the message box.
        discardFrom: async (sequence) => {
          const isDone = await now.current.changes.discardFrom(sequence);
          if (isDone) focusBox();
          return isDone;
        },
        saveDraft: () => {
          now.current.changes.saveDraft();
          focusBox();
        },
        discardDraft: () => {
          now.current.changes.discardDraft();
          focusBox();
        },
        askUndo: (sequence) => {
          const entry = now.current.messages.find((item) => item.sequence === sequence);
          // Needs no confirmation: the Undo button of the new entry restores the data.
          if (entry?.type === "merge" && entry.entries) void now.current.changes.undo(sequence);
          else setUndoing(sequence);
        },
      },
      canEdit: (entry) => canEdit(entry, now.current.messages, userId),
      edit: (entry) => {
        void now.current.sending.edit(entry);
        focusBox();
      },
      regenerate: isEdited
        ? null
        : () => {
            const { messages, sending } = now.current;
            const made = appsMadeSince(messages, messages.findLast(isQuestion)?.sequence ?? 0);
            if (made) setRegenerating(made);
            else void sending.regenerate();
          },
      retry: () => void now.current.sending.retry(),
      showUsageLimit: () => setOutOfTokens(true),
      openApp: (id) => host.current.onOpenBrimlo(id),
      download: (attachment) => void downloadAttachment(getWorkspace(), host.current.selectedChatId ?? 0, attachment),
    }),
    [userId, working, thinking.shown, chat, apps, getWorkspace, discardable, trailing, undoable, drafts, isEdited],
  );

  const time = useNow(working ? 1_000 : null);
  const entries = useSyncExternalStore(logs.subscribe, logs.get);
  const banner =
    chatId === null ? null : queued && !queued.isReturned ? (
      <Banner onCancel={queued.isTried ? undefined : () => cancelQueuedMessage(keptAs)}>
        {queued.isTried ? "Checking whether it arrived: " : "Waiting to send when the connection is back: "}
        {`“${messageText(queued)}”`}
      </Banner>
    ) : sending.editing !== null ? (
      <Banner onCancel={sending.cancelEditing}>
        Editing an earlier message. Sending replaces it and everything after it
        {lostByEditing && `, and deletes ${lostByEditing} with its data`}.
      </Banner>
    ) : null;
  const blocked = blockedReason(messages);
  const composer: ComposerProps = {
    getWorkspace,
    message: box,
    onSend: sending.send,
    blockedReason: blocked,
    modelId: sending.modelId,
    newChat: chatId === null,
    agent: working
      ? {
          progress: runProgressText(messages, time) ?? undefined,
          stop: () => void sending.stop(),
          isStopping: sending.isStopping,
        }
      : null,
    mode: sending.mode,
    thinking,
    usage,
    consoleLogs:
      chatId !== null && entries.length > 0
        ? {
            count: entries.length,
            preview: formatConsoleLogs(entries),
            severity: severityOf(entries),
            take: logs.take,
            discard: logs.clear,
          }
        : null,
    onStartLive: () => setLive(true),
    footerStart: <ChatModel modelId={sending.modelId} working={working} onChange={sending.chooseModel} />,
    footerEnd: <PlanUsageButton isAgentActive={working} spent={metadata?.totalTokens} />,
    banner: (
      <>
        {changes.waits && (
          // On low windows, show only the request that blocks the agent.
          <div className={blocked ? "[@media(max-height:640px)]:hidden" : undefined}>
            <PendingChanges
              overseer={overseer}
              chatId={chatId}
              apps={apps.filter(({ id }) => metadata?.changedApps?.includes(id)).map(({ title }) => title)}
              changes={changes}
              working={working}
              onDecided={focusBox}
            />
          </div>
        )}
        {banner}
      </>
    ),
  };
  const say = (message: string) =>
    // `sending.say` has already shown the error.
    void sending.say(message).catch(() => {});
  useEffect(() => {
    props.askAgent.current = say;
  });
  const prompts = working ? [] : nextPromptSuggestions(messages);

  return (
    <section aria-label="Chat" className="flex h-full min-w-0 flex-col">
      {props.place === "new" ? (
        <>
          <ChatHead title="New conversation" onBack={() => onNavigate("all")} />
          <div className="flex-1" />
        </>
      ) : chatId === null || !chat ? (
        <div className="mx-auto flex min-h-0 w-full max-w-3xl flex-1 flex-col px-5 pt-2">
          <ChatList
            chats={store.listed && props.place ? all : null}
            failed={store.listFailed}
            showUsage={usage.shown}
            onRetry={() => void store.loadList()}
            onSelect={(id) => onNavigate(id)}
            onRename={(id, title) => void store.rename(id, title)}
            onShare={setSharing}
            onDelete={setDeleting}
          />
        </div>
      ) : (
        <>
          {metadata && (
            <ChatHead
              title={metadata.title}
              onBack={() => onNavigate("all")}
              controls={{
                begin: () => onNavigate("new"),
                rename: (title) => void store.rename(chatId, title),
                share: () => setSharing(metadata),
                remove: () => setDeleting(metadata),
              }}
            />
          )}
          {opening.failure ? (
            <EmptyState
              icon={<MessageCircle />}
              className="flex-1"
              title={opening.failure}
              actionLabel="Try again"
              onAction={opening.again}
            />
          ) : !chat.loaded ? (
            <div role="status" className="flex flex-1 items-center justify-center gap-2 text-ink-soft">
              <Spinner />
              Loading conversation…
            </div>
          ) : (
            <Transcript
              key={chatId}
              store={store}
              chatId={chatId}
              chat={chat}
              controls={controls}
              focusSequence={props.focusSequence}
            />
          )}
        </>
      )}
      {(chatId !== null || props.place) && (
        <div className="mx-auto w-full max-w-200 flex-none px-5 pb-3">
          <NextPrompts prompts={prompts} onChoose={say} />
          <fieldset
            aria-label="Write to the agent"
            className="min-w-0"
            ref={composerFrame}
            onKeyDown={(event) => {
              if (event.key === "Escape" && sending.editing !== null && !event.defaultPrevented) sending.cancelEditing();
            }}
          >
            <ChatComposer key={chatId ?? "new"} {...composer} />
          </fieldset>
          {usage.shown && metadata && (
            <p className="pt-1.5 text-center text-small text-ink-faint">
              {[
                metadata.totalTokens !== undefined && `${metadata.totalTokens.toLocaleString()} tokens`,
                metadata.totalCost !== undefined && `$${metadata.totalCost.toFixed(4)}`,
              ]
                .filter(Boolean)
                .join(" · ")}
            </p>
          )}
        </div>
      )}
      <DeleteChat
        overseer={overseer}
        chat={deleting}
        apps={deleting ? apps.filter(({ chatId }) => chatId === deleting.id).map(({ title }) => title) : []}
        onRemove={(id) => {
          removing.current = id;
        }}
        onClose={() => setDeleting(null)}
      />
      {sharing && (
        <ShareChatDialog overseer={overseer} workspaceId={workspaceId} chat={sharing} onClose={() => setSharing(null)} />
      )}
      <UndoAccepted
        workspaceId={workspaceId}
        overseer={overseer}
        messages={messages}
        sequence={undoing}
        onUndo={changes.undo}
        onClose={() => setUndoing(null)}
      />
      <AnswerAgain
        overseer={overseer}
        chatId={chatId}
        messages={messages}
        apps={regenerating}
        onAnswer={sending.regenerate}
        onClose={() => setRegenerating(null)}
      />
      <AcceptAnyway changes={changes} onAskAgent={say} />
      {live && (
        <LiveConversation
          messages={messages}
          streaming={chat?.stream?.text ?? ""}
          working={working}
          sending={sending}
          onClose={() => setLive(false)}
        />
      )}
      <OutOfTokensDialog open={outOfTokens} onClose={() => setOutOfTokens(false)} onRetry={() => void sending.retry()} />
    </section>
  );
}

/** Loads the chat on screen. Returns an error message if that fails. */
function useOpening(
  store: ChatStore,
  overseer: WorkspaceStub,
  chatId: number | null,
  gone: RefObject<(id: number, drafts: DraftEntry[]) => void>,
) {
  const [failure, setFailure] = useState<string | null>(null);
  const [tries, setTries] = useState(0);
  useEffect(() => {
    if (chatId === null) return;
    let over = false;
    setFailure(null);
    store.open(chatId).catch((error) => {
      // After a connection error, the next session loads the chat again.
      if (over || isConnectionError(error)) return;
      console.error("Failed to load chat history:", error);
      if (!store.listed || store.chats.get(chatId)?.metadata)
        setFailure(friendlyErrorMessage(error, "This chat couldn’t be loaded."));
      else gone.current(chatId, []);
    });
    return () => {
      over = true;
    };
  }, [store, chatId, overseer, tries]);
  return { failure, again: () => setTries(tries + 1) };
}

function Banner({ onCancel, children }: { onCancel?: () => void; children: React.ReactNode }) {
  return (
    <div role="status" className="flex items-start gap-2 px-4 pt-3 text-small text-ink-soft">
      <p className="line-clamp-2 min-w-0 flex-1">{children}</p>
      {onCancel && (
        <Button size="small" variant="quiet" className="-my-1" onClick={onCancel}>
          Cancel
        </Button>
      )}
    </div>
  );
}

type HeadProps = {
  title?: string;
  onBack: () => void;
  /** Buttons for an existing chat. Undefined for a new one. */
  controls?: { begin: () => void; rename: (title: string) => void; share: () => void; remove: () => void };
};
function ChatHead({ title: given, onBack, controls }: HeadProps) {
  const [editing, setEditing] = useState(false);
  const title = given || "Chat";
  const onHover = "opacity-0 group-hover:opacity-100 focus-visible:opacity-100";
  return (
    <header className="group mx-auto flex h-12 w-full max-w-200 flex-none items-center gap-1 px-3.5">
      <IconButton label="Back to conversations" size="small" onClick={onBack}>
        <ArrowLeft />
      </IconButton>
      {editing ? (
        <RenameField
          title={title}
          onDone={(next) => {
            setEditing(false);
            if (next && next !== given) controls?.rename(next);
          }}
        />
      ) : (
        <h2 className="truncate font-medium">{title}</h2>
      )}
      {controls && !editing && (
        <>
          <IconButton label="New conversation" size="small" onClick={controls.begin}>
            <MessageCirclePlus />
          </IconButton>
          <span className="flex-1" />
          <IconButton label="Rename chat" size="small" className={onHover} onClick={() => setEditing(true)}>
            <Pencil />
          </IconButton>
          <IconButton label="Share a copy" size="small" className={onHover} onClick={controls.share}>
            <Link />
          </IconButton>
          <IconButton label="Delete chat" size="small" className={onHover} onClick={controls.remove}>
            <Trash2 />
          </IconButton>
        </>
      )}
    </header>
  );
}
