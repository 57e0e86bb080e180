import { mentionsToText } from "../../app/common/mention-text.ts";
import type { AgentToolCall, MessageCapsule } from "../../server-api/index.ts";
import { type AttachedFile, type Attachments, dataAddress } from "./attachments.ts";
import type { Chats } from "./chats.ts";

type Part = { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };
export type ModelMessage = {
  role: "system" | "user" | "assistant" | "tool";
  content: string | Part[];
  tool_calls?: { id: string; type: "function"; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
};

/**
 * How much of a chat the model reads. `steps`: minimum number of recent steps in full. The others are maximum characters: `words` for a
 * person's earlier message, `newFiles` and `oldFiles` for all attached files of one message.
 */
type Extent = { steps: number; words: number; newFiles: number; oldFiles: number; oldPictures: boolean };
export const FULL: Extent = { steps: 30, words: Infinity, newFiles: 20_000, oldFiles: 10_000, oldPictures: true };
/** For chats that are too long for the model even after a summary. */
export const BRIEF: Extent = { steps: 10, words: 10_000, newFiles: 10_000, oldFiles: 1_500, oldPictures: false };
/** Maximum characters of each text in earlier steps. */
const MAX_OLD_TEXT = 1_500;

const cut = (text: string, most: number) => (text.length <= most ? text : `${text.slice(0, most).toWellFormed()}… (shortened)`);

/** Converts a chat to messages for the model: texts, tool calls and their results. */
export function buildModelContext(
  chats: Chats,
  attachments: Attachments,
  { workspaceId, chatId }: { workspaceId: string; chatId: number },
  extent: Extent,
): ModelMessage[] {
  const { summary, entries } = chats.entries(workspaceId, chatId);
  const lastAsked = entries.findLastIndex(({ author, content }) => content.type === "message" && author.type === "user");
  // Shorten old entries in batches, not one at each step: each change invalidates the provider's prompt cache from there on.
  const old = Math.floor(entries.length / extent.steps - 1) * extent.steps;
  const messages: ModelMessage[] = [];
  if (summary) messages.push({ role: "user", content: `(What was said and done before, summed up:)\n${summary}` });
  const note = (text: string) => messages.push({ role: "user", content: `(${text})` });
  for (const [index, { author, content }] of entries.entries()) {
    if (content.type === "merge" && content.entries) {
      if (content.undone && !content.entries.setAside)
        note(`The person took back what you had entered in “${content.entries.title}” here. Look at what it holds now.`);
      else if (content.entries.setAside && !content.undone)
        note(
          `What you and others had entered in this chat’s version of “${content.entries.title}” was set aside, and isn’t in the app. Look at what it holds now, and enter again what the person still wants.`,
        );
    } else if (content.type === "merge") note("The proposed changes up to here were accepted.");
    else if (content.type === "revert") note("Proposed changes were discarded. Read a file before you change it again.");
    else if (content.type === "changes" && content.wereAccepted)
      note("The person undid accepted changes. They are proposed in this chat again.");
    else if (content.type === "changes" && author.type === "user")
      note("The person changed the code by hand. Read a file before you change it again.");
    else if (content.type !== "message") continue;
    else if (author.type === "agent")
      messages.push(...said(content.message, content.toolCalls ?? [], index > Math.max(lastAsked, old)));
    else if (author.type === "brimlo") note(content.message);
    else {
      const isNew = index >= lastAsked;
      const message = mentionsToText(content.message, content.capsules, addressed);
      const words: Part = { type: "text", text: isNew ? message : cut(message, extent.words) };
      const opened = attachments.open(workspaceId, content.files ?? []);
      const most = Math.floor((isNew ? extent.newFiles : extent.oldFiles) / opened.length);
      const files = opened.flatMap((file) => fileParts(file, most, isNew || extent.oldPictures));
      // Providers reject empty text parts.
      const parts = words.text.trim() ? [words, ...files] : files;
      messages.push({ role: "user", content: files.length ? parts : words.text });
    }
  }
  return messages;
}

/** One answer with its tool calls. Shortens older ones: the agent can read the current files. */
function said(message: string, calls: AgentToolCall[], isRecent: boolean): ModelMessage[] {
  const short = (text: string) => (isRecent ? text : cut(text, MAX_OLD_TEXT));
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

/** A connection's title and URL for the agent. */
const addressed = ({ title, url }: MessageCapsule["description"]) => (url ? `${title} (${url})` : `the connection “${title}”`);

/** A file as parts of a message: the beginning of a text, an image, or only the name of files that a model can't read. */
function fileParts({ name, mimeType, content }: AttachedFile, most: number, showsPictures: boolean): Part[] {
  const called = JSON.stringify(name);
  if (typeof content === "string") {
    const shown = content
      .slice(0, most)
      .toWellFormed()
      .replaceAll(/<(?=\s*\/?\s*attached_file)/gi, "‹");
    const rest = `\n(Only the first ${most} of ${content.length} characters. readFile with attached and from reads on.)`;
    const text = `<attached_file name=${called}>\n${shown}\n</attached_file>${content.length > most ? rest : ""}`;
    return [{ type: "text", text }];
  }
  if (!/^image\/(png|jpeg|webp|gif)$/.test(mimeType))
    return [
      { type: "text", text: `(Attached: ${called}, ${content.length} bytes. You can’t read it; code in executeCode can.)` },
    ];
  const url = dataAddress(mimeType, content);
  return [
    { type: "text", text: `(Attached: ${called})` },
    ...(showsPictures ? [{ type: "image_url" as const, image_url: { url } }] : []),
  ];
}
