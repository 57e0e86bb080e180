import { createContext, memo, useContext } from "react";
import { RESUME_AFTER_OUTAGE_PROMPT, RESUME_PROMPT } from "../../../common/resume-prompts.ts";
import { MarkdownMessage } from "../../chat/markdown/markdown-text.tsx";
import { Plug, TriangleAlert, Unplug } from "../../ui/index.ts";
import { BuildRunCard } from "../builds/build-card.tsx";
import type { TaskStatus } from "../task-status.ts";
import { type ReplyBlock, sameItems, type TimelineBlock, type TimelineTurn } from "../timeline.ts";
import { AwaitsNetwork, NoticeRow, RetryLink, TokensLink } from "./notice-row.tsx";
import { PlanCard } from "./plan-card.tsx";
import { ReplyBar } from "./reply-bar.tsx";
import { replyAnchorId } from "./reply-pins.ts";
import type { RetryKind } from "./retry-prompt.ts";
import { SentMessage } from "./sent-message.tsx";
import { ToolGroupRow } from "./tool-group-row.tsx";

/** View state shared by all turns. Must stay the same object while an answer streams in, or every turn of a long chat renders again. */
export type TranscriptView = {
  status: TaskStatus;
  busy: boolean;
  isAsked: boolean;
  folder: string | null;
  /** Id of the block with the retry button: "Try again" below an error, "Go on" below an interrupted answer. */
  retryAt: string | null;
  /** Id of the error that is resolved automatically when the connection is back. */
  awaitsNetworkAt: string | null;
  retry: (again: RetryKind) => void;
  retrying: boolean;
  onOpenChange: ((path: string) => void) | null;
  /** Moves an unread message back into the message box. */
  takeBack: (messageId: string) => void;
  /** Makes the agent read messages that it ended without reading. Null if that isn't possible now. */
  sendNow: (() => void) | null;
  /** Opens the Preview in phone size. */
  showPhoneSize: () => void;
};

export type ReplyControls = {
  now: number;
  pins: readonly string[];
  togglePin: (id: string) => void;
  fork: (forkAt: string | null) => Promise<unknown>;
  speaking: string | null;
  readAloud: ((id: string, text: string) => void) | null;
};
/** Actions for replies. Changes with the clock, so only the bars below the replies use this context. */
export const ReplyContext = createContext<ReplyControls | null>(null);

/** Blocks per group. A streamed word changes the layout of one group only, not of a turn with hundreds of blocks. */
const BLOCKS_TOGETHER = 30;

/** The person's message and everything that the agent did for it. */
export const Turn = memo(function Turn({ turn, view }: { turn: TimelineTurn; view: TranscriptView }) {
  return (
    // `content-visibility` skips rendering off screen, which keeps long chats fast. It clips overflow, so the padding leaves space for
    // that.
    <article
      data-turn={turn.key}
      className="group/turn -mx-2 grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3.5 px-2 [contain-intrinsic-block-size:auto_240px] [content-visibility:auto]"
    >
      {Array.from({ length: Math.ceil(turn.blocks.length / BLOCKS_TOGETHER) }, (_, index) => {
        const from = index * BLOCKS_TOGETHER;
        return <Blocks key={from} blocks={turn.blocks.slice(from, from + BLOCKS_TOGETHER)} view={view} />;
      })}
    </article>
  );
});

type BlocksProps = { blocks: readonly TimelineBlock[]; view: TranscriptView };
const Blocks = memo(
  function Blocks({ blocks, view }: BlocksProps) {
    return (
      <div className="grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3.5 empty:hidden">
        {blocks.map((block) => (
          <TranscriptBlock key={block.id} block={block} view={view} />
        ))}
      </div>
    );
  },
  (before, now) => before.view === now.view && sameItems(before.blocks, now.blocks),
);

const TranscriptBlock = memo(function TranscriptBlock({ block, view }: { block: TimelineBlock; view: TranscriptView }) {
  const { status, busy, isAsked, folder } = view;
  switch (block.kind) {
    case "user":
      if (block.text === RESUME_AFTER_OUTAGE_PROMPT)
        return <NoticeRow icon={<Plug className="size-3.5" />}>The connection is back, and Velmo goes on.</NoticeRow>;
      if (block.text === RESUME_PROMPT)
        return <NoticeRow icon={<Plug className="size-3.5" />}>You told Velmo to go on.</NoticeRow>;
      return (
        <>
          <SentMessage block={block} onTakeBack={view.takeBack} onSendNow={view.sendNow} />
          {!block.waits && <h2 className="sr-only">Velmo</h2>}
        </>
      );
    case "text":
      return <MarkdownMessage text={block.text} look="task" />;
    case "tools":
      return <ToolGroupRow block={block} status={status} isAsked={isAsked} folder={folder} onOpenChange={view.onOpenChange} />;
    case "plan":
      // The finished plan is shown in the Plan tab.
      return busy && <PlanCard todos={block.todos} status={status} />;
    case "reply":
      return !(busy && block.forkAt === null) && <ReplyRow block={block} />;
    case "build":
      return <BuildRunCard startedAt={block.at} showPhoneSize={view.showPhoneSize} />;
    case "error":
      if (view.awaitsNetworkAt === block.id) return <AwaitsNetwork />;
      return (
        <NoticeRow
          bad
          icon={<TriangleAlert className="size-3.5" />}
          action={
            view.retryAt === block.id &&
            (block.outOfTokens ? (
              <TokensLink onRetry={view.retry} disabled={view.retrying} />
            ) : (
              <RetryLink onRetry={view.retry} disabled={view.retrying} />
            ))
          }
        >
          {block.message}
        </NoticeRow>
      );
    case "broken-off":
      return (
        <NoticeRow
          icon={<Unplug className="size-3.5 text-warn" />}
          action={view.retryAt === block.id && <RetryLink words="Go on" onRetry={view.retry} disabled={view.retrying} />}
        >
          Velmo was interrupted here.
        </NoticeRow>
      );
  }
});

function ReplyRow({ block: { id, text, at, forkAt } }: { block: ReplyBlock }) {
  const controls = useContext(ReplyContext);
  if (!controls) return null;
  const { now, pins, togglePin, fork, speaking, readAloud } = controls;
  return (
    <div id={replyAnchorId(id)} className="-mt-2 scroll-mb-4">
      <ReplyBar
        text={text}
        at={at}
        now={now}
        latest={forkAt === null}
        pinned={pins.includes(id)}
        onTogglePin={() => togglePin(id)}
        onFork={() => fork(forkAt)}
        speaking={speaking === id}
        onReadAloud={readAloud && (() => readAloud(id, text))}
      />
    </div>
  );
}
