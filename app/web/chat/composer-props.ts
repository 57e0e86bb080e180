import type { ReactNode } from "react";
import type { MessageCapsule, MessageFormat, OutputFormat, SlashCommandRequest } from "../../../server-api/index.ts";
import type { AgentMode } from "../foundation/limits.ts";
import type { PreparedAttachment } from "./attachment-tray.ts";
import type { MessageDraft } from "./message-draft.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import type { SuggestPrompts } from "./suggestion-menu.tsx";

/** A message that is ready to be sent. */
export type Outgoing = {
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  formats: MessageFormat[] | null;
  attachments: readonly PreparedAttachment[];
};

type Shown = { shown: boolean; toggle: () => void };

export type ComposerProps = {
  /** The workspace whose commands and connections are available. */
  getWorkspace: GetWorkspace;
  /** Only text and files: commands and connections are disabled. */
  plain?: boolean;
  /** Outlives this component. */
  message: MessageDraft;
  /** Sends the message. On an error, show it and reject: the draft then stays in the box. */
  onSend: (message: Outgoing) => PromiseLike<unknown>;
  modelId?: string | null;
  /** The message starts a new chat. */
  newChat?: boolean;
  /** Why the message box is disabled. Shown as its placeholder. */
  blockedReason?: string;

  /** Set while the chat's agent is working. `progress` describes its current step. */
  agent?: { progress?: string; stop?: () => void; isStopping?: boolean } | null;
  /** Shows a menu for the agent mode. */
  mode?: { value: AgentMode; change: (mode: AgentMode) => void };
  /** Display options of the chat, shown in the options menu. */
  thinking?: Shown;
  usage?: Shown;

  /** Called when an output format was chosen. */
  onFormatChosen?: (format: OutputFormat) => void;
  suggestPrompts?: SuggestPrompts;

  /** Console output of an app, offered as an addition to the message. `take` returns the text and removes the offer. */
  consoleLogs?: {
    count: number;
    preview: string;
    severity: "info" | "warn" | "error";
    take: () => string;
    discard: () => void;
  } | null;

  /**
   * A new `nonce` replaces the draft with `text`. Without `text`, the draft stays. `format` is shown in front of the draft and replaces the
   * previous format.
   */
  seed?: { nonce: number | string; text?: string; format?: OutputFormat };

  /** Starts a voice conversation with the agent. The button is shown only if the browser supports it. */
  onStartLive?: () => void;

  placeholderText?: string;
  /** Content of the parent component: at the top of the card, and on both sides of its footer. */
  banner?: ReactNode;
  footerStart?: ReactNode;
  footerEnd?: ReactNode;
};
