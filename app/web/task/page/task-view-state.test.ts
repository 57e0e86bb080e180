/*
 * Tests how drafts and scroll positions of tasks are restored, using an in-memory `localStorage`.
 * The module under test keeps its boxes in maps, so a start of the application is imitated by a
 * new `window` and a fresh import; what is still there afterwards must come from storage.
 */
import { expect, test, vi } from "vitest";

const storage = () => {
  const values = new Map<string, string>();
  return {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
  };
};

test("a draft of an earlier version is loaded, names its lost files once, and is deleted when it is sent", async () => {
  const localStorage = storage();
  // Imitates a restart: `localStorage` is shared by all calls, while `sessionStorage` is new. The
  // stub has to be in place before the import.
  const open = async () => {
    vi.stubGlobal("window", Object.assign(new EventTarget(), { localStorage, sessionStorage: storage() }));
    vi.resetModules();
    const { taskComposerState: messageBoxOf, readScrollPosition: readingPlaceOf } = await import("./task-view-state.ts");
    return { box: messageBoxOf("ses_1"), other: messageBoxOf("ses_2"), place: readingPlaceOf("ses_1") };
  };
  const place = { turn: "a", offset: 3 };
  const left = { ses_1: { draft: "Half a thought", files: ["list.txt"], place, at: 1 }, ses_2: { draft: "Another", at: 2 } };
  localStorage.setItem("velmo:local-task-left", JSON.stringify(left));
  const notice = "Attached files are not kept. Add them again: list.txt";
  expect((await open()).box.get()).toEqual({ draft: "Half a thought", notice });
  const next = await open();
  // The first start moved the draft to its own key and cleared the file names, so the notice
  // doesn't return.
  expect([next.box.get(), next.other.get().draft, next.place]).toEqual([
    { draft: "Half a thought", notice: null },
    "Another",
    place,
  ]);
  // If the old entry still held its draft, the next start would fall back to it and bring the text
  // back.
  next.box.write(() => "");
  expect((await open()).box.get().draft).toBe("");
});

test("a restored draft is deleted if it was sent just before a crash, but nothing that the person types", async () => {
  const localStorage = storage();
  // The final line break checks that the comparison ignores surrounding white space.
  const draft = JSON.stringify({ text: "Make it blue.\n", files: ["list.txt"] });
  for (const id of ["ses_1", "ses_2", "ses_3"]) localStorage.setItem(`velmo:local-task-draft:${id}`, draft);
  vi.stubGlobal("window", Object.assign(new EventTarget(), { localStorage, sessionStorage: storage() }));
  vi.resetModules();
  const { dropSentDraft, taskComposerState } = await import("./task-view-state.ts");
  const box = taskComposerState("ses_1");
  dropSentDraft("ses_1", "Make it blue.");
  expect([box.get(), localStorage.getItem("velmo:local-task-draft:ses_1")]).toEqual([{ draft: "", notice: null }, null]);
  // The chat is loaded again when the person returns to the task.
  box.write(() => "Make it blue.");
  // The first call used up the restored entry, so the same words typed later are kept.
  dropSentDraft("ses_1", "Make it blue.");
  taskComposerState("ses_2");
  dropSentDraft("ses_2", "Make it red.");
  taskComposerState("ses_3").write((text) => `${text}And round.`);
  dropSentDraft("ses_3", "Make it blue.");
  const drafts = ["ses_1", "ses_2", "ses_3"].map((id) => taskComposerState(id).get().draft);
  expect(drafts).toEqual(["Make it blue.", "Make it blue.\n", "Make it blue.\nAnd round."]);
});
