/*
 * Turns a chat's stored entries into the message list that is sent to a model. `readConversation`
 * walks the entries in order: a person's message becomes a user message with its files, an agent's
 * answer becomes an assistant message followed by its tool results, and code changes become short
 * notes in parentheses. Nothing is stored or kept between calls. Long texts in older steps are
 * cut, so a long chat grows more slowly than its history.
 */
import type { AgentToolCall, MessageCapsule } from "../../server-api/index.ts";
import type { Attachments } from "./attachments.ts";
import type { Chats } from "./chats.ts";

type Part = { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };
export type ModelMessage = {
  role: "system" | "user" | "assistant" | "tool";
  content: string | Part[];
  tool_calls?: { id: string; type: "function"; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
};

/**
 * Goes by MIME type alone. "application/json" and "image/svg+xml" match through a whole word, so
 * an SVG is passed as text; "application/pdf" doesn't match.
 */
const READABLE = /^text\/|\b(json|javascript|typescript|xml|yaml|csv|markdown)\b/;
const MOST_FILE_CHARACTERS = 200_000;
/** The latest steps are read whole; of earlier ones, this much of each text. */
const MOST_RECENT = 40;
const MOST_OLD_TEXT = 1_500;

/** What a model reads of a chat: what was said, what was done, and what became of it. */
export function readConversation(chats: Chats, attachments: Attachments, workspaceId: string, chatId: number): ModelMessage[] {
  const { summary, entries } = chats.entries(workspaceId, chatId);
  // An answer stays whole only if it comes after this index and is also recent. With 100 entries
  // and the last question at 80, entries 81 to 99 are whole; with the question at 20, only 61 to
  // 99. Without a question this is -1, and recency alone decides.
  const lastAsked = entries.findLastIndex(({ author, content }) => content.type === "message" && author.type === "user");
  const messages: ModelMessage[] = [];
  if (summary) messages.push({ role: "user", content: `(What was said and done before, summed up:)\n${summary}` });
  const note = (text: string) => messages.push({ role: "user", content: `(${text})` });
  for (const [index, { author, content }] of entries.entries()) {
    // The order of the branches matters: undone changes are caught before the check for changes by
    // hand. An agent's own changes get no note, because its tool calls already tell of them.
    if (content.type === "merge") note("The proposed changes up to here were accepted.");
    else if (content.type === "revert") note("Proposed changes were discarded. Read a file before you change it again.");
    else if (content.type === "changes" && content.wereAccepted)
      note("The person undid accepted changes. They are proposed in this chat again.");
    else if (content.type === "changes" && author.type === "user")
      note("The person changed the code by hand. Read a file before you change it again.");
    else if (content.type !== "message") continue;
    else if (author.type === "agent")
      messages.push(...said(content.message, content.toolCalls ?? [], index > Math.max(lastAsked, entries.length - MOST_RECENT)));
    else if (author.type === "brimlo") note(content.message);
    else {
      const words: Part = { type: "text", text: withConnections(content.message, content.capsules) };
      const files = (content.files ?? []).flatMap((id) => filePart(attachments, workspaceId, id));
      messages.push({ role: "user", content: files.length ? [words, ...files] : words.text });
    }
  }
  return messages;
}

/** One answer with its steps. Earlier ones are shortened: the files themselves say how things stand. */
function said(message: string, calls: AgentToolCall[], isRecent: boolean): ModelMessage[] {
  const short = (text: string) =>
    isRecent || text.length <= MOST_OLD_TEXT ? text : `${text.slice(0, MOST_OLD_TEXT)}… (shortened)`;
  // Shortens each string inside the input rather than the finished JSON, so the arguments still
  // parse after a cut.
  const input = (call: AgentToolCall) =>
    JSON.stringify(call.input, (_, value) => (typeof value === "string" ? short(value) : value));
  const requests = calls.map((call) => ({
    id: call.toolCallId,
    type: "function" as const,
    function: { name: call.toolName, arguments: input(call) },
  }));
  return [
    { role: "assistant", content: message, ...(requests.length && { tool_calls: requests }) },
    ...calls.map(({ toolCallId, output, error }): ModelMessage => {
      const result = typeof output === "object" ? JSON.stringify(output) : (output ?? "");
      return { role: "tool", tool_call_id: toolCallId, content: error ? `Failed: ${short(error)}` : short(result) };
    }),
  ];
}

/** The file as a part of the message; what a model can't read is only named. */
function filePart(attachments: Attachments, workspaceId: string, id: string): Part[] {
  const [file] = attachments.describe(workspaceId, [id], { bytes: 0 });
  if (!file) return [];
  const bytes = () => Buffer.from(attachments.content(workspaceId, id));
  if (/^image\/(png|jpeg|webp|gif)$/.test(file.mimeType)) {
    return [{ type: "image_url", image_url: { url: `data:${file.mimeType};base64,${bytes().toString("base64")}` } }];
  }
  const name = JSON.stringify(file.name);
  if (!READABLE.test(file.mimeType)) return [{ type: "text", text: `(Attached: ${name}, which you can't read.)` }];
  // The replacement comes after the cut and swaps one character for one, so the limit still holds.
  // A "</attached_file>" within the file becomes "‹/attached_file>" and doesn't end the wrapper
  // early.
  const content = bytes()
    .toString("utf8")
    .slice(0, MOST_FILE_CHARACTERS)
    .replaceAll(/<(?=\s*\/?\s*attached_file)/gi, "‹");
  return [{ type: "text", text: `<attached_file name=${name}>\n${content}\n</attached_file>` }];
}

/** Puts the names and addresses of the mentioned connections where "[0]", "[1]", … stand for them. */
function withConnections(message: string, capsules: MessageCapsule[] = []): string {
  let text = message;
  // Works from the last position to the first, on a copy. In "Join [0] and [1]" the mention at 13
  // is replaced before the one at 5, whose position therefore stays right.
  for (const { position, length, description } of [...capsules].sort((a, b) => b.position - a.position)) {
    const named = description.url ? `${description.title} (${description.url})` : `the connection “${description.title}”`;
    text = text.slice(0, position) + named + text.slice(position + length);
  }
  return text;
}
