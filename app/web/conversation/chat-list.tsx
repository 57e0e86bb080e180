/*
 * Draws the list of chats with a filter by who started them, grouped by how many days ago they
 * were last active. `ChatList` sorts and filters the chats it is given, then splits what
 * `LongList` hands back into sections, each holding one `ChatRow` per chat. The grouping and the
 * time labels both rest on `sectionOf`, so a label leaves out what its heading already says. Only
 * the chosen filter and the renaming of a row are kept as state here. Selecting, renaming, sharing
 * and deleting are passed to the caller through callbacks.
 */
import { useState } from "react";
import type { ChatMetadata } from "../../../server-api/index.ts";
import { shortDate } from "../foundation/dates.ts";
import {
  Button,
  ChevronDown,
  Ellipsis,
  EmptyState,
  IconButton,
  Link,
  LongList,
  Menu,
  MenuItem,
  MenuRadioGroup,
  MessageCircle,
  Pencil,
  Pill,
  SectionLabel,
  Spinner,
  TextInput,
  Trash2,
} from "../ui/index.ts";

/**
 * The values are also visible text: the empty state reads "No conversations started by agents
 * yet".
 */
type Scope = "all" | "people" | "agents";
export const isAgentChat = ({ agentName, spawnerName }: ChatMetadata) => Boolean(agentName ?? spawnerName);
/**
 * Compares two booleans. For the scope "people" the right side is false, so a chat passes exactly
 * if it isn't an agent chat.
 */
const inScope = (chat: ChatMetadata, scope: Scope) => scope === "all" || isAgentChat(chat) === (scope === "agents");

const DAY = 24 * 60 * 60_000;
/**
 * The order here is the order on screen, and the entries also form the return type of `sectionOf`.
 */
const SECTIONS = ["Today", "Yesterday", "Earlier this week", "Earlier"] as const;
export function sectionOf(time: Date, now: Date): (typeof SECTIONS)[number] {
  // Copies the date first, because `setHours` changes the object it is called on. Returns local
  // midnight in milliseconds.
  const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);
  // Counts calendar days, not elapsed time: 23:50 and 00:10 the next day are one day apart.
  // Rounding absorbs clock changes, where midnights lie 23 or 25 hours apart: 23 / 24 ≈ 0.96 and
  // 25 / 24 ≈ 1.04 both give 1.
  const days = Math.round((midnight(now) - midnight(time)) / DAY);
  // Includes negative values, so a time after today, for instance from a clock that runs ahead,
  // still lands in a section.
  if (days <= 0) return "Today";
  if (days === 1) return "Yesterday";
  // Covers 2 to 6 days ago, regardless of where the calendar week begins. Up to 6 days, a weekday
  // name is unambiguous, which `timeLabel` relies on.
  return days < 7 ? "Earlier this week" : "Earlier";
}
function timeLabel(time: Date, now: Date): string {
  const clock = time.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
  const section = sectionOf(time, now);
  if (section === "Earlier this week") return `${time.toLocaleDateString(undefined, { weekday: "short" })} ${clock}`;
  if (section !== "Earlier") return clock;
  return shortDate(time.getTime());
}

type Props = {
  /** Null while loading. */
  chats: readonly ChatMetadata[] | null;
  /**
   * Wins over `chats`: the error is shown even if a list is present.
   */
  failed: boolean;
  showUsage: boolean;
  onRetry: () => void;
  onSelect: (id: number) => void;
  onRename: (id: number, title: string) => void;
  onShare: (chat: ChatMetadata) => void;
  onDelete: (chat: ChatMetadata) => void;
};

/** List of the workspace's chats, newest first. */
export function ChatList({ chats, failed, onRetry, ...row }: Props) {
  const [scope, setScope] = useState<Scope>("all");
  if (failed) {
    return (
      <EmptyState
        icon={<MessageCircle />}
        className="flex-1"
        title="The conversations couldn’t be loaded"
        actionLabel="Try again"
        onAction={onRetry}
      />
    );
  }
  // Null means loading. An empty array passes on to the "No conversations yet" state below.
  if (!chats) {
    return (
      <div className="grid flex-1 place-items-center">
        <Spinner label="Loading conversations" />
      </div>
    );
  }
  // One value for the whole render, so that headings and labels can't disagree around midnight.
  const now = new Date();
  // Sorts a copy, because `sort` works in place and would reorder the caller's array.
  const sorted = [...chats].sort((a, b) => Number(b.lastActive) - Number(a.lastActive));
  const shown = sorted.filter((chat) => inScope(chat, scope));
  // Counts over all chats, not the shown ones, so the numbers don't depend on the current filter.
  // With 5 chats, 2 of them by agents, the menu offers 5, 3 and 2.
  const option = (value: Scope, label: string) => ({
    value,
    label,
    hint: String(chats.filter((chat) => inScope(chat, value)).length),
  });
  const options = [option("all", "All"), option("people", "Started by people"), option("agents", "Started by agents")];
  // Never undefined, because `options` has an entry for each `Scope` value. A new scope needs one
  // too.
  const chosen = options.find(({ value }) => value === scope)!;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <Menu
        trigger={
          <Button variant="quiet" size="small" aria-label={`Filter conversations: ${chosen.label}`}>
            {chosen.label}
            <ChevronDown className="size-3.5" />
          </Button>
        }
      >
        <MenuRadioGroup
          value={scope}
          options={options.map(({ value, label, hint }) => ({ value, label: `${label} (${hint})` }))}
          onChange={(value) => setScope(value as Scope)}
        />
      </Menu>
      {!chats.length && <EmptyState icon={<MessageCircle />} title="No conversations yet" />}
      {chats.length > 0 && !shown.length && (
        <EmptyState
          icon={<MessageCircle />}
          title={`No conversations started by ${scope} yet`}
          actionLabel="Show all"
          onAction={() => setScope("all")}
        />
      )}
      <LongList items={shown} search={scope}>
        {(drawn) =>
          SECTIONS.map((section) => {
            // Filtering keeps the newest-first order within a section. Sections without items draw
            // no heading.
            const items = drawn.filter(({ lastActive }) => sectionOf(lastActive, now) === section);
            return (
              items.length > 0 && (
                <section key={section} aria-label={section} className="mt-3">
                  <SectionLabel>{section}</SectionLabel>
                  <ul>
                    {items.map((chat) => (
                      <li key={chat.id}>
                        <ChatRow chat={chat} time={timeLabel(chat.lastActive, now)} {...row} />
                      </li>
                    ))}
                  </ul>
                </section>
              )
            );
          })
        }
      </LongList>
    </div>
  );
}

type RowProps = Omit<Props, "chats" | "failed" | "onRetry"> & { chat: ChatMetadata; time: string };
function ChatRow({ chat, time, showUsage, onSelect, onRename, onShare, onDelete }: RowProps) {
  const [editing, setEditing] = useState(false);
  const title = chat.title || "Chat";
  const agent = chat.agentName ?? chat.spawnerName;
  if (editing) {
    return (
      <RenameField
        title={title}
        onDone={(next) => {
          // Closes the field in any case. Null, from Escape or a blank name, and an unchanged
          // title are not reported.
          setEditing(false);
          if (next && next !== chat.title) onRename(chat.id, next);
        }}
      />
    );
  }
  // A running agent hides the "Pending changes" pill. A cost of 0 is shown as $0.0000; only an
  // undefined cost is left out.
  return (
    <div className="group relative flex items-center rounded-control hover:bg-tint">
      <button type="button" className="grid min-w-0 flex-1 px-2.5 py-2 text-left" onClick={() => onSelect(chat.id)}>
        <span className="flex min-w-0 items-center gap-2">
          <span className="truncate">{title}</span>
          {chat.activeAgent ? (
            <Pill tone="live" busy>
              Working
            </Pill>
          ) : (
            chat.hasProposedChanges && (
              <Pill tone="warn" title="This conversation has pending changes">
                Pending changes
              </Pill>
            )
          )}
        </span>
        <span className="truncate text-small text-ink-faint">
          {agent && `Agent · ${agent} · `}
          {time}
          {showUsage && chat.totalCost !== undefined && ` · $${chat.totalCost.toFixed(4)}`}
        </span>
      </button>
      <Menu
        align="end"
        trigger={
          <IconButton
            label={`Actions for ${title}`}
            size="small"
            className="mr-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
          >
            <Ellipsis />
          </IconButton>
        }
      >
        <MenuItem icon={<Pencil />} onSelect={() => setEditing(true)}>
          Rename
        </MenuItem>
        <MenuItem icon={<Link />} onSelect={() => onShare(chat)}>
          Share a copy
        </MenuItem>
        <MenuItem icon={<Trash2 />} danger onSelect={() => onDelete(chat)}>
          Delete
        </MenuItem>
      </Menu>
    </div>
  );
}

/** Text field for renaming a chat. Blur and Enter save, Escape cancels. */
export function RenameField({ title, onDone }: { title: string; onDone: (next: string | null) => void }) {
  // Takes the title only as its starting value, so a title that changes meanwhile doesn't
  // overwrite what is being typed.
  const [draft, setDraft] = useState(title);
  return (
    <TextInput
      autoFocus
      spellCheck={false}
      aria-label={`Rename ${title}`}
      value={draft}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => onDone(draft.trim() || null)}
      onKeyDown={(event) => {
        // Enter only takes the focus away, so that saving runs through `onBlur` alone.
        if (event.key === "Enter") event.currentTarget.blur();
        else if (event.key === "Escape") onDone(null);
      }}
    />
  );
}
