import type { RpcStub } from "capnweb";
import type { ReactNode } from "react";
import type {
  AttachmentReference,
  Gatekeeper,
  MessageCapsule,
  MessageFormat,
  OutputFormat,
  SlashCommandRequest,
} from "../../../server-api/index.ts";
import { type AgentMode, MAX_ATTACHMENTS_PER_MESSAGE } from "../foundation/limits.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import type { SuggestPrompts } from "./suggestion-menu.tsx";

/** A message box holds fewer files than a message could: a person must keep sight of them. */
export const COMPOSER_ATTACHMENTS = Math.min(MAX_ATTACHMENTS_PER_MESSAGE, 10);

export type ComposerProps = {
  /** Makes a connection of the workspace for an account and an address; null when the account may not reach it. */
  createCapsuleGatekeeper: (accountId: string, resourceUrl: string) => PromiseLike<RpcStub<Gatekeeper> | null>;
  /** The workspace that files, commands and connections belong to. Keep it the same function for the same workspace. */
  getOverseer: GetWorkspace;
  /** Sends the message. Tell the person of a failure and reject: everything then stays in the box. */
  onSend: (
    message: string | SlashCommandRequest,
    modelId: string | null,
    capsules: MessageCapsule[] | null,
    attachments: AttachmentReference[] | null,
    formats: MessageFormat[] | null,
  ) => PromiseLike<unknown>;
  selectedModel?: string | null;

  /** The message begins a chat. */
  newChat?: boolean;
  isAgentActive?: boolean;
  /** What the agent is doing, in a few words. */
  runProgress?: string;
  onStop?: () => void;
  /** Why nothing can be written now; it stands in the box. */
  blockedReason?: string;

  /** The menu of modes is there when both are given. */
  agentMode?: AgentMode;
  onAgentModeChange?: (mode: AgentMode) => void;
  showThinkingTraces?: boolean;
  onToggleThinkingTraces?: () => void;
  showUsage?: boolean;
  onToggleUsage?: () => void;

  offerFormats?: boolean;
  onFormatChosen?: (format: OutputFormat) => void;
  suggestPrompts?: SuggestPrompts;
  onDraftChange?: (text: string) => void;

  /** Called before files are taken in, however they come. */
  onFilesAdded?: () => void;
  /** Takes a file in place of the server. */
  stageAttachment?: (file: {
    mimeType: string;
    content: Uint8Array;
    name: string;
  }) => AttachmentReference | PromiseLike<AttachmentReference>;
  /** Answers whether the file was staged, and is now gone. */
  discardAttachment?: (reference: AttachmentReference) => boolean;
  maxAttachments?: number;

  /** What a page's app logged, offered to go into the message. */
  pendingConsoleLogCount?: number;
  consoleLogPreview?: string;
  consoleLogSeverity?: "info" | "warn" | "error";
  /** Gives the text, which is then no longer offered. */
  onConsumeConsoleLogs?: () => string;
  onDiscardConsoleLogs?: () => void;

  /** Each new nonce puts this text there, or none. */
  seedNonce?: number | string;
  seedText?: string;
  /** Stands in front of the text. Another one takes its place, and the person's words stay. */
  seedFormat?: OutputFormat;
  seedFiles?: { files: readonly File[]; nonce: number | string };
  autoFocus?: boolean;
  minRows?: number;
  placeholderText?: string;
  /** Empty for the icon alone. */
  attachLabel?: string;
  rootClassName?: string;
  /** What the host shows at the top of the card. */
  editBanner?: ReactNode;
  draftUpdateBanner?: ReactNode;
  footerStart?: ReactNode;
  footerEnd?: ReactNode;
};
