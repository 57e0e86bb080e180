import { expect, test } from "vitest";
import { edited, type OpenFiles, opened, removed, saved, savingStarted, seenOnDisk } from "./open-files.ts";

const disk = (content: string, version = content) => ({ content, version, bom: false });
const start = opened("a", disk("one"))({ files: [], active: null });
const after = (...steps: ((state: OpenFiles) => OpenFiles)[]) => steps.reduce((state, step) => step(state), start).files[0];

test.each([
  [
    "what is typed during a save stays unsaved",
    [edited("a", "two"), savingStarted("a"), edited("a", "three"), saved("a", "two", "v2")],
    { saved: "two", draft: "three", status: "ok" },
  ],
  [
    "a look at the disk that began before a save takes nothing back",
    [edited("a", "two"), savingStarted("a"), saved("a", "two", "v2"), seenOnDisk("a", disk("one"), "one")],
    { saved: "two", draft: "two", status: "ok" },
  ],
  [
    "a look at the disk during a save waits for its outcome",
    [edited("a", "two"), savingStarted("a"), seenOnDisk("a", disk("two", "v2"), "one")],
    { saved: "one", draft: "two", status: "ok" },
  ],
  ["a file without edits follows the disk", [seenOnDisk("a", disk("two"), "one")], { draft: "two", status: "ok" }],
  [
    "edits outlive a change on the disk",
    [edited("a", "my"), seenOnDisk("a", disk("two"), "one")],
    { draft: "my", status: "outdated" },
  ],
  [
    "edits that reached the disk unnoticed are saved",
    [edited("a", "two"), seenOnDisk("a", disk("two", "v2"), "one")],
    { saved: "two", version: "v2", status: "ok" },
  ],
  [
    "a removed file that comes back is read again",
    [removed("a"), seenOnDisk("a", disk("one"), null)],
    { version: "one", status: "ok" },
  ],
  [
    "edits go on when their removed file is back as it was",
    [edited("a", "my"), removed("a"), seenOnDisk("a", disk("one"), null)],
    { draft: "my", version: "one", status: "ok" },
  ],
])("%s", (_what, steps, expected) => expect(after(...steps)).toMatchObject(expected));
