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

/** What a person waits for from an app. With others beside them, nobody knows who changed it. */
type Asked = { id: string; isBesideOthers: boolean };

/** What is known of a running app. With other data, it has another process. */
type Use = {
  asked: Set<Asked>;
  /** Whose changes need no other copy, null after those of several, and until when; and until when nobody's do. */
  visit?: { id: string | null; until: number; rest: number } | undefined;
  /** How the data was found after the last call. */
  latest?: { state: string; at: number };
};

/**
 * Keeps what stands in the accepted apps from before people change it: whoever empties one, nothing in it is gone. `kept` hears of the
 * first such copy of an app.
 */
export function createDataCheckpoints(data: AppData, kept: (app: Branch) => void) {
  const copies = new Map<string, Copy>();
  const uses = new WeakMap<AppProcess, Use>();
  function useOf(process: AppProcess): Use {
    const use = uses.get(process) ?? { asked: new Set() };
    uses.set(process, use);
    return use;
  }

  /** People can go on where there is no room for a copy. */
  const copyNow = (app: Branch) =>
    data.copyAside(app).catch((error: unknown) => {
      console.error("an app's entries can't be copied before a change:", error);
      return null;
    });

  /** Does what a person asks of the running app. Only afterwards is it known whether that changed anything. */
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
  async function copyFirst(app: Branch, use: Use, person: Visitor, own: Asked, work: Work): Promise<string> {
    const place = `${app.workspaceId}/${app.brimloId}`;
    const { visit, latest: seen } = use;
    const begun = Date.now();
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
        const known = own.isBesideOthers ? null : person;
        use.visit = { id: known?.id ?? null, until: begun + TOGETHER_MS, rest };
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
  const endVisit = (process: AppProcess) => {
    useOf(process).visit = undefined;
  };
  return { whileVisited, endVisit };
}
