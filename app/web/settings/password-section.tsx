/*
 * Lets a person who signs in with a password replace it, through a form with three fields. One
 * state object holds the typed texts, and `field` connects each input to its part of it.
 * Submitting checks the new password here first and only then sends the request through
 * `useFormSubmit`. Problems with the new password appear under the last field, errors of the
 * request under the first.
 */
import { type SyntheticEvent, useId, useState } from "react";
import { changePassword } from "../account/sign-in.ts";
import { useFormSubmit } from "../account/use-form-submit.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Button, KeyRound, PasswordInput } from "../ui/index.ts";
import { SettingsPanel, SettingsRow } from "./panel.tsx";

/**
 * Until this has answered, the value is undefined and the section stays hidden, so the form
 * doesn't flash up for accounts without a password.
 */
const hasPassword = defineQuery((api: AccountStub) => api.hasPasswordLogin(), { what: "how the person signs in" });
/**
 * Serves as the starting state, as the reset after success, and as the source of the field names
 * that `field` accepts.
 */
const NONE = { current: "", next: "", repeat: "" };

/** Changes the password. Renders nothing for accounts without one. */
export function PasswordSection() {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const { value: signsInWithIt } = useQuery(hasPassword, authenticatedApi);
  const [typed, setTyped] = useState(NONE);
  /** Problem with the new password. Errors of the request, such as for a wrong current password, are in `error`. */
  const [problem, setProblem] = useState("");
  const { busy, error, setError, run } = useFormSubmit();
  const username = currentUser?.username;
  if (!signsInWithIt || !username) return null;
  // Tests only that no field is empty: a single space counts as filled, and length and equality
  // are checked on submit.
  const isFilled = Object.values(typed).every(Boolean);

  function change(event: SyntheticEvent) {
    event.preventDefault();
    const { current, next, repeat } = typed;
    // Stops a second request while one is running. `username` is tested again because TypeScript
    // doesn't carry the narrowing from the early return into a function declaration.
    if (!username || !isFilled || busy) return;
    // Length comes before equality, so "abc" and "abd" report the length first. Seven characters
    // are refused, eight pass.
    if (next.length < 8) return setProblem("Password must be at least 8 characters");
    if (next !== repeat) return setProblem("Passwords do not match");
    void run("Failed to change password", async () => {
      await changePassword(authenticatedApi, username, current, next);
      // Runs only after the change has succeeded; if it throws, the typed texts stay for another
      // try.
      setTyped(NONE);
      addToast({ title: "Password changed successfully", variant: "success" });
      return undefined;
    });
  }
  // Returns the `value` and `onChange` pair that each field spreads into its props.
  const field = (name: keyof typeof NONE) => ({
    value: typed[name],
    onChange(text: string) {
      // The updater form builds on the latest state, so that changes to several fields in quick
      // succession, as when a password manager fills them, don't overwrite each other.
      setTyped((now) => ({ ...now, [name]: text }));
      // Typing in any field clears both messages, since either may no longer apply to the new
      // text.
      setError("");
      setProblem("");
    },
  });
  return (
    <SettingsPanel title="Password">
      <form onSubmit={change} className="py-2">
        {/* For password managers. */}
        <input type="text" autoComplete="username" value={username} readOnly hidden />
        <SettingsPasswordField
          {...field("current")}
          label="Current password"
          placeholder="Enter current password"
          autoComplete="current-password"
          error={error}
        />
        <SettingsPasswordField
          {...field("next")}
          label="New password"
          placeholder="Enter new password"
          description="Must be at least 8 characters"
          autoComplete="new-password"
        />
        <SettingsPasswordField
          {...field("repeat")}
          label="Confirm new password"
          placeholder="Confirm new password"
          autoComplete="new-password"
          error={problem}
        />
        <SettingsRow label="">
          <Button type="submit" variant={isFilled ? "primary" : "secondary"} busy={busy} disabled={!isFilled}>
            {!busy && <KeyRound />}
            {busy ? "Changing…" : "Change password"}
          </Button>
        </SettingsRow>
      </form>
    </SettingsPanel>
  );
}

/**
 * One row with a label, a password input and a line of text tied to it for screen readers.
 */
function SettingsPasswordField(props: {
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder: string;
  description?: string;
  error?: string;
  autoComplete: string;
}) {
  const { label, value, onChange, placeholder, description, error, autoComplete } = props;
  const id = useId();
  // An error takes the place of the description, so the hint about the length gives way to it. An
  // empty string counts as no error.
  const said = error || description;
  return (
    <SettingsRow
      className="items-start"
      label={
        <label htmlFor={id} className="block pt-2 font-medium">
          {label}
        </label>
      }
    >
      <div className="min-w-0 flex-1">
        <PasswordInput
          id={id}
          value={value}
          placeholder={placeholder}
          autoComplete={autoComplete}
          aria-invalid={error ? true : undefined}
          aria-describedby={said ? `${id}-said` : undefined}
          onChange={(event) => onChange(event.target.value)}
        />
        {said && (
          <p
            id={`${id}-said`}
            role={error ? "alert" : undefined}
            className={`mt-1.5 text-small ${error ? "text-bad" : "text-ink-soft"}`}
          >
            {said}
          </p>
        )}
      </div>
    </SettingsRow>
  );
}
