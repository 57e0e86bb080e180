/*
 * Draws one row of a chat's timeline. `ChatRow` picks a component by the kind of row, and `Entry`
 * then picks one for a message by its command, author and type. Buttons mostly call functions of
 * `controls`, such as `edit` and `retry`, and lookups of apps and discardable turns come from
 * there as well. `TurnEnd` closes both agent messages and runs of work, so the two end alike. The
 * divider and the summary of a compaction share one expanded state, found by a name made from the
 * same boundary number.
 */
import { memo, type ReactNode, useState } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import { personTextRange } from "../../common/kind-instructions.ts";
import { MarkdownMessage, MarkdownText, markdownContent } from "../chat/markdown/markdown-text.tsx";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import { agentDisplayName } from "../foundation/selected-model.ts";
import {
  AppWindow,
  ArrowUpRight,
  addToast,
  Bot,
  Button,
  ChevronRight,
  CircleAlert,
  Copy,
  type Icon,
  IconButton,
  Pencil,
  Pill,
  RefreshCw,
} from "../ui/index.ts";
import { ActionRow, ConnectionRequest } from "./action-rows.tsx";
import { DiscardFrom, moment, SavedChanges, Settled } from "./change-rows.tsx";
import type { ChatControls } from "./chat-controls.ts";
import { SlashCommandText } from "./command-text.tsx";
import { useOpenStep } from "./expanded-steps.ts";
import { MessageAttachments } from "./message-attachments.tsx";
import type { MadeApp, TimelineRow } from "./timeline.ts";
import { ThinkingRow, ToolCallGroupRow } from "./tool-call-rows.tsx";

/**
 * With an undefined locale the browser's default applies, so the same moment may read 14:05 or
 * 02:05 PM.
 */
const clock = (time: Date) => time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" });
/**
 * Hides by opacity, so the element keeps its space and can still take keyboard focus, which
 * reveals it. Works only inside an ancestor with the class `group/row`.
 */
const quiet = "opacity-0 transition-opacity group-hover/row:opacity-100 group-focus-within/row:opacity-100";

type Props = {
  row: TimelineRow;
  controls: ChatControls;
  /** Set on the last row of a turn: `latest` for the chat's last turn, `earlier` for others. */
  end: "latest" | "earlier" | null;
  /**
   * Lets an error row announce itself and offer its button. The other rows here ignore it.
   */
  isLast: boolean;
  /**
   * Reaches the screen through `TurnEnd`, so apps on a row that doesn't end a turn are not shown.
   */
  apps?: readonly MadeApp[];
};

/**
 * `memo` compares props by identity. A changed row, or changed `controls`, must therefore arrive
 * as a new object; one that was mutated in place would leave the old row on screen.
 */
export const ChatRow = memo(function ChatRow(props: Props) {
  const { row, controls } = props;
  switch (row.kind) {
    // Work without a message of its own. Both children may render nothing, and `empty:hidden` then
    // removes the grid, so no blank row is left. `TurnEnd` gets no text here, which leaves out its
    // copy button.
    case "workRun":
      return (
        <div className="group/row grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3 empty:hidden">
          {row.work && <ToolCallGroupRow group={row.work} outputOf={controls.outputOf} />}
          <TurnEnd {...props} sequence={row.lastSequence} timestamp={row.timestamp} />
        </div>
      );
    case "modelChange":
      return <Remark icon={Bot}>Switched to {agentDisplayName({ ...row.author, type: "agent" })}</Remark>;
    case "savedChanges":
      return <SavedChanges message={row.message} controls={controls} />;
    // Stays invisible until the summary of the same boundary is expanded, because both rows derive
    // their step name from `boundary.to`.
    case "compactionCut":
      return <Cut to={row.boundary.to} />;
    case "compactionBoundary":
      return <Compacted row={row} />;
    // `row` is passed again after the spread because the switch narrowed this variable, while
    // `props.row` still has the wide type.
    case "message":
      return <Entry {...props} row={row} />;
  }
});

/**
 * The icon is renamed to a capitalised variable because JSX treats lowercase tags as HTML
 * elements. Long text is cut to one line, so details belong in `title`.
 */
function Remark({ icon: Sign, title, children }: { icon: Icon; title?: string; children: ReactNode }) {
  return (
    <p className="flex items-center gap-2.5 text-ink-soft" title={title}>
      <Sign className="size-3.75 flex-none" />
      <span className="min-w-0 truncate">{children}</span>
    </p>
  );
}

type SaidMessage = Extract<ChatMessage, { type: "message" }>;
/**
 * The intersection narrows `row` to message rows, which gives the components below access to
 * `message` and `command` without another check.
 */
type EntryProps = Props & { row: Extract<TimelineRow, { kind: "message" }> };
function Entry(props: EntryProps) {
  const { message, command } = props.row;
  // Must come before the switch: a row with a command is drawn as something a person asked,
  // whatever its message type. The `message` case below therefore gets just messages whose author
  // isn't a user.
  if (command || (message.type === "message" && message.author.type === "user")) return <Asked {...props} />;
  const when = moment.format(message.timestamp);
  switch (message.type) {
    case "message":
      return <AgentMessage {...props} message={message} />;
    case "error":
      return <Failure {...props} message={message} />;
    case "action":
      return <ActionRow entry={message} overseer={props.controls.workspace()} />;
    case "connectionRequest":
      return <ConnectionRequest entry={message} overseer={props.controls.workspace()} />;
    // `Settled` tells the two apart by the message itself. `reaches` comes from the row, since the
    // message alone doesn't carry it.
    case "merge":
    case "revert":
      return <Settled message={message} reaches={props.row.reaches} controls={props.controls} />;
    case "useBrimlo":
      return (
        <Remark icon={AppWindow} title={`Used the app at ${when}`}>
          Used the app
        </Remark>
      );
    case "agentCallback":
      return (
        <div>
          <Remark icon={Bot} title={when}>
            <code>self.{message.methodName}()</code>
          </Remark>
          {message.argsSummary && (
            <pre className="mt-1 ml-6.5 text-small whitespace-pre-wrap text-ink-faint">{message.argsSummary}</pre>
          )}
        </div>
      );
    // Entries without a look of their own end here, such as `changes`, and take up no space in the
    // chat.
    default:
      return null;
  }
}

/** Message or slash command that a person sent. */
function Asked({ row: { message, command }, controls }: EntryProps) {
  // Null when the row's message has another type, as may happen with a slash command. Attachments,
  // formats and the edit button are then left out.
  const said = message.type === "message" ? message : null;
  // If there is a command, its author and time win over those of the message that the row carries.
  const { author, timestamp } = command ?? message;
  // Decides the look of the bubble and whether a name stands above it: one's own messages are
  // tinted and unnamed.
  const isOwn = author.id === controls.userId;
  return (
    <div
      data-message-sequence={message.sequence}
      className="group/row ml-auto grid max-w-[min(600px,85%)] justify-items-end gap-1.5"
    >
      {!isOwn && <p className="max-w-full truncate text-small font-medium text-ink-soft">{author.name}</p>}
      {said?.attachments?.length ? (
        <MessageAttachments
          attachments={said.attachments}
          source={{ chatId: said.chatId, getWorkspace: controls.workspace }}
          onDownload={controls.download}
        />
      ) : null}
      {(command || said?.message) && (
        <div
          className={`${markdownContent} min-w-0 rounded-2xl rounded-br-[4px] ${isOwn ? "bg-tint" : "border border-line-strong bg-surface"} px-[15px] py-[11px] text-read leading-[22px]`}
        >
          {command ? (
            <SlashCommandText
              name={command.skillName}
              request={command.request}
              formats={said?.formats}
              getWorkspace={controls.workspace}
            />
          ) : (
            said && <AskedText {...said} />
          )}
        </div>
      )}
      <div className={`flex h-5 items-center gap-1.5 text-small text-ink-faint ${quiet}`}>
        {!command && said && controls.canEdit(said) && (
          <IconButton label="Edit prompt" size="small" disabled={controls.working} onClick={() => controls.edit(said)}>
            <Pencil className="size-3.5" />
          </IconButton>
        )}
        <time dateTime={timestamp.toISOString()} title={moment.format(timestamp)}>
          {clock(timestamp)}
        </time>
      </div>
    </div>
  );
}

/** Shows only the text that the person typed. A button expands the context that was added for the agent. */
function AskedText({ message: text, capsules, formats }: Pick<SaidMessage, "message" | "capsules" | "formats">) {
  // Local state, so the text is collapsed again after the row was unmounted.
  const [whole, setWhole] = useState(false);
  // Both cases give a range of the full text. If the typed part spans 120 to 150, `from` is 120
  // and 30 characters are shown; expanded, the range runs from 0 to the end.
  const [from, to] = whole ? [0, text.length] : personTextRange(text);
  // Positions of mentions count from the start of the full text, but the renderer gets a slice.
  // With `from` at 120, a mention at 130 moves to 10. If `from` is 0 nothing has to move, and the
  // same array is passed on.
  const placed = <Mention extends { position: number }>(mentions?: Mention[]) =>
    from ? mentions?.map((mention) => ({ ...mention, position: mention.position - from })) : mentions;
  // While expanded, `from` is 0, so it is `whole` that keeps the button on screen for collapsing
  // the text again.
  return (
    <>
      <MarkdownText text={text.slice(from, to)} capsules={placed(capsules)} formats={placed(formats)} breaks />
      {(from > 0 || whole) && (
        <button
          type="button"
          className="text-small text-ink-soft underline underline-offset-3 hover:text-ink"
          aria-expanded={whole}
          onClick={() => setWhole(!whole)}
        >
          {whole ? "Show less" : "Show what Velmo added"}
        </button>
      )}
    </>
  );
}

/**
 * Shows the parts in the order of reasoning, text, tool calls and turn end, leaving out blank
 * ones. The element is marked with the message's own sequence, but `TurnEnd` gets
 * `row.lastSequence`, because the row may also cover later work, and discarding is looked up by
 * that last entry.
 */
function AgentMessage(props: EntryProps & { message: Extract<ChatMessage, { type: "message" }> }) {
  const { row, controls, message } = props;
  const { message: text, reasoning, timestamp } = message;
  return (
    <div data-message-sequence={message.sequence} className="group/row grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3">
      {reasoning?.trim() && (
        <ThinkingRow reasoning={reasoning} seconds={controls.thought.get(message.sequence)} defaultOpen={controls.thinkingOpen} />
      )}
      {text.trim() && <MarkdownMessage text={text} capsules={message.capsules} formats={message.formats} />}
      {row.work && <ToolCallGroupRow group={row.work} outputOf={controls.outputOf} />}
      <TurnEnd {...props} sequence={row.lastSequence} timestamp={timestamp} text={text} />
    </div>
  );
}

/**
 * `row` is left out because the callers have different kinds of rows. They pass the sequence and
 * time that apply to theirs.
 */
type TurnEndProps = Omit<Props, "row"> & { sequence: number; timestamp: Date; text?: string };
/** Created apps and buttons below the last row of a turn, or of an interrupted turn with changes. Renders nothing below other rows. */
function TurnEnd({ controls, end, apps, sequence, timestamp, text = "" }: TurnEndProps) {
  // A turn that was interrupted before its first answer ends with what it had read.
  const isInterrupted = !controls.working && controls.changes.discardable.has(sequence);
  // An idle chat with sequence 42 among the discardable ones gets past this even if `end` is null.
  // Such a row shows the time and the discard control, but no button to regenerate, which needs
  // `latest`.
  if (!end && !isInterrupted) return null;
  // Copies the Markdown source as it was received, not the rendered text. The toast depends on the
  // result, so a refused clipboard is reported too.
  async function copy() {
    const copied = await copyToClipboard(text);
    addToast(copied ? { title: "Copied message", variant: "success" } : { title: "Unable to copy message", variant: "error" });
  }
  // The bar of the latest turn stays visible, while earlier ones appear on hover or focus. If
  // `controls.regenerate` is missing, the button has no click handler and its label tells the
  // reason.
  return (
    <>
      <MadeApps apps={apps} controls={controls} />
      <div className={`-mt-1.5 -ml-1.5 flex items-center gap-0.5 text-small text-ink-faint ${end === "latest" ? "" : quiet}`}>
        {text.trim() && (
          <IconButton label="Copy message" size="small" onClick={() => void copy()}>
            <Copy className="size-3.5" />
          </IconButton>
        )}
        {end === "latest" && (
          <IconButton
            label={
              controls.regenerate ? "Regenerate response" : "Can't regenerate: the code was edited by hand since your message."
            }
            size="small"
            disabled={controls.working}
            // Unlike a disabled button, this one shows its tooltip.
            aria-disabled={!controls.regenerate}
            onClick={controls.regenerate ?? undefined}
          >
            <RefreshCw className="size-3.5" />
          </IconButton>
        )}
        <DiscardFrom controls={controls} sequence={sequence} />
        <time className="ml-1" dateTime={timestamp.toISOString()} title={moment.format(timestamp)}>
          {clock(timestamp)}
        </time>
      </div>
    </>
  );
}

/**
 * Only an error in the last row, with the agent idle, offers a button, because `retry` takes no
 * argument that could name an older error. The `alert` role is limited to that row too, so old
 * errors don't carry it.
 */
function Failure({ controls, isLast, message }: EntryProps & { message: Extract<ChatMessage, { type: "error" }> }) {
  const [open, setOpen] = useState(false);
  // Trying again wouldn't help against a usage limit, so this code swaps both the button's label
  // and its action.
  const outOfTokens = message.code === "usage_limit";
  return (
    <div
      data-message-sequence={message.sequence}
      role={isLast ? "alert" : undefined}
      className="flex items-start gap-2.5 text-ink-soft"
    >
      <CircleAlert className="mt-0.5 size-3.75 flex-none text-bad" />
      <button
        type="button"
        aria-expanded={open}
        title={moment.format(message.timestamp)}
        className={`min-w-0 flex-1 text-left [overflow-wrap:anywhere] hover:text-ink ${open ? "whitespace-pre-wrap" : "line-clamp-4"}`}
        onClick={() => setOpen(!open)}
      >
        {message.message}
      </button>
      {isLast && !controls.working && (
        <Button
          size="small"
          title={outOfTokens ? "View usage limit details." : "Retry the last action."}
          onClick={outOfTokens ? controls.showUsageLimit : controls.retry}
        >
          {outOfTokens ? "Continue" : "Retry"}
        </Button>
      )}
    </div>
  );
}

/** Cards of the apps that a turn created. A click opens the app. */
function MadeApps({ apps = [], controls }: Pick<Props, "apps" | "controls">) {
  return apps.map(({ brimloId, title }) => {
    // The turn recorded the app, but this looks up its present state. Without a result the card
    // stays, disabled, with the recorded title and "Removed since".
    const app = controls.appOf(brimloId);
    const Sign = outputFormatIcon(app?.output?.icon);
    const noun = app?.output?.noun ?? "App";
    // An app with a chat ID counts as a draft. The comparison with undefined lets an ID of 0 count
    // as well, and a removed app is no draft.
    const isDraft = app?.chatId !== undefined;
    // For the noun "Report", a draft reads "New report · Click to preview" and any other app
    // "Report · Click to open".
    const invites = isDraft ? `New ${noun.toLowerCase()} · Click to preview` : `${noun} · Click to open`;
    return (
      <button
        key={brimloId}
        type="button"
        className="flex w-full max-w-110 items-center gap-3 rounded-card border border-line bg-surface p-3 text-left enabled:hover:bg-tint"
        disabled={!app}
        onClick={() => controls.openApp(brimloId)}
      >
        <span className="ui-tile">
          <Sign />
        </span>
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{app?.title ?? title}</span>
          <span className="flex items-center gap-1.5 text-small text-ink-faint">
            {isDraft && <Pill tone="warn">Draft</Pill>}
            {app ? invites : "Removed since"}
          </span>
        </span>
        {app && <ArrowUpRight className="text-ink-faint" />}
      </button>
    );
  });
}

/**
 * Shared key of `Cut` and `Compacted`: a boundary at 40 gives `["summary-40"]`. A new array on
 * each render does no harm, since `useOpenStep` compares whether the names are open, not the
 * array.
 */
const summaryName = (to: number) => [`summary-${to}`];

/** Divider after the compacted part of the chat, shown while the summary is expanded. */
function Cut({ to }: { to: number }) {
  // Only reads the state; the toggle is in `Compacted`. Both need the same `OpenSteps` context, or
  // the divider wouldn't follow the button.
  const [open] = useOpenStep(summaryName(to));
  return (
    open && (
      <p className="flex items-center gap-2 text-small text-ink-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
        Kept in full from here
      </p>
    )
  );
}

function Compacted({
  row: { boundary, requestedBy, keptRows: keptRowCount = 0 },
}: {
  row: Extract<TimelineRow, { kind: "compactionBoundary" }>;
}) {
  const [open, toggle] = useOpenStep(summaryName(boundary.to));
  // A missing count is treated as 0. The sentence is shown only in an expanded summary that
  // somebody requested.
  const after =
    keptRowCount === 0
      ? "Nothing after it was kept."
      : keptRowCount === 1
        ? "The message after the cut was kept in full."
        : `The ${keptRowCount} messages after the cut were kept in full.`;
  return (
    <section aria-label="Context compacted" className="grid gap-2">
      <button
        type="button"
        aria-expanded={open}
        className="flex items-center gap-2 text-small text-ink-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line hover:text-ink"
        onClick={toggle}
      >
        {requestedBy ? `${requestedBy.name} compacted the context` : "Context compacted"}
        <ChevronRight className={`size-3.5 ${open ? "rotate-90" : ""}`} />
      </button>
      {open && (
        <div className="rounded-card border border-line p-3 text-ink-soft">
          {requestedBy && <p className="mb-2">The agent reads this in place of everything earlier in the chat. {after}</p>}
          <div className={markdownContent}>
            <MarkdownText text={boundary.summary} />
          </div>
        </div>
      )}
    </section>
  );
}
