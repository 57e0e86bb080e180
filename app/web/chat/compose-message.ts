import type { MessageCapsule, MessageFormat, SlashCommand, SlashCommandRequest } from "../../../server-api/index.ts";
import { formatMentionPositions } from "../foundation/output-formats.ts";
import type { KeyGuardAnswer } from "../foundation/secrets/private-key-guard.ts";
import type { Toast } from "../ui/index.ts";
import { exactSlashMatches } from "./slash-commands.ts";
import { type Draft, findSlashToken, LOGO_SPACER, replaceRange, type SlashWord, tokensOf } from "./tokens.ts";

/** A message in the server's format. Positions are offsets in its text, or in the command's arguments. */
export type ComposedMessage = {
  message: string | SlashCommandRequest;
  capsules: MessageCapsule[] | null;
  formats: MessageFormat[] | null;
};
type Collaborators = {
  hasAttachments: boolean;
  /** Replaces private keys in the text, or refuses the message. */
  guard: (text: string) => Promise<KeyGuardAnswer>;
  /** Loads the available commands. Null if commands aren't supported: a leading "/" is then normal text. */
  loadCommands: (() => Promise<readonly SlashCommand[]>) | null;
};
type Refused = { refused: Pick<Toast, "title" | "description"> };

const notSent = (title: string, description?: string): Refused => ({ refused: { title, description } });
const leadingSpace = (text: string) => text.length - text.trimStart().length;

/** Converts a draft into a message. Returns an error message if it can't be sent. */
export async function composeMessage(draft: Draft, collaborators: Collaborators): Promise<ComposedMessage | Refused> {
  const guarded = await collaborators.guard(draft.text);
  if (!guarded.ok) return notSent("The message was not sent", guarded.error);
  let current: Draft = { ...draft, tokens: draft.tokens.filter(({ kind }) => kind !== "place") };
  if (guarded.text !== current.text) {
    if (current.tokens.length) {
      return notSent(
        "The message was not sent",
        "It holds a private key, which is replaced before sending. Take out the @ mentions, formats and slash command, or send them in another message.",
      );
    }
    current = { text: guarded.text, tokens: [] };
  }

  current = withoutLooseSpacers(current);

  const formats = tokensOf(current, "format").map(({ format }) => format.output);
  // From last to first, so that earlier positions stay valid.
  for (const { start, length, format } of tokensOf(current, "format").reverse()) {
    current = replaceRange(current, start, start + length, format.output.noun).draft;
  }

  let request: Omit<SlashCommandRequest, "args"> | null = null;
  const [command] = tokensOf(current, "command");
  const typed = current.text.startsWith("/") ? findSlashToken(current.text, 1) : null;
  if (command) {
    const { args, commandPosition } = splitSlashCommand(current.text, command);
    request = { id: command.choice.selection, ...(commandPosition && { commandPosition }) };
    current = { text: args, tokens: tokensOf(current, "capsule") };
  } else if (!collaborators.loadCommands) {
    // Commands aren't supported, so the text is sent unchanged.
  } else if (current.text.startsWith("//")) {
    current = replaceRange(current, 0, 1, "").draft;
  } else if (typed) {
    const found = await findTypedCommand(typed, collaborators.loadCommands);
    if ("refused" in found) return found;
    request = { id: found.command.selection };
    current = { text: found.args, tokens: tokensOf(current, "capsule") };
  }
  const capsuleTokens = tokensOf(current, "capsule");
  if (request && (capsuleTokens.length || collaborators.hasAttachments)) {
    return notSent("Slash commands cannot include resources or attachments");
  }

  const capsules: MessageCapsule[] = [];
  let { text } = current;
  let moved = 0;
  for (const [index, { start, length, gatekeeperId, description, vendorId }] of capsuleTokens.entries()) {
    const placeholder = `[${index}]`;
    const position = start + moved;
    text = text.slice(0, position) + placeholder + text.slice(position + length);
    moved += placeholder.length - length;
    capsules.push({ position, length: placeholder.length, gatekeeperId, description, ...(vendorId && { vendorId }) });
  }
  const dropped = leadingSpace(text);
  for (const capsule of capsules) capsule.position -= dropped;
  text = text.trim();
  const mentions = formatMentionPositions(text, formats);
  return {
    message: request ? { ...request, args: text } : text,
    capsules: capsules.length ? capsules : null,
    formats: mentions.length ? mentions : null,
  };
}

/** Removes placeholder characters for logos that no longer belong to a token, for example after copying a token as text. */
function withoutLooseSpacers(draft: Draft): Draft {
  let current = draft;
  for (let at = draft.text.lastIndexOf(LOGO_SPACER); at >= 0; at = at ? draft.text.lastIndexOf(LOGO_SPACER, at - 1) : -1) {
    if (!draft.tokens.some(({ start }) => start === at)) current = replaceRange(current, at, at + LOGO_SPACER.length, "").draft;
  }
  return current;
}

async function findTypedCommand(word: SlashWord, loadCommands: NonNullable<Collaborators["loadCommands"]>) {
  let commands: readonly SlashCommand[];
  try {
    commands = await loadCommands();
  } catch (error) {
    console.error("Failed to resolve slash command:", error);
    return notSent("Couldn't load slash commands");
  }
  const [command, ...others] = exactSlashMatches(commands, word.query);
  if (!command || others.length) return notSent("Choose a slash command");
  return { command, args: word.tail };
}

/** Returns the text around the command, and the command's position in this text. */
export function splitSlashCommand(text: string, command: { start: number; length: number }) {
  const before = text.slice(0, command.start);
  let after = text.slice(command.start + command.length);
  if (/\s$/.test(before) && /^\s/.test(after)) after = after.slice(1);
  const args = (before + after).trim();
  const position = before.length - leadingSpace(before + after);
  return { args, commandPosition: Math.min(Math.max(0, position), args.length) };
}
