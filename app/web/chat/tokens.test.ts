import { expect, test } from "vitest";
import type { SlashCommand } from "../../../server-api/index.ts";
import { type ComposedMessage, composeMessage } from "./compose-message.ts";
import {
  afterSending,
  type Draft,
  draftOf,
  EMPTY_DRAFT,
  findSlashToken,
  insertToken,
  LOGO_SPACER,
  reconcileEdit,
  removeToken,
  snapOutOfToken,
  type Token,
} from "./tokens.ts";

const output = { id: "document", noun: "Doc", plural: "Docs", icon: "fileText" } as const;
const format = { blueprintId: "format.document", requiresSetup: false, output };
const command = (name: string, id = name): SlashCommand => ({
  name,
  description: "",
  providerLabel: "",
  selection: { gatekeeperId: "g", commandId: id },
});
const makers = {
  c: (title: string) => ({ kind: "capsule", gatekeeperId: title, description: { title, url: "" } }) as const,
  f: () => ({ kind: "format", format }) as const,
  s: (text: string) => ({ kind: "command", choice: command(text.slice(1)) }) as const,
};

/** Creates a draft from a notation with tokens in braces: "see {c:Sheet} now". */
function draft(written: string): Draft {
  let text = "";
  const tokens: Token[] = [];
  for (const [piece, kind, name] of written.matchAll(/\{(\w):([^}]*)\}|[^{]+/g)) {
    if (name !== undefined) tokens.push({ ...makers[kind as "c"](name), start: text.length, length: name.length } as Token);
    text += name ?? piece;
  }
  return { text, tokens };
}
/** Converts a draft back to the notation, so that tokens with wrong positions are visible. */
const written = ({ text, tokens }: Draft) =>
  [...tokens]
    .sort((a, b) => b.start - a.start)
    .reduce((all, { kind, start, length }) => {
      return `${all.slice(0, start)}{${kind[0] === "c" && kind !== "capsule" ? "s" : kind[0]}:${all.slice(start, start + length)}}${all.slice(start + length)}`;
    }, text);

test.each([
  ["ab", 1, "a {c:Sheet} b", 8],
  ["hello", 5, "hello {c:Sheet} ", 12],
  ["a {c:Drive} b", 2, "a {c:Sheet} {c:Drive} b", 8],
  ["a\nb", 1, "a {c:Sheet}\nb", 7],
])("a token put into %j at %d is set apart by spaces", (before, at, after, caret) => {
  const edited = insertToken(draft(before), at, at, "Sheet", makers.c("Sheet"));
  expect([written(edited.draft), edited.caret]).toEqual([after, caret]);
});

test.each([
  ["{c:Sheet} rest", "rest"],
  ["a {c:Sheet} {f:Doc}", "a {f:Doc}"],
  ["a {c:Sheet}\nb", "a \nb"],
])("deleting the first token of %j leaves %j", (before, after) => {
  const full = draft(before);
  expect(written(removeToken(full, full.tokens[0] as Token).draft)).toBe(after);
});

// "|" marks the caret after the edit.
test.each([
  ["typing before a token moves it", "a {c:Sheet}", "ab| Sheet", "ab {c:Sheet}"],
  ["right before it, too", "{c:Sheet}", "x|Sheet", "x{c:Sheet}"],
  ["right after it leaves it", "{c:Sheet}", "Sheetx|", "{c:Sheet}x"],
  ["a letter beside its like", "{c:Sheet}t", "Sheett|t", "{c:Sheet}tt"],
  ["inside it does nothing", "a {c:Sheet}", "a Shxx|eet", "a {c:Sheet}"],
  ["deleting half of it takes the whole", "a {c:Sheet} b", "a Sh| b", "a  b"],
  ["a letter over half of it goes with it", "ab {c:Sheet} b", "ax|eet b", "a b"],
  ["a paste over everything stays", "ab {c:Sheet} b", "pasted|", "pasted"],
  ["a touched format is plain text", "a {f:Doc} {c:Sheet}", "a Doxc| Sheet", "a Doxc {c:Sheet}"],
  ["so is a command", "{s:/plan} it", "/plax|n it", "/plaxn it"],
])("%s", (_name, before, box, after) => {
  const full = draft(before);
  const caret = box.indexOf("|");
  const text = box.replace("|", "");
  expect(written(reconcileEdit(full, text, caret).draft)).toBe(after);
});

test("the caret moves to the nearer edge of a token", () => {
  const { tokens } = draft("a {c:Sheets}");
  const at = (position: number, direction: "left" | "right" | "nearest" = "nearest") =>
    snapOutOfToken(position, tokens, direction);
  expect([at(2), at(5), at(6), at(8), at(3, "right"), at(7, "left")]).toEqual([2, 2, 8, 8, 8, 2]);
});

test.each([
  ["/", 1, ""],
  ["go /Deploy now", 10, "deploy"],
  ["go /deploy now", 11, "deploy"],
  ["go /deploy now", 13, null],
  ["//help", 6, null],
  ["a/b", 3, null],
])("in %j at %d the slash word is %j", (text, caret, query) => expect(findSlashToken(text, caret)?.query ?? null).toBe(query));

const send = (message: Draft, commands: SlashCommand[] = [], hasAttachments = false) =>
  composeMessage(message, {
    hasAttachments,
    guard: async (text) => ({ ok: true, text: text.replace("SECRET", "[saved]") }),
    loadCommands: async () => commands,
  });
const drive = `${LOGO_SPACER}Drive`;

test("connections and formats are sent with their position in the sent text", async () => {
  const sent = await send(draft(`\n{c:${drive}} and {c:Tracker}: a {f:${LOGO_SPACER}Doc}, not a Docker `));
  expect(sent).toMatchObject({
    message: "[0] and [1]: a Doc, not a Docker",
    capsules: [
      { position: 0, length: 3, gatekeeperId: drive },
      { position: 8, length: 3, gatekeeperId: "Tracker" },
    ],
    formats: [{ position: 15, length: 3, noun: "Doc", icon: "fileText" }],
  });
});

test("editing a sent message restores its connections", async () => {
  const before = draft(`see {c:${drive}} and {c:Tracker} now`);
  const sent = (await send(before)) as ComposedMessage;
  const again = draftOf(sent.message as string, sent.capsules, new Map());
  expect(written(again)).toBe(`see {c:${drive}} and {c:Tracker} now`);
  expect(await send(again)).toEqual(sent);
});

test.each([
  ["//help me", "/help me"],
  ["/etc/hosts is wrong", "/etc/hosts is wrong"],
  [`a ${LOGO_SPACER}Docx and ${LOGO_SPACER}Sheet`, "a Docx and Sheet"],
  [" /help", "/help"],
  ["/Deploy  now", { id: { gatekeeperId: "g", commandId: "deploy" }, args: "now" }],
  ["{s:/plan} now", { id: { gatekeeperId: "g", commandId: "plan" }, args: "now" }],
  ["please {s:/plan} now", { id: { gatekeeperId: "g", commandId: "plan" }, args: "please now", commandPosition: 7 }],
])("%j is sent as %j", async (text, message) =>
  expect(await send(draft(text), [command("deploy")])).toEqual({ message, capsules: null, formats: null }),
);

test.each([
  ["/nothing", [command("deploy")], false, "Choose a slash command"],
  ["/deploy", [command("deploy", "1"), command("Deploy", "2")], false, "Choose a slash command"],
  ["{s:/deploy} {c:Sheet}", [], false, "Slash commands cannot include resources or attachments"],
  ["/deploy", [command("deploy")], true, "Slash commands cannot include resources or attachments"],
  ["SECRET for a {f:Doc}", [], false, "The message was not sent"],
])("%j is refused", async (text, commands, hasAttachments, title) =>
  expect(await send(draft(text), commands, hasAttachments)).toMatchObject({ refused: { title } }),
);

test("text that was typed during sending stays", () => {
  const sent = draft("one {c:Sheet}");
  expect(afterSending(sent, sent)).toEqual(EMPTY_DRAFT);
  expect(written(afterSending(draft("one {c:Sheet} two {f:Doc}"), sent))).toBe("two {f:Doc}");
});
