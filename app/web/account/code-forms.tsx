/*
 * Form parts and complete forms for confirming an e-mail address and setting a new password, by
 * code or by link. The forms compute `ready` from the rules in form-rules and from `task.busy`,
 * then hand it to both the form and its submit button. Submitting runs inside `task.run`, where a
 * server call that gives no token ends the work with a text, and a token goes on to the success
 * callback. Both password resets pass the token through `useApiKeyStep` first, which can replace
 * the form with a step of its own.
 */
import { type ComponentProps, type FormEvent, type ReactNode, useEffect, useState } from "react";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { Button, Field, Notice, PasswordInput, TextInput } from "../ui/index.ts";
import { useApiKeyStep } from "./api-keys-after-reset.tsx";
import {
  codeDigits,
  emailProblem,
  isAddress,
  isWholeCode,
  newPasswordReady,
  passwordProblem,
  repeatProblem,
} from "./form-rules.ts";
import { prehashPassword } from "./password-hash.ts";
import { resetWithLink } from "./sign-in.ts";
import { type FormSubmit, useFormSubmit } from "./use-form-submit.ts";

type OnToken = (token: string) => void | Promise<void>;

/** Form that can only be submitted while `ready` is true. */
export function Form({ ready, onSubmit, children }: { ready: boolean; onSubmit: () => void; children: ReactNode }) {
  const submit = (event: FormEvent) => {
    // Runs even when the form isn't ready, because otherwise the browser would submit the form
    // itself and reload the page.
    event.preventDefault();
    // The button alone doesn't prevent a second submit: it isn't disabled through `disabled` while
    // busy. `ready` is false during that time, so pressing Enter again does nothing.
    if (ready) onSubmit();
  };
  return (
    <form className="grid gap-3.5" onSubmit={submit} noValidate>
      {children}
    </form>
  );
}

export function SubmitButton({ ready, busy, children }: { ready: boolean; busy: boolean; children: ReactNode }) {
  // The forms here make `ready` false while a task runs. Checking `busy` as well keeps the button
  // in its busy look then, instead of the disabled one. With `ready` false and `busy` false it is
  // disabled; with `ready` false and `busy` true it isn't.
  return (
    <Button type="submit" variant="primary" size="large" className="w-full" disabled={!ready && !busy} busy={busy}>
      {children}
    </Button>
  );
}

/** Messages about the result of the last submit. */
export const TaskNotices = ({ task: { info, error } }: { task: FormSubmit }) => (
  <>
    {info && <Notice>{info}</Notice>}
    {error && <Notice tone="bad">{error}</Notice>}
  </>
);

type UsernameProps = ComponentProps<typeof TextInput> & { label?: string; problem?: string };
/**
 * The remaining props are spread last, so a caller can override the defaults. The link form does
 * so with `autoFocus`, to leave the focus to the password when the username is known.
 */
export const UsernameField = ({ label = "Username", problem, ...props }: UsernameProps) => (
  <Field label={label} error={problem}>
    <TextInput placeholder="Your username" autoComplete="username" autoCapitalize="none" autoFocus {...props} />
  </Field>
);

/**
 * Unlike in the username field, the props are spread first here, so the type, the value and the
 * change handler can't be overridden.
 */
export function EmailField({
  email,
  onChange,
  ...props
}: {
  email: string;
  onChange: (email: string) => void;
  disabled?: boolean;
  autoFocus?: boolean;
}) {
  return (
    <Field label="Email" error={emailProblem(email)}>
      <TextInput
        {...props}
        type="email"
        value={email}
        onChange={(event) => onChange(event.currentTarget.value)}
        placeholder="you@example.com"
        autoComplete="email"
      />
    </Field>
  );
}

/** Input for a six-digit code from an e-mail. */
export function CodeField({
  label,
  code,
  onChange,
  disabled,
  autoFocus,
}: {
  label: string;
  code: string;
  onChange: (code: string) => void;
  disabled?: boolean;
  autoFocus?: boolean;
}) {
  return (
    <Field label={label}>
      <TextInput
        value={code}
        onChange={(event) => onChange(codeDigits(event.currentTarget.value))}
        inputMode="numeric"
        autoComplete="one-time-code"
        placeholder="000000"
        disabled={disabled}
        autoFocus={autoFocus}
        className="font-mono text-read tracking-[0.35em]"
      />
    </Field>
  );
}

/**
 * Holds no state. `onChange` reports only the field that was edited, so the parent must merge the
 * change into its own state or lose the other password. The repeated password is checked against
 * the current first one on each render, so editing either field updates its error. `autoFocus`
 * applies to the first field.
 */
export function NewPasswordFields({
  password,
  repeat,
  onChange,
  labels = ["New password", "Confirm password"],
  placeholders = ["", ""],
  disabled,
  autoFocus,
}: {
  password: string;
  repeat: string;
  onChange: (next: { password?: string; repeat?: string }) => void;
  labels?: [string, string];
  placeholders?: [string, string];
  disabled?: boolean;
  autoFocus?: boolean;
}) {
  return (
    <div className="grid items-start gap-3.5 [@media(max-height:660px)]:grid-cols-2">
      <Field label={labels[0]} error={passwordProblem(password)}>
        <PasswordInput
          value={password}
          onChange={(event) => onChange({ password: event.currentTarget.value })}
          autoComplete="new-password"
          placeholder={placeholders[0]}
          disabled={disabled}
          autoFocus={autoFocus}
        />
      </Field>
      <Field label={labels[1]} error={repeatProblem(password, repeat)}>
        <PasswordInput
          value={repeat}
          onChange={(event) => onChange({ repeat: event.currentTarget.value })}
          autoComplete="new-password"
          placeholder={placeholders[1]}
          disabled={disabled}
        />
      </Field>
    </div>
  );
}

/** Texts that differ between the pages with a code form. */
export type CodeFormWords = {
  code: string;
  submit: string;
  /** Label of the submit button while submitting. Default: the same as `submit`. */
  busy?: string;
  resend: string;
  wrong: string;
  failure: string;
};
type CodeFormProps = {
  words: CodeFormWords;
  /** E-mail address that received the code. */
  email: string;
  stub: RootStub;
  task: FormSubmit;
  onSuccess: OnToken;
  onResend: () => void;
  /** Content above the code field. */
  children?: ReactNode;
};

/** Confirms an e-mail address with a code. */
export function VerifyEmailCodeForm({ words, email, stub, task, onSuccess, onResend, children }: CodeFormProps) {
  const [code, setCode] = useState("");
  // `task.busy` is part of this, so the code can't be sent twice at the same time.
  const ready = isAddress(email) && isWholeCode(code) && !task.busy;
  const submit = () =>
    task.run(words.failure, async () => {
      // Removes an earlier message, such as one about a code that was sent, before the new result
      // arrives.
      task.setInfo("");
      const token = await stub.verifyEmailOtp(email.trim(), code);
      // Returning here skips `onSuccess`, so nobody is signed in with an empty token.
      if (!token) return words.wrong;
      await onSuccess(token);
    });
  return (
    <Form ready={ready} onSubmit={submit}>
      {children}
      <CodeField label={words.code} code={code} onChange={setCode} autoFocus={email !== ""} />
      <SubmitButton ready={ready} busy={task.busy}>
        {(task.busy && words.busy) || words.submit}
      </SubmitButton>
      <Button variant="quiet" disabled={!isAddress(email)} busy={task.busy} onClick={onResend}>
        {words.resend}
      </Button>
    </Form>
  );
}

/** Asks for the e-mail address that receives the code for a password reset. */
export function RequestCodeForm({
  email,
  onChange,
  task,
  busy = "Send reset code",
  onSubmit,
}: {
  email: string;
  onChange: (email: string) => void;
  task: FormSubmit;
  busy?: string;
  onSubmit: () => void;
}) {
  const ready = isAddress(email) && !task.busy;
  return (
    <Form ready={ready} onSubmit={onSubmit}>
      <EmailField email={email} onChange={onChange} disabled={task.busy} autoFocus />
      <TaskNotices task={task} />
      <SubmitButton ready={ready} busy={task.busy}>
        {task.busy ? busy : "Send reset code"}
      </SubmitButton>
    </Form>
  );
}

/** Sets a new password with a code from an e-mail. The server finds the username by the e-mail address. */
export function ResetPasswordWithCodeForm({
  words,
  repeatLabel,
  email,
  stub,
  task,
  onResend,
  onSuccess,
  children,
  backButton,
}: CodeFormProps & { repeatLabel: string; backButton?: ReactNode }) {
  // `finishReset` takes the token in place of `onSuccess`. While `apiKeyStep` has content, it is
  // shown instead of the form.
  const [finishReset, apiKeyStep] = useApiKeyStep(stub, onSuccess);
  const [code, setCode] = useState("");
  const [{ password, repeat }, setPasswords] = useState({ password: "", repeat: "" });
  const ready = email !== "" && isWholeCode(code) && newPasswordReady(password, repeat) && !task.busy;
  const submit = () =>
    task.run(words.failure, async () => {
      task.setInfo("");
      // The username is needed before the password can be hashed, because `prehashPassword` takes
      // both.
      const name = await stub.resolvePasswordLoginId(email);
      // Without a name, `&&` skips the hashing and the reset call. `token` is then falsy too, so
      // an unknown address gives the same message as a wrong code.
      const token = name && (await stub.resetPasswordWithOtp(email, code, name, await prehashPassword(name, password)));
      if (!token) return words.wrong;
      await finishReset(token);
    });
  // Must stay below the hooks, since React needs the same hooks in the same order on each render.
  if (apiKeyStep) return apiKeyStep;
  return (
    <Form ready={ready} onSubmit={submit}>
      {children}
      <CodeField label={words.code} code={code} onChange={setCode} autoFocus />
      <NewPasswordFields
        labels={["New password", repeatLabel]}
        password={password}
        repeat={repeat}
        onChange={(next) => setPasswords((before) => ({ ...before, ...next }))}
      />
      <TaskNotices task={task} />
      <SubmitButton ready={ready} busy={task.busy}>
        {(task.busy && words.busy) || words.submit}
      </SubmitButton>
      <Button variant="quiet" busy={task.busy} onClick={onResend}>
        {words.resend}
      </Button>
      {backButton}
    </Form>
  );
}

/** Sets a new password with the token of an e-mailed link. */
export function ResetPasswordWithLinkForm({
  linkToken,
  initialUsername,
  stub,
  onSuccess,
  children,
}: {
  linkToken: string;
  initialUsername: string;
  stub: RootStub;
  onSuccess: OnToken;
  /** Content above the fields. */
  children?: ReactNode;
}) {
  const [finishReset, apiKeyStep] = useApiKeyStep(stub, onSuccess);
  const [username, setUsername] = useState(initialUsername);
  // `useState` reads `initialUsername` on the first render only, so a name that arrives later is
  // copied in here. An empty one is ignored, because it would erase what the person has typed.
  useEffect(() => {
    if (initialUsername) setUsername(initialUsername);
  }, [initialUsername]);
  const [{ password, repeat }, setPasswords] = useState({ password: "", repeat: "" });
  const task = useFormSubmit();
  // The username is trimmed for this check and again when it is sent, so a name made of spaces
  // doesn't count.
  const ready = username.trim() !== "" && newPasswordReady(password, repeat) && !task.busy;
  const submit = () =>
    task.run("Password reset failed", async () => {
      const token = await resetWithLink(stub, { linkToken, username: username.trim(), password });
      if (!token) return "This reset link is invalid or has expired.";
      // Runs once the reset has succeeded and before the API key step, so the token leaves the
      // address bar even if the person stops at that step. After a failed reset the address stays
      // as it was.
      resetAddressToRoot();
      await finishReset(token);
    });
  // Checked before `linkToken`, so the step still shows if that prop has become empty after the
  // reset.
  if (apiKeyStep) return apiKeyStep;
  if (!linkToken) return <Notice tone="bad">Missing reset token. Open the link from your email.</Notice>;
  return (
    <Form ready={ready} onSubmit={submit}>
      {children}
      <UsernameField
        value={username}
        onChange={(event) => {
          // An error describes the values of the last submit, so editing a field removes it.
          task.setError("");
          setUsername(event.currentTarget.value);
        }}
        readOnly={initialUsername !== ""}
        autoFocus={!initialUsername}
      />
      <NewPasswordFields
        password={password}
        repeat={repeat}
        autoFocus={initialUsername !== ""}
        onChange={(next) => {
          task.setError("");
          setPasswords((before) => ({ ...before, ...next }));
        }}
      />
      <TaskNotices task={task} />
      <SubmitButton ready={ready} busy={task.busy}>
        Update password
      </SubmitButton>
    </Form>
  );
}

/** Removes the token from the URL without adding a history entry. */
export function resetAddressToRoot(): void {
  // Passes on the existing history state, and replaces path, query and hash without loading a
  // page, so the components keep their state.
  window.history.replaceState(window.history.state, "", "/");
}
