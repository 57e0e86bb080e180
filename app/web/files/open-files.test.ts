/*
 * Checks how the state transitions of an open file behave when edits, saves and reads from disk
 * overlap. The steps of a case run in order on one open file, and only the fields that the case
 * names are compared.
 */
import { expect, test } from "vitest";
import { applyDiskVersion, edited, type OpenFilesState, opened, removed, saved, savingStarted } from "./open-files.ts";

/**
 * The version defaults to the text itself, so `disk("one")` has the version "one", which most
 * cases pass as `asked`.
 */
const disk = (content: string, version = content) => ({ content, version, bom: false });
const start = opened("a", disk("one"))({ files: [], active: null });
/**
 * Runs each step on the state that the step before it returned, and returns the only open file.
 */
const after = (...steps: ((state: OpenFilesState) => OpenFilesState)[]) =>
  steps.reduce((state, step) => step(state), start).files[0];

// In the second case, saving moves the version from "one" to "v2". The read was asked at "one", so
// its result is dropped.
test.each([
  [
    "text typed during a save stays unsaved",
    [edited("a", "two"), savingStarted("a"), edited("a", "three"), saved("a", "two", "v2")],
    { saved: "two", draft: "three", status: "ok" },
  ],
  [
    "a read that started before a save doesn't undo the save",
    [edited("a", "two"), savingStarted("a"), saved("a", "two", "v2"), applyDiskVersion("a", disk("one"), "one")],
    { saved: "two", draft: "two", status: "ok" },
  ],
  [
    "a read during a save is ignored",
    [edited("a", "two"), savingStarted("a"), applyDiskVersion("a", disk("two", "v2"), "one")],
    { saved: "one", draft: "two", status: "ok" },
  ],
  ["a file without edits is updated from disk", [applyDiskVersion("a", disk("two"), "one")], { draft: "two", status: "ok" }],
  [
    "edits are preserved when the file changes on disk",
    [edited("a", "my"), applyDiskVersion("a", disk("two"), "one")],
    { draft: "my", status: "outdated" },
  ],
  [
    "edits that equal the text on disk count as saved",
    [edited("a", "two"), applyDiskVersion("a", disk("two", "v2"), "one")],
    { saved: "two", version: "v2", status: "ok" },
  ],
  [
    "a deleted file is read again when it is restored",
    [removed("a"), applyDiskVersion("a", disk("one"), null)],
    { version: "one", status: "ok" },
  ],
  [
    "edits continue when the deleted file is restored unchanged",
    [edited("a", "my"), removed("a"), applyDiskVersion("a", disk("one"), null)],
    { draft: "my", version: "one", status: "ok" },
  ],
])("%s", (_what, steps, expected) => expect(after(...steps)).toMatchObject(expected));
