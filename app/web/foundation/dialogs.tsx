import { type FocusEvent, type FormEvent, type ReactNode, useEffect, useId, useRef, useState } from "react";
import { Button, ConfirmDialog, CreditCard, Dialog, Folder, Pencil, TextInput, Trash2, Undo2 } from "../ui/index.ts";

export type NameRequest = {
  title: string;
  /** Label of the text field. */
  label: string;
  initial?: string;
  /** Number of characters of `initial` that are selected when the dialog opens. By default, all of them. */
  selected?: number;
  placeholder?: string;
  confirmLabel: string;
  icon?: "project" | "rename";
  /** Items that the name applies to, one per line. Only the first lines are shown. */
  about?: { title: string; lines: readonly string[] };
};
export type ConfirmRequest = {
  title: string;
  message: string;
  confirmLabel: string;
  /** The action costs money and deletes nothing, so the button isn't styled as dangerous. */
  pays?: boolean;
  /** The action can easily be undone. */
  comesBack?: boolean;
  /** Replaces the default icon. */
  icon?: ReactNode;
};

type Question =
  | { kind: "name"; request: NameRequest; settle: (name: string | null) => void }
  | { kind: "confirm"; request: ConfirmRequest; settle: (sure: boolean) => void };

let show: ((question: Question) => void) | null = null;

/**
 * Shows a dialog that asks for a name. Resolves with the trimmed name, or null if cancelled. A newer dialog cancels the one that is open.
 */
export const askForName = (request: NameRequest) =>
  new Promise<string | null>((settle) => (show ? show({ kind: "name", request, settle }) : settle(null)));

/** Shows a confirmation dialog before an action that can't be undone or that costs money. Resolves with false if cancelled. */
export const askToConfirm = (request: ConfirmRequest) =>
  new Promise<boolean>((settle) => (show ? show({ kind: "confirm", request, settle }) : settle(false)));

const cancel = (question: Question | null) => (question?.kind === "name" ? question.settle(null) : question?.settle(false));

/** Renders the dialogs of `askForName` and `askToConfirm`. Must be mounted exactly once, in the studio's shell. */
export function StudioDialogHost() {
  const [shown, setShown] = useState<{ question: Question; number: number } | null>(null);
  const pending = useRef<Question | null>(null);
  useEffect(() => {
    let number = 0;
    const receive = (question: Question) => {
      cancel(pending.current);
      pending.current = question;
      setShown({ question, number: ++number });
    };
    show = receive;
    return () => {
      if (show === receive) show = null;
      cancel(pending.current);
      pending.current = null;
    };
  }, []);
  if (!shown) return null;

  const { question, number } = shown;
  // Calling `cancel` after an answer has no effect: a promise settles only once.
  const close = () => {
    if (pending.current === question) pending.current = null;
    cancel(question);
    setShown((now) => (now?.number === number ? null : now));
  };
  // The key remounts the dialog for each question, so that no text of the previous one remains.
  return question.kind === "name" ? (
    <NamePromptDialog key={number} {...question.request} save={question.settle} onClose={close} />
  ) : (
    <ConfirmDialog
      key={number}
      {...confirmation(question.request)}
      open
      onOpenChange={close}
      onConfirm={() => question.settle(true)}
    />
  );
}

const confirmation = ({ title, message, confirmLabel, pays, comesBack, icon }: ConfirmRequest) => ({
  role: "alertdialog" as const,
  title,
  description: message,
  icon: icon ?? (pays ? <CreditCard /> : comesBack ? <Undo2 /> : <Trash2 className="text-bad" />),
  danger: !pays && !comesBack,
  confirmLabel,
});

const MAX_LINES = 10;
function About({ title, lines }: NonNullable<NameRequest["about"]>) {
  const more = lines.length - MAX_LINES;
  return (
    <div className="grid gap-1.5">
      <h3 className="font-medium">{title}</h3>
      <ul className="grid gap-0.5 font-mono text-small text-ink-soft">
        {lines.slice(0, MAX_LINES).map((line) => (
          <li key={line} className="wrap-anywhere">
            {line}
          </li>
        ))}
        {more > 0 && <li className="font-sans">and {more} more</li>}
      </ul>
    </div>
  );
}

const NAME_ICONS: Record<string, ReactNode> = { project: <Folder />, rename: <Pencil /> };

type NameDialogProps = NameRequest & {
  description?: string;
  /** Button label while the name is being saved. */
  savingLabel?: string;
  maxLength?: number;
  /** Rejects if saving failed, after it has shown the error. The dialog then stays open. */
  save: (name: string) => unknown;
  onClose: () => void;
};

/** Dialog that asks for a name and stays open until the name is saved. */
export function NamePromptDialog({ save, onClose, maxLength = 120, ...request }: NameDialogProps) {
  const [text, setText] = useState(request.initial ?? "");
  const [busy, setBusy] = useState(false);
  const form = useId();
  const name = text.trim();
  const wasFocused = useRef(false);
  function selectStart({ currentTarget: field }: FocusEvent<HTMLInputElement>) {
    // Only once: the field gets the focus again with the window.
    if (request.selected === undefined || wasFocused.current) return;
    wasFocused.current = true;
    // Deferred, because the dialog selects the whole text right after it has focused the field.
    queueMicrotask(() => field.setSelectionRange(0, request.selected!));
  }
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name || busy) return;
    setBusy(true);
    try {
      await save(name);
      onClose();
    } catch {
      setBusy(false);
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      size="small"
      title={request.title}
      description={request.description}
      icon={(request.icon && NAME_ICONS[request.icon]) ?? null}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" form={form} busy={busy} disabled={!name}>
            {(busy && request.savingLabel) || request.confirmLabel}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={submit} className="grid gap-1.5">
        <label htmlFor="studio-name-input" className="font-medium">
          {request.label}
        </label>
        <TextInput
          id="studio-name-input"
          value={text}
          readOnly={busy}
          placeholder={request.placeholder}
          maxLength={maxLength}
          autoComplete="off"
          onFocus={selectStart}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
      {request.about && <About {...request.about} />}
    </Dialog>
  );
}
