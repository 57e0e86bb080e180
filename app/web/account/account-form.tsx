import { useSignInSettings } from "../foundation/server-config.tsx";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import { getSessionToken } from "../foundation/session/token-store.ts";
import { Field, Notice, PasswordInput, TextButton } from "../ui/index.ts";
import { EmailField, Form, NewPasswordFields, SubmitButton, UsernameField } from "./code-forms.tsx";
import { isAddress, newPasswordReady, usernameProblem } from "./form-rules.ts";
import { OAuthButtons } from "./oauth-buttons.tsx";
import type { FormSubmit } from "./use-form-submit.ts";

export const EMPTY_FIELDS = { username: "", email: "", password: "", repeat: "" };
export type AccountFields = typeof EMPTY_FIELDS;
/** Texts that differ between the pages with a sign-in form. */
export type AccountFormWords = {
  submit: string;
  /** Label of the submit button while submitting. Default: the same as `submit`. */
  busy?: string;
  usernamePlaceholder?: string;
  passwordPlaceholder?: string;
  repeat?: { label: string; placeholder: string };
};
type Props = {
  isSignUp?: boolean;
  words: AccountFormWords;
  fields: AccountFields;
  onChange: (next: Partial<AccountFields>) => void;
  task: FormSubmit;
  onSubmit: () => void;
  /** Undefined if the server can't reset passwords. */
  onForgot?: () => void;
};

/** Form for signing in or up with a password. The parent component sends the request and handles the result. */
export function PasswordForm({ isSignUp = false, words, fields, onChange, task, onSubmit, onForgot }: Props) {
  const { username, email, password, repeat } = fields;
  const { submit, busy = submit, passwordPlaceholder = "••••••••" } = words;
  const again = words.repeat ?? { label: "Confirm password", placeholder: passwordPlaceholder };
  const ready =
    !task.busy &&
    username !== "" &&
    password !== "" &&
    (!isSignUp || (isAddress(email) && !usernameProblem(username) && newPasswordReady(password, repeat)));
  function type(next: Partial<AccountFields>) {
    task.setError("");
    onChange(next);
  }
  const label = isSignUp ? "Username" : "Username or email";
  return (
    <Form ready={ready} onSubmit={onSubmit}>
      <UsernameField
        label={label}
        placeholder={words.usernamePlaceholder ?? label}
        problem={isSignUp ? usernameProblem(username) : ""}
        value={username}
        onChange={(event) => type({ username: event.currentTarget.value })}
        disabled={task.busy}
      />
      {isSignUp ? (
        <>
          <EmailField email={email} onChange={(next) => type({ email: next })} disabled={task.busy} />
          <NewPasswordFields
            labels={["Password", again.label]}
            placeholders={[passwordPlaceholder, again.placeholder]}
            password={password}
            repeat={repeat}
            onChange={type}
            disabled={task.busy}
          />
        </>
      ) : (
        <Field
          label="Password"
          aside={
            onForgot && (
              <span className="text-small text-ink-soft">
                <TextButton onClick={onForgot}>Forgot password?</TextButton>
              </span>
            )
          }
        >
          <PasswordInput
            value={password}
            onChange={(event) => type({ password: event.currentTarget.value })}
            placeholder={passwordPlaceholder}
            autoComplete="current-password"
            disabled={task.busy}
          />
        </Field>
      )}
      {task.error && <Notice tone="bad">{task.error}</Notice>}
      <SubmitButton ready={ready} busy={task.busy}>
        {task.busy ? busy : submit}
      </SubmitButton>
    </Form>
  );
}

/** `PasswordForm` and the buttons of OAuth providers, depending on what the server offers. */
export function AccountForm({
  or,
  onOutside,
  onForgot,
  ...form
}: Props & {
  /** Text between the form and the OAuth buttons. */
  or: string;
  /** Called after a sign-in through an OAuth provider. */
  onOutside: (token: string) => void;
}) {
  const { authVendors, passwordAuthEnabled, signupsEnabled, passwordResetEnabled } = useSignInSettings();
  const stub = useRpcStub();
  const showsPassword = passwordAuthEnabled && (!form.isSignUp || signupsEnabled);
  return (
    <>
      {/* The key remounts the form when it switches between sign-in and sign-up, so that its first field gets the focus. */}
      {showsPassword && (
        <PasswordForm key={String(form.isSignUp)} {...form} onForgot={passwordResetEnabled ? onForgot : undefined} />
      )}
      {authVendors.length > 0 && (
        <>
          {showsPassword && (
            <div className="flex items-center gap-3 text-small text-ink-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              {or}
            </div>
          )}
          <OAuthButtons
            stub={stub}
            vendors={authVendors}
            onSuccess={() => {
              const token = getSessionToken();
              if (token) onOutside(token);
            }}
          />
        </>
      )}
    </>
  );
}
