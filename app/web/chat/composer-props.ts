import type { RpcStub } from "capnweb";
import type { ReactNode } from "react";
import type { Gatekeeper, MessageCapsule, MessageFormat, OutputFormat, SlashCommandRequest } from "../../../server-api/index.ts";
import type { AgentMode } from "../foundation/limits.ts";
import type { Carried, Destination } from "./attachment-tray.ts";
import type { MessageDraft } from "./message-draft.ts";
import type { GetWorkspace } from "./slash-commands.ts";
import type { SuggestPrompts } from "./suggestion-menu.tsx";

/** A finished message. */
export type Outgoing = {
  message: string | SlashCommandRequest;
  modelId: string | null;
  capsules: MessageCapsule[] | null;
  formats: MessageFormat[] | null;
  attachments: readonly Carried[];
};

/** The workspace that commands and connections belong to. */
export type ComposerWorkspace = {
  /** Keep it the same function for the same workspace. */
  get: GetWorkspace;
  /** Makes a connection of the workspace for an account and an address; null when the account may not reach it. */
  connect: (accountId: string, resourceUrl: string) => PromiseLike<RpcStub<Gatekeeper> | null>;
};

type Shown = { shown: boolean; toggle: () => void };

export type ComposerProps = {
  workspace: ComposerWorkspace;
  /** The message takes words and files alone: no command and no connection is offered. */
  plain?: boolean;
  /** A message that outlives this box; without one the box begins its own. */
  message?: MessageDraft;
  /** Where files go. Keep it the same object for the same place: the files in the box move to a new one. */
  destination: Destination;
  /** Sends the message. Tell the person of a failure and reject: everything then stays in the box. */
  onSend: (message: Outgoing) => PromiseLike<unknown>;
  modelId?: string | null;
  /** The message begins a chat. */
  newChat?: boolean;
  /** Why nothing can be written now; it stands in the box. */
  blockedReason?: string;

  /** The chat's agent, while it works: what it does in a few words, and how to stop it. */
  agent?: { progress?: string; stop?: () => void } | null;
  /** How much the agent may do by itself, as a menu. */
  mode?: { value: AgentMode; change: (mode: AgentMode) => void };
  /** How the chat is shown, as entries of the options menu. */
  thinking?: Shown;
  usage?: Shown;

  /** Kinds of output are offered, and one was chosen. */
  onFormatChosen?: (format: OutputFormat) => void;
  suggestPrompts?: SuggestPrompts;
  onDraftChange?: (text: string) => void;

  /** What a page's app logged, offered to go into the message. `take` gives the text, which is then no longer offered. */
  consoleLogs?: {
    count: number;
    preview: string;
    severity: "info" | "warn" | "error";
    take: () => string;
    discard: () => void;
  } | null;

  /** Each new nonce puts this text there; without one the words stay. The format stands in front of it: another one takes its place, and the person's words stay. */
  seed?: { nonce: number | string; text?: string; format?: OutputFormat };
  /** Each new nonce attaches the files. */
  files?: { nonce: number | string; files: readonly File[] };

  /** The person wants to talk with the agent; offered where the browser can do it. */
  onStartLive?: () => void;

  autoFocus?: boolean;
  minRows?: number;
  placeholder?: string;
  /** Empty for the icon alone. */
  attachLabel?: string;
  className?: string;
  /** What the host shows at the top of the card, and on both sides of its foot. */
  banner?: ReactNode;
  footerStart?: ReactNode;
  footerEnd?: ReactNode;
};
