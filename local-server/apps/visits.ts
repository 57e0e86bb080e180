import type { AppData, Branch } from "./app-data.ts";
import type { AppProcess } from "./process.ts";

/** Whoever uses an app: somebody in its workspace, or all visitors of its website as one. */
export type Visitor = { id: string; name: string };

/** What one person changes within this time has one copy from before it, unless others change something in between. */
const TOGETHER_MS = 60_000;
/** Where several people change a large app at once, a copy takes at most this part of the time. */
const COPYING = 1 / 4;

/** A page asks several things at once: so soon after one of them, the data is as it was found then. */
const SEEN_MS = 5;

/** A copy of an app's entries while they are in that state, for everybody who may be about to change them. Without entries there is none. */
type Copy = { state: string; name: Promise<string | null> | null; users: number };

/** Calls the app, whose data is in the state `before`, and tells if that changed it. */
type Work = (before: string, changed?: () => void) => Promise<string>;

/**
 * Keeps what stands in the accepted apps from before people change it: whoever empties one, nothing in it is gone. `kept` hears of the
 * first such copy of an app.
 */
export function createVisits(data: AppData, kept: (app: Branch) => void) {
  const copies = new Map<string, Copy>();
  /**
   * Whose changes need no other copy, null after those of several, and until when; and until when nobody's do. With other data, the app
   * has another process.
   */
  const changing = new WeakMap<AppProcess, { id: string | null; until: number; rest: number }>();
  /** What people wait for from each app, and whether others asked it for something meanwhile: then nobody knows who changed it. */
  const asked = new WeakMap<AppProcess, Set<{ id: string; isBesideOthers: boolean }>>();

  /** How the data was found after the last call. */
  const latest = new WeakMap<AppProcess, { state: string; at: number }>();

  /** People can go on where there is no room for a copy. */
  const copyNow = (app: Branch) =>
    data.copyAside(app).catch((error: unknown) => {
      console.error("an app's entries can't be copied before a change:", error);
      return null;
    });

  /** Does what a person asks of the running app. Only afterwards is it known whether that changed anything. */
  async function whileVisited(app: Branch, process: AppProcess, person: Visitor, work: Work): Promise<void> {
    const all = asked.get(process) ?? new Set();
    asked.set(process, all);
    const others = [...all].filter(({ id }) => id !== person.id);
    for (const other of others) other.isBesideOthers = true;
    const own = { id: person.id, isBesideOthers: others.length > 0 };
    all.add(own);
    try {
      const state = await copyFirst(app, process, person, work, () => own.isBesideOthers);
      latest.set(process, { state, at: Date.now() });
    } finally {
      all.delete(own);
    }
  }
  async function copyFirst(
    app: Branch,
    process: AppProcess,
    person: Visitor,
    work: Work,
    isBesideOthers: () => boolean,
  ): Promise<string> {
    const place = `${app.workspaceId}/${app.brimloId}`;
    const visit = changing.get(process);
    const begun = Date.now();
    const seen = latest.get(process);
    const state = seen && begun - seen.at < SEEN_MS ? seen.state : data.stateOf(app);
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
      const rest = Date.now() + (Date.now() - begun) / COPYING;
      return await work(isCopied ? state : data.stateOf(app), () => {
        if (!copy.name) return;
        const known = isBesideOthers() ? null : person;
        changing.set(process, { id: known?.id ?? null, until: begun + TOGETHER_MS, rest });
        try {
          if (!name) return;
          const isFirst = !data.maySetAside(app);
          data.keepVisit(app, name, known?.name ?? "");
          if (isFirst) kept(app);
          data.compareVisits(app).catch((error) => console.error("copies from before changes can't be compared:", error));
        } catch (error) {
          // What the person did is stored all the same.
          console.error("a copy from before a change can't be listed:", error);
        }
      });
    } finally {
      copy.users--;
      await tidy(copy);
    }
  }
  /** Somebody else may change the app now. */
  const endVisit = (process: AppProcess) => changing.delete(process);
  return { whileVisited, endVisit };
}
