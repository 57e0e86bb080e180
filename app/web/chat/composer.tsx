/*
 * Renders the chat's message box and turns its draft into a sent message. The draft, the
 * attachments and the sending flag live in `message`, which outlives the component; typing, menus,
 * dictation and console logs write into that draft through the token box or directly. Key presses
 * go through one handler that offers them to the open menus before the send key. Sending finishes
 * a running dictation, composes the draft, awaits the parent's `onSend`, and removes the sent
 * words from the box after that has succeeded.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import type { OutputFormat } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { isSendKeyEvent } from "../foundation/look/preferences.ts";
import { guardPrivateKey } from "../foundation/secrets/private-key-guard.ts";
import { callWithRetry } from "../foundation/session/retry-call.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useVendorBranding } from "../foundation/vendors.ts";
import { ArrowUp, addToast, Button, focusIfLost, focusOnArrival, IconButton, Plug, Square } from "../ui/index.ts";
import { useVoiceInput } from "../voice/use-voice-input.ts";
import { VoiceButtons } from "../voice/voice-buttons.tsx";
import { summarizeAttachments } from "./attachment-tray.ts";
import { composeMessage } from "./compose-message.ts";
import { AgentModeMenu, ChatOptionsMenu } from "./composer-menus.tsx";
import type { ComposerProps } from "./composer-props.ts";
import { ConnectionPicker } from "./connection-picker.tsx";
import { ConsoleLogChip } from "./console-log-chip.tsx";
import { createDictationWriter } from "./insert-dictation.ts";
import { draftWithoutFormat } from "./message-draft.ts";
import { loadSlashCommands, offeredCommands } from "./slash-commands.ts";
import { useSlashCommandMenu } from "./slash-menu.tsx";
import { usePromptSuggestions } from "./suggestion-menu.tsx";
import { TokenMirror, type TokenMirrorHandle } from "./token-mirror.tsx";
import {
  afterSending,
  type Draft,
  insertToken,
  LOGO_SPACER,
  reconcileEdit,
  replaceRange,
  shownTokens,
  snapOutOfToken,
  tokensOf,
  withFormatInFront,
} from "./tokens.ts";
import { useComposerFiles } from "./use-composer-files.tsx";
import { useConnectionPicker } from "./use-connection-picker.ts";
import { hasCommandKey, useTokenBox } from "./use-token-box.ts";

const NewConnectionDialog = lazyComponent(() =>
  import("../connections/new-connection-dialog.tsx").then((module) => module.NewConnectionDialog),
);

/**
 * Defined outside the component, so `useVoiceInput` gets the same function on every render.
 */
const transcribe = (wav: Uint8Array) => callWithRetry((api) => api.transcribeSpeech(wav));

/** Message box of the studio. Passes finished messages to its parent component. */
export function ChatComposer(props: ComposerProps) {
  const { newChat = false, blockedReason = "", agent, consoleLogs, message, getWorkspace, plain = false } = props;
  // Async functions read the latest props from this ref.
  const host = useRef(props);
  // Assigned during rendering, so a `send` that is still awaiting calls the `onSend` of the latest
  // render, not of the one in which it started.
  host.current = props;
  message.modelId = props.modelId ?? null;
  // Undefined without an authenticated session. Transcription, the connection picker and the "Add
  // resource" button are then unavailable, while the text box still works.
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const branding = useVendorBranding(api);
  const disabled = blockedReason !== "";

  const card = useRef<HTMLDivElement>(null);
  const textBox = useRef<HTMLTextAreaElement>(null);
  const mirror = useRef<TokenMirrorHandle>(null);
  useEffect(() => focusOnArrival(textBox.current), []);
  // Restores the focus when the message box is enabled again, for example after a question was answered.
  const wasDisabled = useRef(disabled);
  // The ref holds the value of the previous run, so just the change from disabled to enabled acts.
  // On the first run both values are equal and nothing happens.
  useEffect(() => {
    if (wasDisabled.current && !disabled) focusIfLost(() => textBox.current);
    wasDisabled.current = disabled;
  }, [disabled]);
  // The flag comes from `message` and not from local state, so a box that is mounted again during
  // sending still shows it.
  const { sending } = useSyncExternalStore(message.subscribe, message.get);
  const box = useTokenBox(textBox, mirror, message);
  const { draft, caret } = box;
  const { text } = draft;
  const tokens = useMemo(() => shownTokens(draft), [draft]);
  const [command] = tokensOf(draft, "command");

  const { tray } = message;
  const files = useComposerFiles(tray, textBox, disabled);
  // The draft is measured without the format in front of it: a seeded format with nothing but
  // spaces behind it is no content, unless at least one attachment is ready.
  const hasContent = draftWithoutFormat(message).text.trim() !== "" || summarizeAttachments(files.attachments).ready > 0;
  // Controls the button alone. The send key calls `send` directly, so `send` must check these
  // conditions again.
  const canSend = !sending && !agent && !disabled && !tray.isWorking() && hasContent;

  const slash = useSlashCommandMenu({
    inputValue: text,
    cursorPosition: caret,
    disabled: disabled || plain || command !== undefined,
    anchorRef: card,
    getWorkspace,
    chatExists: !newChat,
    // The typed range from `from` to `to` becomes one command token. Its presence then disables
    // this menu and the suggestions, so a second command can't be picked here.
    onSelect: (choice, from, to) =>
      box.edit((current) => insertToken(current, from, to, `/${choice.name}`, { kind: "command", choice })),
  });
  // No prompt suggestions while the box contains only text from the parent component.
  const [seeded, setSeeded] = useState(text);
  // Remembers the text along with writing it, because suggestions stay closed while the text
  // equals `seeded`. A draft that already exists on mounting counts as seeded too.
  function seed(next: Draft) {
    box.put(next);
    setSeeded(next.text);
  }
  const suggestions = usePromptSuggestions({
    inputValue: text,
    cursorPosition: caret,
    disabled: !newChat || disabled || sending || Boolean(agent) || slash.open || command !== undefined || text === seeded,
    anchorRef: card,
    suggestPrompts: props.suggestPrompts,
    onSelect: (prompt, from, to) => box.edit((current) => replaceRange(current, from, to, prompt)),
  });
  const picker = useConnectionPicker(box, mirror, textBox, host, branding, api !== undefined && !disabled && !plain);

  const [adding, setAdding] = useState(false);

  // One writer per dictation: further text of the same dictation must reach the same writer. The
  // weak keys let a writer go when its dictation object is no longer in use.
  const dictated = useRef(new WeakMap<object, ReturnType<typeof createDictationWriter>>());
  const voice = useVoiceInput(
    (heard, dictation) => {
      const write = dictated.current.get(dictation) ?? createDictationWriter();
      dictated.current.set(dictation, write);
      // Starts from the draft as it is now, not as it was when the dictation began, so that edits
      // made in between are not overwritten by an old copy.
      message.set({ draft: write(message.get().draft, heard) });
    },
    (sentence, again) => {
      // Splits after a full stop that is followed by a space and keeps the stop: "No sound. Check
      // the mic." becomes the title "No sound." and the description "Check the mic.". A message of
      // one sentence without a retry has no description.
      const [title = "", ...more] = sentence.split(/(?<=\.) /);
      const description = [...more, again ? "What you said is kept." : ""].join(" ").trim() || undefined;
      const action = again && { label: "Try again", onClick: again };
      // No timeout: this message has the only button to retry the transcription.
      addToast({ title, description, variant: "error", action }, { timeout: again && 0 });
    },
    api && transcribe,
  );

  // Reads the current state instead of the rendered values, since it can be called by a key press
  // at any time. The early checks leave the draft as it is, and from `beginSending` on, the
  // `finally` block resets the sending flag.
  async function send() {
    if (message.get().sending || disabled) return;
    if (tray.isWorking()) return addToast({ title: "Please wait for attachment uploads to finish", variant: "error" });
    const summary = summarizeAttachments(tray.get());
    // Nothing to send is ignored without a message. An empty text passes if a file is ready.
    if (!draftWithoutFormat(message, box.latest().draft).text.trim() && !summary.ready) return;
    if (agent) return addToast({ title: "The agent is still working", description: "Send your message when it is done." });
    // Must be set before the first `await`: a second press of the send key during the
    // transcription then stops at the first check.
    message.set({ sending: true });
    // This return lies before the `try`, so it has to reset the flag itself.
    if (!(await voice.finish())) return message.set({ sending: false });
    // Reads the draft from `message`: this component may have unmounted during the transcription.
    const { draft: sent } = message.get();
    // Kept for the comparison after sending, because the person may go on writing in the meantime.
    const sentWords = draftWithoutFormat(message, sent);
    // `onSend` may navigate to another page before it resolves.
    const going = tray.beginSending();
    // `carried` goes along with the message. `failed` is left out and reported once the message
    // has been sent.
    const { carried, failed } = going;
    try {
      // The result is either the parts of the message or `refused` with the text for a toast. A
      // refusal returns before `onSend`, so the draft stays in the box.
      const composed = await composeMessage(sent, {
        hasAttachments: carried.length > 0,
        guard: guardPrivateKey,
        loadCommands: plain ? null : async () => offeredCommands(await loadSlashCommands(getWorkspace), !newChat),
      });
      if ("refused" in composed) return addToast({ ...composed.refused, variant: "error" });
      // Read after composing, so a model chosen in the meantime is the one used.
      const { modelId = null, onSend } = host.current;
      // If this rejects, the steps below are skipped: the attachments are not marked as sent and
      // the draft is not cleared.
      await onSend({ ...composed, modelId, attachments: carried });
      going.sent();
      if (failed.length) {
        addToast({
          title: `Sent without ${pluralize(failed.length, "file")} that failed to upload`,
          description: failed.map(({ name, reason }) => `${name || "File"}: ${reason}`).join("; "),
          variant: "info",
        });
      }
      // Another component may show the draft by now, with its own format.
      const rest = afterSending(draftWithoutFormat(message), sentWords);
      // Both drafts were compared without their format. It is put back in front of what remains,
      // so it also applies to the next message.
      box.put(withFormatInFront(rest, undefined, message.format), { gone: true });
    } catch (error) {
      // Shows no toast, because the parent has to report an error of `onSend` itself before it
      // rejects.
      console.error("Failed to send chat message:", error);
    } finally {
      message.set({ sending: false });
      // The focus was on the Send button, which is disabled now, or in a dialog that has closed.
      const focused = document.activeElement;
      // If the person has moved the focus elsewhere on the page while waiting, it stays there.
      if (focused === document.body || card.current?.contains(focused)) focusOnArrival(textBox.current);
    }
  }

  function chooseFormat(format: OutputFormat) {
    host.current.onFormatChosen?.(format);
    box.edit((current) => {
      // The caret can lie beyond the end of a draft that has become shorter: caret 12 in a text of
      // 5 characters gives 5. Moving it out of a token keeps the insertion from splitting that
      // token.
      const from = snapOutOfToken(Math.min(box.latest().caret, current.text.length), shownTokens(current), "nearest");
      return insertToken(current, from, from, LOGO_SPACER + format.output.noun, { kind: "format", format });
    });
  }

  /** Puts the parent's format in front of the draft, in place of the previous one. */
  function seedFormat(draft: Draft, after: OutputFormat | undefined) {
    const before = message.format;
    message.format = after;
    // Compares the draft by identity. Seeded text arrives as a new object and is written even if
    // its words are the same; the current draft is rewritten only if the format's blueprint
    // differs. Without this test, mounting would mark a restored draft as seeded again.
    if (draft !== box.latest().draft || before?.blueprintId !== after?.blueprintId) seed(withFormatInFront(draft, before, after));
  }
  useEffect(() => {
    const given = host.current.seed;
    if (given?.text === undefined) return;
    // The seeded text replaces the whole draft, so it contains no earlier format that `seedFormat`
    // would have to take out.
    message.format = undefined;
    seedFormat({ text: given.text, tokens: [] }, given.format);
    focusOnArrival(textBox.current);
  }, [props.seed?.nonce]);
  // Handles a format that changes without new text. If both change at once, the effect above has
  // already stored the new format and this one finds no difference.
  useEffect(() => seedFormat(box.latest().draft, host.current.seed?.format), [props.seed?.format?.blueprintId]);

  /** The first matching rule handles the key. */
  function handleKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    const { key, shiftKey, altKey } = event;
    // Null for other keys. Both 1 and -1 are truthy, so `step` also serves as the test for an
    // arrow key.
    const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : null;
    const take = (work: () => void) => {
      event.preventDefault();
      event.stopPropagation();
      work();
    };
    // Comes before the menus, so the file dialog can be opened while one of them is showing.
    if (hasCommandKey(event) && !shiftKey && !altKey && key.toLowerCase() === "u") return take(files.chooseFiles);
    if (slash.open) {
      // Does nothing if no choice is selectable, yet Enter is still consumed below. This keeps a
      // half-typed command from being sent while the menu is open. Tab is taken just when there is
      // a choice.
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
          // Null means that there was no inline completion to accept, so the suggestion itself is
          // selected instead.
          const completed = suggestions.acceptInlineCompletion();
          if (completed === null) suggestions.select();
          else box.edit((current) => reconcileEdit(current, completed, completed.length));
        });
      }
      if (step) return take(() => suggestions.navigate(step));
      // Enter picks a suggestion only after the person has moved through the list. Otherwise it
      // falls through and can send the message.
      if (key === "Enter" && !shiftKey && suggestions.navigated) return take(suggestions.select);
    }
    if (picker.open && key === "Escape") return take(picker.dismiss);
    if (box.handleKey(event)) return take(() => {});
    // Stands before the picker's arrow and Tab rules, so the send key sends even while the picker
    // is open.
    if (isSendKeyEvent(event)) return take(() => void send());
    if (picker.open && picker.keys.current?.hasItems()) {
      if (step) return take(() => picker.keys.current?.move(step));
      if (key === "Tab" && !shiftKey) return take(picker.goOn);
    }
  }

  // The slash menu has priority. The ARIA attributes of the text box must describe the list that
  // the keys control.
  const menu = slash.open ? slash : suggestions.open ? suggestions : null;
  // The first non-empty text wins, so a reason for blocking hides the agent's progress, which in
  // turn hides the voice status.
  const placeholder =
    blockedReason ||
    (agent && (agent.progress ? `${agent.progress} — waiting for agent…` : "Waiting for agent…")) ||
    (voice.transcribing && "Writing down what you said…") ||
    (voice.listening && "Listening… click the mic again when you're done") ||
    props.placeholderText ||
    (newChat ? "Start a new conversation…" : "Ask a follow-up…");

  return (
    <div className="relative">
      {consoleLogs && (
        <ConsoleLogChip
          {...consoleLogs}
          onSend={() => {
            // Called once, before the edit, because `take` also withdraws the offer. The empty
            // range at the end of the text appends the logs.
            const logs = consoleLogs.take();
            box.edit((current) => replaceRange(current, current.text.length, current.text.length, `\n\n${logs}`));
          }}
          onDiscard={consoleLogs.discard}
        />
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press beside the text means the text */}
      <div
        ref={card}
        {...files.card}
        onMouseDown={(event) => {
          // Reacts to presses on the card's own surface, not on its children. `preventDefault`
          // keeps the browser from taking the focus away again.
          if (event.target !== event.currentTarget || disabled) return;
          event.preventDefault();
          textBox.current?.focus();
        }}
      >
        {props.banner}
        <p role="status" className="sr-only">
          {slash.status ||
            suggestions.status ||
            (command && `Slash command /${command.choice.name} from ${command.choice.providerLabel} is ready to send`)}
        </p>
        <div className="composer-text">
          <TokenMirror
            ref={mirror}
            // Without tokens, suggestions and picker, the mirror needs no text. This avoids a second layout of long drafts.
            text={tokens.length || suggestions.ghost || picker.open ? text : ""}
            tokens={tokens}
            branding={branding}
            disabled={disabled}
            ghost={/\s$/.test(text) ? suggestions.ghost.trimStart() : suggestions.ghost}
          />
          <textarea
            ref={textBox}
            dir="auto"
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
            style={{ "--least": 2, "--most": newChat ? 10 : 4 } as React.CSSProperties}
            onKeyDown={handleKeyDown}
            onPaste={files.paste}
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
        {files.list}
        <footer className="composer-footer">
          {props.mode && <AgentModeMenu mode={props.mode.value} onChange={props.mode.change} />}
          <ChatOptionsMenu
            disabled={disabled}
            thinking={props.thinking}
            usage={props.usage}
            onChooseFormat={chooseFormat}
            onChooseFiles={files.chooseFiles}
            onChooseFolder={files.chooseFolder}
          />
          {api && !plain && (
            <IconButton label="Add resource" disabled={disabled} onClick={() => setAdding(true)}>
              <Plug />
            </IconButton>
          )}
          {props.footerStart}
          <span className="flex-1" />
          {props.footerEnd}
          <VoiceButtons
            voice={voice}
            disabled={disabled}
            onStart={voice.start}
            onStop={() => {
              voice.stop();
              textBox.current?.focus();
            }}
            onStartLive={
              props.onStartLive &&
              (() => {
                // Dictation is told to stop before the live conversation starts, as both listen to
                // the person.
                voice.stop();
                props.onStartLive?.();
              })
            }
          />
          {agent?.isStopping ? (
            <Button variant="primary" className="rounded-full" busy>
              Stopping…
            </Button>
          ) : agent?.stop ? (
            <IconButton
              label="Stop agent"
              tone="primary"
              className="rounded-full"
              onClick={() => {
                // This button is replaced once the parent reports `isStopping`, so the focus moves
                // to the text before it can get lost.
                agent.stop?.();
                textBox.current?.focus();
              }}
            >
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
        {files.inputs}
      </div>
      {adding && api && (
        <NewConnectionDialog
          getWorkspace={getWorkspace}
          onCreated={picker.mention}
          onClose={() => {
            setAdding(false);
            // Waits until the dialog has unmounted, because it traps the focus.
            setTimeout(() => textBox.current?.focus());
          }}
        />
      )}
      {slash.popup}
      {suggestions.popup}
    </div>
  );
}
