/*
 * Turns the state of the chat on screen into the props of its message composer. `useComposerProps`
 * keeps no state of its own: it reads the console log store and a clock, takes the rest from its
 * caller, and hands most callbacks on unchanged. Sending, stopping and model choice therefore run
 * in `sending`, and accepting or discarding code runs in `changes`. `ChatModel` fills the footer,
 * while `Banner` carries the notices about a queued or edited message.
 */
import { useSyncExternalStore } from "react";
import type { ChatMessage, ChatMetadata } from "../../../server-api/index.ts";
import { PlanUsageButton } from "../billing/plan-usage-button.tsx";
import type { ComposerProps } from "../chat/composer-props.ts";
import type { MessageDraft } from "../chat/message-draft.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useNow } from "../foundation/use-now.ts";
import { useStudio } from "../studio/studio-context.tsx";
import { ModelMenu } from "../studio/top-bar.tsx";
import { Button, ChevronDown } from "../ui/index.ts";
import { blockedReason } from "./action-rows.tsx";
import { PendingChanges } from "./change-rows.tsx";
import { formatConsoleLogs, severityOf } from "./console-logs.ts";
import type { PanelProps } from "./panel-props.ts";
import { appsMadeSince } from "./proposed-changes.ts";
import { cancelQueuedMessage, messageText, type QueuedMessage } from "./queued-message.ts";
import { runProgressText } from "./tool-call-labels.ts";
import type { ChatChanges } from "./use-changes.ts";
import type { Sending } from "./use-sending.ts";

type Given = Pick<ComposerProps, "thinking" | "usage" | "onStartLive"> & {
  /** Storage scope: account and workspace. */
  keptAs: string;
  props: PanelProps;
  getWorkspace: () => WorkspaceStub;
  /** Message draft of the chat on screen. */
  box: MessageDraft;
  /**
   * Nothing here compares its chat with the one on screen, so that match is up to the caller.
   */
  queued: QueuedMessage | null;
  metadata: ChatMetadata | null;
  working: boolean;
  messages: readonly ChatMessage[];
  /**
   * `sending.editing` is a sequence within `messages`, so both must describe the same chat.
   */
  sending: Sending;
  changes: ChatChanges;
  /** Moves the focus to the message box. */
  focusBox: () => void;
};

/** Returns the props of the message composer, with the banners above its text. */
export function useComposerProps(given: Given): ComposerProps {
  const { keptAs, props, getWorkspace, box, queued, metadata, working, messages, sending, changes, focusBox } = given;
  const { thinking, usage, onStartLive } = given;
  const { overseer, selectedChatId: chatId, logs, apps } = props;
  // Compares with null because a sequence is a number, and 0 would be falsy. `editing` also turns
  // null while the edited message is being sent, which removes the banner and its Cancel button.
  const lostByEditing = sending.editing === null ? null : appsMadeSince(messages, sending.editing);
  // Only the progress text of a working agent reads `time`, so an idle chat passes no interval.
  const time = useNow(working ? 1_000 : null);
  // `get` must return the same array until the logs change, because React compares snapshots by
  // identity and would otherwise keep rendering.
  const entries = useSyncExternalStore(logs.subscribe, logs.get);
  // Shows one notice at most, and a queued message goes before an edit. With `isReturned` set and
  // `editing` at 12, the first case is skipped and the edit notice appears. Once `isTried` is set,
  // Cancel is left out, since the message may already have arrived.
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
  // Pending changes have their own condition, so they can appear above the queue or edit notice.
  // Without metadata, the list of changed apps is empty.
  return {
    getWorkspace,
    message: box,
    onSend: sending.send,
    blockedReason: blocked,
    modelId: sending.modelId,
    newChat: chatId === null,
    agent: working
      ? {
          progress: runProgressText(messages, time) ?? undefined,
          // The promise can be dropped because `stop` catches a failed request and shows it in a
          // toast.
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
    onStartLive,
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
}

type ChatModelProps = { modelId: string | null; working: boolean; onChange: (id: string) => void };
/** Model menu of the chat. */
function ChatModel({ modelId, working, onChange }: ChatModelProps) {
  const { models } = useStudio();
  if (!models.length) return null;
  // The id can be missing from `models`, for instance when the running agent uses a model that is
  // no longer offered. The button then shows the fallback text, while the menu still receives the
  // id.
  const name = models.find(({ id }) => id === modelId)?.name ?? "Choose a model";
  // Disabled during a run because the active agent's model takes precedence in `sending.modelId`,
  // so another choice wouldn't show.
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

function Banner({ onCancel, children }: { onCancel?: () => void; children: React.ReactNode }) {
  // Long message text is cut after two lines. Cancel sits outside that paragraph, so it isn't cut
  // off with the text.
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
