/*
 * Renders the message box of a local task on top of a draft that is kept outside React in `box`,
 * together with the attachment tray. Typing, long pastes and prompts that arrive through a window
 * event all change that one draft, and the form and the send key both go through the same `send`.
 * Sending starts in the tray, passes the text through two checks for secrets, and then waits for
 * `onSend`. After success, the attachments are marked as sent and the sent text is cut from the
 * draft; a refusal or an error leaves the draft alone.
 */
import { type ClipboardEvent, type FormEvent, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { type PreparedAttachment, summarizeAttachments } from "../../chat/attachment-tray.ts";
import type { ComposerState } from "../../chat/composer-state.ts";
import type { Copying } from "../../chat/copy-attachments.ts";
import { CopyProgress, useCopyProgress } from "../../chat/copy-progress.tsx";
import { RestoreFocus } from "../../chat/restore-focus.tsx";
import { useComposerFiles } from "../../chat/use-composer-files.tsx";
import { isSendKeyEvent } from "../../foundation/look/preferences.ts";
import { confirmPasswordInMessage } from "../../foundation/secrets/password-in-message.ts";
import { guardPrivateKey } from "../../foundation/secrets/private-key-guard.ts";
import { useDoubleClickGuard } from "../../foundation/use-double-click-guard.ts";
import {
  ArrowUp,
  Button,
  FileUp,
  FolderPlus,
  focusOnArrival,
  IconButton,
  Info,
  Menu,
  MenuItem,
  Paperclip,
  Square,
} from "../../ui/index.ts";
import { INSERT_PROMPT_EVENT } from "../insert-prompt.ts";

type Props = {
  /** Draft and attachments. */
  box: ComposerState;
  disabled: boolean;
  /** The agent is working. A message sent now is read after its current step. */
  busy: boolean;
  /** Rejects if the message wasn't sent. The draft then stays. */
  onSend: (text: string, attachments: readonly PreparedAttachment[], copying: Copying) => Promise<unknown>;
  onStop: () => void;
};

/**
 * Length in UTF-16 units above which `paste` inserts the text itself. A paste of exactly 8,000 is
 * still left to the browser.
 */
const MUCH_TEXT = 8_000;

/** Removes the sent text from the draft. Text that was typed during the request stays. */
export const draftAfterSending = (draft: string, sent: string) =>
  draft.startsWith(sent) ? draft.slice(sent.length).trimStart() : draft;

/** Message box of a local task. */
export function TaskComposer({ box, disabled, busy, onSend, onStop }: Props) {
  // Subscribes to the store, so that changes made outside this component, such as a restored draft
  // or a new notice, are rendered too.
  const { draft, notice } = useSyncExternalStore(box.subscribe, box.get);
  const { tray } = box;
  // Blocks a second message until the first has settled. It doesn't make the text area read-only,
  // so the draft can change during the request.
  const [sending, setSending] = useState(false);
  const copying = useCopyProgress();
  const textBox = useRef<HTMLTextAreaElement>(null);
  const files = useComposerFiles(tray, textBox, disabled);

  const { preparing, ready } = summarizeAttachments(files.attachments);
  // Ready attachments are enough without text, but a draft of spaces alone isn't. While files are
  // being prepared, even a written message has to wait.
  const canSend = !disabled && !sending && !preparing && (draft.trim() !== "" || ready > 0);

  // Focuses the message box when the task opens.
  useEffect(() => focusOnArrival(textBox.current), []);
  useEffect(() => {
    const insert = (event: Event) => {
      // An event on `window` can carry any detail, so everything except a non-empty string is
      // ignored.
      const text: unknown = (event as CustomEvent).detail?.text;
      if (typeof text !== "string" || !text) return;
      box.insert(text);
      requestAnimationFrame(() => textBox.current?.focus());
    };
    window.addEventListener(INSERT_PROMPT_EVENT, insert);
    return () => window.removeEventListener(INSERT_PROMPT_EVENT, insert);
  }, [box]);

  // The send key calls this without going through the disabled Send button, so `canSend` has to be
  // checked again inside.
  const send = useDoubleClickGuard(async () => {
    if (!canSend) return;
    setSending(true);
    // Runs before the first `await`, at the moment of the press, and not after the checks below,
    // which can stay open as dialogs.
    const going = tray.beginSending();
    try {
      const guarded = await guardPrivateKey(draft.trim());
      // Both early returns skip `going.sent()` and the change of the draft, but still run
      // `finally`, which ends `sending`.
      if (!guarded.ok) return window.alert(guarded.error);
      if (!confirmPasswordInMessage(guarded.text)) return;
      await onSend(guarded.text, going.carried, copying.start());
      going.sent();
      // `draft` is the text from when sending began and `now` the current one. If "Fix it" was
      // sent and the box now holds "Fix it and test", "and test" stays. If the beginning was
      // edited meanwhile, nothing is removed. The comparison needs `draft`, because `guarded.text`
      // is trimmed and may differ.
      box.write((now) => draftAfterSending(now, draft));
      box.say(null);
    } catch {
      // The page has shown the error. The draft stays for another attempt.
    } finally {
      setSending(false);
      // The Send button loses the focus when it is disabled.
      if (document.activeElement === document.body) textBox.current?.focus();
    }
  });

  function paste(event: ClipboardEvent) {
    if (disabled) return;
    // The tray gets the event first. If it prevents the default, the paste has been handled and no
    // text is inserted below.
    files.paste(event);
    const text = event.clipboardData.getData("text/plain");
    if (event.defaultPrevented || text.length <= MUCH_TEXT) return;
    event.preventDefault();
    // Chromium inserts large pasted text line by line, which freezes the page.
    const { selectionStart, selectionEnd } = textBox.current!;
    // Replaces the selection and puts the caret behind the new text. Windows and old Mac line
    // breaks become "\n", so "a\r\nb" turns into "a\nb".
    textBox.current!.setRangeText(text.replace(/\r\n?/g, "\n"), selectionStart, selectionEnd, "end");
    // `setRangeText` fires no event. Without this one, `onChange` wouldn't run, and the draft
    // would never receive the pasted text.
    textBox.current!.dispatchEvent(new Event("input", { bubbles: true }));
  }

  const addHint = "Add files, photos or a folder";
  return (
    <form
      aria-label="Message to Velmo"
      {...files.card}
      onSubmit={(event: FormEvent) => {
        event.preventDefault();
        void send();
      }}
    >
      <div className="pt-3 empty:hidden">{files.list}</div>
      {copying.text && <CopyProgress {...copying} className="mx-4 mt-3" />}
      {notice && (
        <p role="status" className="flex gap-2 px-4 pt-3 text-small text-ink-soft [overflow-wrap:anywhere]">
          <Info className="mt-px size-3.5" />
          {notice}
        </p>
      )}
      <div className="composer-text">
        <textarea
          ref={textBox}
          aria-label="Message"
          // Fewer lines in a low window, so that the transcript has enough height for a question.
          className="[--least:1] [--most:10] [@media(min-height:700px)]:[--least:2]"
          placeholder={busy ? "Add to the task — Velmo reads it after the current step" : "Message Velmo"}
          // `disabled` would remove the focus.
          readOnly={disabled}
          aria-disabled={disabled}
          value={draft}
          onChange={({ target }) => box.write(() => target.value)}
          onPaste={paste}
          onKeyDown={(event) => {
            if (!isSendKeyEvent(event)) return;
            // Keeps the key press from also adding a line break to the draft.
            event.preventDefault();
            void send();
          }}
        />
      </div>
      <footer className="composer-footer">
        <Menu
          side="top"
          trigger={
            <IconButton
              label={busy ? `${addHint} (sent with your next message to this task)` : addHint}
              aria-label="Add files or folders"
              disabled={disabled}
            >
              <Paperclip />
            </IconButton>
          }
        >
          <MenuItem icon={<FileUp />} onSelect={files.chooseFiles}>
            Add files & photos
          </MenuItem>
          <MenuItem icon={<FolderPlus />} onSelect={files.chooseFolder}>
            Add folders
          </MenuItem>
        </Menu>
        <span className="flex-1" />
        {busy && (
          <RestoreFocus className="mr-1.5" otherwise={() => textBox.current}>
            {/* Stop is the primary button while the draft is empty. */}
            <IconButton label="Stop" tone={canSend ? "ghost" : "primary"} className="rounded-full" onClick={onStop}>
              <Square className="size-3 fill-current" />
            </IconButton>
          </RestoreFocus>
        )}
        <span title={preparing ? "Getting the files ready…" : undefined}>
          <Button
            type="submit"
            aria-label="Send"
            title={preparing ? undefined : "Send"}
            variant={busy && !canSend ? "secondary" : "primary"}
            data-square=""
            className="rounded-full"
            disabled={!canSend}
          >
            <ArrowUp />
          </Button>
        </span>
      </footer>
      {files.inputs}
    </form>
  );
}
