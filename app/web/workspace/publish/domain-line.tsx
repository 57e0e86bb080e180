/*
 * Renders a form with one text field whose value and submit handler belong to the parent, so that
 * the same line serves for adding a domain and for searching the shop.
 */
import type { FormEvent, ReactNode } from "react";
import { Button, TextInput } from "../../ui/index.ts";

type Props = {
  label: string;
  placeholder: string;
  value: string;
  onChange: (value: string) => void;
  onSend: (event: FormEvent) => void;
  /**
   * Outranks `locked` for the button: while it is true, the button isn't disabled but shows the
   * running action.
   */
  busy: boolean;
  locked: boolean;
  children: ReactNode;
};

/** Text field for a domain, with a submit button. */
export function DomainLine({ label, placeholder, value, onChange, onSend, busy, locked, children }: Props) {
  return (
    <form onSubmit={onSend} className="flex gap-2">
      <TextInput
        aria-label={label}
        placeholder={placeholder}
        className="min-w-0 flex-1"
        autoCapitalize="none"
        autoComplete="off"
        value={value}
        disabled={locked}
        onChange={(event) => onChange(event.target.value)}
      />
      <Button type="submit" className="h-auto" busy={busy} disabled={!busy && (locked || !value.trim())}>
        {children}
      </Button>
    </form>
  );
}
