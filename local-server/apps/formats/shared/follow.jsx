import { useEffect, useRef, useSyncExternalStore } from "react";

const LOOK_MS = 700;
const AGAIN_MS = 3_000;
const STEP_MS = 1_000;
/** Whoever types on a lost line learns of it. */
const LATE_MS = 4_000;
const MOST_STEPS = 200;

/** Whether this page is for visitors of a website, who change nothing. */
export const isReadOnly = document.documentElement.hasAttribute("data-read-only");

/** Changed records, and each as it was when the person began to change it, for servers that bring together what several made of it. */
const NOTHING = { records: {}, before: {} };
const joined = (older, newer) => ({
  records: { ...older.records, ...newer.records },
  before: { ...newer.before, ...older.before },
});
const isAny = ({ records }) => Object.keys(records).length > 0;
const same = (one, other) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
/** A record whose change is taken back: each part as it was `before`, but for those that others changed since. */
function besideOthers(after, before, there) {
  const names = Object.keys({ ...there, ...before });
  return Object.fromEntries(names.map((name) => [name, same(after[name], there[name]) ? before[name] : there[name]]));
}

/**
 * The app's records as this page shows them: what the server has, with what the person did since. Each change is there at once and
 * saved by itself; one that can't be saved is sent again until it is.
 */
function createFollower() {
  const now = new Map();
  const listeners = new Set();
  let revision = 0;
  let version = 0;
  let snapshot = { version: 0, isLoaded: false, status: "" };
  /** What was changed since the last call to the server. */
  let waiting = NOTHING;
  /** What went out before, by the numbers of the calls. Until an answer comes, the server may have any of it, and hears it again. */
  let sent = [];
  let calls = 0;
  let isSaving = false;
  // The page that becomes a PDF has no secure address, and so no `randomUUID`.
  const page = crypto.getRandomValues(new Uint32Array(2)).join("-");
  let timer;
  let done = [];
  let undone = [];
  /** What a record is when one person made something of it and another something else. Without it, nobody undoes over others. */
  let join = null;

  const isUnsaved = () => sent.length > 0 || isAny(waiting);
  function tell(news) {
    snapshot = { ...snapshot, ...news, version };
    for (const listener of listeners) listener();
  }
  function put(records) {
    version++;
    for (const [name, value] of Object.entries(records)) {
      if (value === null) now.delete(name);
      else now.set(name, value);
    }
  }
  function takeIn(news) {
    if (!news) return;
    revision = news.revision;
    if (news.isWhole) for (const name of now.keys()) if (!(name in waiting.records)) now.delete(name);
    const others = Object.entries(news.records).filter(
      ([name, value]) => !(name in waiting.records) && !same(now.get(name), value),
    );
    // What others wrote while the person did isn't theirs to take back.
    const last = join && done.at(-1);
    for (const [name, value] of others) {
      if (!last?.before[name] || !value || !now.has(name)) continue;
      last.before[name] = join(now.get(name), value, last.before[name]);
      last.after[name] = value;
    }
    put(Object.fromEntries(others));
    if (others.length || !snapshot.isLoaded) tell({ isLoaded: true });
  }
  async function exchange() {
    const call = ++calls;
    if (isAny(waiting)) sent = [...sent, { number: call, ...waiting }];
    waiting = NOTHING;
    isSaving = sent.length > 0;
    const late = setInterval(() => isSaving && tell({ status: "Not saved yet: there is no connection." }), LATE_MS);
    try {
      const news = await (isSaving ? brimlo.save({ page, revision, changes: sent }) : brimlo.look(revision));
      // Where more was sent since, the answer to that has all of this.
      if (call !== calls) return;
      const isSaved = isSaving && !isAny(waiting);
      sent = [];
      takeIn(news);
      if (isSaved) tell({ status: "Saved" });
    } catch (error) {
      if (call === calls) throw isUnsaved() ? new Error(`Not saved yet: ${error.message}`) : error;
    } finally {
      if (call === calls) isSaving = false;
      clearInterval(late);
    }
  }
  async function follow() {
    clearTimeout(timer);
    let pause = LOOK_MS;
    try {
      const isDue = isUnsaved() || document.visibilityState === "visible" || !snapshot.isLoaded;
      if (isDue && !isSaving) {
        await exchange();
        if (!isUnsaved() && snapshot.status && snapshot.status !== "Saved") tell({ status: "" });
      }
    } catch (error) {
      if (snapshot.status !== error.message) tell({ status: error.message });
      pause = AGAIN_MS;
    }
    clearTimeout(timer);
    timer = setTimeout(follow, pause);
  }
  function write(records) {
    const before = Object.fromEntries(Object.keys(records).map((name) => [name, now.get(name) ?? null]));
    waiting = joined(waiting, { records, before });
    put(records);
    tell({ status: "" });
    clearTimeout(timer);
    timer = setTimeout(follow, LOOK_MS / 2);
  }
  /** Takes back a step, but for what others changed since. */
  function takeBack(steps, opposite) {
    const step = steps.pop();
    if (!step) return;
    const [there, back] = [{}, {}];
    for (const [name, before] of Object.entries(step.before)) {
      // A cell without words may have a colour.
      const nothing = name.startsWith("cell/") ? { value: "" } : null;
      const [after, was, value] = [step.after[name], before, now.get(name)].map((one) => one ?? nothing);
      if (same(value, after)) back[name] = before;
      else if (was && after && value) back[name] = (join ?? besideOthers)(after, was, value);
      else continue;
      there[name] = value;
    }
    opposite.push({ before: { ...step.after, ...there }, after: { ...step.before, ...back }, kind: "" });
    if (Object.keys(back).length) write(back);
  }
  const unfinished = new Set();
  // The last words go out at once, also those that are still being typed, and while others are on their way.
  function leave() {
    for (const keep of unfinished) keep();
    // Where the page stays after all, it tries again.
    if (isAny(waiting) || (sent.length && !isSaving)) exchange().catch(() => {});
  }
  for (const event of ["blur", "pagehide"]) addEventListener(event, leave);
  void follow();

  return {
    get: (name) => now.get(name),
    /** All whose names begin so, as [the rest of the name, value]. */
    all: (start) => [...now].filter(([name]) => name.startsWith(start)).map(([name, value]) => [name.slice(start.length), value]),
    /**
     * Changes records; null takes one away. Changes of one `kind` that follow each other closely are one step to take back; where the
     * kind is an object, they may take their time. A new record goes again when it is taken back, or becomes what `goesTo` has.
     */
    change(records, kind = "", goesTo = {}) {
      if (isReadOnly) return;
      const changed = Object.entries(records).filter(([name, value]) => !same(now.get(name), value));
      if (!changed.length) return;
      const after = Object.fromEntries(changed);
      const before = Object.fromEntries(changed.map(([name]) => [name, now.get(name) ?? goesTo[name] ?? null]));
      const last = done.at(-1);
      const time = Date.now();
      if (kind && last?.kind === kind && (typeof kind === "object" || time - last.time < STEP_MS)) {
        const step = { kind, time, before: { ...before, ...last.before }, after: { ...last.after, ...after } };
        done = [...done.slice(0, -1), ...(same(step.before, step.after) ? [] : [step])];
      } else done = [...done.slice(1 - MOST_STEPS), { kind, time, before, after }];
      undone = [];
      write(after);
    },
    /** Has `keep` put what is still being typed into the records when the person leaves the page. Answers how to end that. */
    whenLeaving(keep) {
      unfinished.add(keep);
      return () => unfinished.delete(keep);
    },
    joinWith(rule) {
      join = rule;
    },
    undo: () => takeBack(done, undone),
    redo: () => takeBack(undone, done),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    snapshot: () => snapshot,
  };
}

export const records = createFollower();
/** Whether the records are there, how saving them went, and a number that is another one once they changed. */
export const useRecords = () => useSyncExternalStore(records.subscribe, records.snapshot);

/** Says how saving went, or something that matters more just now. */
export function Status({ notice = "" }) {
  const { status } = useRecords();
  const line = useRef(null);
  const isUnsaved = status.startsWith("Not saved");
  // Like text in a field, what isn't saved is lost with the page: a new version of it asks first.
  useEffect(() => {
    if (isUnsaved) line.current.dispatchEvent(new Event("input", { bubbles: true }));
  }, [isUnsaved]);
  return (
    <span role="status" className="status">
      <span key={String(isUnsaved)} ref={line}>
        {notice || status}
      </span>
    </span>
  );
}

/** Keys that mean the same everywhere in such an app. Answers whether this was one. */
export function takeUndoKey(event) {
  const key = event.key.toLowerCase();
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== "z" && key !== "y")) return false;
  event.preventDefault();
  if (key === "z" && !event.shiftKey) records.undo();
  else records.redo();
  return true;
}
