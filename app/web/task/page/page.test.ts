import { afterEach, expect, test, vi } from "vitest";
import type { ActivityEntry, QuestionCard } from "../../../bridge/records.ts";
import { withInserted } from "../../chat/composer-state.ts";
import type { PermissionRequest, QuestionRequest } from "../../engine/engine-records.ts";
import { speakableText } from "../../voice/markdown-to-speech.ts";
import { formatRelativeTime } from "./relative-time.ts";
import { replyAnchorId } from "./reply-pins.ts";
import { pickFirstRequest } from "./requests.ts";
import { isReadOnlyCommand, retryRequestText } from "./retry-prompt.ts";
import { draftAfterSending } from "./task-composer.tsx";

afterEach(() => vi.unstubAllGlobals());

test("requests are shown in order: permissions, questions of the shell, questions of the agent, questions of other tasks", () => {
  const permission = { id: "p" } as PermissionRequest;
  const card = { id: "c" } as QuestionCard;
  const question = { id: "q" } as QuestionRequest;
  const others = { id: "o", task: "other" } as QuestionCard;
  const asked = [
    pickFirstRequest("own", [permission], [others, card], [question]),
    pickFirstRequest("own", [], [others, card], [question]),
    pickFirstRequest("own", [], [others], [question]),
    pickFirstRequest("own", [], [others], []),
    pickFirstRequest("own", [], [], []),
  ];
  expect(asked.map(({ first, more }) => [first && (first.kind === "server" ? first.card.id : first.request.id), more])).toEqual([
    ["p", 3],
    ["c", 2],
    ["q", 1],
    ["o", 0],
    [null, 0],
  ]);
});

test.each([
  ["git branch -a", true],
  ["git branch new", false],
  ["git -C shop status", false],
  ["git config user.name Ada", false],
  ["ls | grep x", true],
  ["(cd shop && ls -a) 2>&1", true],
  ["git status 2>/dev/null; /usr/bin/env", true],
  ["echo hi > f", false],
  ["cat a >> b", false],
  ["cat a >> /dev/null", true],
  ["find . -name x", true],
  ["find . -name x -delete", false],
  ["gradle --version", true],
  ["sudo ls /root", true],
  ["npm install", false],
  ["env CI=1 npm run migrate", false],
  ["LANG=C ls", true],
  ['echo "$(npm run migrate)"', false],
  ["ls\nnpm install", false],
  ["  ", false],
])("%j only reads: %s", (line, reads) => expect(isReadOnlyCommand(line)).toBe(reads));

test("the retry prompt lists the finished steps of the last turn", () => {
  const command = (command: string, more: object = {}) => ({ kind: "command", command, status: "completed", exit: 0, ...more });
  const file = (op: string, path: string, more: object = {}) => ({ kind: "file", op, path, status: "done", ...more });
  const turn = { kind: "milestone", turn: true };
  const entries = [
    turn,
    file("create", "of-an-earlier-turn"),
    turn,
    file("create", "a.ts"),
    file("read", "b.ts"),
    file("edit", "c.ts", { status: "failed" }),
    file("edit", "/etc/hosts", { host: "web" }),
    command("npm   install\n"),
    command("npm install"),
    command("ls"),
    command("npm test", { exit: 1 }),
    command("npm publish", { status: "failed" }),
    command("npm run migrate", { exit: null }),
    command("curl https://ada:geheim@example.com/x -o x"),
    command(`node ${"x".repeat(200)}`),
  ] as unknown as ActivityEntry[];
  const [request, explanation, ...steps] = retryRequestText("Try again", entries).split("\n");
  expect([request, explanation?.slice(0, 28)]).toEqual(["Please try that again.", "These steps already finished"]);
  expect(steps).toEqual([
    "- created a.ts",
    "- edited /etc/hosts on web",
    "- ran npm install",
    "- ran a command with credentials (details hidden)",
    `- ran node ${"x".repeat(110)}…`,
  ]);
  expect(retryRequestText("Try again", entries.slice(3))).toBe("Please try that again.");
});

test("a reply is read aloud without its Markdown", () => {
  const markdown = [
    "## Done, **all *of* it** and ***more***",
    "",
    "> 1. see [the `page`](https://example.com) ![a map](map.png)",
    "* snake_case stays, _this_ and ~~that~~ too",
    "",
    "| a | b |",
    "|---|:-:|",
    "| 1 | 2 |",
    "```ts",
    "let code;",
  ].join("\n");
  expect(speakableText(markdown)).toBe(
    "Done, all of it and more\nsee the page a map\nsnake_case stays, this and that too\na b\n1 2\n(code block)",
  );
  const started = performance.now();
  for (const piece of ["[", "![", "[a](", "*", "*a ", "_a", "`", "> ", "|", "- "]) speakableText(piece.repeat(50_000));
  expect(performance.now() - started).toBeLessThan(2_000);
});

test("relative times are formatted", () => {
  const now = Date.UTC(2026, 11, 30, 12);
  const ago = (seconds: number) => formatRelativeTime(now - seconds * 1_000, now);
  expect([-5, 44, 90, 3_600, 86_400].map(ago)).toEqual(["just now", "just now", "2 minutes ago", "1 hour ago", "yesterday"]);
  expect(ago(8 * 86_400)).toMatch(/2026/);
  expect(replyAnchorId("reply:msg_1")).toBe("reply-reply_msg_1");
});

test("only the sent text is removed from the draft", () => {
  expect([
    draftAfterSending("Hello", "Hello"),
    draftAfterSending("Hello\n\nand more", "Hello"),
    draftAfterSending("Hullo", "Hello"),
  ]).toEqual(["", "and more", "Hullo"]);
  expect(["", "a", "a\n"].map((draft) => withInserted(draft, "b"))).toEqual(["b", "a\n\nb", "a\nb"]);
});
