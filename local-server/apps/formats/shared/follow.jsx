import { useEffect, useRef, useSyncExternalStore } from "react";

const LOOK_MS = 700;
const AGAIN_MS = 3_000;
const STEP_MS = 1_000;
/** Time in ms after which the page says that changes aren't saved yet. */
const LATE_MS = 4_000;
const MOST_STEPS = 200;

/** Whether the page is shown to visitors of a website, who can't change anything. */
export const isReadOnly = document.documentElement.hasAttribute("data-read-only");

/** Changed records, with their state before the person's change. The server needs both to merge changes of several people. */
const NOTHING = { records: {}, before: {} };
const joined = (older, newer) => ({
  records: { ...older.records, ...newer.records },
  before: { ...newer.before, ...older.before },
});
const isAny = ({ records }) => Object.keys(records).length > 0;
const same = (one, other) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
/** Undoes a change of a record, except for fields that other people have changed since. */
function besideOthers(after, before, there) {
  const names = Object.keys({ ...there, ...before });
  return Object.fromEntries(names.map((name) => [name, same(after[name], there[name]) ? before[name] : there[name]]));
}

/**
 * The app's records as this page shows them: the server's state with the person's changes. Changes are shown at once, saved automatically,
 * and repeated until they are stored.
 */
function createFollower() {
  const now = new Map();
  const listeners = new Set();
  let revision = 0;
  let version = 0;
  let snapshot = { version: 0, isLoaded: false, status: "" };
  /** Changes that haven't been sent. */
  let waiting = NOTHING;
  /** Calls without a response yet. The server may have stored any of them, so they are sent again. */
  let sent = [];
  let calls = 0;
  let isSaving = false;
  // `randomUUID` isn't available, because the page for PDF exports has no secure origin.
  const page = crypto.getRandomValues(new Uint32Array(2)).join("-");
  let timer;
  let done = [];
  let undone = [];
  /** Merges two people's changes of a record. Without this function, changes by other people are never undone. */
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
    // Exclude changes made by other people in the meantime from the person's undo step.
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
    const late = setInterval(() => isSaving && tell({ status: "Not saved yet. Saving…" }), LATE_MS);
    try {
      const news = await (isSaving ? brimlo.save({ page, revision, changes: sent }) : brimlo.look(revision));
      // A later call is pending, whose response includes this one.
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
  /** Undoes a step, except for records that other people have changed since. */
  function takeBack(steps, opposite) {
    const step = steps.pop();
    if (!step) return;
    const [there, back] = [{}, {}];
    for (const [name, before] of Object.entries(step.before)) {
      // A cell without text may still have a colour.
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
  // Sends unsaved changes at once, including text that is still being typed, also while other calls are pending.
  function leave() {
    for (const keep of unfinished) keep();
    // If the page stays open after all, it tries again.
    if (isAny(waiting) || (sent.length && !isSaving)) exchange().catch(() => {});
  }
  for (const event of ["blur", "pagehide"]) addEventListener(event, leave);
  void follow();

  return {
    get: (name) => now.get(name),
    /** All records whose names begin with `start`, as [rest of the name, value]. */
    all: (start) => [...now].filter(([name]) => name.startsWith(start)).map(([name, value]) => [name.slice(start.length), value]),
    /**
     * Changes records. Null deletes one. Changes of the same `kind` within a second form one undo step; if the kind is an object, without a
     * time limit. Undoing a new record deletes it, or replaces it with its value in `goesTo`.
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
    /**
     * Registers `keep`, which stores text that is still being typed when the person leaves the page. Returns a function that unregisters
     * it.
     */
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
/** Whether the records are loaded, the save status, and a version number that changes with the records. */
export const useRecords = () => useSyncExternalStore(records.subscribe, records.snapshot);

/** Shows the save status, or a more important notice. */
export function Status({ notice = "" }) {
  const { status } = useRecords();
  const line = useRef(null);
  const isUnsaved = status.startsWith("Not saved");
  // Fire an input event, so that the page counts as having unsaved input: before an update to a newer version, the person is asked.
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

/** Handles the undo and redo shortcuts. Returns whether the event was one. */
export function takeUndoKey(event) {
  const key = event.key.toLowerCase();
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== "z" && key !== "y")) return false;
  event.preventDefault();
  if (key === "z" && !event.shiftKey) records.undo();
  else records.redo();
  return true;
}
