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
import type { Again } from "./retry-prompt.ts";
import { SentMessage } from "./sent-message.tsx";
import { ToolGroupRow } from "./tool-group-row.tsx";

/** What the whole transcript is drawn by. Keep it the same object while an answer streams in: a long chat then stands still. */
export type TranscriptView = {
  status: TaskStatus;
  busy: boolean;
  isAsked: boolean;
  folder: string | null;
  /** The failure under which "Try again" stands, or the broken-off answer under which "Go on" does. */
  retryAt: string | null;
  /** The failure that ends by itself with the outage. */
  awaitsNetworkAt: string | null;
  retry: (again: Again) => void;
  retrying: boolean;
  onOpenChange: ((path: string) => void) | null;
  /** Puts a message that waits back into the box. */
  takeBack: (messageId: string) => void;
  /** Has the agent read what waits since it ended without reading it; null while it can't. */
  sendNow: (() => void) | null;
};

export type ReplyControls = {
  now: number;
  pins: readonly string[];
  togglePin: (id: string) => void;
  fork: (forkAt: string | null) => Promise<unknown>;
  speaking: string | null;
  readAloud: ((id: string, text: string) => void) | null;
};
/** What can be done with replies. It changes with the clock, so only the bars under the replies read it. */
export const ReplyContext = createContext<ReplyControls | null>(null);

/** Blocks are drawn in groups of this size. When a word streams into a turn of hundreds, only its group is laid out anew. */
const BLOCKS_TOGETHER = 30;

/** What the person asked, and what came of it. */
export const Turn = memo(function Turn({ turn, view }: { turn: TimelineTurn; view: TranscriptView }) {
  return (
    // Not drawn while out of sight, so that long chats stay fast. The padding leaves room for what sticks out beside the text.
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
      // The finished plan has a tab of its own.
      return busy && <PlanCard todos={block.todos} status={status} />;
    case "reply":
      return !(busy && block.forkAt === null) && <ReplyRow block={block} />;
    case "build":
      return <BuildRunCard startedAt={block.at} />;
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
