import type { RpcStub } from "capnweb";
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import type {
  AttachmentReference,
  Gatekeeper,
  MessageCapsule,
  MessageFormat,
  OutputFormat,
  SlashCommandRequest,
} from "../../../server-api/index.ts";
import { type AgentMode, DEFAULT_AGENT_MODE, MAX_ATTACHMENTS_PER_MESSAGE } from "../foundation/limits.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session-context.tsx";
import { useVendorBranding } from "../foundation/vendor-branding.ts";
import { isSendKeyEvent } from "../studio/preferences.ts";
import { ArrowUp, addToast, Button, IconButton, Plug, Square, Tooltip, X } from "../ui/index.ts";
import { AttachmentList } from "./attachment-list.tsx";
import { createAttachmentTray, summarizeAttachments, type UploadedFile } from "./attachment-tray.ts";
import { composeMessage } from "./compose-message.ts";
import { AgentModeMenu, ChatOptionsMenu } from "./composer-menus.tsx";
import { ConnectionPicker } from "./connection-picker.tsx";
import { readDropped } from "./dropped-files.ts";
import { FileInput, useDropZone } from "./file-chooser.tsx";
import { filesFromClipboard } from "./prepare-attachment.ts";
import { guardPrivateKey } from "./private-keys.ts";
import { type GetWorkspace, loadSlashCommands, offeredCommands } from "./slash-commands.ts";
import { useSlashCommandMenu } from "./slash-menu.tsx";
import { type SuggestPrompts, usePromptSuggestions } from "./suggestion-menu.tsx";
import { TokenMirror, type TokenMirrorHandle } from "./token-mirror.tsx";
import { afterSending, insertToken, LOGO_SPACER, replaceRange, shownTokens, snapOutOfToken, tokensOf } from "./tokens.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";
import { useConnectionPicker } from "./use-connection-picker.ts";
import { hasCommandKey, useTokenBox } from "./use-token-box.ts";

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

  /** Each new nonce puts this text there, or none, and the format in front of it. */
  seedNonce?: number | string;
  seedText?: string;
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

const LOG_WORDS = { error: "error", warn: "warning", info: "log" };
const LOG_COLORS = { error: "bg-bad", warn: "bg-warn", info: "bg-live" };

/** The studio's message box. It hands a finished message to its host, which knows where it goes. */
export function ChatComposer(props: ComposerProps) {
  const {
    getOverseer,
    newChat = false,
    isAgentActive = false,
    blockedReason = "",
    maxAttachments = COMPOSER_ATTACHMENTS,
    pendingConsoleLogCount = 0,
    consoleLogSeverity = "info",
  } = props;
  // What runs for a while asks the host as it is then.
  const host = useRef(props);
  host.current = props;
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const branding = useVendorBranding(api);
  const disabled = blockedReason !== "";

  const card = useRef<HTMLDivElement>(null);
  const textBox = useRef<HTMLTextAreaElement>(null);
  const mirror = useRef<TokenMirrorHandle>(null);
  const box = useTokenBox(textBox, mirror);
  const { draft, caret } = box;
  const { text } = draft;
  const tokens = useMemo(() => shownTokens(draft), [draft]);
  const [command] = tokensOf(draft, "command");

  const tray = useTray(host);
  const attachments = useSyncExternalStore(tray.subscribe, tray.get);
  const files = summarizeAttachments(attachments);
  const addFiles = (list: readonly File[]) => {
    if (!list.length || disabled) return;
    host.current.onFilesAdded?.();
    textBox.current?.focus();
    void tray.addFiles(list);
  };
  const addFolder = (list: readonly File[]) => {
    if (disabled) return;
    host.current.onFilesAdded?.();
    textBox.current?.focus();
    tray.addFolder(list);
  };
  const fileChooser = useRef<HTMLInputElement>(null);
  const folderChooser = useRef<HTMLInputElement>(null);

  const [sending, setSending] = useState(false);
  const isSending = useRef(false);
  const canSend = !sending && !isAgentActive && !disabled && !tray.isWorking() && (text.trim() !== "" || files.ready > 0);

  const slash = useSlashCommandMenu({
    inputValue: text,
    cursorPosition: caret,
    disabled: disabled || command !== undefined,
    anchorRef: card,
    getWorkspace: getOverseer,
    chatExists: !newChat,
    onSelect: (choice, from, to) =>
      box.edit((current) => insertToken(current, from, to, `/${choice.name}`, { kind: "command", choice })),
  });
  const suggestions = usePromptSuggestions({
    inputValue: text,
    cursorPosition: caret,
    disabled: !newChat || disabled || sending || isAgentActive || slash.open || command !== undefined,
    anchorRef: card,
    suggestPrompts: props.suggestPrompts,
    onSelect: (prompt, from, to) => box.edit((current) => replaceRange(current, from, to, prompt)),
  });
  const picker = useConnectionPicker(box, mirror, textBox, host, api !== undefined && !disabled);

  async function send() {
    if (isSending.current || disabled || isAgentActive) return;
    const { draft: sent } = box.latest();
    const summary = summarizeAttachments(tray.get());
    if (!sent.text.trim() && !summary.ready) return;
    if (tray.isWorking()) return addToast({ title: "Please wait for attachment uploads to finish", variant: "error" });
    isSending.current = true;
    setSending(true);
    // The host may lead the person to another page before its answer is here.
    const going = tray.beginSending();
    const { references, failed } = going;
    try {
      const composed = await composeMessage(sent, {
        hasAttachments: references.length > 0,
        guard: guardPrivateKey,
        loadCommands: async () => offeredCommands(await loadSlashCommands(getOverseer), !newChat),
      });
      if ("refused" in composed) {
        going.notSent();
        return addToast({ ...composed.refused, variant: "error" });
      }
      const { message, capsules, formats } = composed;
      await host.current.onSend(
        message,
        host.current.selectedModel ?? null,
        capsules,
        references.length ? references : null,
        formats,
      );
      going.sent();
      if (failed.length) {
        addToast({
          title: `Sent without ${failed.length === 1 ? "1 file" : `${failed.length} files`} that failed to upload`,
          description: failed.map(({ name, reason }) => `${name || "File"}: ${reason}`).join("; "),
          variant: "info",
        });
      }
      box.reset(afterSending(box.latest().draft, sent));
    } catch (error) {
      console.error("Failed to send chat message:", error);
      going.notSent();
    } finally {
      isSending.current = false;
      setSending(false);
    }
  }

  function chooseFormat(format: OutputFormat, at?: number) {
    host.current.onFormatChosen?.(format);
    box.edit((current) => {
      const from = snapOutOfToken(Math.min(at ?? box.latest().caret, current.text.length), shownTokens(current), "nearest");
      return insertToken(current, from, from, LOGO_SPACER + format.output.noun, { kind: "format", format });
    });
  }

  const seedNow = useRef({ chooseFormat, addFiles });
  seedNow.current = { chooseFormat, addFiles };
  useEffect(() => {
    const { seedNonce, seedText = "", seedFormat } = host.current;
    if (seedNonce === undefined) return;
    box.reset({ text: seedText, tokens: [] });
    if (seedFormat) seedNow.current.chooseFormat(seedFormat, 0);
    textBox.current?.focus();
  }, [props.seedNonce]);
  useEffect(() => {
    seedNow.current.addFiles(host.current.seedFiles?.files ?? []);
  }, [props.seedFiles?.nonce]);
  useEffect(() => {
    host.current.onDraftChange?.(text.replaceAll(LOGO_SPACER, ""));
  }, [text]);

  /** The first rule that applies takes the key. */
  function handleKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    const { key, shiftKey, altKey } = event;
    // An input method reads these keys itself.
    if (event.nativeEvent.isComposing) return;
    const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : null;
    const take = (work: () => void) => {
      event.preventDefault();
      event.stopPropagation();
      work();
    };
    if (hasCommandKey(event) && !shiftKey && !altKey && key.toLowerCase() === "u")
      return take(() => fileChooser.current?.click());
    if (slash.open) {
      const choose = () => slash.selectable && slash.activeChoice && slash.select(slash.activeChoice);
      if (key === "Escape") return take(slash.dismiss);
      if (key === "Enter" && !shiftKey) return take(choose);
      if (key === "Tab" && slash.selectable && slash.activeChoice) return take(choose);
      if (step && slash.selectable && slash.choices.length) return take(() => slash.move(step));
    }
    if (suggestions.open) {
      if (key === "Escape") return take(suggestions.dismiss);
      if (key === "Tab" && !shiftKey) {
        return take(() => {
          const completed = suggestions.acceptInlineCompletion();
          if (completed === null) suggestions.select();
          else box.edit(({ text: before }) => replaceRange(box.latest().draft, 0, before.length, completed));
        });
      }
      if (step) return take(() => suggestions.navigate(step));
      if (key === "Enter" && !shiftKey && suggestions.navigated) return take(suggestions.select);
    }
    if (box.handleKey(event)) return take(() => {});
    if (isSendKeyEvent(event)) return take(() => void send());
    if (picker.open && picker.keys.current?.hasItems()) {
      if (step) return take(() => picker.keys.current?.move(step));
      if (key === "Tab" && !shiftKey) return take(picker.goOn);
    }
  }

  function handlePaste(event: ClipboardEvent) {
    const pasted = filesFromClipboard(event.clipboardData);
    if (!pasted.length) return;
    event.preventDefault();
    addFiles(pasted);
  }

  const drop = useDropZone(attachments.length < maxAttachments && !disabled, async (transfer) => {
    const dropped = await readDropped(transfer);
    addFiles(dropped.files);
    for (const folder of dropped.folders) addFolder(folder);
  });

  const menu = slash.open ? slash : suggestions.open ? suggestions : null;
  const placeholder =
    blockedReason ||
    (isAgentActive && (props.runProgress ? `${props.runProgress} — waiting for agent…` : "Waiting for agent…")) ||
    props.placeholderText ||
    (newChat ? "Start a new conversation…" : "Ask a follow-up…");

  return (
    <div className={`relative ${props.rootClassName ?? ""}`}>
      {pendingConsoleLogCount > 0 && (
        <div className="absolute bottom-full left-3 mb-2 flex items-center rounded-pill border border-line bg-raised shadow-float">
          <Tooltip label={<pre className="max-h-60 overflow-hidden whitespace-pre-wrap">{props.consoleLogPreview}</pre>}>
            <Button
              variant="quiet"
              size="small"
              onClick={() => {
                const logs = props.onConsumeConsoleLogs?.() ?? "";
                box.edit((current) => replaceRange(current, current.text.length, current.text.length, `\n\n${logs}`));
              }}
            >
              <span className={`size-1.5 rounded-full ${LOG_COLORS[consoleLogSeverity]}`} />
              Send {pendingConsoleLogCount} captured {LOG_WORDS[consoleLogSeverity]}
              {pendingConsoleLogCount === 1 ? "" : "s"} to chat
            </Button>
          </Tooltip>
          <IconButton label="Discard captured logs" size="small" onClick={props.onDiscardConsoleLogs}>
            <X />
          </IconButton>
        </div>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press beside the text means the text */}
      <div
        ref={card}
        className="composer-card"
        data-disabled={disabled ? "" : undefined}
        onMouseDown={(event) => {
          if (event.target !== event.currentTarget || disabled) return;
          event.preventDefault();
          textBox.current?.focus();
        }}
        {...drop.handlers}
      >
        {props.editBanner}
        {props.draftUpdateBanner}
        <p role="status" className="sr-only">
          {slash.status ||
            suggestions.status ||
            (command && `Slash command /${command.choice.name} from ${command.choice.providerLabel} is ready to send`)}
        </p>
        <div className="composer-text">
          <TokenMirror
            ref={mirror}
            // Laying a long text out twice takes time: only where something is drawn or measured.
            text={tokens.length || suggestions.ghost || picker.open ? text : ""}
            tokens={tokens}
            branding={branding}
            disabled={disabled}
            ghost={/\s$/.test(text) ? suggestions.ghost.trimStart() : suggestions.ghost}
          />
          <textarea
            ref={textBox}
            {...box.boxProps}
            role="combobox"
            aria-label="Message"
            aria-autocomplete="list"
            aria-haspopup="listbox"
            aria-expanded={menu !== null}
            aria-controls={menu?.listboxId}
            aria-activedescendant={menu?.activeDescendant}
            placeholder={placeholder}
            disabled={disabled}
            autoFocus={props.autoFocus}
            style={{ "--least": props.minRows ?? 2, "--most": newChat ? 10 : 4 } as React.CSSProperties}
            onKeyDown={handleKeyDown}
            onPaste={handlePaste}
          />
          {picker.open && api && (
            <ConnectionPicker
              api={api}
              url={picker.url}
              bottom={picker.bottom}
              busy={picker.busy}
              keys={picker.keys}
              onChoose={picker.choose}
              onRefine={picker.refine}
            />
          )}
        </div>
        <AttachmentList
          attachments={attachments}
          onRetry={tray.retry}
          onRemove={(ids) => {
            tray.remove(ids);
            textBox.current?.focus();
          }}
        />
        <footer className="composer-footer">
          {props.agentMode && props.onAgentModeChange && (
            <AgentModeMenu mode={props.agentMode ?? DEFAULT_AGENT_MODE} onChange={props.onAgentModeChange} />
          )}
          <ChatOptionsMenu
            offerFormats={props.offerFormats ?? false}
            disabled={disabled}
            showThinkingTraces={props.showThinkingTraces ?? true}
            onToggleThinkingTraces={props.onToggleThinkingTraces}
            showUsage={props.showUsage ?? false}
            onToggleUsage={props.onToggleUsage}
            onChooseFormat={chooseFormat}
            onChooseFiles={() => fileChooser.current?.click()}
            onChooseFolder={() => folderChooser.current?.click()}
          />
          {api && <AddResource label={props.attachLabel ?? "Add resource"} disabled={disabled} onClick={picker.begin} />}
          {props.footerStart}
          <span className="flex-1" />
          {props.footerEnd}
          {isAgentActive && props.onStop ? (
            <IconButton label="Stop agent" tone="primary" className="rounded-full" onClick={props.onStop}>
              <Square className="size-3.5" fill="currentColor" />
            </IconButton>
          ) : (
            <IconButton
              label="Send message"
              tone="primary"
              className="rounded-full"
              disabled={!canSend && !sending}
              busy={sending}
              onClick={() => void send()}
            >
              <ArrowUp />
            </IconButton>
          )}
        </footer>
        {drop.over && (
          <div className="composer-drop" data-full={attachments.length >= maxAttachments ? "" : undefined}>
            {attachments.length < maxAttachments
              ? "Drop files to attach"
              : `Messages are limited to ${maxAttachments} attachments`}
          </div>
        )}
      </div>
      <FileInput inputRef={fileChooser} onFiles={addFiles} />
      <FileInput inputRef={folderChooser} folder onFiles={addFolder} />
      {slash.popup}
      {suggestions.popup}
    </div>
  );
}

function AddResource({ label, disabled, onClick }: { label: string; disabled: boolean; onClick: () => void }) {
  if (!label) {
    return (
      <IconButton label="Add resource" disabled={disabled} onClick={onClick}>
        <Plug />
      </IconButton>
    );
  }
  return (
    <Button variant="quiet" className="px-2.5" disabled={disabled} onClick={onClick}>
      <Plug />
      {label}
    </Button>
  );
}

/** The box's files, which live and end with it. */
function useTray(host: React.RefObject<ComposerProps>) {
  const [tray] = useState(() =>
    createAttachmentTray({
      maxAttachments: () => host.current.maxAttachments ?? COMPOSER_ATTACHMENTS,
      notify: addToast,
      async upload(file): Promise<UploadedFile> {
        const { stageAttachment, getOverseer, selectedModel } = host.current;
        const staged = stageAttachment
          ? { ref: await stageAttachment(file), discard: () => {} }
          : await uploadToWorkspace(getOverseer, file, selectedModel ?? null);
        return {
          ref: staged.ref,
          discard: () => host.current.discardAttachment?.(staged.ref) || staged.discard(),
        };
      },
    }),
  );
  useEffect(() => {
    tray.open();
    return tray.close;
  }, [tray]);
  return tray;
}
