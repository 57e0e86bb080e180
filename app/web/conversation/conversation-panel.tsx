/*
 * Wires one workspace's chat store to the hooks and views of the chat side. `useChatStore`
 * supplies the store and a version; the panel derives the open chat and its messages from them and
 * hands these to hooks for sending, changes, controls and the composer. Their results flow down as
 * props, while callbacks come back either as store calls or as state that opens a dialog.
 * `useBegunChat` and `useUsageLimit` share the ref `followed`, which tells an error that has just
 * arrived from one in an old chat.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { ChatMessage, ChatMetadata } from "../../../server-api/index.ts";
import { OutOfTokensDialog } from "../billing/out-of-tokens-dialog.tsx";
import { ChatComposer } from "../chat/composer.tsx";
import type { MessageDraft } from "../chat/message-draft.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { defineSetting, oneOf, type Setting, useSetting } from "../foundation/setting.ts";
import {
  ArrowLeft,
  EmptyState,
  IconButton,
  Link,
  MessageCircle,
  MessageCirclePlus,
  Pencil,
  Spinner,
  Trash2,
} from "../ui/index.ts";
import { useChatCode } from "./chat-code.ts";
import { chatDraft, unqueueMessage } from "./chat-drafts.ts";
import { ChatList, RenameField } from "./chat-list.tsx";
import { AcceptAnyway, AnswerAgain, DeleteChat, UndoAccepted } from "./chat-questions.tsx";
import { useReports } from "./chat-reports.ts";
import type { Chat, ChatStore } from "./chat-store.ts";
import type { PanelProps } from "./panel-props.ts";
import { queuedMessage } from "./queued-message.ts";
import { ShareChatDialog } from "./share-chat.tsx";
import { nextPromptSuggestions } from "./timeline.ts";
import { NextPrompts, Transcript } from "./transcript.tsx";
import { useChanges } from "./use-changes.ts";
import { useChatControls } from "./use-chat-controls.ts";
import { useChatStore, useOpening } from "./use-chat-store.ts";
import { useComposerProps } from "./use-composer-props.tsx";
import { isQuestion, type Sending, useSending } from "./use-sending.ts";

/**
 * Loaded through a dynamic import, and rendered only while `live` is true.
 */
const LiveConversation = lazyComponent(() => import("./live-conversation.tsx").then((module) => module.LiveConversation));

const thinkingShown = defineSetting("showThinkingTraces", oneOf("false", "true"));
const usageShown = defineSetting("showUsage", oneOf("false", "true"));
/**
 * The settings store strings, not booleans, so this converts in both directions: "true" gives
 * `shown: true`, and `toggle` then writes "false". `toggle` works from the value of the render
 * that created it.
 */
const useSwitch = (setting: Setting<"false" | "true">) => {
  const [on, set] = useSetting(setting);
  const shown = on === "true";
  return { shown, toggle: () => set(shown ? "false" : "true") };
};

/** The chats of a cloud workspace: the list, or one chat with its message box. Needs a `key` per workspace. */
export function ConversationPanel(props: PanelProps) {
  const { workspaceId, overseer, selectedChatId: chatId, onNavigateToChat: onNavigate, apps } = props;
  const { currentUser } = useAuthenticatedApi();
  const userId = currentUser?.id;
  // Storage scope for drafts and queued messages. The account id keeps them from the next person who signs in on this computer.
  const keptAs = `${userId}/${workspaceId}`;
  // Holds the props of the latest render, so that callbacks with a fixed identity can still read
  // current values.
  const host = useRef(props);
  host.current = props;
  // Keeps one identity for the life of the panel but returns the current `overseer`. Effects that
  // list it as a dependency would run again after each render if it were created inline.
  const getWorkspace = useCallback(() => host.current.overseer, []);
  const box = chatDraft(keptAs, chatId);
  const { store, version, chatGone, removing } = useChatStore({ keptAs, userId, props, host, getWorkspace });

  // A chat entry can exist before its metadata or messages have arrived. That is why `metadata`
  // may be null here, and why the view below checks `chat.loaded` separately.
  const chat = chatId === null ? null : store.chat(chatId);
  const metadata = chat?.metadata ?? null;
  const working = Boolean(metadata?.activeAgent);
  const revision = chat?.revision;
  // `revision` isn't read in the callback. The store changes a chat in place, so the object alone
  // wouldn't tell React that the messages must be computed again. `version` has the same role for
  // the list below.
  const messages = useMemo(() => (chat ? store.messagesOf(chat) : []), [store, chat, revision]);
  // Chats without metadata are dropped: `?? []` makes `flatMap` add nothing for them.
  const all = useMemo(() => [...store.chats.values()].flatMap((item) => item.metadata ?? []), [store, version]);
  useReports({ store, version, chatId, onReport: props.onReport });
  useChatCode({ store, version, chatId, chat, messages, onChatCode: props.onChatCode });
  const opening = useOpening(store, overseer, chatId, chatGone);

  const queued = useQueuedMessage(keptAs, store);
  const followed = useBegunChat(box, onNavigate);
  const sending = useSending({ keptAs, store, overseer, chatId, messages, box });

  const changes = useChanges({ overseer, chatId, chat, messages, findProblem: props.findProblem });
  // Each dialog state holds the dialog's subject, and null means closed. Keeping the metadata
  // itself lets the dialog show the chat it was opened for, whichever chat is selected.
  const [deleting, setDeleting] = useState<ChatMetadata | null>(null);
  const [sharing, setSharing] = useState<ChatMetadata | null>(null);
  // The sequence number of a message. 0 is a valid sequence, so test it against null, not for
  // truthiness.
  const [undoing, setUndoing] = useState<number | null>(null);
  /** Titles of the apps that regenerating the answer would delete; null closes the dialog. */
  const [regenerating, setRegenerating] = useState<string | null>(null);
  const composerFrame = useRef<HTMLFieldSetElement>(null);
  // Looks up the textarea at the time of the call, because the composer is keyed by chat and
  // replaced when another chat opens. Does nothing while no composer is rendered.
  const focusBox = () => composerFrame.current?.querySelector("textarea")?.focus();

  const thinking = useSwitch(thinkingShown);
  const usage = useSwitch(usageShown);
  const [live, setLive] = useState(false);
  const [outOfTokens, setOutOfTokens] = useUsageLimit({ followed, chatId, chat, messages, userId });

  // The actions for the messages in the transcript. `askUndo` and `askRegenerate` only open a
  // question; the work starts from that dialog's own callback.
  const controls = useChatControls({
    userId,
    working,
    thinkingOpen: thinking.shown,
    chat,
    messages,
    apps,
    sending,
    changes,
    host,
    getWorkspace,
    focusBox,
    askUndo: setUndoing,
    askRegenerate: setRegenerating,
    // Opens the dialog directly, without the conditions that `useUsageLimit` checks for an
    // arriving error.
    showUsageLimit: () => setOutOfTokens(true),
  });

  const composer = useComposerProps({
    keptAs,
    props,
    getWorkspace,
    box,
    queued,
    metadata,
    working,
    messages,
    sending,
    changes,
    thinking,
    usage,
    focusBox,
    onStartLive: () => setLive(true),
  });
  // One function for the suggested prompts, the question about accepting anyway, and the panel's
  // host.
  const say = useAskAgent(props.askAgent, sending);
  // No suggestions are offered while the agent works, even if the messages contain some.
  const prompts = working ? [] : nextPromptSuggestions(messages);

  // The view depends on `place` first: "new" shows an empty conversation, otherwise a null
  // `chatId` shows the list, and an id shows that chat. The list gets null instead of an empty
  // array until it is loaded and `place` is set, so "not known yet" differs from "no chats". The
  // message box needs an open chat or a `place`. Transcript and composer are keyed by chat, so
  // their local state isn't carried from one chat to another.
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
              // Key events bubble up from the composer. If something inside has already handled
              // Escape and prevented the default, the edit is kept.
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
          // A ref shared with `useChatStore`, so that noting the id takes effect at once and
          // causes no render.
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

/** Returns the message that waits for the connection, if any. Moves it to a message box when the server has returned it. */
function useQueuedMessage(keptAs: string, store: ChatStore) {
  // The memo keeps the same setting object between renders until the storage scope changes.
  const [queued] = useSetting(useMemo(() => queuedMessage(keptAs), [keptAs]));
  useEffect(() => {
    // Waits for the chat list, since before that a missing chat can't be told from one that isn't
    // loaded yet. If the message was for chat 5 and chat 5 has metadata, it goes back to that box;
    // otherwise null is passed instead of the id.
    if (!queued?.isReturned || !store.listed) return;
    void unqueueMessage(keptAs, store.chats.get(queued.chatId)?.metadata ? queued.chatId : null);
  }, [queued, store.listed]);
  return queued;
}

/** Opens a new chat when its first message was sent. `useUsageLimit` reads and updates the returned ref. */
function useBegunChat(box: MessageDraft, onNavigate: PanelProps["onNavigateToChat"]) {
  /** The chat that was open before its last message arrived. */
  const followed = useRef<number | null>(null);
  // Has no dependency list on purpose: it runs after each render, so the box calls the latest
  // `onNavigate`, and a change of `box` moves the handler along.
  useEffect(() => {
    box.onBegun = (id) => {
      // Must be set before navigating. When the panel then renders with the new id, say 12,
      // `followed` is already 12, so a usage limit error in answer to the first message counts as
      // new.
      followed.current = id;
      onNavigate(id);
    };
    // Clears the handler on the box it was set on, also when the next render uses another box.
    return () => {
      box.onBegun = undefined;
    };
  });
  return followed;
}

type Limited = {
  followed: RefObject<number | null>;
  chatId: number | null;
  chat: Chat | null;
  messages: readonly ChatMessage[];
  userId: string | undefined;
};
/** Returns whether the usage limit dialog is open, and a function to open or close it. */
function useUsageLimit({ followed, chatId, chat, messages, userId }: Limited) {
  const [outOfTokens, setOutOfTokens] = useState(false);
  const last = messages.at(-1);
  // A sequence number instead of a boolean, so that a second limit error, at a later sequence,
  // runs the effect again. An error that is no longer the last message gives null.
  const limitAt = last?.type === "error" && last.code === "usage_limit" ? last.sequence : null;
  // The latest question decides who asked, which matters when several people write in one chat.
  const isAsker = messages.findLast(isQuestion)?.author.id === userId;
  // Show the usage limit dialog only to the person who sent the prompt, and only when the error arrives, not when an old chat is opened.
  useEffect(() => {
    if (limitAt !== null && followed.current === chatId && isAsker) setOutOfTokens(true);
    // Comes after the check above, and that order matters. Open old chat 4 that ends with a limit
    // error: `followed` isn't 4 yet, so no dialog appears, and it becomes 4 once the chat is
    // loaded. The next limit error finds 4 and opens the dialog. Until the chat is loaded the ref
    // stays null, so loaded history never counts as arriving.
    if (followed.current !== chatId) followed.current = chat?.loaded ? chatId : null;
  }, [limitAt, chatId, chat?.loaded, isAsker]);
  return [outOfTokens, setOutOfTokens] as const;
}

/** Returns a function that sends a text to the agent, and exposes it to the panel's host. */
function useAskAgent(askAgent: PanelProps["askAgent"], sending: Sending) {
  const say = (message: string) =>
    // `sending.say` has already shown the error.
    void sending.say(message).catch(() => {});
  // Runs after each render, so the host calls a `say` that uses the current `sending`.
  useEffect(() => {
    askAgent.current = say;
  });
  return say;
}

type HeadProps = {
  title?: string;
  onBack: () => void;
  /** Buttons for an existing chat. Undefined for a new one. */
  controls?: { begin: () => void; rename: (title: string) => void; share: () => void; remove: () => void };
};
function ChatHead({ title: given, onBack, controls }: HeadProps) {
  const [editing, setEditing] = useState(false);
  // An empty title also falls back to "Chat", hence `||` and not `??`.
  const title = given || "Chat";
  // The buttons are made transparent, not removed, so they keep their space and can be reached
  // with the keyboard. Focus makes them visible.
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
            // Compared with the given title, not with the fallback. An empty result or the title
            // that the chat already has sends no rename.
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
