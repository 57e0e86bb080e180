/*
 * Loads the accounts and the billing settings, lists them, and lets an administrator change a plan
 * or how plans renew. The refresh button and the panel read the same two queries, though they are
 * separate components. Accounts pass from the query through `useList` to one page of the table; a
 * click on a row comes back up and opens the dialog, whose choice goes to `changePlan`. That
 * function compares with a fresh list before it sends anything, and reloads afterwards. Results
 * and load errors share one notice above the table.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react";
import type { AdminUser, BillingSettings, PlanChange, PlanId, UserList } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { DEFAULT_PAGE_SIZE } from "../foundation/list.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { useList } from "../foundation/use-list.ts";
import { Button, Notice, Pager, RefreshCw, SearchInput, Select, Spinner, TextButton } from "../ui/index.ts";
import { BillingHealth } from "./billing-health.tsx";
import { ChangePlanDialog } from "./change-plan-dialog.tsx";
import { planSummary } from "./format-billing.ts";
import { planChangeMessage } from "./plan-change.ts";
import { FILTERS, needsAttention, ORDERS, PAGE_SIZES, type UserFilter, userList } from "./user-list.ts";
import { USER_TABLE_MIN_WIDTH, UserTable } from "./user-table.tsx";

const listOfUsers = defineQuery((admin: AdminStub): PromiseLike<UserList> => admin.listUsers(), {
  what: "users",
  freshFor: 0,
});
const billingSettings = defineQuery((admin: AdminStub): PromiseLike<BillingSettings> => admin.getBillingSettings(), {
  what: "billing settings",
  freshFor: 0,
});
const NOBODY: readonly AdminUser[] = [];
/**
 * `Object.entries` types its keys as plain strings; the cast restores the exact names, so that
 * `sortBy` receives a known order. The options appear in the order in which the record is written.
 */
const entriesOf = <Key extends string>(record: Record<Key, string>) => Object.entries(record) as [Key, string][];

/** The refresh button beside the tabs. */
export function RefreshUsers({ admin }: { admin: AdminStub }) {
  // The button shows as busy for the list only; the billing settings reload beside it without a
  // sign of their own.
  const { loading, reload } = useQuery(listOfUsers, admin);
  const billing = useQuery(billingSettings, admin);
  return (
    <Button
      variant="quiet"
      size="small"
      className="-mr-2.5"
      busy={loading}
      onClick={() => {
        reload();
        billing.reload();
      }}
    >
      {!loading && <RefreshCw />}
      Refresh
    </Button>
  );
}

/** Every account with its plan and payments, and a button to change the plan. */
export function UsersPanel({ admin }: { admin: AdminStub }) {
  const { value: known, failed, error, reload } = useQuery(listOfUsers, admin);
  const billing = useQuery(billingSettings, admin);
  const [outcome, setOutcome] = useState<{ tone: "good" | "bad"; text: string } | null>(null);
  // The account whose dialog is open, or null when none is.
  const [shown, setShown] = useState<AdminUser | null>(null);
  const users = known?.users ?? NOBODY;

  // Runs from the dialog's `onApply`. An error thrown here goes back to the dialog, which stays
  // open because `shown` is cleared only after the server has accepted the change.
  async function changePlan(before: AdminUser, plan: PlanId, change: PlanChange) {
    const { email, username, id } = before;
    // Another administrator may have changed the plan since the list was loaded: show the new plan and ask again instead of overwriting it.
    const list = (await admin.listUsers()) as UserList;
    // The id is preferred, as it still finds the account if the user name has changed; accounts
    // without an id are found by user name.
    const now = list.users.find((user) => (id ? user.id === id : user.username === username));
    // Done before the comparison, so the table behind the dialog is up to date even when the
    // change stops below.
    listOfUsers.update([], () => list);
    // If the dialog was opened on one plan and the list now has another, the dialog gets the new
    // account and nothing is sent. The next Apply starts from that account as `before`, so the
    // comparison passes unless the plan has changed yet again.
    if (now && planSummary(now) !== planSummary(before)) {
      setShown(now);
      throw new Error(`This plan was changed meanwhile. It is now ${planSummary(now)}. Apply again to replace that.`);
    }
    // The id is added only if there is one: spreading undefined or an empty string adds no key. It
    // comes last, so it wins over an id in `change`.
    const result = await admin.setUserBillingPlan(email, plan, username, { ...change, ...(id && { id }) });
    setShown(null);
    setOutcome({ tone: "good", text: planChangeMessage(result) });
    // The list cached above was read before the change, so it has to be loaded again to show the
    // new plan.
    reload();
  }
  async function setRenewal(on: boolean) {
    // Removes the message of an earlier action, which would otherwise seem to belong to this
    // request while it runs.
    setOutcome(null);
    try {
      const settings = await admin.setAutoRenewPlans(on);
      // Caches the settings that the server answered with, not the requested `on`, so the screen
      // follows the server.
      billingSettings.update([], () => settings);
      const text = on
        ? "Plans bought from now on renew every month until the customer cancels."
        : "Plans bought from now on are a single 30-day period. Subscriptions already running keep renewing.";
      setOutcome({ tone: "good", text });
    } catch (failure) {
      setOutcome({ tone: "bad", text: errorMessageOr(failure, "Could not change how plans renew") });
    }
  }

  // The spinner and the retry button fill the panel only while there is no list at all. If a later
  // load fails while a list is held, the accounts stay and the error appears in the notice.
  if (!known)
    return (
      <div className="grid flex-1 place-content-center justify-items-center gap-3">
        {failed ? (
          <>
            <p role="alert" className="text-bad">
              {errorMessageOr(error, "Failed to load users")}
            </p>
            <Button onClick={reload}>Retry</Button>
          </>
        ) : (
          <Spinner label="Loading users" className="size-6" />
        )}
      </div>
    );
  // A load error hides the last outcome but doesn't erase it. If a plan is changed and the reload
  // then fails, the error is shown; once a load succeeds, the message about the plan returns.
  const said = failed ? { tone: "bad" as const, text: errorMessageOr(error, "Failed to load users") } : outcome;
  // The dialog is keyed by account, so opening it for another one starts with fresh state.
  // `others` holds accounts with the same e-mail address but a different user name; an account
  // without an address gets none.
  return (
    <>
      <Accounts
        users={users}
        onChange={(user) => {
          setOutcome(null);
          setShown(user);
        }}
      >
        <BillingHealth
          list={known}
          billing={billing.value}
          billingError={billing.failed ? errorMessageOr(billing.error, "Could not read the billing settings") : null}
          onRenewal={setRenewal}
        />
        {said && (
          <Notice tone={said.tone} className="mt-3">
            {said.text}
          </Notice>
        )}
      </Accounts>
      {shown && (
        <ChangePlanDialog
          key={shown.id ?? shown.username}
          user={shown}
          others={users.filter(({ email, username }) => shown.email && email === shown.email && username !== shown.username)}
          onClose={() => setShown(null)}
          onApply={(plan, change) => changePlan(shown, plan, change)}
        />
      )}
    </>
  );
}

type AccountsProps = { users: readonly AdminUser[]; onChange: (user: AdminUser) => void; children: React.ReactNode };

/** Search, filters and one page of accounts. The summary (`children`) scrolls away; the search bar and the table head are sticky. */
function Accounts({ users, onChange, children }: AccountsProps) {
  const [pageSize, setPageSize] = useState<number>(DEFAULT_PAGE_SIZE);
  const list = useList(userList, users, pageSize);
  const { page, chosen, narrowed } = list;
  // Counted over all accounts and not just the matching ones, so searching doesn't change the
  // number.
  const attention = users.filter(needsAttention).length;
  const scroller = useRef<HTMLDivElement>(null);
  const bar = useRef<HTMLDivElement>(null);
  // The table head sticks below the search bar, whose height depends on how many lines it wraps to.
  useEffect(() => {
    // The observer also reports once when observing starts, which sets `--bar` the first time.
    // Writing the style directly avoids a render for each change of size.
    const observer = new ResizeObserver(() =>
      scroller.current?.style.setProperty("--bar", `${bar.current?.offsetHeight ?? 0}px`),
    );
    if (bar.current) observer.observe(bar.current);
    return () => observer.disconnect();
  }, []);

  const all = pluralize(users.length, "account");
  const range = `Showing ${page.first}–${page.last} of`;
  // For 130 accounts at 25 a page this gives "Showing 1–25 of 130 accounts". With 12 matches it
  // gives "Showing 1–12 of 12 matching (130 accounts)". If everything fits on one page and nothing
  // is filtered, only the total is shown.
  const summary = narrowed
    ? page.total
      ? `${range} ${page.total.toLocaleString()} matching (${all})`
      : `No matches in ${all}`
    : page.pageCount > 1
      ? `${range} ${all}`
      : all;
  // Also puts the sort order back to e-mail, the order in which the server returns the accounts.
  function clear() {
    list.clear();
    list.sortBy("email");
  }
  // For the pager below the table, where the reader is at the end of the page and has to be taken
  // back to the first row. The pager in the bar calls `goTo` directly and leaves the scroll
  // position alone.
  function turnTo(number: number) {
    list.goTo(number);
    // The bar is sticky, so its own offset changes with scrolling: measure the element before it.
    const top = bar.current?.previousElementSibling as HTMLElement | null;
    // If the summary is 180 pixels high, scrolling to 180 moves it just out of view and puts the
    // bar at the top.
    scroller.current?.scrollTo({ top: top?.offsetHeight ?? 0 });
  }

  return (
    <div ref={scroller} className="admin-users min-h-0 flex-1">
      <div className="relative pb-6" style={{ "--table-min-width": `${USER_TABLE_MIN_WIDTH}px` } as CSSProperties}>
        <div className="admin-beside pt-3.5">{children}</div>
        <div ref={bar} className="admin-beside admin-bar">
          <div className="flex flex-wrap gap-1.5">
            <SearchInput
              label="Search users"
              placeholder="Search email, username or Razorpay id"
              className="min-w-64 flex-1 @max-[860px]:basis-full"
              value={list.search}
              onChange={list.setSearch}
            />
            {(Object.keys(FILTERS) as UserFilter[]).map((name) => (
              <Select
                key={name}
                aria-label={FILTERS[name].label}
                className="h-8 w-auto"
                value={chosen[name] ?? "all"}
                options={entriesOf(FILTERS[name].choices).map(([value, label]) => ({ value, label }))}
                onChange={(choice) => list.choose(name, choice)}
              />
            ))}
          </div>
          <div className="mt-1.5 flex min-h-7 flex-wrap items-center gap-x-2 text-small text-ink-soft">
            <p role="status" className="tabular-nums">
              {summary}
            </p>
            {narrowed && (
              <>
                · <TextButton onClick={clear}>Clear filters</TextButton>
              </>
            )}
            {attention > 0 && chosen.billing !== "attention" && (
              <>
                ·{" "}
                <TextButton className="font-semibold text-warn" onClick={() => list.choose("billing", "attention")}>
                  {attention} {attention === 1 ? "needs" : "need"} attention
                </TextButton>
              </>
            )}
            <span className="flex-1" />
            {page.pageCount > 1 && <Pager page={page.page} pageCount={page.pageCount} onPage={list.goTo} place="top" />}
            <Select
              aria-label="Sort"
              className="h-7 w-auto text-small"
              value={list.order ?? "email"}
              options={entriesOf(ORDERS).map(([value, label]) => ({ value, label }))}
              onChange={(order) => {
                list.sortBy(order);
                // After sorting, the same page number would hold unrelated accounts, so reading
                // starts again at the top of the new order.
                list.goTo(1);
              }}
            />
          </div>
        </div>
        <UserTable users={page.rows} onChange={onChange} />
        {!page.total && (
          <div className="admin-beside py-8 text-center text-ink-soft">
            {users.length ? "No accounts match. " : "No accounts yet."}
            {users.length > 0 && <TextButton onClick={clear}>Clear filters</TextButton>}
          </div>
        )}
        {page.total > PAGE_SIZES[0] && (
          <div className="admin-beside flex flex-wrap items-center gap-3 pt-4 text-small text-ink-soft">
            <Pager numbers page={page.page} pageCount={page.pageCount} onPage={turnTo} />
            <span className="flex-1" />
            Rows per page
            <Select
              aria-label="Rows per page"
              className="h-7 w-auto text-small"
              value={String(pageSize)}
              options={PAGE_SIZES.map((size) => ({ value: String(size), label: size }))}
              onChange={(size) => {
                setPageSize(Number(size));
                // The current page may not exist at the new size: 130 accounts fill six pages of
                // 25 but only two of 100.
                list.goTo(1);
              }}
            />
          </div>
        )}
      </div>
    </div>
  );
}
