/*
 * Shows what agents did in a workspace: requests waiting for approval, the auto-approval rules and
 * the settled history. `useAgentActions` subscribes to the server's action records and returns
 * them with a failure flag and a retry function, the same shape that `ActivityPanel` takes as its
 * `activity` prop. From that one list the panel takes the pending records for its first tab, while
 * `History` takes the rest, so a record changes tabs once its state changes. `History` filters,
 * sorts and groups by day, and each `HistoryRow` shows one record. The subscription, the rows'
 * open state and the chosen tab live in React state; approvals and hook switches go through the
 * `overseer` stub.
 */
import { RpcStub } from "capnweb";
import { useState } from "react";
import type { ActionRecord } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { pluralize } from "../../common/pluralize.ts";
import { HookToggle } from "../connections/hooks.tsx";
import { ActionQuestion } from "../conversation/action-decisions.tsx";
import { decisionWord, ResourceLine } from "../conversation/action-rows.tsx";
import { ItemsListener } from "../foundation/items-listener.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useSubscription } from "../foundation/subscriptions.ts";
import {
  Activity as ActivitySign,
  Button,
  Drawer,
  EmptyState,
  IconButton,
  Notice,
  SectionLabel,
  SegmentedControl,
  ShieldCheck,
  Spinner,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  X,
} from "../ui/index.ts";
import { AutoApprovalList } from "./auto-approval.tsx";
import { PersonPicture } from "./presence.tsx";

/**
 * The two values are independent: after a failure, `records` can still hold the last list, and the
 * panel then shows the error notice above those entries.
 */
export type Activity = {
  /** Null until loaded. */
  records: ActionRecord[] | null;
  /** The subscription failed, so `records` may be outdated. */
  failed: boolean;
  retry: () => void;
};
/** Actions of agents through the workspace's connections, including reads. */
export function useAgentActions(overseer: WorkspaceStub): Activity {
  // Null and an empty list mean different things here: null shows the loading line, an empty list
  // shows the empty states.
  const [records, setRecords] = useState<ActionRecord[] | null>(null);
  const { failed, retry } = useSubscription(
    overseer,
    (workspace) => {
      // `target` is kept apart from its stub because `stop` has to cancel this local object, not
      // the remote subscription.
      const target = new ItemsListener(setRecords);
      // Wrapping the target in a stub passes it by reference, so the server calls back into this
      // browser tab.
      const listener = new RpcStub(target);
      return { listener, subscription: workspace.subscribeToActions(listener as never, 0), stop: () => target.cancel() };
    },
    "actions",
  );
  return { records, failed, retry };
}
/**
 * Null counts as nothing waiting, so callers needn't check for loading. The filter always returns
 * a new array, which callers may sort in place without changing the shared records.
 */
export const waitingActions = (records: readonly ActionRecord[] | null) =>
  (records ?? []).filter(({ state }) => state === "pending");

/**
 * Apart from "all", each value is compared with a record's `type`, so it must be spelled exactly
 * like that type. `as const` keeps the literal strings from which `Filter` is derived.
 */
const HISTORY_FILTERS = [
  { value: "all", label: "All" },
  { value: "action", label: "Actions" },
  { value: "observation", label: "Observations" },
  { value: "bindHook", label: "Hooks" },
] as const;
type Filter = (typeof HISTORY_FILTERS)[number]["value"];

/**
 * The time when an action was applied, or when it was requested if it never was. Sorting, day
 * headings and row times share this function; with different times, a row could appear under the
 * wrong day.
 */
const timeOf = ({ appliedAt, createdAt }: ActionRecord) => appliedAt ?? createdAt;
/**
 * Counts calendar days in the person's time zone, not spans of 24 hours: an event at 23:50 is
 * "Yesterday" at 00:10.
 */
function dayGroupLabel(time: Date): string {
  // Copies the date first, because `setHours` changes its object and would otherwise alter the
  // record's own time.
  const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);
  // Rounding absorbs clock changes. Between the midnights around a 23-hour day lie 82,800,000 ms,
  // which is 0.96 days and rounds to 1; rounding down would give "Today".
  const days = Math.round((midnight(new Date()) - midnight(time)) / 86_400_000);
  if (days === 0) return "Today";
  // A time after today gives a negative number and so gets its full date, like older days.
  return days === 1 ? "Yesterday" : time.toLocaleDateString(undefined, { dateStyle: "long" });
}
/** Text colour of a status in the history, by its label. All others are neutral. */
const STATUS_COLOURS: Readonly<Record<string, string>> = {
  Approved: "text-good",
  Enabled: "text-good",
  Denied: "text-bad",
  Interrupted: "text-bad",
};
/**
 * Returns the label shown in a row, which is also the key into `STATUS_COLOURS`. Changing a label
 * here without changing it there turns it neutral.
 */
function historyStatusOf(record: ActionRecord): string {
  const { type, state, hookId, enabled } = record;
  // Reads need no decision, so their state is ignored.
  if (type === "observation") return "Observed";
  // A hook shows its present condition instead of the past decision: without a `hookId` it is
  // "Deleted", otherwise `enabled` decides. A rejected hook never came into being, so it falls
  // through to the decision's word.
  if (type === "bindHook" && state !== "rejected") return !hookId ? "Deleted" : enabled ? "Enabled" : "Disabled";
  return decisionWord(state === "approved", record);
}

type Props = { overseer: WorkspaceStub; activity: Activity; onClose: () => void };

/** Actions that wait for approval in the whole workspace, the auto-approval rules, and the history. */
export function ActivityPanel({ overseer, activity: { records, failed, retry }, onClose }: Props) {
  // Oldest first. Equal times give 0, so the lower id decides: of ids 7 and 4 created in the same
  // millisecond, 4 comes first.
  const waiting = waitingActions(records).sort((a, b) => Number(a.createdAt) - Number(b.createdAt) || a.id - b.id);
  // The initial value counts at the first render only. Settling the last request therefore doesn't
  // switch the tab under the person's hands.
  const [view, setView] = useState(waiting.length ? "review" : "history");
  // "Nothing to review" needs loaded records and no failure. After a failure, an empty list proves
  // nothing, so only the notice is shown.
  return (
    <Drawer label="Activity" side="right" onClose={onClose}>
      <Tabs value={view} onValueChange={setView} className="flex h-full w-105 max-w-full flex-col">
        <header className="flex h-12 flex-none items-center gap-2 border-b border-line px-3">
          <TabList aria-label="Activity">
            <Tab value="review" count={waiting.length}>
              Needs review
            </Tab>
            <Tab value="auto">Auto-approval</Tab>
            <Tab value="history">History</Tab>
          </TabList>
          <span className="flex-1" />
          <IconButton label="Close activity" onClick={onClose}>
            <X />
          </IconButton>
        </header>
        {failed && (
          <Notice tone="bad" className="m-4" action={<Button onClick={retry}>Try again</Button>}>
            Activity couldn’t be loaded. Something may be waiting for you.
          </Notice>
        )}
        {!records && !failed && (
          <p role="status" className="flex items-center gap-2 p-4 text-ink-soft">
            <Spinner />
            Loading activity…
          </p>
        )}
        <TabPanel value="review" className="flex-1 overflow-y-auto p-4 [container-type:size]">
          {records && !failed && !waiting.length && (
            <EmptyState
              icon={<ShieldCheck />}
              title="Nothing to review"
              description="Requests that need your approval show up here and in the workspace header."
              actionLabel="View history"
              onAction={() => setView("history")}
            />
          )}
          {waiting.length > 0 && (
            <p className="flex justify-between pb-3 text-small text-ink-soft">
              <span>{pluralize(waiting.length, "request")} waiting</span>
              {waiting.length > 1 && <span>Oldest first</span>}
            </p>
          )}
          <ul className="grid gap-3">
            {waiting.map((action) => (
              <li key={action.id} className="grid gap-1">
                <p className="text-small text-ink-soft">Requested {formatTimeAgo(action.createdAt)}</p>
                <ActionQuestion overseer={overseer} action={action} />
              </li>
            ))}
          </ul>
        </TabPanel>
        <TabPanel value="auto" className="flex-1 overflow-y-auto p-4">
          <AutoApprovalList overseer={overseer} />
        </TabPanel>
        <TabPanel value="history" className="flex-1 overflow-y-auto p-4">
          {records && <History overseer={overseer} records={records} />}
        </TabPanel>
      </Tabs>
    </Drawer>
  );
}

function History({ overseer, records }: { overseer: WorkspaceStub; records: readonly ActionRecord[] }) {
  const [filter, setFilter] = useState<Filter>("all");
  // Holding one id keeps at most one row open. A change of filter doesn't reset it, so the open
  // row is still open when it is shown again.
  const [openId, setOpenId] = useState<number | null>(null);
  const settled = records.filter(({ state }) => state !== "pending");
  // Tests the unfiltered list, so this message means that nothing was settled at all. A filter
  // without matches gets its own message below, with a button that resets it. Both `useState`
  // calls must stay above this return, because React needs the same hooks in each render.
  if (!settled.length) {
    return (
      <EmptyState
        icon={<ActivitySign />}
        title="No activity yet"
        description="Every resource an agent reads or changes is recorded here."
      />
    );
  }
  // Newest first, the reverse of the waiting list, and for equal times the higher id first.
  // `settled` is already a copy, and filtering copies again, so sorting leaves the prop alone.
  const shown = settled
    .filter(({ type }) => filter === "all" || type === filter)
    .sort((a, b) => Number(timeOf(b)) - Number(timeOf(a)) || b.id - a.id);
  // A Map keeps the order in which its keys were added. As `shown` is sorted by the same time, the
  // days come out newest first and need no sorting of their own.
  const days = Map.groupBy(shown, (record) => dayGroupLabel(timeOf(record)));
  return (
    <>
      <div className="flex items-center justify-between gap-3">
        <SegmentedControl label="Show" value={filter} options={HISTORY_FILTERS} onChange={setFilter} />
        <span className="text-small whitespace-nowrap text-ink-soft">{pluralize(shown.length, "event")}</span>
      </div>
      {!shown.length && (
        <EmptyState
          icon={<ActivitySign />}
          title="No matching events"
          actionLabel="Show all activity"
          onAction={() => setFilter("all")}
        />
      )}
      {shown.length > 0 && (
        <p className="mt-4 flex gap-3 text-small text-ink-faint">
          <span className="w-16">Time</span>
          <span className="flex-1">Event</span>
          <span>Status</span>
        </p>
      )}
      {[...days].map(([day, items]) => (
        <section key={day} aria-label={day} className="mt-4">
          {/* The negative offsets cover the padding of the scrolling panel. */}
          <SectionLabel className="sticky -top-4 z-1 -mx-4 bg-sunken px-[25px]">{day}</SectionLabel>
          <ul>
            {items.map((record) => (
              <li key={record.id}>
                <HistoryRow
                  overseer={overseer}
                  record={record}
                  open={record.id === openId}
                  onToggle={() => setOpenId(record.id === openId ? null : record.id)}
                />
              </li>
            ))}
          </ul>
        </section>
      ))}
    </>
  );
}

type RowProps = { overseer: WorkspaceStub; record: ActionRecord; open: boolean; onToggle: () => void };

function HistoryRow({ overseer, record, open, onToggle }: RowProps) {
  // `enabled` may be absent from a record; the switch then shows the hook as off, in line with the
  // "Disabled" status.
  const { type, description, resourceTitle, resourceUrl, resolvedBy, hookId, enabled = false } = record;
  const time = timeOf(record);
  const status = historyStatusOf(record);
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        className="-mx-2 flex w-[calc(100%+16px)] items-baseline gap-3 rounded-control px-2 py-1.5 text-left hover:bg-tint"
        onClick={onToggle}
      >
        <time className="w-16 flex-none text-small whitespace-nowrap text-ink-faint tabular-nums">
          {time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })}
        </time>
        <span className="grid min-w-0 flex-1">
          <span className="truncate">{description.title}</span>
          <span className="truncate text-small text-ink-soft">{resourceTitle}</span>
        </span>
        <span className={`flex-none text-small ${STATUS_COLOURS[status] ?? "text-ink-soft"}`}>{status}</span>
      </button>
      {open && (
        <div className="mb-2 ml-19 grid gap-1.5">
          {description.description && <p className="whitespace-pre-line text-ink-soft">{description.description}</p>}
          <p className="text-small text-ink-faint">
            {time.toLocaleString(undefined, { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" })}
          </p>
          {resolvedBy && (
            <p className="flex items-center gap-2 text-small text-ink-soft">
              <PersonPicture user={resolvedBy} size={18} />
              {resolvedBy.autoApproved ? `Auto-approved (${resolvedBy.name}'s rule)` : `By ${resolvedBy.name}`}
            </p>
          )}
          <div className="flex items-center gap-3">
            <span className="min-w-0 flex-1">
              <ResourceLine title={resourceTitle} url={resourceUrl} />
            </span>
            {type === "bindHook" && hookId && <HookToggle overseer={overseer} hookId={hookId} enabled={enabled} />}
          </div>
        </div>
      )}
    </>
  );
}
