/** Rows and bars in a chat about the code changes that the chat proposes. */
import { useRef, useState } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { Button, Check, IconButton, Pencil, Popover, Table2, Tooltip, Undo2 } from "../ui/index.ts";
import type { ChatControls } from "./chat-controls.ts";
import type { Discarded } from "./chat-store.ts";
import { useDataLossPreview } from "./confirm-data-loss.ts";
import { restoreDiscardedEdits, writersOf } from "./discarded-edits.ts";
import { createdApps, dataChangeTexts, deletesApps } from "./proposed-changes.ts";
import type { ChatChanges } from "./use-changes.ts";

/**
 * Built once and shared, because constructing an `Intl` formatter costs far more than formatting
 * with it. The undefined locale means the runtime's default one.
 */
export const moment = new Intl.DateTimeFormat(undefined, { dateStyle: "short", timeStyle: "short" });

type PendingProps = {
  overseer: WorkspaceStub;
  chatId: number | null;
  /** Titles of the changed apps. */
  apps: string[];
  changes: ChatChanges;
  working: boolean;
  /** Called when the clicked button is about to disappear, so that the caller can move the focus. */
  onDecided: () => void;
};
/** Bar above the message box that accepts or discards all proposed changes of the chat. */
export function PendingChanges({ overseer, chatId, apps, changes, working, onDecided }: PendingProps) {
  const [asking, setAsking] = useState(false);
  // A ref rather than state: nothing drawn depends on it, and the popover's close handler has to
  // read the value that the click just set.
  const decided = useRef(false);
  // Follows `asking`: the hook gets 0 while the popover is open and null while it is closed. Its
  // result is used twice, as the warning text in the popover and as the source of `acceptLoss`
  // when discarding.
  const lost = useDataLossPreview(overseer, chatId, asking ? 0 : null);
  const disabled = working || changes.busy;
  // The first matching case wins. `accepting` is tested before `busy` because the text for `busy`
  // speaks of discarding: with `working` false and both others true, the tooltip reads "Accepting
  // changes…". The tooltip hangs on a span around the button, since a disabled button gets no
  // pointer events of its own.
  const why = working
    ? "Wait for the agent to finish before accepting changes."
    : changes.accepting
      ? "Accepting changes…"
      : changes.busy
        ? "Wait for pending changes to finish discarding."
        : "Keep this draft and make it the app's current version.";
  const about = apps.length ? `Changes to ${formatList(apps)}` : "Pending changes";
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 border-b border-line px-4 py-2">
      <div className="flex min-w-0 flex-[1_1_115px] items-center gap-2">
        <span className="size-1.5 flex-none rounded-full bg-warn" aria-hidden="true" />
        <p className="line-clamp-2 min-w-0 break-words" title={about}>
          {about}
        </p>
      </div>
      <div className="ml-auto flex items-center gap-2">
        <Popover
          side="top"
          align="center"
          label="Discard all pending changes?"
          className="w-80 p-4"
          open={asking}
          onOpenChange={setAsking}
          onCloseAutoFocus={(event) => {
            // Runs whenever the popover closes. After Cancel or a click outside, the flag is false
            // and focus returns to the trigger as usual. After a discard the trigger is about to
            // disappear, so the default is prevented and the caller places the focus. The flag is
            // reset first, so that a later close behaves normally again.
            if (!decided.current) return;
            decided.current = false;
            event.preventDefault();
            onDecided();
          }}
          trigger={
            <Button size="small" variant="quiet" disabled={disabled}>
              Discard…
            </Button>
          }
        >
          <h2 className="font-medium">Discard all pending changes?</h2>
          <p className="mt-1 text-ink-soft">
            Return to the last accepted version. Any apps created by these changes will be permanently deleted.{" "}
            {lost ? "Their code" : "Pending changes"} can't be restored.
          </p>
          {lost && <p className="mt-2 font-medium">{lost}</p>}
          <p className="mt-2 text-small text-ink-faint">
            Use the <Undo2 aria-hidden="false" role="img" aria-label="undo arrow" className="inline size-3.5" /> under any agent
            response to discard from that turn onward.
          </p>
          <div className="mt-3 flex justify-end gap-2">
            <Button size="small" disabled={changes.busy} onClick={() => setAsking(false)}>
              Cancel
            </Button>
            <Button
              size="small"
              variant="danger"
              busy={changes.busy}
              onClick={async () => {
                // Set before the wait, so that the close handler finds it even if the popover
                // closes while the changes are still being discarded.
                decided.current = true;
                // True as soon as the preview returned anything but null, which is also when the
                // popover can show the loss to the person.
                await changes.discardAll({ acceptLoss: lost !== null });
                setAsking(false);
              }}
            >
              {changes.busy ? "Discarding..." : "Discard changes"}
            </Button>
          </div>
        </Popover>
        <Tooltip label={why}>
          <span>
            <Button
              size="small"
              variant="primary"
              disabled={disabled}
              onClick={() => {
                // Not awaited. No popover closes on this path, so `onDecided` is called right here
                // instead of from a close handler.
                changes.accept();
                onDecided();
              }}
            >
              Accept changes
            </Button>
          </span>
        </Tooltip>
      </div>
    </div>
  );
}

/** Button that discards all changes proposed since this answer. Renders nothing if there are none. */
export function DiscardFrom({ controls, sequence }: { controls: ChatControls; sequence: number }) {
  // The map is keyed by the sequence of an answer. The entry holds its own range: `from` is where
  // discarding starts, and `through` is compared below to see whether anything follows.
  const found = controls.changes.discardable.get(sequence);
  if (!found) return null;
  const isLast = found.through === controls.changes.trailing;
  // `deletesApps` is appended without a space, so its text has to bring its own separator. If
  // `through` equals `trailing`, nothing later is affected and the words "and later responses" are
  // left out.
  const label = `Discard changes from this response${isLast ? "" : " and later responses"}${deletesApps(found.titles)}`;
  return (
    <IconButton label={label} size="small" disabled={controls.working} onClick={() => controls.changes.discardFrom(found.from)}>
      <Undo2 className="size-3.5" />
    </IconButton>
  );
}

/**
 * Row for a "changes" message, which covers two cases. With `wereAccepted` it tells that accepted
 * changes were undone, even if app titles are present. Otherwise it names the created apps, or
 * says "saved edits" if there are none. The button discards from this message onward in both
 * cases.
 */
export function SavedChanges({
  message,
  controls,
}: {
  message: Extract<ChatMessage, { type: "changes" }>;
  controls: ChatControls;
}) {
  const who = message.author.id === controls.userId ? "You" : message.author.name;
  // The list can be absent, which counts as empty. The titles serve both the row's text and the
  // button's label, where they tell which apps discarding would delete.
  const titles = (message.createdBrimlos ?? []).map(({ title }) => title);
  const isLast = message.sequence === controls.changes.trailing;
  const Sign = message.wereAccepted ? Undo2 : Pencil;
  const edits = message.wereAccepted ? "these changes" : "saved edits";
  return (
    <div className="group/row flex items-center gap-2.5 text-ink-soft" title={moment.format(message.timestamp)}>
      <Sign className="size-3.75 flex-none" />
      <span className="min-w-0 truncate">
        {who} {message.wereAccepted ? "undid accepted changes" : titles.length ? createdApps(titles) : "saved edits"}
      </span>
      <IconButton
        label={`Discard ${edits}${isLast ? "" : " and later changes"}${deletesApps(titles)}`}
        size="small"
        className="opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100"
        disabled={controls.working}
        onClick={() => controls.changes.discardFrom(message.sequence)}
      >
        <Undo2 className="size-3.5" />
      </IconButton>
    </div>
  );
}

type Merge = Extract<ChatMessage, { type: "merge" }>;
/** Tooltip text that says which changes the decision covers. */
function decisionScope(message: SettledProps["message"], reaches: Date | undefined): string {
  // Without `reaches` the sentence simply ends earlier: "Accepted draft changes."
  if (message.type === "merge") return `Accepted draft changes${reaches ? ` through ${moment.format(reaches)}` : ""}.`;
  // Shows only the time of day, unlike the merge text above, which includes the date. Without
  // `reaches` the sentence ends in "before the prompt sent earlier."
  const when = reaches ? `at ${reaches.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })}` : "earlier";
  return `Returned to the app state before the prompt sent ${when}.`;
}

type SettledProps = { message: Merge | Discarded; reaches: Date | undefined; controls: ChatControls };
/** Row for accepted or discarded changes, or for changed app data. Includes an Undo button if the decision can be undone. */
export function Settled({ message, reaches, controls }: SettledProps) {
  // Kept in a constant that TypeScript can narrow through: where `accepted` is true, `message` is
  // a `Merge`, otherwise a `Discarded`. The branches below depend on that.
  const accepted = message.type === "merge";
  // Set only for a merge that has texts about changed app data. It then switches the icon, color,
  // tooltip, wording and button label of the whole row.
  const entries = accepted ? dataChangeTexts(message) : null;
  const Sign = entries ? Table2 : accepted ? Check : Undo2;
  const writers = accepted ? null : writersOf(message, controls.userId);
  // Either a label with an action, or a falsy value that hides the button. A merge needs its
  // sequence in `undoable`. A discard needs `wrote` set and `undone` not set, so edits that were
  // put back aren't offered again. `controls.workspace` is passed as a function, not called here,
  // because the stub changes after a reconnect.
  const wayBack = accepted
    ? controls.changes.undoable.has(message.sequence) && {
        label: entries?.label ?? "Undo",
        act: () => controls.changes.askUndo(message.sequence),
      }
    : message.wrote &&
      !message.undone && { label: "Put it back", act: () => void restoreDiscardedEdits(controls.workspace, message) };
  // The dot before the button is left out for a plain accepted row, which shows its button
  // directly after the text.
  return (
    <p
      className={`flex items-center gap-2.5 ${entries ? "text-ink-soft" : "text-small text-ink-faint"}`}
      title={entries ? moment.format(message.timestamp) : decisionScope(message, reaches)}
    >
      <Sign className="size-3.75 flex-none" />
      <span className="min-w-0 truncate">
        {entries?.told ??
          `${message.author.name} ${accepted ? "accepted changes" : `discarded ${writers ? `what ${writers} wrote` : "changes"}`}`}
      </span>
      {(entries || !accepted) && wayBack && (
        <span aria-hidden="true" className="-mx-1 text-ink-faint">
          ·
        </span>
      )}
      {wayBack && (
        <button
          type="button"
          disabled={controls.working}
          className="flex-none font-medium text-ink-soft hover:text-ink disabled:opacity-45"
          onClick={wayBack.act}
        >
          {wayBack.label}
        </button>
      )}
    </p>
  );
}

/** Bar for unsaved code edits that a person or the agent is making in this chat. */
export function DraftBar({ changes, working }: { changes: ChatControls["changes"]; working: boolean }) {
  // The newest entry alone decides the wording and the time shown. If the agent edited after a
  // person, the bar speaks of the agent. An empty list gives undefined, and the bar disappears.
  const last = changes.drafts.at(-1);
  if (!last) return null;
  const byPerson = last.author.type === "user";
  const about = byPerson
    ? "Your edits are still a live draft."
    : `${last.author.name || "Velmo"} is editing changes for this app.`;
  return (
    <div className="flex items-center gap-2.5 text-ink-soft" title={`${about} Last edited ${moment.format(last.timestamp)}`}>
      <Pencil className="size-3.75 flex-none" />
      <span className="min-w-0 flex-1 truncate">{byPerson ? "Draft changes pending" : "Draft changes in progress"}</span>
      <Button
        size="small"
        variant="quiet"
        title="Throw away these draft edits."
        disabled={working}
        onClick={changes.discardDraft}
      >
        Discard
      </Button>
      <Button
        size="small"
        title="Save these edits as a draft version. They won't affect the app until you accept changes."
        disabled={working}
        onClick={changes.saveDraft}
      >
        Save draft
      </Button>
    </div>
  );
}
