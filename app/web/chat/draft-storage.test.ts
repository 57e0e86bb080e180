/*
 * Simulates several browser windows to check which draft each one sees. All windows share one
 * `localStorage`, while each keeps its own `sessionStorage` across reloads. Every load imports the
 * storage module afresh, and each action first makes its page the global `window`, so steps in
 * different windows can alternate.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => vi.unstubAllGlobals());

function storage() {
  const values = new Map<string, string>();
  return {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
  };
}
const shared = storage();

/** Simulates a browser window. `load` loads the page in it again. */
function openWindow() {
  const own = { localStorage: shared, sessionStorage: storage() };
  // Puts the storages on the event target itself, so one object serves as `window` for both
  // storage and `pagehide`.
  const enter = (page = new EventTarget()) => vi.stubGlobal("window", Object.assign(page, own));
  async function load() {
    const page = new EventTarget();
    enter(page);
    // Gives each page its own map of known values. With a shared map, one window would take
    // another's writes for its own.
    vi.resetModules();
    const { saveDraft: keepDraft, readDraft } = await import("./draft-storage.ts");
    return {
      write: (...texts: string[]) => [enter(page), keepDraft("box", texts)][1],
      read: () => [enter(page), readDraft("box")?.text][1],
      leave: () => [enter(page), page.dispatchEvent(new Event("pagehide"))][1],
    };
  }
  return load;
}

test("sending a draft in one window doesn't delete another window's draft, and the sent draft doesn't come back", async () => {
  const [here, there] = [openWindow(), openWindow()];
  const mine = await here();
  mine.write("Mine");
  const theirs = await there();
  expect(theirs.read()).toBe("Mine");
  theirs.write("Theirs");
  theirs.write("");
  expect((await openWindow()()).read()).toBeUndefined();
  // Leaving stores "Mine" again from this window's `sessionStorage`, although the other window has
  // deleted the shared entry.
  mine.leave();
  const again = await here();
  expect([again.read(), (await openWindow()()).read()]).toEqual(["Mine", "Mine"]);

  const copy = await there();
  copy.read();
  expect([again.write("Mine, too"), again.write("")]).toEqual([true, false]);
  // This window only read the draft and has none of its own, so leaving doesn't bring back what
  // was sent.
  copy.leave();
  expect((await openWindow()()).read()).toBeUndefined();
});

test("drafts of earlier versions are loaded, and secrets are never stored", async () => {
  // "12" and the object without `files` are valid JSON but not drafts, and "{" can't be parsed.
  // All of them must come back as plain text.
  for (const text of ["Half a thought", "12", '{"text":"code"}', "{"]) {
    shared.setItem("box", text);
    const page = await openWindow()();
    expect(page.read()).toBe(text);
    page.write("");
    expect(shared.getItem("box")).toBeNull();
  }
  const load = openWindow();
  const page = await load();
  page.write("A plan", "my password is hunter2-Xy7!");
  expect((await load()).read()).toBe("A plan");
});
