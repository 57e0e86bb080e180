import type { AppData, Branch } from "./app-data.ts";
import type { AppProcess } from "./process.ts";

/** A user of an app: a person in its workspace, or all visitors of its website as one. */
export type Visitor = { id: string; name: string };

/** Time in ms during which all changes of one person share a backup, unless others change something in between. */
const TOGETHER_MS = 60_000;
/** Maximum share of the time spent on backups when several people change a large app at the same time. */
const MAX_COPY_SHARE = 1 / 4;

/** Time in ms for which the state found after a call is reused, because pages make several calls at once. */
const STATE_CACHE_MS = 5;

/**
 * A copy of an app's data in this state, shared by all people who may be about to change it. `name` is null if there is nothing to back up.
 */
type Copy = { state: string; name: Promise<string | null> | null; users: number };

/** Calls the app, whose data has the state `before`. Calls `changed` if the call changed the data. Returns the new state. */
type Work = (before: string, changed?: () => void) => Promise<string>;

/** A running call of a person. If others call the app at the same time, changes can't be attributed. */
type RunningCall = { id: string; isBesideOthers: boolean };

/** What is known about a running process. Other data always means another process. */
type Use = {
  asked: Set<RunningCall>;
  /**
   * The person whose changes need no further backup (null after changes by several people) until the time `until`. Until `rest`, nobody's
   * changes need one.
   */
  visit?: { id: string | null; until: number; rest: number } | undefined;
  /** The state of the data after the last call, and its time. */
  latest?: { state: string; at: number };
};

/**
 * Backs up the data of accepted apps before people change it, so that accidental deletions can be undone. `kept` is called for the first
 * backup of an app.
 */
export function createDataCheckpoints(data: AppData, kept: (app: Branch) => void) {
  const copies = new Map<string, Copy>();
  const uses = new WeakMap<AppProcess, Use>();
  function useOf(process: AppProcess): Use {
    const use = uses.get(process) ?? { asked: new Set() };
    uses.set(process, use);
    return use;
  }

  /** Returns null if the copy fails, for example because the disk is full: people can continue without a backup. */
  const copyNow = (app: Branch) =>
    data.copyAside(app).catch((error: unknown) => {
      console.error("an app's entries can't be copied before a change:", error);
      return null;
    });

  /** Runs a person's call. Copies the data first, because only afterwards it is known whether the call changed anything. */
  async function whileVisited(app: Branch, process: AppProcess, person: Visitor, work: Work): Promise<void> {
    const use = useOf(process);
    const others = [...use.asked].filter(({ id }) => id !== person.id);
    for (const other of others) other.isBesideOthers = true;
    const own = { id: person.id, isBesideOthers: others.length > 0 };
    use.asked.add(own);
    try {
      const state = await copyFirst(app, use, person, own, work);
      use.latest = { state, at: Date.now() };
    } finally {
      use.asked.delete(own);
    }
  }
  async function copyFirst(app: Branch, use: Use, person: Visitor, own: RunningCall, work: Work): Promise<string> {
    const place = `${app.workspaceId}/${app.brimloId}`;
    const { visit, latest: seen } = use;
    const begun = Date.now();
    const state = seen && begun - seen.at < STATE_CACHE_MS ? seen.state : data.stateOf(app);
    if (visit?.id === person.id && begun < visit.until) return work(state);
    if (visit && begun < visit.rest) {
      visit.id = null;
      return work(state);
    }
    const last = copies.get(place);
    const isCopied = last?.state === state;
    const copy = isCopied ? last : { state, name: data.holdsAnything(app, state) ? copyNow(app) : null, users: 0 };
    copies.set(place, copy);
    const tidy = async (old: Copy) => {
      const name = await old.name;
      if (name && copies.get(place) !== old && !old.users) data.remove(app, name);
    };
    copy.users++;
    try {
      if (last) await tidy(last);
      const name = await copy.name;
      const rest = Date.now() + (Date.now() - begun) / MAX_COPY_SHARE;
      return await work(isCopied ? state : data.stateOf(app), () => {
        if (!copy.name) return;
        const known = own.isBesideOthers ? null : person;
        use.visit = { id: known?.id ?? null, until: begun + TOGETHER_MS, rest };
        try {
          if (!name) return;
          const isFirst = !data.maySetAside(app);
          data.keepVisit(app, name, known?.name ?? "");
          if (isFirst) kept(app);
          data.compareVisits(app).catch((error) => console.error("copies from before changes can't be compared:", error));
        } catch (error) {
          // The person's change is already stored, so the call itself succeeds.
          console.error("a copy from before a change can't be listed:", error);
        }
      });
    } finally {
      copy.users--;
      await tidy(copy);
    }
  }
  /** Forces a new backup before the next change, because someone else may change the app now. */
  const endVisit = (process: AppProcess) => {
    useOf(process).visit = undefined;
  };
  return { whileVisited, endVisit };
}
