/*
 * Renders the row of buttons under a reply and the list of a task's pinned replies. Both
 * components get their replies, pin state and callbacks from the parent and keep no pins
 * themselves, so a click on a pin button shows only after the parent renders again with new props.
 * The bar holds just two short-lived states, for a finished copy and a running fork. The list
 * finds a reply in the page by the id from `replyAnchorId`, so the element below the reply must
 * carry the same id.
 */
import { useState } from "react";
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { useTemporaryState } from "../../foundation/use-temporary-state.ts";
import { Check, Copy, GitFork, IconButton, Pin, PinOff, Square, Volume2 } from "../../ui/index.ts";
import { speakableText } from "../../voice/markdown-to-speech.ts";
import type { ReplyBlock } from "../timeline.ts";
import { formatMoment, formatRelativeTime } from "./relative-time.ts";
import { replyAnchorId } from "./reply-pins.ts";

type ReplyBarProps = {
  text: string;
  /**
   * Milliseconds since the epoch. If undefined, the bar shows no time; 0 is still a time, because
   * the check is for undefined.
   */
  at?: number;
  /**
   * The bar has no timer, so the shown age moves on only when the parent passes a new value.
   */
  now: number;
  /** The bar of the latest reply is always visible, other bars only while their turn is hovered or has the focus. */
  latest: boolean;
  pinned: boolean;
  onTogglePin: () => void;
  onFork: () => Promise<unknown>;
  speaking: boolean;
  /** Null if speech synthesis isn't available. */
  onReadAloud: (() => void) | null;
};

const COPIED_MS = 1_500;

/** Buttons for a reply, and the time when it was written. */
export function ReplyBar({ text, at, now, latest, pinned, onTogglePin, onFork, speaking, onReadAloud }: ReplyBarProps) {
  const [copied, setCopied] = useTemporaryState<boolean>(COPIED_MS);
  const [forking, setForking] = useState(false);

  async function copy() {
    // If the copy fails, the button keeps its "Copy" label.
    if (await copyToClipboard(text)) setCopied(true);
  }
  function fork() {
    setForking(true);
    // Runs after success and failure alike. Until then the button is disabled, so a second click
    // can't start another fork.
    void onFork().finally(() => setForking(false));
  }
  // Hidden by opacity instead of being removed, so the row keeps its height and its buttons can
  // still get the keyboard focus, which makes the bar visible. This needs an ancestor with the
  // class `group/turn`.
  const visible = latest ? "" : "opacity-0 group-hover/turn:opacity-100 group-focus-within/turn:opacity-100";
  return (
    <div
      className={`-ml-1.5 flex items-center gap-0.5 text-small text-ink-faint transition-opacity duration-100 [&_.lucide]:size-3.5 ${visible}`}
    >
      <IconButton size="small" label={copied ? "Copied" : "Copy"} aria-label={copied ? "Copied" : "Copy reply"} onClick={copy}>
        {copied ? <Check /> : <Copy />}
      </IconButton>
      <IconButton
        size="small"
        label="Fork: a new task that continues from this reply"
        aria-label="Fork from here"
        busy={forking}
        disabled={forking}
        onClick={fork}
      >
        <GitFork />
      </IconButton>
      <IconButton
        size="small"
        label={pinned ? "Unpin" : "Pin to the top of this task"}
        aria-label={pinned ? "Unpin reply" : "Pin reply"}
        aria-pressed={pinned}
        onClick={onTogglePin}
      >
        <Pin className={pinned ? "fill-current" : ""} />
      </IconButton>
      {onReadAloud && (
        <IconButton size="small" label={speaking ? "Stop reading" : "Read aloud"} aria-pressed={speaking} onClick={onReadAloud}>
          {speaking ? <Square className="fill-current" /> : <Volume2 />}
        </IconButton>
      )}
      {at !== undefined && (
        <time className="px-1.5" dateTime={new Date(at).toISOString()} title={formatMoment(at)}>
          {formatRelativeTime(at, now)}
        </time>
      )}
    </div>
  );
}

/**
 * In UTF-16 units, counted after line breaks and runs of spaces became single spaces. The
 * `truncate` class then cuts the line to the available width.
 */
const MAX_PINNED_TEXT = 160;

type PinnedProps = {
  replies: readonly ReplyBlock[];
  /** Renders the reply if it isn't in the DOM yet. */
  onReveal: (id: string) => void;
  onUnpin: (id: string) => void;
};

/** List of the pinned replies. A click scrolls to the reply. */
export function PinnedReplies({ replies, onReveal, onUnpin }: PinnedProps) {
  const show = (id: string) => {
    // Must come before the lookup, which follows in the same call: a reply that wasn't in the DOM
    // is found only if `onReveal` has rendered it by the time it returns. Otherwise nothing
    // scrolls.
    onReveal(id);
    const anchor = document.getElementById(replyAnchorId(id));
    if (!anchor) return;
    anchor.scrollIntoView({ behavior: "smooth", block: "end" });
    // Turns off screen have an estimated height (`content-visibility`), so the scroll position is corrected when the scroll ends.
    document.addEventListener("scrollend", () => anchor.scrollIntoView({ block: "end" }), { once: true, capture: true });
  };
  if (!replies.length) return null;
  return (
    <section aria-label="Pinned replies" className="rounded-card border border-line px-1.5 pt-2 pb-1.5">
      <h3 className="flex items-center gap-1.5 px-2 pb-1 text-small text-ink-faint">
        <Pin className="size-3" /> Pinned
      </h3>
      <ul>
        {replies.map(({ id, text }) => (
          <li key={id} className="flex items-center">
            <button
              type="button"
              className="min-w-0 flex-1 truncate rounded-control px-2 py-1 text-left hover:bg-tint"
              title="Show this reply"
              onClick={() => show(id)}
            >
              {speakableText(text).replace(/\s+/g, " ").slice(0, MAX_PINNED_TEXT)}
            </button>
            <IconButton size="small" label="Unpin" aria-label="Unpin reply" onClick={() => onUnpin(id)}>
              <PinOff className="size-3.5" />
            </IconButton>
          </li>
        ))}
      </ul>
    </section>
  );
}
