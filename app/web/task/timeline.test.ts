/*
 * Runs engine messages through the timeline builder and checks the resulting turns and blocks,
 * then the tool call labels and the list of edited files that the same tool parts lead to. Small
 * helpers build the parts and messages, and `brief` turns blocks into short strings for
 * comparison. The builder caches by object identity, so some tests pass the same message objects
 * again on purpose, while the test of incremental updates clones them to get a build without
 * caches.
 */
import { expect, test } from "vitest";
import { SAID_NO_TO } from "../../bridge/tool-call-errors.ts";
import type { EngineMessage, EnginePart, ToolPart } from "../engine/engine-records.ts";
import turn from "./captured-turn.json" with { type: "json" };
import { EMPTY_CHAT, reduceEngineEvent } from "./chat-state.ts";
import { changedFileKey, collectEditedFiles, dropNoOpChanges, parseHunks } from "./edited-files.ts";
import { buildTaskTimeline, type TimelineBlock } from "./timeline.ts";
import {
  findActiveTool,
  relativeToFolder,
  summarizeToolGroup,
  toolOutcome,
  toolProgressLabel,
  toolTargetLabel,
  verbAndTarget,
} from "./tool-call-labels.ts";

/**
 * The cast through `unknown` turns off type checking here, so the compiler won't notice if the
 * captured JSON no longer fits `EngineMessage`.
 */
const record = turn.record as unknown as EngineMessage[];
/**
 * Shared by parts and messages across all tests, so an id depends on what was built before.
 * Compare with the id of the object, as the `forkAt` check does, not with a literal.
 */
let count = 0;
/**
 * A call counts as completed unless `state` says otherwise, because `state` is spread last and can
 * replace `status`.
 */
const tool = (name: string, input: object, state: object = {}): ToolPart => ({
  id: `p${++count}`,
  messageID: "m",
  type: "tool",
  tool: name,
  state: { status: "completed", input: input as Record<string, unknown>, ...state },
});
const text = (value: string, more: object = {}): EnginePart => ({
  id: `p${++count}`,
  messageID: "m",
  type: "text",
  text: value,
  ...more,
});
const message = (role: "user" | "assistant", parts: EnginePart[], info: object = {}): EngineMessage => ({
  info: { id: `m${++count}`, role, ...info },
  parts,
});
const blocksOf = (messages: EngineMessage[], idle: boolean) => buildTaskTimeline(messages, idle).flatMap(({ blocks }) => blocks);
/**
 * The outcomes array is joined with commas by the template string. Blocks with neither text nor
 * message, such as the plan, leave an empty remainder, hence the expected "plan: " with a space at
 * its end.
 */
const brief = (block: TimelineBlock) => {
  if (block.kind === "tools") return `${block.summary}; ${block.outcomes} +${block.additions} -${block.deletions}`;
  return `${block.kind}: ${"text" in block ? block.text : "message" in block ? block.message : ""}`;
};

test("a recorded turn is converted to blocks", () => {
  // The plan stands after the last text and before the reply, wherever its call was made. The
  // reply joins the texts of the turn with an empty line.
  expect(blocksOf(record, true).map(brief)).toEqual([
    "user: Make a page.",
    "Created a.ts, read a.ts; completed,completed +1 -0",
    "text: Now I change it.",
    "Edited a.ts, ran a command; completed,failed +1 -1",
    "text: Half of it is here.",
    "plan: ",
    "reply: Now I change it.\n\nHalf of it is here.",
  ]);
});

test("turns, errors, and tool calls interrupted by Stop", () => {
  const open = tool("bash", { command: "sleep 9" }, { status: "running" });
  // `late` and `ended` both have a null exit code. The `timedOut` flag alone makes the first one
  // "timedOut" and the other "interrupted".
  const late = tool("bash", { command: "sleep 7" }, { metadata: { exit: null, timedOut: true } });
  const ended = tool("bash", { command: "sleep 8" }, { metadata: { exit: null } });
  // Despite its name, this call counts as interrupted, not as refused: the metadata says so. The
  // same error text without that metadata is treated as a denial in the test of verbs below.
  const refused = tool("glob", {}, { status: "error", error: "Tool execution aborted", metadata: { interrupted: true } });
  const reminder = message("user", [text("Plan first.", { synthetic: true })]);
  const failed = { error: { name: "APIError", data: { message: "No such model." } } };
  const messages = [
    message("user", [text("One")]),
    message("assistant", [tool("edit", { filePath: "/a/b.ts" }), text(" First. ")]),
    message("user", [text("Two")]),
    message("assistant", [ended, refused, open, late]),
    reminder,
    message("assistant", [tool("read", {})], failed),
  ];
  const blocks = blocksOf(messages, true);
  // The reminder doesn't split the group, so the read call after it joins the four calls before
  // it. The sentence isn't in call order: the read comes last but is named first. The text block
  // keeps its spaces while the reply is trimmed, and the second turn has no reply because the
  // agent wrote no text in it.
  expect(blocks.map(brief)).toEqual([
    "user: One",
    "Edited b.ts; completed +0 -0",
    "text:  First. ",
    "reply: First.",
    "user: Two",
    "Read 1 file, ran 3 commands, searched the code; interrupted,interrupted,interrupted,timedOut,completed +0 -0",
    "error: No such model.",
  ]);
  expect(blocks[3]).toMatchObject({ kind: "reply", forkAt: messages[2]!.info.id });
  // While the engine works, `open` is still running, so 2 calls are interrupted instead of 3. This
  // also proves that the turn cached by the idle build above isn't reused when it has interrupted
  // calls.
  expect(blocksOf(messages, false)[5]).toMatchObject({ running: true, interrupted: 2, timedOut: 1 });
  expect(findActiveTool(messages)).toBe(open);
  // A new request ends the search, so a call left open in an earlier turn isn't reported as
  // active.
  expect(findActiveTool([...messages, message("user", [text("Three")])])).toBeNull();
});

test("summaries of a long chat are no answers, and repeated requests start no new turn", () => {
  const picture = { type: "file", mime: "image/png", url: "data:image/png;base64,AA", id: "f", messageID: "m" } as EnginePart;
  const summary = message("assistant", [text("## Goal")], { summary: true });
  // The second "One" follows a summary and equals the first request once its "[Attached …]" line
  // is removed, so it opens no turn. "Two" also follows a summary, but its text differs, so it
  // does. The `summary` object on the first request must not be mistaken for the `true` that marks
  // a summary by the assistant.
  const messages = [
    message("user", [text("One"), picture], { summary: { diffs: [] } }),
    message("assistant", []),
    message("user", [{ type: "compaction", id: "c", messageID: "m" } as EnginePart]),
    summary,
    message("user", [text("One"), text("[Attached image/png: a.png]")]),
    message("assistant", [text("First.")]),
    summary,
    message("user", [text("Two")]),
  ];
  const shown = ["user: One", "text: First.", "reply: First.", "user: Two"];
  expect(blocksOf(messages, true).map(brief)).toEqual(shown);
});

test("a streamed word keeps every other block the same object", () => {
  // The fixed id "live" lets the delta event below find this message.
  const chat = { ...EMPTY_CHAT, messages: [...record, message("assistant", [text("Hel")], { id: "live" })] };
  const before = buildTaskTimeline(chat.messages, false)[0]!.blocks;
  const { id } = chat.messages.at(-1)!.parts[0]!;
  const properties = { sessionID: turn.task, messageID: "live", partID: id, field: "text", delta: "lo" };
  const next = reduceEngineEvent(chat, turn.task, { type: "message.part.delta", directory: null, task: turn.task, properties });
  const after = buildTaskTimeline(next.messages, false)[0]!.blocks;
  const changed = after.filter((block) => !before.includes(block));
  // Text and tool blocks come from caches keyed by their parts, so just the text that grew is
  // replaced. Plan and reply blocks are created anew whenever their turn is rebuilt.
  expect(changed.map(({ kind }) => kind)).toEqual(["text", "plan", "reply"]);
  expect(changed[0]).toMatchObject({ text: "Hello" });
  // Neither the copied array nor the change to idle matters: the message objects are the same, and
  // a turn without unfinished calls is cached for both values of `idle`.
  expect(buildTaskTimeline([...next.messages], true)[0]!.blocks).toBe(after);
});

test("incremental updates give the same turns as building the chat at once", () => {
  const ask = (words: string) => message("user", [text(words)]);
  const answer = (words: string, info: object = { time: { created: 1, completed: 2 } }) =>
    message("assistant", [text(words)], info);
  const [one, two, three] = [ask("One"), ask("Two"), ask("Three")];
  const [first, second] = [answer("First."), answer("Second.")];
  const open = answer("Sec", { time: { created: 1 } });
  const reminder = message("user", [text("Plan first.", { synthetic: true })]);
  // The order matters, because each step starts from the cache that the step before left under
  // `one`. For example, "all is answered" shares its first three messages with the step before, so
  // the unchanged part ends at index 2. The second turn starts there and is rebuilt, and only the
  // first turn is reused.
  const steps: [string, EngineMessage[]][] = [
    ["one answer", [one, first]],
    ["two requests wait", [one, first, two, three]],
    ["both are read", [one, first, two, three, open]],
    ["that answer is gone", [one, first, two, three]],
    ["a late answer to the second", [one, first, two, open, three]],
    ["it broke off", [one, first, two, { ...open, info: { ...open.info, brokenOff: true } }, three]],
    ["all is answered", [one, first, two, second, three, answer("Third.")]],
    ["a message came late between two turns", [one, first, ask("Late"), two, second, three]],
    ["a request became a reminder", [one, first, { ...two, parts: reminder.parts }, second, three]],
    ["only requests are left", [one, two]],
  ];
  for (const idle of [false, true]) {
    for (const [step, messages] of steps) {
      // The clones are new objects and miss the caches, so the right side is a full build.
      // Equality is by content, since the objects themselves must differ.
      expect(buildTaskTimeline(messages, idle), step).toEqual(buildTaskTimeline(structuredClone(messages), idle));
    }
  }
});

// A group that contains an edit without a path gives a count instead of names. A failed edit isn't
// mentioned if another edit of the same file succeeded, and several calls of one kind share one
// phrase.
test.each<[ToolPart[], string]>([
  [["a", "b", "c", "d", "e"].map((name) => tool("edit", { filePath: `/x/${name}.ts` })), "Edited a.ts, b.ts and 3 more files"],
  [[tool("edit", { filePath: "C:\\x\\a.ts" }), tool("read", { filePath: "/x/a.ts" })], "Edited a.ts, read a.ts"],
  [[tool("apply_patch", {}), tool("edit", { filePath: "/x/a.ts" }), tool("read", {})], "Edited 2 files, read 1 file"],
  [
    [
      tool("bash", {}),
      tool("bash", {}),
      tool("grep", {}),
      tool("webfetch", {}),
      tool("task", {}),
      tool("velmo_browser_open", {}),
    ],
    "Ran 2 commands, searched the code, looked up a page, ran a subtask, used the browser",
  ],
  [[tool("velmo_send_mail", {}), tool("velmo_send_mail", {})], "Used send mail"],
  [
    [
      tool("edit", { filePath: "/x/a.ts" }, { status: "error" }),
      tool("edit", { filePath: "/x/a.ts" }),
      tool("write", { filePath: "/x/b.ts" }, { status: "error" }),
    ],
    "Edited a.ts, tried to edit b.ts",
  ],
  [
    ["connect", "list", "exec", "exec", "write", "edit"].map((name) => tool(`velmo_remote_${name}`, {})),
    "Connected to a server, looked at a server, ran commands on a server, changed files on a server",
  ],
])("a run of calls in one sentence, %#", (parts, sentence) => expect(summarizeToolGroup(parts)).toBe(sentence));

test("labels of a tool call, with paths relative to the task's folder", () => {
  // A command of nothing but white space falls back to the general wording.
  expect(toolProgressLabel(tool("bash", { command: "\n" })).text).toBe("Running a command");
  expect(toolProgressLabel(tool("bash", { description: "The installation of packages" })).text).toBe(
    "Running the installation of packages",
  );
  expect(toolTargetLabel(tool("edit", { filePath: "/shop/src/a.ts" }), "/shop/")).toBe("src/a.ts");
  expect(toolTargetLabel(tool("grep", { pattern: "TODO" }), "/shop")).toBe("TODO");
  // "/shop" is a prefix of "/shopping" as a string but not as a folder, so the path stays whole.
  expect(relativeToFolder("/shopping/a.ts", "/shop")).toBe("/shopping/a.ts");
  // Case and slash direction differ between the two paths, yet the key must be the same for one
  // file.
  expect(changedFileKey("c:\\Shop\\Src\\A.ts", "C:/shop")).toBe("src/a.ts");
});

/**
 * The status is "error" as for a failed call, so the wording of the error is what tells a denial
 * from a failure.
 */
const refused = { status: "error", error: "The user rejected permission to use this specific tool call." };
test.each<[ToolPart, string]>([
  [tool("edit", { filePath: "/shop/a.ts" }), "Edited a.ts"],
  [tool("write", { filePath: "/shop/a.ts" }, { metadata: { exists: false } }), "Created a.ts"],
  [tool("read", { filePath: "/shop/a.ts" }, { status: "error", error: "No such file" }), "Couldn't read a.ts"],
  [tool("bash", { command: "npm test" }, { metadata: { exit: 1 } }), "Ran the tests: npm test"],
  [tool("bash", { command: "npm install" }, { metadata: { exit: 1 } }), "Ran npm install"],
  [tool("bash", { command: "npm install" }, refused), "Didn't run npm install"],
  // The person stopped the task at the permission request.
  [tool("bash", { command: "npm install" }, { status: "error", error: "Tool execution aborted" }), "Didn't run npm install"],
  [tool("bash", { command: "npm install", description: "Installs" }, { status: "running" }), "Running installs "],
  [tool("bash", { command: "sleep 700", description: "Sleeps" }, { metadata: { exit: null, timedOut: true } }), "Ran sleep 700"],
  [tool("velmo_browser_open", {}), "Used the browser "],
  [tool("invalid", { tool: "fly", error: "No such tool" }), "Tried a step that isn’t possible "],
])("a step has a verb, %#", (part, words) => {
  const { verb, target } = verbAndTarget(part, toolOutcome(part, false), "/shop");
  // A step without a target still gets the space after its verb, which is why some expected
  // strings end in one.
  expect(`${verb} ${target}`).toBe(words);
});

test("waiting messages, interrupted calls and denied calls", () => {
  const asked = message("user", [text("One")]);
  // Has no completion time, so the agent still counts as working on it until the chat is idle.
  const answer = message("assistant", [tool("read", { filePath: "/a" }), tool("bash", { command: "rm x" }, refused)], {
    time: { created: 5 },
  });
  const later = message("user", [text("Two")]);
  // An unread request is shown by what it waits for, so "step" and "person" below stand for user
  // blocks.
  const kinds = (messages: EngineMessage[], idle: boolean) =>
    blocksOf(messages, idle).map((block) => ("waits" in block ? block.waits : block.kind));
  expect(kinds([asked, answer, later], false)).toEqual(["user", "tools", "step"]);
  expect(kinds([asked, answer, later], true)).toEqual(["user", "tools", "broken-off", "person"]);
  expect(kinds([asked, answer], true)).toEqual(["user", "tools", "broken-off"]);
  const next = message("assistant", [text("Yes")], { time: { created: 9 } });
  // The answer to the later request ends the first turn even though the engine is still working,
  // so its unfinished answer is now broken off. The later request has been read and no longer
  // waits.
  expect(kinds([asked, answer, later, next], false)).toEqual(["user", "tools", "broken-off", "user", "text", "reply"]);
  expect(blocksOf([asked, answer], true)[1]).toMatchObject({ summary: "Read a", failed: 0, refused: 1 });
  const build = tool("velmo_build_start", {}, { status: "error", error: `${SAID_NO_TO.build}, so nothing was built.` });
  const declined = blocksOf([asked, message("assistant", [build])], true)[1];
  // With no call left that ran, the summary gives the reason from the error instead of describing
  // the calls.
  expect(declined).toMatchObject({ summary: "Not run: you said no", failed: 0, refused: 1 });
  const question = tool("question", {}, { status: "error", error: "The user dismissed this question" });
  const skipped = blocksOf([asked, message("assistant", [question])], true)[1];
  // A dismissed question was still asked, so it stays in the summary and counts neither as failed
  // nor as refused.
  expect(skipped).toMatchObject({ summary: "Asked you a question", failed: 0, refused: 0 });
});

test("edits that the agent reverted are no changes", () => {
  const patch = (from: string, to: string) => `--- a\n+++ a\n@@ -3 +3 @@\n-${from}\n+${to}\n`;
  const edit = (file: string, diff: string) => tool("edit", { filePath: file }, { metadata: { diff } });
  const files = collectEditedFiles([
    message("assistant", [
      edit("undone.ts", patch("1", "2")),
      edit("kept.ts", patch("1", "2")),
      edit("kept.ts", patch("2", "3")),
      edit("undone.ts", patch("2", "1")),
    ]),
  ]);
  // Both files are still listed here, in the order of their first edits. Dropping the reverted one
  // is a separate step.
  expect(files.map(({ file }) => file)).toEqual(["undone.ts", "kept.ts"]);
  // The numbers are sums over the edits, not the net change: 1 to 2 and 2 to 3 give 2 additions
  // and 2 deletions, although a single line differs in the end.
  expect(dropNoOpChanges(files)).toMatchObject([{ file: "kept.ts", additions: 2, deletions: 2, status: "modified" }]);
  expect(parseHunks(`${patch("1", "2")}\\ No newline at end of file`)).toBeNull();
  // The header promises two lines on the new side, but the body has just "same" there, so the
  // incomplete hunk is rejected.
  expect(parseHunks("@@ -1,2 +1,2 @@\n same\n-old")).toBeNull();
});
