/** Limits and defaults that several pages share. */

/** In UTF-16 code units, like the server's limit. */
export const MESSAGE_MAX_LENGTH = 200_000;
/** Returns the error message for a message that is too long, or null. */
export function messageTooLongError(text: string): string | null {
  if (text.length <= MESSAGE_MAX_LENGTH) return null;
  const count = (value: number) => value.toLocaleString("en-US");
  return `This message is too long to send: ${count(text.length)} characters, and the limit is ${count(MESSAGE_MAX_LENGTH)}. Attach the long text as a file instead (paste it into a .txt or .md file), or split it into shorter messages.`;
}

const MIB = 1024 * 1024;
/** Limits of messages for the cloud. The server allows more files; fewer keep the list readable. */
export const MAX_ATTACHMENTS_PER_MESSAGE = 10;
export const MAX_ATTACHMENT_BYTES = 50 * MIB;
export const MAX_ATTACHMENTS_TOTAL_BYTES = 50 * MIB;
/** Maximum size of an image before it is scaled down for sending. */
export const MAX_IMAGE_SOURCE_BYTES = 50 * MIB;

export const AGENT_MODES = ["chat", "build", "agent"] as const;
export type AgentMode = (typeof AGENT_MODES)[number];
export const DEFAULT_AGENT_MODE: AgentMode = "build";
export const isAgentMode = (value: unknown): value is AgentMode => AGENT_MODES.includes(value as AgentMode);

export const DEFAULT_SITE_NAME = "Velmo";
export const siteNameOrDefault = (name: string | null | undefined) => name?.trim() || DEFAULT_SITE_NAME;

export const DEFAULT_BANNER_TONE = "info";
