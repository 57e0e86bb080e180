/*
 * Lists the applications by status and lets administrators search, read, accept or reject them.
 * Rows come from a query per tab and pass through a list that filters, sorts and pages them in the
 * browser. The details dialog and the decision dialog hang on two pieces of state, and both report
 * a changed application back here. `reviewedVersions` connects them: it remembers what the
 * reviewer actually read, so that a reload in between can't slip an unread version into a
 * decision.
 */
import { useEffect, useRef, useState } from "react";
import type { StartupRegistration, StartupRegistrationList } from "../../../server-api/index.ts";
import { mediumDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineList } from "../foundation/list.ts";
import { defineQuery, onClearQueries, useQuery } from "../foundation/query-cache.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { useList } from "../foundation/use-list.ts";
import {
  Button,
  Check,
  Eye,
  IconButton,
  Notice,
  Pager,
  RefreshCw,
  SearchInput,
  Select,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  X,
} from "../ui/index.ts";
import { type Decision, RegistrationDecisionDialog } from "./decision-dialog.tsx";
import { DeskHead, RegistrationBadge } from "./parts.tsx";
import { RegistrationDetailsDialog } from "./registration-details.tsx";

/**
 * The order of the keys is the order of the tabs. "all" is not a status of an application, so the
 * query below turns it into no filter.
 */
const REGISTRATION_STATUS_TABS = { pending: "Pending", approved: "Approved", rejected: "Rejected", all: "All" } as const;
type StatusTab = keyof typeof REGISTRATION_STATUS_TABS;
const REGISTRATIONS_PAGE_SIZE = 20;

/**
 * The tab is an argument of the query, so each tab has its own cached list. `freshFor: 0` lets no
 * list count as fresh when it is opened again.
 */
const registrations = defineQuery(
  (admin: AdminStub, tab: StatusTab): PromiseLike<StartupRegistrationList> =>
    admin.listStartupRegistrations(tab === "all" ? undefined : tab),
  { what: "registrations", freshFor: 0 },
);
/**
 * The version of each application that the reviewer last read, by username. Decisions apply to that version, even if the list has reloaded.
 */
const reviewedVersions = new Map<string, StartupRegistration>();
// The map lives outside the component and survives leaving the desk, so it has to be emptied
// together with the cached queries.
onClearQueries(() => reviewedVersions.clear());

const found = defineList({
  // The texts that the search looks through.
  words: ({ companyName, founderName, email, username, industry, country }: StartupRegistration) => [
    companyName,
    founderName,
    email,
    username,
    industry,
    country,
  ],
  orders: {
    // Larger times come first: an application submitted at 200 stands before one submitted at 100,
    // because 100 - 200 is negative.
    newest: (a, b) => b.submittedAt - a.submittedAt,
    oldest: (a, b) => a.submittedAt - b.submittedAt,
    company: (a, b) => a.companyName.localeCompare(b.companyName),
  },
});
/**
 * The values must match the keys of `orders` above, because the chosen value is passed on to
 * `list.sortBy`.
 */
const ORDERS = [
  { value: "newest", label: "Newest first" },
  { value: "oldest", label: "Oldest first" },
  { value: "company", label: "Startup A–Z" },
] as const;
/**
 * One shared array, so the list hook gets the same input on each render while no data is there,
 * and not a new empty array each time.
 */
const NOTHING: readonly StartupRegistration[] = [];

/** The list of all applications, for administrators. */
export function RegistrationsDesk({ admin }: { admin: AdminStub }) {
  const [tab, setTab] = useState<StatusTab>("pending");
  const { value: known, loading, failed, error, reload } = useQuery(registrations, admin, tab);
  const list = useList(found, known?.registrations ?? NOTHING, REGISTRATIONS_PAGE_SIZE);
  // Kept apart from the query, because `known` is missing while a tab loads for the first time.
  // The "Pending" label then keeps the last count instead of dropping to 0.
  const [pendingCount, setPendingCount] = useState(0);
  useEffect(() => {
    if (known) setPendingCount(known.pendingCount);
  }, [known]);
  const [notice, setNotice] = useState("");
  /** The open application, and the version that the reviewer read before if the founder has changed it since. */
  const [viewed, setViewed] = useState<{ now: StartupRegistration; before?: StartupRegistration } | null>(null);
  // While this is set, the details dialog is hidden but `viewed` is kept. Cancelling a decision
  // therefore leads back to the application it was opened from.
  const [decided, setDecided] = useState<{ decision: Decision; about: StartupRegistration } | null>(null);

  /** Drafts of rejection reasons by application, so that closing the dialog loses no text. */
  const [reasons, setReasons] = useState<Record<string, string>>({});

  /** Opens an application and highlights what has changed since the reviewer read it. */
  function show(now: StartupRegistration) {
    // Has to be read before the map is updated at the end, or the application would be compared
    // with itself and no change would be found.
    const seen = reviewedVersions.get(now.username);
    const isOther = seen && (seen.updatedAt !== now.updatedAt || seen.status !== now.status);
    // If the reviewer read version 100 and now opens 140, `before` becomes version 100. Showing
    // 140 again finds no difference, so the earlier `before` is kept and the highlights stay in
    // place.
    setViewed({ now, before: isOther ? seen : viewed?.before });
    reviewedVersions.set(now.username, now);
  }
  // Opens the decision dialog for the version that was read, which is not necessarily the one in
  // the row. Deciding straight from the list, without opening the application, counts the row
  // itself as read.
  function decide(decision: Decision, row: StartupRegistration) {
    const seen = reviewedVersions.get(row.username) ?? row;
    // Fixes the version at the first decision. If the dialog is cancelled and the list reloads,
    // the next attempt still refers to this version.
    reviewedVersions.set(row.username, seen);
    // Takes the row's details but the time of the version that was read. If that was 100 and the
    // list has since reloaded with 140, the dialog gets 100, finds 140 on the server and shows the
    // change instead of deciding.
    setDecided({ decision, about: { ...row, updatedAt: seen.updatedAt } });
  }
  // Puts the new record into the cached list of the current tab at once, then loads the list
  // again.
  function replace(record: StartupRegistration) {
    registrations.update([tab], (held) => ({
      ...held,
      registrations: held.registrations.map((row) => (row.username === record.username ? record : row)),
    }));
    // Still needed after the update: an application accepted under "Pending" no longer belongs
    // there, and `pendingCount` was copied unchanged.
    reload();
  }
  // The rows left after search and sorting, cut to one page. If there are none, the text below the
  // table checks the unfiltered list to tell a search without matches from a tab without
  // applications.
  const { page } = list;
  const head = useRef<HTMLDivElement>(null);
  /** Scrolls to the top of the list. */
  function turnTo(next: number) {
    // The pager stands below the table, so without scrolling the reader would start the next page
    // at its end.
    list.goTo(next);
    head.current?.scrollIntoView();
  }
  return (
    <>
      <DeskHead
        action={
          <Button variant="quiet" className="-mr-3" busy={loading} onClick={reload}>
            {!loading && <RefreshCw />}
            Refresh
          </Button>
        }
      >
        Applications to Velmo for Startups. Accepting one gives the founder their startup dashboard and API access; both decisions
        email the founder.
      </DeskHead>
      <Tabs
        value={tab}
        onValueChange={(next) => {
          setTab(next as StatusTab);
          // The notice is about a decision made under the previous tab. The page number is reset
          // as well, because the new list may have fewer pages; the search text and the order
          // stay.
          setNotice("");
          list.goTo(1);
        }}
      >
        <div ref={head} className="mt-7 mb-3 flex flex-wrap items-center gap-2">
          <TabList aria-label="Status" className="mr-auto">
            {(Object.entries(REGISTRATION_STATUS_TABS) as [StatusTab, string][]).map(([id, label]) => (
              <Tab key={id} value={id}>
                {id === "pending" ? `${label} (${pendingCount})` : label}
              </Tab>
            ))}
          </TabList>
          <SearchInput
            label="Search registrations"
            placeholder="Search startup, founder, email…"
            className="min-w-56 max-[560px]:w-full"
            value={list.search}
            onChange={list.setSearch}
          />
          <Select
            aria-label="Sort"
            className="h-8 w-auto"
            value={list.order ?? "newest"}
            options={ORDERS}
            onChange={(order) => list.sortBy(order)}
          />
        </div>
        <TabPanel value={tab}>
          {failed ? (
            <Notice tone="bad">{errorMessageOr(error, "Could not load registrations.")}</Notice>
          ) : (
            notice && <Notice tone="good">{notice}</Notice>
          )}
          <table className="startups-desk">
            <thead>
              <tr>
                <th>Startup</th>
                <th>Founder</th>
                <th className="max-[1000px]:hidden">Email</th>
                <th className="w-28 max-[860px]:hidden">Industry</th>
                <th className="w-28 max-[700px]:hidden">Submitted</th>
                <th className="w-24">Status</th>
                <th className="w-28">Actions</th>
              </tr>
            </thead>
            <tbody>
              {page.rows.map((row) => (
                <RegistrationRow
                  key={row.username}
                  row={row}
                  onView={() => show(row)}
                  onDecide={(decision) => decide(decision, row)}
                />
              ))}
            </tbody>
          </table>
          {!page.total && (known || !failed) && (
            // Not a table row: a cell that spans all columns would bring back the columns that are hidden in small windows.
            <p role="status" className="border-b border-line py-10 text-center text-ink-soft">
              {loading && !known
                ? "Loading…"
                : known?.registrations.length
                  ? "No applications match your search."
                  : tab === "all"
                    ? "No applications yet."
                    : `No ${tab} applications.`}
            </p>
          )}
          {page.pageCount > 1 && (
            <div className="mt-4 flex items-center justify-between text-small text-ink-soft">
              Showing {page.first}–{page.last} of {page.total}
              <Pager page={page.page} pageCount={page.pageCount} onPage={turnTo} />
            </div>
          )}
        </TabPanel>
      </Tabs>
      {viewed && !decided && (
        <RegistrationDetailsDialog
          // A changed application is remounted, so that it starts at the top with the notice about the changes.
          key={`${viewed.now.updatedAt} ${viewed.now.status}`}
          admin={admin}
          registration={viewed.now}
          before={viewed.before}
          onClose={() => setViewed(null)}
          onDecide={(decision) => decide(decision, viewed.now)}
          onChanged={(now) => {
            // Updates the open dialog first, with the version read before as its comparison, and
            // then the row behind it.
            show(now);
            replace(now);
          }}
        />
      )}
      {decided && (
        <RegistrationDecisionDialog
          admin={admin}
          decision={decided.decision}
          registration={decided.about}
          reason={reasons[decided.about.username] ?? ""}
          onReason={(reason) => setReasons({ ...reasons, [decided.about.username]: reason })}
          onClose={() => setDecided(null)}
          onChangedMeanwhile={(now) => {
            // The details dialog is drawn only while no decision is open. Clearing this lets
            // `show` present the changed application, with the differences highlighted, before the
            // reviewer decides again.
            setDecided(null);
            show(now);
            replace(now);
          }}
          onDecided={(record) => {
            setDecided(null);
            setViewed(null);
            // The decision gives the application a new status. Recording the result as read keeps
            // it from being highlighted as a change the next time it is opened.
            reviewedVersions.set(record.username, record);
            // The text follows the status of the returned record, not the button that was pressed.
            setNotice(
              record.status === "approved"
                ? `${record.companyName} was accepted. The founder can now open their dashboard.`
                : `${record.companyName} was rejected.`,
            );
            // Replaces the row, which disables its decision buttons even before the reload has
            // finished.
            replace(record);
          }}
        />
      )}
    </>
  );
}

/**
 * Used twice in a row, for the wide and the narrow layout. Only an explicit `false` adds the
 * warning; a missing value is not reported as unconfirmed.
 */
const Address = ({ of: { email, emailVerified } }: { of: StartupRegistration }) => (
  <>
    <span className="block truncate">{email}</span>
    {emailVerified === false && <span className="block text-small text-warn">Not confirmed</span>}
  </>
);

function RegistrationRow({
  row,
  onView,
  onDecide,
}: {
  row: StartupRegistration;
  onView: () => void;
  onDecide: (decision: Decision) => void;
}) {
  const { companyName, username, founderName, industry, submittedAt, status } = row;
  // Null means that a decision is still possible. Otherwise the text does two jobs: it disables
  // both buttons and labels them with the reason, so an approved application shows "Already
  // accepted" on each.
  const closed = status === "pending" ? null : `Already ${status === "approved" ? "accepted" : "rejected"}`;
  // Columns that are hidden in small windows partly return inside others: the date moves below the
  // startup's name and the email below the founder's. The breakpoints of each pair must match each
  // other and the table head, or a value would appear twice or not at all.
  return (
    <tr>
      <th scope="row">
        <span className="block truncate font-semibold">{companyName}</span>
        <span className="block truncate text-small text-ink-soft">{username}</span>
        <span className="hidden text-small text-ink-soft max-[700px]:block">{mediumDate(submittedAt)}</span>
      </th>
      <td>
        <span className="block truncate">{founderName}</span>
        <span className="hidden text-small text-ink-soft max-[1000px]:block">
          <Address of={row} />
        </span>
      </td>
      <td className="text-ink-soft max-[1000px]:hidden">
        <Address of={row} />
      </td>
      <td className="truncate text-ink-soft max-[860px]:hidden">{industry}</td>
      <td className="text-ink-soft max-[700px]:hidden">{mediumDate(submittedAt)}</td>
      <td>
        <RegistrationBadge status={status} />
      </td>
      <td>
        <span className="-ml-2 flex">
          <IconButton size="small" label="View application" aria-label={`View ${companyName}`} onClick={onView}>
            <Eye />
          </IconButton>
          <IconButton
            size="small"
            label={closed ?? "Accept"}
            aria-label={`Accept ${companyName}`}
            disabled={closed !== null}
            onClick={() => onDecide("approve")}
          >
            <Check />
          </IconButton>
          <IconButton
            size="small"
            danger
            label={closed ?? "Reject"}
            aria-label={`Reject ${companyName}`}
            disabled={closed !== null}
            onClick={() => onDecide("reject")}
          >
            <X />
          </IconButton>
        </span>
      </td>
    </tr>
  );
}
