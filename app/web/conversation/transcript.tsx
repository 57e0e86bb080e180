/*
 * Shows one chat as a scrolling list and keeps the scroll position steady as it grows at either
 * end. Stored messages become timeline rows, and the streaming answer, feedback, drafts and retry
 * notice are inserted among them. Two hooks share the scroll container: one loads earlier pages
 * near the top and restores the position, and the other uses that same load function to page back
 * to a linked message. The position has to be noted before content is added above it, which is why
 * each scroll event records it.
 */
import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useAutoScroll } from "../chat/auto-scroll.tsx";
import { MarkdownMessage } from "../chat/markdown/markdown-text.tsx";
import { useNow } from "../foundation/use-now.ts";
import { Button, CircleAlert, Spinner } from "../ui/index.ts";
import { AnswerFeedback } from "./answer-feedback-prompt.tsx";
import { DraftBar } from "./change-rows.tsx";
import type { ChatControls } from "./chat-controls.ts";
import { type Chat, type ChatStore, type ChatStreamState, newStream } from "./chat-store.ts";
import { ChatRow } from "./entry-rows.tsx";
import { createOpenSteps, OpenSteps } from "./expanded-steps.ts";
import { buildTimeline, isRequest, type TimelineRow, turnApps, turnEnds } from "./timeline.ts";
import { RunningTools, ThinkingRow } from "./tool-call-rows.tsx";
import { isQuestion } from "./use-sending.ts";

/**
 * Distance in px from the top at which earlier messages start to load, before the person reaches
 * the edge. It is also the spare height used to decide whether the panel is full enough.
 */
const NEAR_TOP = 600;
/**
 * Time in ms for which a linked message stays ringed.
 */
const RING_TIME = 2_500;

type Props = {
  store: ChatStore;
  chatId: number;
  chat: Chat;
  controls: ChatControls;
  /**
   * Sequence of the message to jump to, or null if no message is linked.
   */
  focusSequence: number | null;
};

/**
 * Messages of one chat. Scrolls with new content while the person is at the end, and preserves the scroll position while earlier messages
 * load.
 */
export function Transcript({ store, chatId, chat, controls, focusSequence }: Props) {
  const { scroller, content, toEnd, followIfAtEnd } = useAutoScroll();
  const { revision } = chat;
  // The initializer runs once per mount, and the provider below hands the same object to all rows,
  // so the expanded state outlives a row that is removed and added again.
  const [openSteps] = useState(createOpenSteps);
  const { working, outputOf, changes } = controls;
  // The callback doesn't read revision. It is a dependency so that the messages are read again
  // when the revision changes, even if chat is still the same object.
  const messages = useMemo(() => store.messagesOf(chat), [store, chat, revision]);
  const rows = useMemo(
    () => buildTimeline(messages, chat.compactions, { outputOf, isProposed: (sequence) => changes.discardable.has(sequence) }),
    [messages, chat, outputOf, changes.discardable],
  );
  const ends = useMemo(() => turnEnds(messages, working), [messages, working]);
  const apps = useMemo(() => turnApps(messages, ends), [messages, ends]);
  const latestEnd = ends.at(-1);
  // Sequence of the oldest loaded message, or 0 if there is none. A change tells both hooks that
  // another page has arrived.
  const first = messages[0]?.sequence ?? 0;

  const earlier = useEarlierMessages({ store, chatId, chat, scroller, first });
  useFocusedMessage({ scroller, sequence: focusSequence, messages, loadEarlier: earlier.load, first, followIfAtEnd });
  // Scroll to the end when the person sends a message.
  const last = messages.at(-1);
  // Null unless the newest message was written by the current user, so messages from other people
  // don't pull the view down.
  const mine = last?.author.type === "user" && last.author.id === controls.userId ? last.sequence : null;
  // Starts with the current value, so that opening a chat that ends with one's own message doesn't
  // count as sending.
  const sent = useRef(mine);
  useEffect(() => {
    // Scrolls once per new message: going from 8 to null and then to 11 scrolls at 11, while a
    // repeated 11 does nothing.
    if (mine !== null && mine !== sent.current) toEnd();
    sent.current = mine;
  }, [mine, toEnd]);

  const { stream } = chat;
  const answered = last?.author.type === "agent";
  // Skips actions and other entries, so these can't hide a question that is still open.
  const said = messages.findLast(({ type }) => type === "message" || type === "error");
  const isUnanswered = !working && said !== undefined && isQuestion(said);
  const drawn = rows.map((row, index) => {
    // Only messages and work runs can end a turn. The others get -1, which stands for no sequence.
    const anchor = row.kind === "message" || row.kind === "workRun" ? row.lastSequence : -1;
    const end = ends.includes(anchor) ? (anchor === latestEnd ? "latest" : "earlier") : null;
    return (
      <ChatRow key={row.key} row={row} controls={controls} end={end} isLast={index === rows.length - 1} apps={apps.get(anchor)} />
    );
  });
  // Place the streaming answer before the agent's pending requests: the saved message will appear there, too.
  const saidAt = messages.findLast(({ type }) => type === "message")?.sequence ?? -1;
  // Index after the last row that isn't a request newer than the last message. If rows 3 and 4 of
  // five are such requests, asked is 3, and the streaming answer goes between rows 2 and 3.
  // Without such requests it equals the number of rows, and nothing follows the answer.
  const asked =
    1 + rows.findLastIndex((row) => row.kind !== "message" || !isRequest(row.message) || row.message.sequence < saidAt);
  return (
    <OpenSteps value={openSteps}>
      <div
        ref={scroller}
        data-transcript=""
        className="min-h-0 flex-1 overflow-y-auto px-5 [container-type:size] [mask-image:linear-gradient(transparent,#000_28px)]"
        onScroll={() => {
          // Recorded before loading starts, because the loading notice and the new messages both
          // shift the content.
          earlier.notePlace();
          // Runs for each scroll event near the top. The checks in load turn away repeated calls.
          if (scroller.current!.scrollTop < NEAR_TOP) earlier.load();
        }}
      >
        <div
          ref={content}
          role="log"
          aria-label="Conversation"
          className="mx-auto grid max-w-3xl grid-cols-[minmax(0,1fr)] gap-3.5 pt-4 pb-6 [&_[data-ringed]]:rounded-card [&_[data-ringed]]:ring-2 [&_[data-ringed]]:ring-live [&_[data-ringed]]:ring-offset-4 [&_[data-ringed]]:ring-offset-ground"
        >
          {chat.loadingEarlier && (
            <p role="status" className="flex items-center justify-center gap-2 text-small text-ink-faint">
              <Spinner />
              Loading earlier messages…
            </p>
          )}
          {[
            ...drawn.slice(0, asked),
            <AnswerFeedback key="feedback" chatId={chatId} working={working} answer={answerAt(rows.at(-1), latestEnd)} />,
            <DraftBar key="draft" changes={changes} working={working} />,
            isUnanswered && <Unanswered key="unanswered" onRetry={controls.retry} />,
            working && <Now key="now" stream={stream ?? newStream()} answered={answered} thinkingOpen={controls.thinkingOpen} />,
            ...drawn.slice(asked),
          ]}
        </div>
      </div>
    </OpenSteps>
  );
}

/** Shown after a second, because an answer begins shortly after its question has arrived. */
const Unanswered = ({ onRetry }: { onRetry: () => void }) => (
  <p className="flex animate-[ui-late_0s_1s_backwards] items-center gap-2.5 text-ink-soft">
    <CircleAlert className="size-3.75 flex-none text-ink-faint" />
    <span className="flex-1">This message has no answer.</span>
    <Button size="small" onClick={onRetry}>
      Retry
    </Button>
  </p>
);

type NowProps = { stream: ChatStreamState; answered: boolean; thinkingOpen: boolean };
/** Streaming part of the current answer. */
function Now({ stream, answered, thinkingOpen }: NowProps) {
  // A busy model takes precedence over compaction. "Thinking" appears only while nothing else is
  // there to show: no text, reasoning or tool call, and no agent message at the end of the chat. A
  // reasoningMs of null means that the reasoning is still streaming.
  return (
    <>
      {stream.busyUntil ? <BusyModel until={stream.busyUntil} /> : stream.compacting && <Shimmer>Compacting…</Shimmer>}
      {!stream.busyUntil && !stream.compacting && !answered && !stream.text && !stream.reasoning && !stream.toolCalls.length && (
        <Shimmer>Thinking</Shimmer>
      )}
      {/* Screen readers announce the text once, when the finished message is added to the log, not word by word. */}
      <div aria-live="off" className="grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3.5 empty:hidden">
        {stream.reasoning && (
          <ThinkingRow
            reasoning={stream.reasoning}
            streaming={stream.reasoningMs === null}
            seconds={stream.reasoningMs === null ? null : stream.reasoningMs / 1000}
            defaultOpen={thinkingOpen}
          />
        )}
        {stream.text && <MarkdownMessage text={stream.text} />}
      </div>
      <RunningTools stream={stream} />
    </>
  );
}

/** Returns the last answer if the chat ends with one that has text; null otherwise. */
function answerAt(row: TimelineRow | undefined, end: number | undefined) {
  // The last row must also be the latest end of a turn, so a message in a turn that is still open
  // gets no feedback prompt. Text of only spaces doesn't count as an answer.
  if (row?.kind !== "message" || row.lastSequence !== end || row.message.type !== "message" || !row.message.message.trim())
    return null;
  return { sequence: row.lastSequence, model: row.message.author.id };
}

/** Countdown until the busy model is retried. */
function BusyModel({ until }: { until: number }) {
  // Rounded up, so 400 ms still show as 1 s. When the time has passed, the text changes to
  // "Thinking" and no zero or negative number appears.
  const left = Math.ceil((until - useNow(1_000)) / 1_000);
  return left > 0 ? <Shimmer role="timer">{`The model is busy, going on in ${left} s`}</Shimmer> : <Shimmer>Thinking</Shimmer>;
}

/**
 * Status is announced by screen readers. The countdown uses timer, which is not a live region by
 * default, so its changes aren't read out each second.
 */
const Shimmer = ({ role = "status", children }: { role?: "status" | "timer"; children: string }) => (
  <p role={role} className="flex items-center gap-2.5 text-ink-soft">
    <Spinner className="size-3.5! text-live" />
    {children}
  </p>
);

type EarlierGiven = { store: ChatStore; chatId: number; chat: Chat; scroller: RefObject<HTMLDivElement | null>; first: number };
/**
 * Returns load, which fetches the previous page, and notePlace, which records the position that
 * the layout effect restores afterwards.
 */
function useEarlierMessages({ store, chatId, chat, scroller, first }: EarlierGiven) {
  // A ref and not state, so that setting it doesn't render again and load keeps its identity. The
  // effects that depend on load would otherwise run again.
  const failed = useRef(false);
  const load = useCallback(() => {
    // Does nothing during the pause after a failure, while a page is already loading, or when the
    // start of the chat has been reached.
    if (failed.current || chat.loadingEarlier || !store.hasEarlier(chat)) return;
    store.loadEarlier(chatId).catch(() => {
      // Wait 5 seconds before scrolling up can load again. There is no automatic retry.
      failed.current = true;
      // Ending the pause doesn't trigger a render, so the next attempt comes from a scroll event
      // or from an effect that runs for another reason.
      setTimeout(() => {
        failed.current = false;
      }, 5_000);
    });
  }, [store, chatId, chat]);

  /** The first message on screen and its distance from the top of the window in px. */
  const place = useRef<{ row: Element; top: number } | null>(null);
  // Takes the first message in document order, which is the oldest one rendered. Its top is
  // negative when it lies above the window; only the difference between two measurements matters.
  const notePlace = useCallback(() => {
    const row = scroller.current?.querySelector("[data-message-sequence]");
    place.current = row ? { row, top: row.getBoundingClientRect().top } : null;
  }, [scroller]);
  // Restore the scroll position after earlier messages were added. Not all browsers support scroll anchoring, and none applies it at scroll
  // position 0.
  useLayoutEffect(() => {
    const before = place.current;
    // If the noted row was at 40 px and is at 940 px after a page was added, scrollTop grows by
    // 900 and the row is back where it was. A row that has left the document can't be measured and
    // is skipped. As a layout effect this happens before the browser paints, so no jump is
    // visible.
    if (before?.row.isConnected) scroller.current!.scrollTop += before.row.getBoundingClientRect().top - before.top;
    // Notes the new position at once, because the next change may come without a scroll event in
    // between.
    notePlace();
  }, [first, chat.loadingEarlier, scroller, notePlace]);
  // If the messages don't fill the panel, load earlier ones.
  useEffect(() => {
    const element = scroller.current;
    // A panel of 800 px keeps loading until its content is taller than 1,400 px. Each new page
    // changes first and runs the check again; it ends when load finds nothing earlier.
    if (element && element.scrollHeight <= element.clientHeight + NEAR_TOP) load();
  }, [first, chat.loaded, load, scroller]);
  return { load, notePlace };
}

type FocusGiven = {
  scroller: RefObject<HTMLDivElement | null>;
  sequence: number | null;
  /**
   * Only the length is read, so the element type doesn't matter. A new array makes the effect look
   * for the row again.
   */
  messages: readonly unknown[];
  loadEarlier: () => void;
  first: number;
  followIfAtEnd: () => void;
};
/** Scrolls to the message that a link names, and loads earlier pages until it is there. */
function useFocusedMessage({ scroller, sequence, messages, loadEarlier, first, followIfAtEnd }: FocusGiven) {
  // Remembers the sequence already shown. Without it, each new message would scroll back to the
  // linked one.
  const handled = useRef<number | null>(null);
  useEffect(() => {
    if (sequence === null || handled.current === sequence || !messages.length) return;
    const row = scroller.current?.querySelector<HTMLElement>(`[data-message-sequence="${sequence}"]`);
    if (!row) {
      // Loads only if the wanted message is older than the oldest loaded one. The effect then runs
      // again with the new page. If the sequence lies in the loaded range but has no row, nothing
      // is loaded.
      if (first > sequence) loadEarlier();
      return;
    }
    // Set only once the row has been found, so that the search continues over several pages.
    handled.current = sequence;
    row.scrollIntoView({ block: "center" });
    followIfAtEnd();
    // Written directly to the element. The ring itself is styled by the container's data-ringed
    // classes and disappears when the timer removes the attribute.
    row.dataset.ringed = "";
    setTimeout(() => delete row.dataset.ringed, RING_TIME);
  }, [scroller, sequence, messages, loadEarlier, first, followIfAtEnd]);
}

/** Buttons with the prompts that the agent suggests. */
export function NextPrompts({
  prompts,
  onChoose,
}: {
  /**
   * The label is shown and also serves as the React key, so it must be unique in the list. The
   * prompt is the tooltip and the text passed to onChoose.
   */
  prompts: readonly { label: string; prompt: string }[];
  onChoose: (prompt: string) => void;
}) {
  // Renders nothing for an empty list, so its bottom padding takes up no space.
  if (!prompts.length) return null;
  return (
    <div className="flex flex-wrap gap-1.5 pb-2.5 [@media(max-height:560px)]:hidden">
      {prompts.map(({ label, prompt }) => (
        <Button key={label} size="small" className="max-w-full rounded-pill" title={prompt} onClick={() => onChoose(prompt)}>
          <span className="truncate">{label}</span>
        </Button>
      ))}
    </div>
  );
}
