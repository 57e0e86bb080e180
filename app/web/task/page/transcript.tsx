/*
 * Renders the scrolling chat of a local task, followed by errors, the open request and the current
 * step. `Transcript` turns the messages into turns, places builds among them, and hands every turn
 * either a live view or a constant one for the past. `useRequests` picks one request from three
 * sources and makes its card, `currentStep` words the line under it, and `Replies` provides the
 * actions for replies through a context. Scrolling, fast open and the parent exchange functions
 * and keys through refs, so changing those doesn't cause a render.
 */
import { Link, useNavigate } from "@tanstack/react-router";
import { Fragment, type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { ToLatest, useAutoScroll } from "../../chat/auto-scroll.tsx";
import { RestoreFocus } from "../../chat/restore-focus.tsx";
import { AlreadyAnsweredError, checkEngineStart } from "../../engine/engine-client.ts";
import type { LocalMessagePart, PermissionReply, PermissionRequest } from "../../engine/engine-records.ts";
import { requestTaskPanel } from "../../engine/task-panel-request.ts";
import { useNow } from "../../foundation/use-now.ts";
import { announce, Button, EmptyState, Info, Laptop, Spinner, TriangleAlert } from "../../ui/index.ts";
import { speakableText } from "../../voice/markdown-to-speech.ts";
import { BuildActions } from "../builds/build-actions.tsx";
import { BuildContext, useBuildView, useLocalBuild } from "../builds/folder-build.ts";
import { lastBuildIn, placeBuilds } from "../builds/place-builds.ts";
import type { LocalChatState } from "../chat-state.ts";
import { FastOpenNoteRow } from "../fast-open/fast-open-note.tsx";
import type { FastOpen } from "../fast-open/use-fast-open.ts";
import { showError } from "../show-error.ts";
import type { TaskStatus } from "../task-status.ts";
import { buildTaskTimeline, type ReplyBlock, type TimelineTurn } from "../timeline.ts";
import { findActiveTool, toolProgressLabel } from "../tool-call-labels.ts";
import type { LocalTaskHandle } from "../use-local-task.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { MadeDocuments } from "./made-documents.tsx";
import { AwaitsNetwork, NoticeRow, RetryLink, UnavailableBox } from "./notice-row.tsx";
import { PinnedReplies } from "./reply-bar.tsx";
import { useReplyPins } from "./reply-pins.ts";
import { EngineQuestionCard, PermissionCard, ServerQuestionCard } from "./request-cards.tsx";
import { isForOtherTask, type OpenRequest, permissionCardOf, pickFirstRequest } from "./requests.ts";
import { QuietNotice, type Step, StepLine } from "./step-line.tsx";
import { readScrollPosition } from "./task-view-state.ts";
import { ReplyContext, type TranscriptView, Turn } from "./turn.tsx";
import { useEarlierTurns } from "./use-earlier-turns.ts";
import { useReadAloud } from "./use-read-aloud.ts";
import { useRetryWithSteps } from "./use-retry.ts";
import { useScrollRestoration } from "./use-scroll-restoration.ts";
import type { ServerQuestions } from "./use-server-questions.ts";

type Props = {
  id: string;
  task: LocalTaskHandle;
  workspace: LocalWorkspace;
  asksOfShell: ServerQuestions;
  status: TaskStatus;
  /** The request was interrupted by a lost connection and resumes automatically. */
  awaitsNetwork: boolean;
  send: (text: string, parts?: LocalMessagePart[]) => Promise<unknown>;
  /** Time when the person last sent a message from this page. */
  sentAt: number | null;
  /** Set by the transcript to a function that scrolls to the end. */
  follow: RefObject<() => void>;
  fastOpen: FastOpen;
  onOpenChange: ((path: string) => void) | null;
  takeBack: (messageId: string) => void;
  /** GitHub sign-in card, if the task needs one. */
  signIn: ReactNode;
};

/** The chat, then the open request, then the current step of the agent. */
export function Transcript(props: Props) {
  const { id, task, workspace, asksOfShell, status, send, sentAt, follow, fastOpen, onOpenChange, takeBack, signIn } = props;
  const { awaitsNetwork } = props;
  const { phase, chat, session } = task;
  const { messages } = chat;
  // Anything except "idle" counts, so a task in "retry" is busy too and offers no manual retry.
  const busy = chat.status !== "idle";
  const live = phase.kind === "ready";
  // Compares with `false` on purpose: while the workspace state isn't loaded, the value is
  // undefined and the engine isn't reported as frozen.
  const isFrozen = workspace.state?.engineResponds === false;
  const folder = session?.directory ?? null;
  const build = useLocalBuild(folder);
  const builds = useBuildView(build, ({ starts }) => starts);
  // `lastTurn` and `lastAnswered` are objects from this array and are compared by identity when
  // the turns are rendered.
  const turns = useMemo(() => placeBuilds(buildTaskTimeline(messages, !busy), builds ?? []), [messages, busy, builds]);
  const lastTurn = turns.at(-1);
  const lastBuild = useMemo(() => lastBuildIn(turns), [turns]);

  const { retry, retrying } = useRetryWithSteps(id, messages, busy, send, (error) => showError("Could not send", error));
  // Skips turns at the end whose message the agent hasn't read. If A was answered and B still
  // waits, this is A, so the end of A is what gets judged and read out.
  const lastAnswered = turns.findLast((turn) => !waits(turn));
  // Passes nothing unless the task is completed, so a stopped or failed turn isn't read out as an
  // answer.
  useReadOut(busy, status === "completed" ? lastAnswered : undefined);
  // Replies, plans and builds aren't steps. An error that is followed only by such blocks is
  // therefore still found as the last step.
  const lastStep = lastAnswered?.blocks.findLast(({ kind }) => kind !== "reply" && kind !== "plan" && kind !== "build");
  // Id of the block at which the work ended badly. It is null while the task is busy or not ready,
  // and after a normal end.
  const endedAt = live && !busy && (lastStep?.kind === "error" || lastStep?.kind === "broken-off") ? lastStep.id : null;
  // The id goes to one of the two only. If the block is "x" and the network is awaited, the result
  // is `[null, "x"]`: the turn resumes by itself and isn't offered for a retry as well.
  const [retryAt, awaitsNetworkAt] = awaitsNetwork ? [null, endedAt] : [endedAt, null];
  // Null unless the task is ready and idle. The person's own text is empty; the instruction
  // travels as a synthetic part.
  const sendNow = useMemo(() => {
    if (!live || busy) return null;
    return () =>
      void send("", [{ type: "text", synthetic: true, text: SENT_NOW }]).catch((error) => showError("Could not send", error));
  }, [live, busy, send]);
  // Taken out of `workspace` so that the callback below depends on this function alone and not on
  // the whole object.
  const { act } = workspace;
  const showPhoneSize = useCallback(() => {
    act({ type: "preview:device", device: "mobile" }).catch((error) => showError("Could not change the size", error));
    // Opens the panel without waiting for the size to change. If that change fails, the preview is
    // open anyway and the error is reported.
    requestTaskPanel(id, "preview");
  }, [act, id]);
  // Counts permission requests only. An open question doesn't set it.
  const isAsked = chat.permissions.length > 0;
  const view = useMemo<TranscriptView>(
    () => ({
      status,
      busy,
      isAsked,
      folder,
      retryAt,
      awaitsNetworkAt,
      retry,
      retrying,
      onOpenChange,
      takeBack,
      sendNow,
      showPhoneSize,
    }),
    [status, busy, isAsked, folder, retryAt, awaitsNetworkAt, retry, retrying, onOpenChange, takeBack, sendNow, showPhoneSize],
  );
  // Earlier turns get a constant view, so that a long chat isn't rendered again when the task starts or stops working.
  const pastView = useMemo<TranscriptView>(
    () => ({
      status: "stopped",
      busy: false,
      isAsked: false,
      folder,
      retryAt: null,
      awaitsNetworkAt: null,
      // Satisfies the type. With `retryAt` null, no block of an earlier turn is marked for a
      // retry.
      retry: () => {},
      retrying: false,
      onOpenChange,
      takeBack,
      sendNow: null,
      showPhoneSize,
    }),
    [folder, onOpenChange, takeBack, showPhoneSize],
  );
  // An error that is already a block in some turn isn't repeated below the chat. The two are
  // matched by their message text.
  const tellsError = chat.error !== null && !hasError(turns, chat.error);

  const requests = useRequests(id, task, workspace, asksOfShell, lastTurn?.key);
  const { first } = requests;
  // Read once, on mounting. The stored position may change while the person scrolls, but restoring
  // needs the one from arrival. Showing another task therefore takes a new mount.
  const [left] = useState(() => readScrollPosition(id));
  // Breaks a cycle: `useAutoScroll` wants the callback, but `useScrollRestoration`, which creates
  // it, needs `scroller` and `toEnd` from `useAutoScroll`. The empty function stands in until the
  // assignment further down in the same render.
  const onMove = useRef((_follows: boolean) => {});
  const { scroller, content, away, toEnd } = useAutoScroll({
    startsAtEnd: left === null,
    // Reads the ref at the time of the call, so the function from the latest render is used.
    // Passing `onMove.current` directly would fix the empty one of the first render.
    onMove: (follows) => onMove.current(follows),
  });
  const earlier = useEarlierTurns(turns, scroller);
  const { reveal } = earlier;
  onMove.current = useScrollRestoration({ id, left, scroller, turns, isWhole: task.whole, reveal, toEnd });
  // Hands the scroll function to the owner of the ref, which can then bring the end into view
  // without a render here.
  useEffect(() => {
    follow.current = toEnd;
  }, [follow, toEnd]);
  const { lastTurn: place, routeLinksOf } = fastOpen;
  // Keeps the key of the newest turn in the ref of fast open, or null before the first turn.
  // `notesAfter` matches notes to turns by the same kind of key.
  useEffect(() => {
    place.current = lastTurn?.key ?? null;
  }, [place, lastTurn]);
  // What `routeLinksOf` returns becomes the cleanup of the effect, so it is run before the links
  // are routed anew and on unmounting.
  useEffect(() => (scroller.current ? routeLinksOf(scroller.current) : undefined), [scroller, routeLinksOf]);
  // An empty result skips the check of the start. Errors from the request and from the check end
  // in the same message.
  const restartEngine = () =>
    void workspace
      .act({ type: "engine:restart" })
      .then((result) => result && checkEngineStart(result))
      .catch((error) => showError("Could not restart", error));
  // Notes with `after` null belong before the first shown turn; the others follow the turn whose
  // key they carry.
  const notesAfter = (turn: string | null) =>
    fastOpen.notes
      .filter(({ after }) => after === turn)
      .map((note) => <FastOpenNoteRow key={note.id} note={note} onShow={fastOpen.show} />);

  return (
    <BuildContext value={build}>
      <div ref={scroller} className="min-h-0 flex-1 overflow-auto [container-type:size] [scrollbar-gutter:stable_both-edges]">
        <div
          ref={content}
          className="mx-auto grid max-w-[804px] grid-cols-[minmax(0,1fr)] gap-6 px-4 pt-6 pb-8 [@media(max-height:480px)]:pb-3"
        >
          {phase.kind === "loading" && !turns.length && (
            <NoticeRow icon={<Spinner className="size-3!" />}>Opening the task…</NoticeRow>
          )}
          {phase.kind === "unavailable" && phase.deleted && (
            <EmptyState
              className="h-[calc(100cqh-56px)]"
              gone
              icon={<Laptop />}
              title="This task was deleted"
              description="The files it made are still in their folder."
            >
              <Button variant="primary" asChild>
                <Link to="/">New task</Link>
              </Button>
            </EmptyState>
          )}
          {isFrozen && (
            <UnavailableBox message="The coding engine on this computer isn’t responding. If you restart it, your tasks can go on from here.">
              <Button onClick={restartEngine}>Restart</Button>
            </UnavailableBox>
          )}
          {phase.kind === "unavailable" && !phase.deleted && !isFrozen && (
            <UnavailableBox message={phase.message}>
              {phase.folderGone && (
                <Button onClick={() => void task.chooseFolder().catch((error) => showError("Could not use that folder", error))}>
                  Choose where it is now…
                </Button>
              )}
              {/* The folder may be on a drive that is connected again. */}
              <Button onClick={task.reconnect}>Try again</Button>
            </UnavailableBox>
          )}
          <Replies id={id} turns={turns} fork={task.fork} reveal={earlier.reveal}>
            {earlier.hasEarlier && <div ref={earlier.edge} />}
            {notesAfter(null)}
            {earlier.shown.map((turn) => (
              <Fragment key={turn.key}>
                <Turn turn={turn} view={turn === lastTurn || turn === lastAnswered || works(turn) ? view : pastView} />
                {notesAfter(turn.key)}
              </Fragment>
            ))}
          </Replies>
          {live && !busy && folder && turns.length > 0 && (
            <MadeDocuments sessionId={id} folder={folder} version={workspace.state?.changesRevision} />
          )}
          {live && (tellsError || first || busy) && (
            <div className="-mt-2 grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3.5">
              {tellsError && awaitsNetwork && <AwaitsNetwork />}
              {tellsError && !awaitsNetwork && (
                <NoticeRow
                  bad
                  icon={<TriangleAlert className="size-3.5" />}
                  action={!busy && <RetryLink onRetry={retry} disabled={retrying} />}
                >
                  {chat.error}
                </NoticeRow>
              )}
              {requests.card && (
                <RestoreFocus key={requests.id} otherwise={messageBoxElement}>
                  {requests.card}
                </RestoreFocus>
              )}
              {requests.more > 0 && (
                <p className="text-small text-ink-soft">
                  {requests.more === 1 ? "1 more request is waiting" : `${requests.more} more requests are waiting`} for your
                  answer after this one.
                </p>
              )}
              {requests.notice && (
                <div role="status">
                  <NoticeRow icon={<Info className="size-3.5" />}>{requests.notice}</NoticeRow>
                </div>
              )}
              {chat.status === "retry" ? (
                <NoticeRow icon={<Spinner className="size-3!" />}>
                  {workspace.state?.network.online === false
                    ? "Waiting for the connection…"
                    : `Retrying${chat.retry ? `: ${chat.retry}` : "…"}`}
                </NoticeRow>
              ) : (
                // There is room for only one line below a request card.
                busy &&
                !(first && requests.notice) && (
                  // In a low window, the request card needs this height.
                  <div className={first ? "[@media(max-height:480px)]:hidden" : undefined}>
                    <StepLine {...currentStep(requests.own, chat, lastTurn, sentAt)} />
                  </div>
                )
              )}
              <QuietNotice chat={chat} waits={requests.own !== null} />
            </div>
          )}
          {live && signIn}
          {live && <BuildActions busy={busy} lastShown={lastBuild} />}
        </div>
      </div>
      <ToLatest shown={away} onPress={toEnd} />
    </BuildContext>
  );
}

/** Announces the last answer to screen readers at the end of a turn, and not each streamed word. */
function useReadOut(busy: boolean, done: TimelineTurn | undefined) {
  // Holds the newest turn for the effect, which depends on `busy` alone. With the turn as a
  // dependency, the effect would run for every streamed change.
  const latest = useRef(done);
  latest.current = done;
  // Value of `busy` at the last run of the effect. An answer is announced on the change from true
  // to false only, so opening a task that is already finished stays silent.
  const worked = useRef(busy);
  useEffect(() => {
    // Has to read `worked` before the next line overwrites it. Takes the last text block of the
    // turn, and nothing if the turn has none.
    const answer = worked.current && latest.current?.blocks.findLast((block) => block.kind === "text");
    worked.current = busy;
    if (answer) announce(speakableText(answer.text));
  }, [busy]);
}

/**
 * Instruction to the agent that `sendNow` sends. It points to the waiting messages instead of
 * repeating them.
 */
const SENT_NOW =
  "You ended before you had read the person's last messages. They want you to read them now and to do what these say.";

/**
 * Finds the text area of the composer by its label, so the two have to change together. A
 * read-only composer still matches `:enabled`, because it sets `aria-disabled` and not `disabled`.
 */
const messageBoxElement = () => document.querySelector<HTMLElement>("form textarea[aria-label=Message]:enabled");

/** An earlier turn may still be running after the person sent the next message. */
const works = ({ blocks }: TimelineTurn) => blocks.some((block) => block.kind === "tools" && block.running);
/** The turn has a message that the agent hasn't read. */
const waits = ({ blocks }: TimelineTurn) => blocks.some((block) => block.kind === "user" && block.waits);
/**
 * Compares the texts, because the error of the chat is a plain string without an id.
 */
const hasError = (turns: readonly TimelineTurn[], message: string) =>
  turns.some(({ blocks }) => blocks.some((block) => block.kind === "error" && block.message === message));

/**
 * Picks the most specific description available: an open request, then the active tool, then the
 * plan, and finally "Thinking".
 */
function currentStep(
  request: OpenRequest | null,
  { messages }: LocalChatState,
  turn: TimelineTurn | undefined,
  sentAt: number | null,
): Step {
  // The caller passes only a request of this task. One that belongs to another task leaves the
  // agent's own step visible.
  if (request)
    return { text: request.kind === "permission" ? "Waiting for your approval" : "Waiting for your answer", waits: true };
  const tool = findActiveTool(messages);
  if (tool) return toolProgressLabel(tool);
  // Uses the newest plan of the last turn, as a turn can hold several. Without an item in
  // progress, the text is "Thinking".
  const plan = turn?.blocks.findLast((block) => block.kind === "plan");
  const text = plan?.todos.find((item) => item.status === "in_progress")?.content ?? "Thinking";
  const asked = turn?.blocks.find((block) => block.kind === "user")?.at;
  // The later time wins: with 5,000 for `sentAt` and 3,000 for the message, counting starts at
  // 5,000. If both are missing, the result is 0 and `since` is left out.
  const since = Math.max(sentAt ?? 0, asked ?? 0);
  return since ? { text, since } : { text };
}

/** Pinned replies above the turns, and the context with the actions for replies. */
function Replies({
  id,
  turns,
  fork,
  reveal,
  children,
}: {
  id: string;
  turns: readonly TimelineTurn[];
  fork: LocalTaskHandle["fork"];
  reveal: (replyId: string) => unknown;
  children: React.ReactNode;
}) {
  const navigate = useNavigate();
  const now = useNow(30_000);
  const { pins, toggle: togglePin } = useReplyPins(id);
  const { speaking, available, toggle: readAloud } = useReadAloud();
  // The new id has to be known before navigating, so `fork` is awaited first. If it fails, the
  // person stays in this task and sees the error.
  const forkTask = useCallback(
    async (forkAt: string | null) => {
      try {
        await navigate({ to: "/local/$id", params: { id: await fork(forkAt) } });
      } catch (error) {
        showError("Could not fork the task", error);
      }
    },
    [fork, navigate],
  );
  // One stable object for the context. A new `now`, pin or speaking state replaces it and renders
  // the components that read it. `readAloud` is null where reading aloud isn't available.
  const controls = useMemo(
    () => ({ now, pins, togglePin, fork: forkTask, speaking, readAloud: available ? readAloud : null }),
    [now, pins, togglePin, forkTask, speaking, available, readAloud],
  );
  // Keeps the order of the pins and drops those without a reply in the turns: pins b, x, a with
  // replies a and b give b, a.
  const pinned = useMemo(() => {
    if (!pins.length) return [];
    const replies = turns.flatMap(({ blocks }) => blocks.filter((block): block is ReplyBlock => block.kind === "reply"));
    return pins.flatMap((pin) => replies.find((reply) => reply.id === pin) ?? []);
  }, [pins, turns]);
  return (
    <ReplyContext value={controls}>
      <PinnedReplies replies={pinned} onReveal={reveal} onUnpin={togglePin} />
      {children}
    </ReplyContext>
  );
}

/** Returns the current request as a card. */
function useRequests(
  taskId: string,
  task: LocalTaskHandle,
  workspace: LocalWorkspace,
  server: ServerQuestions,
  turn: string | undefined,
) {
  const { chat, replyPermission, answerQuestion, dismissQuestion } = task;
  // Shown in the chat, because a toast could cover the next question.
  const [notice, setNotice] = useState<{ text: string; turn: string | undefined } | null>(null);
  // A request that was already answered isn't a failure to report, so it becomes a notice in the
  // chat, tied to the current turn. Other errors go through `showError`.
  const failed = (error: unknown) => {
    if (error instanceof AlreadyAnsweredError) setNotice({ text: error.message, turn });
    else showError("Could not answer", error);
  };
  // Removes the old notice before the new answer is sent. The error is thrown again after it was
  // shown, so that the card also learns that its answer didn't arrive.
  const telling = (answer: Promise<unknown>) => {
    setNotice(null);
    return answer.catch((error) => {
      failed(error);
      throw error;
    });
  };

  async function reply(request: PermissionRequest, answer: PermissionReply) {
    // "Always" stores the project's commands that the card shows. Other commands will need a new permission.
    const { run } = permissionCardOf(request);
    // Stored before the reply. If storing fails, the function ends here and the engine gets no
    // answer.
    if (run && answer === "always") await workspace.act({ type: "run:allow", fingerprint: run.fingerprint });
    return telling(replyPermission(request.id, answer));
  }

  // Uses `isOthers`, a constant that is declared further down. This works because the first call
  // is in the return statement, after that declaration.
  function cardFor(request: OpenRequest) {
    if (request.kind === "server") {
      const { card } = request;
      const answer = async (button: number, checked: boolean) => {
        setNotice(null);
        // A falsy result means that the answer wasn't accepted. Nothing is thrown in that case, so
        // the matching error is created here to reach the same notice.
        const taken = await server.answer(card.id, button, checked);
        if (!taken) failed(new AlreadyAnsweredError());
        return taken;
      };
      return <ServerQuestionCard key={card.id} card={card} isOthers={isOthers(request)} onAnswer={answer} />;
    }
    if (request.kind === "question") {
      // The id is also the key of the card, so the next question starts with a new card and no
      // leftover input.
      const { id } = request.request;
      return (
        <EngineQuestionCard
          key={id}
          request={request.request}
          onAnswer={(answers) => telling(answerQuestion(id, answers))}
          onDismiss={() => void dismissQuestion(id).catch(failed)}
        />
      );
    }
    // The other two kinds have returned above, so this is a permission request.
    const asked = request.request;
    return <PermissionCard key={asked.id} request={asked} onReply={(answer) => reply(asked, answer)} />;
  }
  // Only server questions can belong to another task; permissions and engine questions come from
  // this task's chat.
  const isOthers = (request: OpenRequest) => request.kind === "server" && isForOtherTask(request.card, taskId);
  const { first, more } = pickFirstRequest(taskId, chat.permissions, server.cards, chat.questions);
  // Server questions carry the id on their card, the other kinds on their request. It keys the
  // wrapper that restores the focus, so each request gets its own.
  const id = first && (first.kind === "server" ? first.card.id : first.request.id);
  // Null also when the card on screen is for another task, so the step line doesn't claim that
  // this one is waiting.
  const own = first && !isOthers(first) ? first : null;
  // A notice is shown only during the turn in which it arose. One recorded for turn "a" disappears
  // once "b" is the last turn, without being cleared.
  return { first, own, more, id, card: first && cardFor(first), notice: notice?.turn === turn ? notice?.text : null };
}
