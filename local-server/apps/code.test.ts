/*
 * Drives a workspace through its public methods and checks what becomes of code that several
 * people and agents change at once. Each test starts its own workspace, so nothing carries over
 * between tests. A person's edits go in as Yjs updates, either to the accepted code or to a chat.
 * An agent's edits come from answers queued with `model.say`, which has to happen before the
 * message that asks for them, and `idle` is awaited before the result is used. Most checks then
 * subscribe to a new copy and compare its files, so they see what the server holds and not a local
 * document.
 */
import { join } from "node:path";
import { RpcTarget } from "capnweb";
import Database from "libsql";
import { expect, onTestFinished, test, vi } from "vitest";
import * as Y from "yjs";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import type { Workpiece } from "../../server-api/index.ts";
import type { ToolCall } from "../../tests/model-server.ts";
import { accept, begin, type Copy, call, subscribeToCopy, undo, write } from "../../tests/scripted-workspace.ts";
import { idle } from "../testing.ts";
import { changeOf, documentOf } from "./document.ts";

// Each app starts a process, which is slow on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

test("changes are accepted, discarded and undone as the chat shows", async () => {
  const { model, workspace } = await begin();
  const app = await workspace.createBrimlo("Notes");
  const id = await app.getId();
  await write(workspace, id, { "a.txt": "one" });
  // Subscribes again on each call, so the text is that of the accepted code at this moment. The
  // result is undefined if the app has no such file.
  const textOf = async (name: string) => {
    return (await subscribeToCopy(workspace)).document.getMap<Y.Text>(String(id)).get(name)?.toString();
  };
  // The agent reads the file in an answer of its own first, because writing a whole file that it
  // hasn't read is refused. Further calls run in the same answer as the write.
  const change = async (text: string, ...more: ToolCall[]) => {
    const file = { brimlo: "Notes", filename: "a.txt" };
    model.say(
      { calls: [call("readFile", file)] },
      { calls: [call("writeFile", { ...file, content: text }), ...more] },
      { text: "Done." },
    );
    const chat = await workspace.newChat(text, "velmo/pro");
    await idle(workspace);
    return chat;
  };
  // Both chats start from the text “one” at version 1. Neither is accepted yet, so the second
  // doesn't see the first one's text.
  const two = await change("two", call("createBrimlo", { title: "Other" }));
  const three = await change("three");
  await accept(workspace, two);
  const conflict = "Merge conflict: Since this chat wrote them, these files were changed elsewhere: a.txt of “Notes”.";
  // Accepting the first chat made version 2. This chat's write is based on version 1, and 2 > 1
  // for a file that both touched, so `conflicts` reports it.
  await expect(accept(workspace, three)).rejects.toThrow(conflict);
  // A small edit by an agent that hasn't read the accepted changes must not hide the conflict.
  model.say({ calls: [call("editFile", { brimlo: "Notes", filename: "a.txt", oldText: "h", newText: "H" })] }, { text: "Done." });
  // On its own, the new edit would have version 2 as its base, and no later step would conflict
  // with it. `onEarlier` takes the minimum of 2 and the earlier base 1, so the step of version 2
  // still counts.
  await workspace.sendChatMessage(three, "Louder", "velmo/pro");
  await idle(workspace);
  await expect(accept(workspace, three)).rejects.toThrow(conflict);
  // Discards both the write and the later edit of this chat. The other chat's changes are merged,
  // so afterwards no chat has proposed changes.
  await workspace.revertChanges(three, 0);
  expect((await workspace.listChats()).filter(({ hasProposedChanges }) => hasProposedChanges)).toEqual([]);
  expect(await textOf("a.txt")).toBe("two");

  await undo(workspace, two);
  expect(await textOf("a.txt")).toBe("one");

  // An app that exists only in a chat is deleted with it. Unsaved edits of people become their proposed changes.
  const four = await change("four", call("createBrimlo", { title: "Gone" }));
  await workspace.deleteChat(four);
  const listed: string[] = [];
  class List extends RpcTarget {
    entry({ title }: Workpiece) {
      listed.push(title);
    }
    /**
     * The server calls `ready` after it has sent the entries, and `removed` when an app goes away.
     * This test needs neither call.
     */
    removed() {}
    ready() {}
  }
  await workspace.subscribeToWorkpieces(new List());
  // “Gone” was deleted with its chat, while “Other” outlasts the undoing of the chat that created
  // it. The entries arrive as separate calls from the server, so the test waits for them.
  await vi.waitFor(() => expect(listed).toEqual(["Notes", "Other"]));
  // Written into the chat whose proposals were discarded above. Discarded proposals no longer
  // count as conflicts, and no other change touched this file, so the acceptance below succeeds
  // without `acceptConflicts`.
  await write(workspace, id, { "mine.txt": "by hand" }, three);
  expect(await textOf("mine.txt")).toBeUndefined();
  // Turns the unsaved edits into a proposal. Without this step, the acceptance would need
  // `includeDraft`, as in the tests below.
  await workspace.finalizeChatDraft(three);
  await accept(workspace, three);
  expect(await textOf("mine.txt")).toBe("by hand");
});

test("a conflict is resolved if the agent was asked to combine two edits and finds them already combined", async () => {
  const { model, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  await write(workspace, app, { "a.txt": "one\ntwo\nthree\n" });
  const edit = async (oldText: string, newText: string) => {
    model.say({ calls: [call("editFile", { filename: "a.txt", oldText, newText })] }, { text: "Done." });
    const chat = await workspace.newChat(newText, "velmo/pro");
    await idle(workspace);
    return chat;
  };
  // Each chat changes a different line of version 1. Conflicts are found by file and not by line,
  // so accepting one of the chats still puts the others in conflict.
  const [first, second, third] = [await edit("one", "1"), await edit("three", "3"), await edit("two", "2")];
  await accept(workspace, first);
  await expect(accept(workspace, second)).rejects.toThrow("Merge conflict: ");
  const combine = async () => {
    // The agent reads the file and writes nothing. Its chat shows the accepted code with its own
    // proposal on top, which is “1, two, 3” the first time, so there is nothing left to combine.
    // Having read the newer version is enough to resolve the conflict.
    model.say({ calls: [call("readFile", { filename: "a.txt" })] }, { text: "Both are in it." });
    await workspace.sendChatMessage(second, "Combine both", "velmo/pro");
    await idle(workspace);
  };
  await combine();
  // This chat hasn't read the first one's change either, so it has to accept the conflict
  // explicitly. That creates another version which the second chat doesn't know.
  await accept(workspace, third, { acceptConflicts: true });
  // The agent hasn't seen changes that were accepted after that.
  await expect(accept(workspace, second)).rejects.toThrow("Merge conflict: ");
  // Reading again covers the version that came from the third chat. What the agent read before
  // counts just for the changes accepted up to then.
  await combine();
  await accept(workspace, second);
  expect((await subscribeToCopy(workspace)).document.getMap(String(app)).toJSON()).toEqual({ "a.txt": "1\n2\n3\n" });
});

test("undone changes are proposed in their chat again, and files with pending changes can't be undone", async () => {
  const { api, model, workspace } = await begin();
  const files = { "client.js": "document.title = 'Version A';", "notes/a.txt": "A" };
  // The calls name no app, although the app is created in the same answer. The files are expected
  // in the workspace's default app below.
  const writes = Object.entries(files).map(([filename, content]) => call("writeFile", { filename, content }));
  model.say({ calls: [call("createBrimlo", { title: "Notes" }), ...writes] }, { text: "Made." });
  const chat = await workspace.newChat("Notes", "velmo/pro");
  await idle(workspace);
  await accept(workspace, chat);
  const { defaultBrimloId: id = 0 } = await workspace.getMetadata();
  const code = async () => {
    return (await subscribeToCopy(workspace)).document.getMap(String(id)).toJSON();
  };

  // Another chat changes the same files, first as unsaved edits, then as proposed changes.
  model.say({ text: "Go ahead." });
  const other = await workspace.newChat("By hand", "velmo/pro");
  await idle(workspace);
  // These edits stay unsaved in the other chat and leave the accepted code alone. They are enough
  // to block the undoing, because both chats touch notes/a.txt.
  await write(workspace, id, { "notes/a.txt": "B" }, other);
  // Names the one file that both chats changed. The chat to be undone also wrote client.js, which
  // nobody else is changing.
  const refusal = "has pending changes to the same files: notes/a.txt of “Notes”";
  await expect(undo(workspace, chat)).rejects.toThrow(refusal);
  await workspace.finalizeChatDraft(other);
  await expect(undo(workspace, chat)).rejects.toThrow(refusal);
  // A refused undo leaves the accepted code as it was, including client.js, which had no pending
  // changes.
  expect(await code()).toEqual(files);
  await workspace.revertChanges(other, 0);

  await undo(workspace, chat);
  expect(await code()).toEqual({});
  const { messages } = await workspace.getChatHistory(chat);
  // The merge entry stays in the history and is marked as undone. A new entry after it holds the
  // changes as proposals, which is why the chat can accept them again further below.
  expect(messages.slice(-2)).toMatchObject([
    { type: "merge", undone: true },
    { type: "changes", wereAccepted: true },
  ]);
  await expect(undo(workspace, chat)).rejects.toThrow("undone already");
  // Rewinding would remove the entry that now carries the proposals, so the chat insists on a
  // decision about them first.
  await expect(workspace.rewindChat(chat, messages.at(-1)!.sequence)).rejects.toThrow("Accept or discard them first");
  // The accepted code of the app is empty at this point. The chat's own version still has the
  // files, so its page can be built.
  expect((await workspace.getBrimlo(id).getUiBundle(chat))?.jsCode).toContain("Version A");

  // A second acceptance makes the changes undoable again, although the first merge was undone
  // already.
  await accept(workspace, chat);
  expect(await code()).toEqual(files);
  await undo(workspace, chat);
  expect(await code()).toEqual({});

  // The acceptance that created the app was undone, so discarding the changes deletes the app.
  await workspace.revertChanges(chat, 0);
  // The message comes from `find`, which throws the same error for an app that was deleted as for
  // an id that never existed.
  await expect(workspace.getBrimlo(id).getTitle()).rejects.toThrow("deleted");

  model.say({ calls: [call("createBrimlo", { title: "Empty" })] }, { text: "Made." });
  const empty = await workspace.newChat("An empty one", "velmo/pro");
  await idle(workspace);
  await accept(workspace, empty);
  // This chat created an app but wrote no file, so its merge has no code that could be taken back.
  await expect(undo(workspace, empty)).rejects.toThrow("brought no code");

  const content = "document.title = 'Prices';";
  const priced = call("writeFile", { brimlo: "Prices", filename: "client.js", content });
  model.say({ calls: [call("createBrimlo", { title: "Prices" }), priced] }, { text: "Made." });
  const prices = await workspace.newChat("Prices", "velmo/pro");
  await idle(workspace);
  await accept(workspace, prices);
  const made = (await api.listOutputs()).outputs.find(({ title }) => title === "Prices")!;
  await workspace.getBrimlo(made.workpieceId).remove();
  // Undoing would have to change the files of an app that no longer exists.
  await expect(undo(workspace, prices)).rejects.toThrow("was removed since then");
});

test("conflicts are reported until they are accepted explicitly, and then all changes are included", async () => {
  const { model, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  const text = async (name: string) =>
    (await subscribeToCopy(workspace)).document.getMap<Y.Text>(String(app)).get(name)?.toString();
  // Adds text to the end of a file in the chat's code, or in the accepted code if no chat is
  // given. The state vector is taken before the edit, so the update contains what was added since
  // then and not the whole document.
  const append = async (name: string, more: string, chat?: number) => {
    const { document } = await subscribeToCopy(workspace, chat);
    const before = Y.encodeStateVector(document);
    const file = document.getMap<Y.Text>(String(app)).get(name)!;
    file.insert(file.length, more);
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before), chat);
  };
  await write(workspace, app, { "style.css": "color: red;\n" });
  const paint = async (colour: string) => {
    const edit = call("editFile", { filename: "style.css", oldText: "red", newText: colour });
    // Both chats create new.txt without knowing of each other, besides changing the same word of
    // style.css. The test thus covers two independent files of one name as well as two edits of
    // one file.
    model.say({ calls: [edit, call("writeFile", { filename: "new.txt", content: `All of ${colour}. ` })] }, { text: "Done." });
    const chat = await workspace.newChat(`Make it ${colour}`, "velmo/pro");
    await idle(workspace);
    return chat;
  };
  const [blue, green] = [await paint("blue"), await paint("green")];
  // Typed before the other chat is accepted, so it is based on version 1.
  await append("style.css", "/* by hand */\n", green);
  await accept(workspace, blue);
  // An edit elsewhere in the file, on top of the other chat's accepted changes.
  await append("style.css", "/* later */\n", green);
  await expect(accept(workspace, green, { includeDraft: true })).rejects.toThrow("Merge conflict: ");
  await accept(workspace, green, { includeDraft: true, acceptConflicts: true });
  for (const part of ["/* by hand */\n", "/* later */\n"]) expect(await text("style.css")).toContain(part);
  // Both texts are expected in the one file new.txt, although each chat created that file for
  // itself.
  for (const part of ["All of blue. ", "All of green. "]) expect(await text("new.txt")).toContain(part);
});

test("edits in a file that another person deletes cause a question, and are preserved", async () => {
  const { workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  await write(workspace, app, { "a.txt": "one", "b.txt": "two" });
  const chat = await workspace.newChat("By hand", null);
  // Applies an edit to a copy of the accepted code, then sends it to the chat given as `place`, or
  // to the accepted code if there is none.
  const change = async (how: (files: Y.Map<Y.Text>) => void, place?: number) => {
    const { document } = await subscribeToCopy(workspace);
    const before = Y.encodeStateVector(document);
    how(document.getMap<Y.Text>(String(app)));
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before), place);
  };
  await change((files) => files.get("a.txt")!.insert(3, " and mine"), chat);
  // Deletes the file in the accepted code while the chat holds an unsaved insertion in it. In a
  // plain Yjs merge, the insertion would vanish together with the deleted text.
  await change((files) => files.delete("a.txt"));
  await expect(accept(workspace, chat, { includeDraft: true })).rejects.toThrow("a.txt of “Notes”");
  await accept(workspace, chat, { includeDraft: true, acceptConflicts: true });
  // The whole file returns, not just the inserted words: “one” from before the deletion and “ and
  // mine” from the chat.
  const files = { "a.txt": "one and mine", "b.txt": "two" };
  expect((await subscribeToCopy(workspace)).document.getMap(String(app)).toJSON()).toEqual(files);
});

test("text written in one chat survives if another chat deletes or replaces its file", async () => {
  const { model, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  await write(workspace, app, { "a.txt": "one" });
  const ask = async (...calls: ToolCall[]) => {
    model.say({ calls: [call("readFile", { filename: "a.txt" })] }, { calls }, { text: "Done." });
    const chat = await workspace.newChat("Go on", "velmo/pro");
    await idle(workspace);
    return chat;
  };
  const styles = (text: string) => call("writeFile", { filename: "new.css", content: text });
  // A `writeFile` call without content deletes the file. The chat thus creates new.css twice, and
  // “Third” is in a different Yjs text from “Draft”, which should not come back.
  const anew = [styles("Draft"), call("writeFile", { filename: "new.css" }), styles("Third")];
  // The three chats start from the same version. The first and the last delete a.txt, and the
  // second rewrites it. All three create a new.css of their own.
  const [cleaning, writing, last] = [
    await ask(styles("Theirs"), call("writeFile", { filename: "a.txt" })),
    await ask(styles("Mine"), call("writeFile", { filename: "a.txt", content: "two" })),
    await ask(...anew, call("writeFile", { filename: "a.txt" })),
  ];
  await accept(workspace, cleaning);
  // Another person renames the style sheet and creates a new one under its old name.
  const { document } = await subscribeToCopy(workspace);
  const before = Y.encodeStateVector(document);
  const files = document.getMap<Y.Text>(String(app));
  // A Yjs text that belongs to a document can't be inserted a second time. Renaming therefore
  // copies the characters into a new text, and the link to the original text is lost.
  files.set("old.css", new Y.Text(files.get("new.css")!.toString()));
  files.set("new.css", new Y.Text("Anew"));
  await workspace.updateCode(Y.encodeStateAsUpdate(document, before));
  await expect(accept(workspace, writing)).rejects.toThrow("Merge conflict: ");
  await accept(workspace, writing, { acceptConflicts: true });
  // a.txt is back because the chat wrote “two” into it. “Mine” gets the name new-2.css, since
  // new.css now belongs to the text “Anew”.
  const all = { "a.txt": "two", "new.css": "Anew", "new-2.css": "Mine", "old.css": "Theirs" };
  const code = async () => (await subscribeToCopy(workspace)).document.getMap(String(app)).toJSON();
  expect(await code()).toEqual(all);
  await accept(workspace, last, { acceptConflicts: true });
  // The last chat deletes a.txt too, but it did so without knowing the text “two”, which therefore
  // stays. Its own file gets some free name, so the contents are compared without their names.
  expect(Object.values(await code()).sort()).toEqual([...Object.values(all), "Third"].sort());
});

test("a file is preserved when another person creates a file of the same name without knowing it", async () => {
  const { workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  // Created at the same time and saved one after the other: Yjs keeps the file of the higher client id.
  const save = async (clientID: number, name: string) => {
    // Starts from an empty document, not from a copy of the workspace. For Yjs, the two files are
    // therefore concurrent values of the same key, and the client id decides between them.
    const maker = Object.assign(new Y.Doc(), { clientID });
    maker.getMap<Y.Text>(String(app)).set(name, new Y.Text(`By ${clientID}!`));
    // The text is five characters long, as in “By 1!”, and this removes the exclamation mark. The
    // update thus holds a deletion inside the new file, which has to be kept if the server moves
    // the file to another name.
    maker.getMap<Y.Text>(String(app)).get(name)!.delete(4, 1);
    await workspace.updateCode(Y.encodeStateAsUpdate(maker));
  };
  // The higher id arrives second and takes the name, so the file that was stored first has to move
  // to plan-2.txt.
  for (const clientID of [1, 2]) await save(clientID, "plan.txt");
  // The higher id arrives first and keeps the name, so it is the newcomer that becomes list-2.txt.
  // Together the two loops cover both orders of arrival.
  for (const clientID of [4, 3]) await save(clientID, "list.txt");
  const files = () => subscribeToCopy(workspace).then(({ document }) => document.getMap(String(app)).toJSON());
  const others = { "plan-2.txt": "By 1", "list.txt": "By 4", "list-2.txt": "By 3" };
  expect(await files()).toEqual({ "plan.txt": "By 2", ...others });
  // A person who knows the file and replaces it does so deliberately.
  await write(workspace, app, { "plan.txt": "Anew" });
  // Here the author had the file in their copy, so the new text replaces “By 2” and no plan-3.txt
  // appears.
  expect(await files()).toEqual({ "plan.txt": "Anew", ...others });
});

type Editing = (files: Y.Map<Y.Text>) => void;
const rename =
  (old: string, next: string): Editing =>
  (files) => {
    // The text has to be copied before the old entry is deleted. Without a file id, the server
    // gets nothing but a new file and a deletion, and has to find out itself that they belong
    // together.
    files.set(next, new Y.Text(files.get(old)!.toString()));
    files.delete(old);
  };
/** As the page does it: the file keeps its id. */
const renameInPage =
  (old: string, next: string): Editing =>
  (files) => {
    // Has to be read before the renaming, which removes the old entry from the map.
    const id = fileId(files.get(old)!);
    rename(old, next)(files);
    keepFileId(files.get(next)!, id);
  };
/**
 * The end of the text is looked up when the edit runs, so several of these in a row append one
 * after the other.
 */
const writing =
  (name: string, words: string): Editing =>
  (files) =>
    files.get(name)!.insert(files.get(name)!.length, words);
/**
 * Replaces the file if one of that name exists, since setting a key of a Yjs map overwrites its
 * value.
 */
const making =
  (name: string, words: string): Editing =>
  (files) =>
    void files.set(name, new Y.Text(words));
const deleting =
  (name: string): Editing =>
  (files) =>
    files.delete(name);

// Two people edit separate copies. The first person's changes are applied first.
test.each<[string, first: Editing[], second: Editing[], Record<string, string>]>([
  ["renames a file that the first edited", [writing("a.md", " More.")], [rename("a.md", "b.md")], { "b.md": "Plan. More." }],
  ["deletes a file that the first edited", [writing("a.md", " More.")], [deleting("a.md")], { "a.md": "Plan. More." }],
  [
    "adds text to a file that the first renamed",
    [rename("a.md", "b.md")],
    [writing("a.md", " M"), writing("a.md", "ore.")],
    { "b.md": "Plan. More." },
  ],
  [
    "adds text to a file that the first deleted",
    [deleting("a.md")],
    [" M", "or", "e."].map((letters) => writing("a.md", letters)),
    { "a.md": "Plan. More." },
  ],
  [
    "changes a word in a file that the first deleted, and adds text",
    [deleting("a.md")],
    [
      writing("a.md", " More."),
      (files) => files.get("a.md")!.delete(0, 4),
      (files) => files.get("a.md")!.insert(0, "Map"),
      (files) => files.get("a.md")!.insert(3, "s"),
    ],
    { "a.md": "Maps. More." },
  ],
  [
    "renames a file in which the first changed a word",
    [(files) => files.get("a.md")!.delete(0, 4), (files) => files.get("a.md")!.insert(0, "Map")],
    [writing("a.md", " More."), rename("a.md", "b.md")],
    { "b.md": "Map. More." },
  ],
  [
    "changes a word in a file that the first renamed",
    [rename("a.md", "b.md")],
    [(files) => files.get("a.md")!.delete(0, 3), (files) => files.get("a.md")!.insert(0, "Hu")],
    { "b.md": "Hun." },
  ],
  [
    "adds text to a file that the first renamed and changed",
    [rename("a.md", "b.md"), writing("b.md", " Mine.")],
    [writing("a.md", " M"), writing("a.md", "ore.")],
    { "b.md": "Plan. More. Mine." },
  ],
  [
    "creates a file under a name that the first used temporarily",
    [making("n.md", "First"), rename("n.md", "o.md")],
    [making("n.md", "Second"), writing("n.md", " one")],
    { "a.md": "Plan.", "n.md": "Second one", "o.md": "First" },
  ],
  [
    "temporarily uses a name that the first gave to a file",
    [making("n.md", "First")],
    [(files) => [making("n.md", "Second"), rename("n.md", "o.md")].forEach((edit) => void edit(files))],
    { "a.md": "Plan.", "n.md": "First", "o.md": "Second" },
  ],
  [
    "renames a file to the same new name as the first",
    [writing("a.md", " More."), renameInPage("a.md", "b.md"), writing("b.md", " Mine.")],
    [renameInPage("a.md", "b.md"), writing("b.md", " Yours.")],
    { "b.md": expect.stringMatching(/^Plan\.( More\.| Mine\.| Yours\.){3}$/) },
  ],
  [
    "deletes a file in which the first embedded something other than text",
    [(files) => files.get("a.md")!.insertEmbed(5, new Y.Text("Hidden")), writing("a.md", " More.")],
    [deleting("a.md"), making("b.md", "Second")],
    { "a.md": "Plan. More.", "b.md": "Second" },
  ],
  ...["notes/", "/", ""].map((name): [string, Editing[], Editing[], Record<string, string>] => [
    `creates a file with the same odd name “${name}” as the first`,
    [making(name, "First")],
    [making(name, "Second")],
    { "a.md": "Plan.", [name]: expect.any(String), [`${name}-2`]: expect.any(String) },
  ]),
])("no text is lost when a second person %s", async (_, first, second, expected) => {
  const { workspace } = await begin();
  // The client ids decide which of two files Yjs keeps.
  for (const numbers of [
    [1, 2],
    [4, 3],
  ]) {
    const app = String(await (await workspace.createBrimlo("Notes")).getId());
    await write(workspace, Number(app), { "a.md": "Plan." });
    // The common starting point of both people. Whatever one of them does after this is unknown to
    // the other.
    const state = Y.encodeStateAsUpdate((await subscribeToCopy(workspace)).document);
    // Collects one update for each edit, as a page would send them while its user types. An update
    // that depends on an earlier one therefore reaches the server on its own.
    const work = [first, second].map((edits, at) => {
      const document = Object.assign(new Y.Doc(), { clientID: numbers[at]! });
      // Applied before the listener below is added. Otherwise the initial state would be recorded
      // as the first edit.
      Y.applyUpdate(document, state);
      const updates: Uint8Array[] = [];
      document.on("update", (update: Uint8Array) => void updates.push(update));
      // One transaction for each edit makes Yjs emit one update for it. A rename, which sets one
      // key and deletes another, thus arrives as a whole.
      for (const edit of edits) document.transact(() => edit(document.getMap<Y.Text>(app)));
      return updates;
    });
    // The first person's updates go first. The second person's updates still refer to the files as
    // they were in `state`, even if those were renamed or deleted by then.
    for (const update of work.flat()) await workspace.updateCode(update);
    expect((await subscribeToCopy(workspace)).document.getMap(app).toJSON()).toEqual(expected);
  }
});

test("a person who writes in a file while another renames it always sees all of the text", async () => {
  const { workspace } = await begin();
  const app = String(await (await workspace.createBrimlo("Notes")).getId());
  await write(workspace, Number(app), { "a.md": "Plan." });
  // The writer's document is a live copy that keeps receiving updates from the server. The other
  // one is detached, so it renames the file without having seen the writer's words.
  const [writer, other] = [
    await subscribeToCopy(workspace),
    documentOf([Y.encodeStateAsUpdate((await subscribeToCopy(workspace)).document)]),
  ];
  const seen: unknown[] = [];
  // Records the files after each update, whether it comes from the writer or from the server, so
  // that states which last just a moment are checked too.
  writer.document.on("update", () => seen.push(writer.document.getMap(app).toJSON()));
  for (const [document, edit] of [
    [writer.document, writing("a.md", " More.")],
    [other, rename("a.md", "b.md")],
  ] as const) {
    const before = Y.encodeStateVector(document);
    document.transact(() => edit(document.getMap<Y.Text>(app)));
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before));
  }
  await vi.waitFor(() => expect(seen).toContainEqual({ "b.md": "Plan. More." }));
  // The first recorded state already includes the writer's own words. If the server sent the
  // rename first and the words in a later update, a state with just “Plan.” in b.md would show up
  // here.
  expect(seen.filter((files) => !JSON.stringify(files).includes("Plan. More."))).toEqual([]);
});

test("a word that is retyped while another person renames the file keeps the order of its letters", async () => {
  const { workspace } = await begin();
  const app = String(await (await workspace.createBrimlo("Notes")).getId());
  await write(workspace, Number(app), { "a.md": "bread" });
  // The writer gets the rename only later.
  const [writer, other] = [documentOf([Y.encodeStateAsUpdate((await subscribeToCopy(workspace)).document)]), new Y.Doc()];
  const edit = async (document: Y.Doc, how: Editing) => {
    const update = changeOf(document, () => how(document.getMap<Y.Text>(app)))!;
    await workspace.updateCode(update);
  };
  // Remains valid throughout, because the rename never reaches this document.
  const text = writer.getMap<Y.Text>(app).get("a.md")!;
  await edit(writer, () => text.delete(0, 5));
  for (const [at, letter] of [..."bread"].entries()) {
    // Happens before the third letter is typed, so the other person knows “br” and copies just
    // that into b.md. The letters “e”, “a” and “d” then reach the server for the old file and have
    // to be moved behind it in order.
    if (at === 2) Y.applyUpdate(other, Y.encodeStateAsUpdate(writer));
    await edit(writer, () => text.insert(at, letter));
    if (at === 2) await edit(other, rename("a.md", "b.md"));
  }
  expect((await subscribeToCopy(workspace)).document.getMap(app).toJSON()).toEqual({ "b.md": "bread" });
});

test.each<[string, line: (at: number) => string]>([
  ["imports", (at) => `import ${"abcdef"[at]} from "${"abcdef"[at]}";\n`],
  ["closing brackets", (at) => `${"  ".repeat(6 - at)}}\n`],
  ["list items", (at) => `<Row at={${at}} />\n`],
])("edits between similar lines stay in place when another person edits and renames the file: %s", async (_, line) => {
  const { workspace } = await begin();
  const lines = [0, 1, 2, 3, 4, 5].map(line);
  // The offset of the first character of a line, in the text as it was before any edit.
  const startOf = (at: number) => lines.slice(0, at).join("").length;
  const first: ((text: Y.Text) => void)[] = [
    (text) => text.delete(0, startOf(1)),
    (text) => text.insert(text.length - 3, "one"),
    (text) => text.insert(text.length - 1, "two"),
  ];
  const second: typeof first = [
    (text) => text.insert(startOf(1), "// note\n"),
    (text) => text.insert(startOf(1) + 3, "new "),
    (text) => text.delete(startOf(3) + 12, lines[2]!.length),
  ];
  // The updates of a person arrive one by one in the first round. In the second they arrive merged
  // into one, as after a time offline.
  for (const areMerged of [false, true]) {
    // The text must be the same as without new names.
    const texts: unknown[] = [];
    // The round without names is an ordinary Yjs merge and serves as the reference. In the other,
    // the first person renames the file after each of their first two edits.
    for (const names of [[], ["b.tsx", "c.tsx"]]) {
      const app = String(await (await workspace.createBrimlo("Rows")).getId());
      await write(workspace, Number(app), { "a.tsx": lines.join("") });
      const state = Y.encodeStateAsUpdate((await subscribeToCopy(workspace)).document);
      for (const edits of [first, second]) {
        const document = documentOf([state]);
        const files = document.getMap<Y.Text>(app);
        const updates: Uint8Array[] = [];
        document.on("update", (update: Uint8Array) => void updates.push(update));
        for (const [at, edit] of edits.entries()) {
          // The app has a single file, so the first key is its current name even after a rename.
          const [name] = files.keys();
          edit(files.get(name!)!);
          // Just the first person renames. The second one's updates continue to address a.tsx.
          // There are two names for three edits, so the last edit is followed by no rename.
          if (edits === first && names[at]) document.transact(() => rename(name!, names[at]!)(files));
        }
        for (const update of areMerged ? [Y.mergeUpdates(updates)] : updates) await workspace.updateCode(update);
      }
      // Drops the file names, which differ between the two rounds on purpose, and keeps the text.
      texts.push(Object.values((await subscribeToCopy(workspace)).document.getMap(app).toJSON()));
    }
    expect(texts[1]).toEqual(texts[0]);
  }
});

test("text added to a large file after another person renamed it is found in the renamed file", async () => {
  const { workspace } = await begin();
  const app = String(await (await workspace.createBrimlo("Prices")).getId());
  // One row has 18 characters, so the file has 720,000. All rows are the same, so the text around
  // an insertion doesn't tell where in the file it belongs.
  const rows = "bread,3.20,a loaf\n".repeat(40_000);
  await write(workspace, Number(app), { "prices.csv": rows });
  const state = Y.encodeStateAsUpdate((await subscribeToCopy(workspace)).document);
  const edit = async (document: Y.Doc, how: Editing) => {
    const before = Y.encodeStateVector(document);
    how(document.getMap<Y.Text>(app));
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before));
  };
  const [offline, other] = [documentOf([state]), documentOf([state])];
  await edit(other, rename("prices.csv", "list.csv"));
  // Position 18 is the start of the second row. Both insertions use it, so the later “9.10,” ends
  // up in front of “cake,”.
  for (const words of ["cake,", "9.10,"]) await edit(offline, (files) => files.get("prices.csv")!.insert(18, words));
  const { document } = await subscribeToCopy(workspace);
  expect([...document.getMap(app).keys()]).toEqual(["list.csv"]);
  // The slice covers the first row with 18 characters and then 5 each for “9.10,”, “cake,” and
  // “bread”, which makes 33.
  expect(document.getMap<Y.Text>(app).get("list.csv")!.toString().slice(0, 33)).toBe("bread,3.20,a loaf\n9.10,cake,bread");
});

test("text that people write in chats survives acceptance, even if others renamed or replaced its file", async () => {
  const { workspace } = await begin();
  const app = String(await (await workspace.createBrimlo("Notes")).getId());
  await write(workspace, Number(app), { "plan.md": "Plan." });
  // Opens a page on the accepted code and returns a function that edits there. What it changes is
  // sent to the chat, or to the accepted code if no chat is given.
  const page = async (chat?: number) => {
    const { document } = await subscribeToCopy(workspace);
    const edits: Promise<void>[] = [];
    document.on("update", (update: Uint8Array, origin: unknown) => {
      // Updates that came from the server are skipped. Otherwise the page would send other
      // people's changes back as its own, and into the chat.
      if (origin !== "server") edits.push(workspace.updateCode(update, chat) as unknown as Promise<void>);
    });
    const files = document.getMap<Y.Text>(app);
    return async (edit: Editing) => {
      document.transact(() => edit(files));
      // Waits until the server has answered the updates sent so far, so the edits of different
      // pages reach it in the order in which the test makes them.
      await Promise.all(edits);
    };
  };
  const all = { includeDraft: true, acceptConflicts: true };
  const texts = async () => Object.values((await subscribeToCopy(workspace)).document.getMap(app).toJSON()).sort();

  const [mine, theirs] = [await workspace.newChat("Mine", null), await workspace.newChat("Theirs", null)];
  // Two pages belong to the same chat, one to another chat, and the last one edits the accepted
  // code directly.
  const [writeMine, alsoMine, writeTheirs, edit] = [await page(mine), await page(mine), await page(theirs), await page()];
  await writeMine(writing("plan.md", " First."));
  await edit(writing("plan.md", " Colleague."));
  // Based on the colleague's text.
  await writeMine(writing("plan.md", " Mine."));
  await writeMine(making("notes.md", "My notes"));
  // The same chat on another computer, which hasn't received these edits yet.
  await alsoMine(making("notes.md", "More notes"));
  await writeTheirs((files) =>
    [making("notes.md", "Their notes"), rename("notes.md", "list.md")].forEach((step) => void step(files)),
  );
  // Both of the chat's additions to plan.md were made before this rename, so accepting them has to
  // find the text under its new name.
  await edit(rename("plan.md", "road.md"));
  for (const chat of [theirs, mine]) await accept(workspace, chat, all);
  // “First.” and “Colleague.” were written independently, so they may come in either order.
  // “Mine.” was typed by someone who saw both and has to stay behind them.
  const plan = expect.stringMatching(/^Plan\.( First\.| Colleague\.){2} Mine\.$/);
  expect(await texts()).toEqual(["More notes", "My notes", plan, "Their notes"]);

  // Text that the chat restored is its own change again. It can be edited and deleted there.
  for (const [name, next, left] of [
    ["kept.md", "Kept. Mine. More.", ["Kept. Mine. More."]],
    ["gone.md", null, []],
  ] as const) {
    await edit(making(name, "Kept."));
    const write = await page(mine);
    await write(writing(name, " Mine."));
    await edit(deleting(name));
    // The file is gone from this page's copy, so this creates it anew, with the text that the chat
    // had before.
    await write(making(name, "Kept. Mine."));
    // In the second case, the chat deletes what it restored. The earlier unsaved edit “ Mine.” is
    // still stored in the chat and must not bring the file back on acceptance.
    await write(next ? writing(name, " More.") : deleting(name));
    await accept(workspace, mine, all);
    expect((await texts()).filter((text) => String(text).startsWith("Kept"))).toEqual(left);
    // Clears the app so that the next case doesn't find the text of this one, which also starts
    // with “Kept”. The keys are copied first because the loop changes the map.
    await edit((files) => [...files.keys()].forEach((file) => void files.delete(file)));
  }
});

test("edits that arrive for a deleted chat continue in one new chat, including the code that they are based on", async () => {
  const { model, workspace } = await begin();
  const app = String(await (await workspace.createBrimlo("Notes")).getId());
  await write(workspace, Number(app), { "a.md": "Plan." });
  model.say({ calls: [call("writeFile", { filename: "b.md", content: "By the agent." })] }, { text: "Done." });
  const chat = await workspace.newChat("More", "velmo/pro");
  await idle(workspace);
  // The chat's copy includes b.md, which exists just as a proposal of this chat. Edits in it can't
  // be applied without that proposal.
  const { document } = await subscribeToCopy(workspace, chat);
  const type = async (words: string) => {
    const before = Y.encodeStateVector(document);
    for (const name of ["a.md", "b.md"]) writing(name, words)(document.getMap<Y.Text>(app));
    await workspace.updateCode(Y.encodeStateAsUpdate(document, before), chat);
  };
  await type(" Mi");
  // Not awaited, so that the next letter is sent while the deletion is still going on. The letters
  // after that are sent when the chat is gone.
  const deleted = workspace.deleteChat(chat, { acceptLoss: true });
  await type("n");
  await deleted;
  for (const letter of "e.") await type(letter);
  const [heir, ...others] = await workspace.listChats();
  // Exactly one chat is left. The letters arrived in separate updates and still continue in the
  // same new chat.
  expect([heir!.title, others]).toEqual([expect.stringMatching(/^Unsaved code of “/), []]);
  await workspace.finalizeChatDraft(heir!.id);
  await accept(workspace, heir!.id);
  // The agent's sentence was never accepted, yet b.md contains it, because the person's letters
  // are based on it. The pieces “ Mi”, “n”, “e” and “.” add up to “ Mine.” without a gap.
  const files = { "a.md": "Plan. Mine.", "b.md": "By the agent. Mine." };
  expect((await subscribeToCopy(workspace)).document.getMap(app).toJSON()).toEqual(files);
});

test("discarding an answer keeps the person's unsaved edits", async () => {
  const { model, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Notes")).getId();
  await write(workspace, app, { "list.txt": "one\ntwo\n" });
  model.say(
    { calls: [call("writeFile", { filename: "extra.txt", content: "extra" })] },
    { calls: [call("editFile", { filename: "list.txt", oldText: "one", newText: "first" })] },
    { text: "Done." },
  );
  const chat = await workspace.newChat("More", "velmo/pro");
  await idle(workspace);
  const { document } = await subscribeToCopy(workspace, chat);
  const before = Y.encodeStateVector(document);
  const files = document.getMap<Y.Text>(String(app));
  // Inserts at the end of the text as the agent left it, after “first, two”. Discarding the answer
  // turns “first” back into “one” but must keep this line in its place.
  files.get("list.txt")!.insert("first\ntwo\n".length, "mine\n");
  files.set("mine.txt", new Y.Text("An hour of typing"));
  await workspace.updateCode(Y.encodeStateAsUpdate(document, before), chat);
  await workspace.revertChanges(chat, 0);
  await workspace.finalizeChatDraft(chat);
  await accept(workspace, chat);
  expect((await subscribeToCopy(workspace)).document.getMap(String(app)).toJSON()).toEqual({
    "list.txt": "one\ntwo\nmine\n",
    "mine.txt": "An hour of typing",
  });
});

/** Creates an app with one line in notes.txt, and a function that inserts lines at its beginning. */
async function beginToType() {
  const { model, workspace } = await begin();
  const id = await workspace.createBrimlo("Notes").getId();
  await write(workspace, id, { "notes.txt": "one\n" });
  const copy = await subscribeToCopy(workspace);
  // Looks the file up on each call, because a Yjs text that was replaced in the map no longer
  // shows the current file.
  const text = () => copy.document.getMap<Y.Text>(String(id)).get("notes.txt")!;
  // Without a chat, the line goes straight into the accepted code. With one, it becomes an unsaved
  // edit there.
  const type = async (line: string, chat?: number) => {
    const before = Y.encodeStateVector(copy.document);
    text().insert(0, line);
    await workspace.updateCode(Y.encodeStateAsUpdate(copy.document, before), chat);
  };
  return { model, workspace, id, text, type };
}

test("edits of a person and the agent at the same time are both preserved", async () => {
  const { model, workspace, id, type } = await beginToType();
  const whole = call("writeFile", { filename: "notes.txt", content: "one\ntwo\n" });
  model.say(
    async () => {
      // Runs while the model is being asked, before `newChat` has returned the id. The first chat
      // of a workspace has the id 0, so the test can address it already.
      await type("by hand\n", 0);
      return { calls: [call("writeFile", { filename: "other.txt", content: "Other" }), whole] };
    },
    { calls: [call("editFile", { filename: "notes.txt", oldText: "one", newText: "one\ntwo" })] },
    async () => {
      await type("dropped\n", 0);
      return { text: "Done." };
    },
  );
  const chat = await workspace.newChat("Add two", "velmo/pro");
  await idle(workspace);
  // A request carries the results of the calls in the answer before it. The whole-file write is
  // refused because the agent hasn't read notes.txt, while the `editFile` call that follows works
  // without reading.
  expect(model.requests[1]!.results).toEqual([
    "other.txt is saved.",
    expect.stringContaining("haven’t read notes.txt as it is now"),
  ]);
  // Drops the line typed after the agent's last change. The line typed before its first write
  // stays in the result.
  await workspace.discardChatDraftChanges(chat);
  await accept(workspace, chat);
  expect((await subscribeToCopy(workspace)).document.getMap(String(id)).toJSON()).toEqual({
    "notes.txt": "by hand\none\ntwo\n",
    "other.txt": "Other",
  });
});

test("writing a whole file never overwrites changes that others made since the agent read it", async () => {
  const { model, workspace, text, type } = await beginToType();
  const read = call("readFile", { filename: "notes.txt" });
  const whole = (content: string) => call("writeFile", { filename: "notes.txt", content });
  const refused = expect.stringContaining("haven’t read notes.txt as it is now");
  // The results of an answer come with the next request, so `results(2)` belongs to the second
  // answer in the list below.
  const results = (request: number) => model.requests[request]!.results;

  model.say(
    { calls: [read] },
    async () => {
      // Changes the accepted code after the agent has read “one”, so its whole-file write is based
      // on an outdated text.
      await type("accepted\n");
      return { calls: [whole("one\ntwo\n")] };
    },
    // Reading the file in the same answer doesn't count: the agent wrote before it got the result.
    { calls: [read, whole("one\ntwo\n")] },
    { calls: [whole("accepted\none\ntwo\n"), whole("accepted\none\ntwo\nthree\n")] },
    async () => {
      await type("in the chat\n", 0);
      // Accepting the chat in the middle of the answer doesn't make its text known to the agent.
      // The line that the person typed is still new to it.
      await accept(workspace, 0, { includeDraft: true });
      return { calls: [whole("one\n")] };
    },
    { text: "Done." },
  );
  const chat = await workspace.newChat("Add two", "velmo/pro");
  await idle(workspace);
  // Both writes of the fourth answer succeed. The first is based on what the agent read, and the
  // second on the text that it has just written itself.
  expect([2, 3, 4, 5].map(results)).toEqual([
    [refused],
    ["accepted\none\n", refused],
    ["notes.txt is saved.", "notes.txt is saved."],
    [refused],
  ]);

  model.say({ calls: [read] }, { text: "I know it." });
  await workspace.sendChatMessage(chat, "Read it", "velmo/pro");
  await idle(workspace);
  // Typed between two messages of the chat. What the agent read for the earlier message is
  // outdated when it writes for the next one.
  await type("between\n");
  model.say({ calls: [whole("one\n")] }, { text: "Done." });
  await workspace.sendChatMessage(chat, "Only one", "velmo/pro");
  await idle(workspace);
  // The first message took requests 0 to 5 and the second 6 and 7. Request 8 gets the answer with
  // the write, and 9 reports its result.
  expect(results(9)).toEqual([refused]);
  // Each typed line stands in front of the earlier ones because `type` inserts at the beginning.
  // None of the refused whole-file writes left a trace.
  await vi.waitFor(() => expect(text().toString()).toBe("between\nin the chat\naccepted\none\ntwo\nthree\n"));
});

test("changes that couldn't be stored are neither sent to pages nor applied", async () => {
  const { server, workspace } = await begin();
  const app = await (await workspace.createBrimlo("Plan")).getId();
  await write(workspace, app, { "plan.md": "Old" });
  const chat = await workspace.newChat("Change it", null);
  await write(workspace, app, { "plan.md": "New" }, chat);
  const page = await subscribeToCopy(workspace);
  // Opens the server's own database on a second connection, so that the trigger below takes effect
  // inside the running server.
  const database = new Database(join(server.dataDir, "server.db"));
  onTestFinished(() => void database.close());
  async function failing(entry: string, work: () => Promise<unknown>) {
    // Makes the insertion of one type of chat entry fail. The code may have been written by then,
    // so the test shows whether it is taken back together with the entry.
    database.exec(`create trigger full before insert on messages when json_extract(new.body, '$.type') = '${entry}'
      begin select raise(abort, 'The disk is full.'); end`);
    await expect(work()).rejects.toThrow("The server’s disk is full");
    database.exec("drop trigger full");
  }
  const files = ({ document }: Copy) => document.getMap(String(app)).toJSON();
  await failing("merge", () => accept(workspace, chat, { includeDraft: true }));
  await write(workspace, app, { "more.md": "More" });
  // The first write was version 1. The failed acceptance would have been version 2, so reaching
  // exactly 2 here shows that it didn't use up the number, neither in the database nor in the
  // cached code.
  await vi.waitFor(() => expect(page.version).toBe(2), 10_000);
  // “Old” shows that the page didn't receive the change whose acceptance failed, although it
  // received the one after it.
  expect(files(page)).toEqual({ "plan.md": "Old", "more.md": "More" });

  await accept(workspace, chat, { includeDraft: true });
  // Undoing adds an entry of the type “changes” to the chat. As it can't be stored, the accepted
  // code has to keep the text “New”.
  await failing("changes", () => undo(workspace, chat));
  expect(files(await subscribeToCopy(workspace))).toEqual({ "plan.md": "New", "more.md": "More" });
});

test("only text can become a file", async () => {
  const { workspace } = await begin();
  const id = await workspace.createBrimlo("Notes").getId();
  await write(workspace, id, { "client.js": "one" });
  const chat = await workspace.newChat("By hand", null);
  const hostile = new Y.Doc();
  // Yjs maps take any value, so both of these make valid updates. The server has to look at the
  // values themselves to refuse a number or a map in the place of a file's text.
  hostile.getMap(String(id)).set("client.js", 42);
  hostile.getMap(String(id)).set("other.js", new Y.Map());
  // Both kinds of update are sent to the accepted code and to the chat, since each of the two has
  // to refuse them.
  for (const update of [Y.encodeStateAsUpdate(hostile), new Uint8Array([1, 2, 3])]) {
    await expect(workspace.updateCode(update)).rejects.toThrow("isn’t a change of the code");
    await expect(workspace.updateCode(update, chat)).rejects.toThrow("isn’t a change of the code");
  }
  // An ordinary write still works, so the refused updates left nothing behind that blocks the
  // file.
  await write(workspace, id, { "client.js": "two" });
});

test("the unsaved edits of all chats are limited, including deleted text, edits whose base is missing and code of deleted chats", async () => {
  const { workspace } = await begin();
  const id = await workspace.createBrimlo("Notes").getId();
  await write(workspace, id, { "notes.txt": "one\n" });
  const chat = await workspace.newChat("By hand", null);
  const { document } = await subscribeToCopy(workspace);
  const text = document.getMap<Y.Text>(String(id)).get("notes.txt")!;
  /** Returns the update of an edit that inserts a text and deletes it again. */
  function typed(length: number) {
    const before = Y.encodeStateVector(document);
    text.insert(0, "x".repeat(length));
    // Taken before the deletion, because Yjs drops the content of deleted text and the update
    // would be tiny otherwise. The deletion itself travels with the next update.
    const update = Y.encodeStateAsUpdate(document, before);
    text.delete(0, length);
    return update;
  }
  // This update isn't sent. The next one builds on it, so the server can't apply that one and
  // refuses it.
  typed(1);
  await expect(workspace.updateCode(typed(2_000_000), chat)).rejects.toThrow("based on code that was discarded");
  // Sends the whole document, including the part that the server lacked, so later updates can be
  // applied.
  const sendAll = () => workspace.updateCode(Y.encodeStateAsUpdate(document), chat);
  await sendAll();
  // Leaves 36 million letters in the stored edits, although the file has hardly any text at the
  // end. The limit counts what is stored and not what is visible.
  for (let round = 0; round < 3; round++) {
    await workspace.updateCode(typed(12_000_000), chat);
    await sendAll();
  }
  /** Writes a new file in a chat. */
  function create(chatId: number, name: string, length = 15_000_000) {
    const code = new Y.Doc();
    code.getMap(String(id)).set(name, new Y.Text("x".repeat(length)));
    return workspace.updateCode(Y.encodeStateAsUpdate(code), chatId);
  }
  const [second, third] = [await workspace.newChat("Second", null), await workspace.newChat("Third", null)];
  // Another 15 million are too many in either chat, even in the one without any edits, because the
  // chats share the limit.
  for (const full of [chat, second]) await expect(create(full, "a.txt")).rejects.toThrow("too many unsaved edits");

  // Each page that opens the workspace gets all unsaved edits.
  let received = 0;
  class Page extends RpcTarget {
    metadata() {}
    streamGeneration() {}
    /**
     * Counts the bytes of the update and ignores which chat it belongs to, so edits that are left
     * from deleted chats would show up in the sum.
     */
    draftUpdate(_chat: number, _time: Date, _author: unknown, { length }: Uint8Array) {
      received += length;
    }
  }
  await workspace.deleteChat(chat, { acceptLoss: true });
  // Succeeds now, so deleting the first chat has freed the space of its edits.
  for (const name of ["a.txt", "b.txt"]) await create(second, name);
  await workspace.deleteChat(second, { acceptLoss: true });
  for (const name of ["a.txt", "b.txt"]) await create(third, name);
  // Arrives for a chat that is deleted already. The single letter may be kept, but it must not
  // bring back the 30 million that were deleted with the chat.
  await create(second, "c.txt", 1);
  await workspace.subscribeToChat(new Page() as never);
  // This response arrives after them.
  await workspace.getMetadata();
  // The two large files of the third chat make up 30 million bytes, at one byte per letter, and
  // rounding hides the small rest. With the code of the second chat, the result would be 4.
  expect(Math.round(received / 15_000_000)).toBe(2);
});
