import { type ComponentProps, type FormEvent, type ReactNode, useEffect, useState } from "react";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { Button, Field, Notice, PasswordInput, TextInput } from "../ui/index.ts";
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

/** A form that sends nothing until it is complete, and once. */
export function Form({ ready, onSubmit, children }: { ready: boolean; onSubmit: () => void; children: ReactNode }) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (ready) onSubmit();
  };
  return (
    <form className="grid gap-3.5" onSubmit={submit} noValidate>
      {children}
    </form>
  );
}

export function SubmitButton({ ready, busy, children }: { ready: boolean; busy: boolean; children: ReactNode }) {
  return (
    <Button type="submit" variant="primary" size="large" className="w-full" disabled={!ready && !busy} busy={busy}>
      {children}
    </Button>
  );
}

/** What came of the form's work. */
export const TaskNotices = ({ task: { info, error } }: { task: FormSubmit }) => (
  <>
    {info && <Notice>{info}</Notice>}
    {error && <Notice tone="bad">{error}</Notice>}
  </>
);

type UsernameProps = ComponentProps<typeof TextInput> & { label?: string; problem?: string };
export const UsernameField = ({ label = "Username", problem, ...props }: UsernameProps) => (
  <Field label={label} error={problem}>
    <TextInput placeholder="Your username" autoComplete="username" autoCapitalize="none" autoFocus {...props} />
  </Field>
);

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

/** Six digits from an e-mail. */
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

/** What a form that takes a code says in the place where it stands. */
export type CodeFormWords = {
  code: string;
  submit: string;
  /** The same while it works, unless given. */
  busy?: string;
  resend: string;
  wrong: string;
  failure: string;
};
type CodeFormProps = {
  words: CodeFormWords;
  /** Where the code was sent. */
  email: string;
  stub: RootStub;
  task: FormSubmit;
  onSuccess: OnToken;
  onResend: () => void;
  /** Stands above the code. */
  children?: ReactNode;
};

/** Confirms an address with the code that was sent there. */
export function VerifyEmailCodeForm({ words, email, stub, task, onSuccess, onResend, children }: CodeFormProps) {
  const [code, setCode] = useState("");
  const ready = isAddress(email) && isWholeCode(code) && !task.busy;
  const submit = () =>
    task.run(words.failure, async () => {
      task.setInfo("");
      const token = await stub.verifyEmailOtp(email.trim(), code);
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

/** Asks where the code for a new password is to be sent. */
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

/** A new password for somebody who got a code by e-mail. Whose it is, they say, or else the server by their address. */
export function ResetPasswordWithCodeForm({
  words,
  repeatLabel,
  asksUsername = false,
  email,
  stub,
  task,
  onResend,
  onSuccess,
  children,
}: CodeFormProps & { repeatLabel: string; asksUsername?: boolean }) {
  const [username, setUsername] = useState("");
  const [code, setCode] = useState("");
  const [{ password, repeat }, setPasswords] = useState({ password: "", repeat: "" });
  const ready =
    email !== "" &&
    (!asksUsername || username.trim() !== "") &&
    isWholeCode(code) &&
    newPasswordReady(password, repeat) &&
    !task.busy;
  const submit = () =>
    task.run(words.failure, async () => {
      task.setInfo("");
      const name = asksUsername ? username.trim() : await stub.resolvePasswordLoginId(email);
      const token = name && (await stub.resetPasswordWithOtp(email, code, name, await prehashPassword(name, password)));
      if (!token) return words.wrong;
      await onSuccess(token);
    });
  return (
    <Form ready={ready} onSubmit={submit}>
      {children}
      {asksUsername && <UsernameField value={username} onChange={(event) => setUsername(event.currentTarget.value)} />}
      <CodeField label={words.code} code={code} onChange={setCode} autoFocus={!asksUsername} />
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
    </Form>
  );
}

/** A new password for somebody who opened the link in the e-mail. */
export function ResetPasswordWithLinkForm({
  linkToken,
  initialUsername,
  stub,
  onSuccess,
}: {
  linkToken: string;
  initialUsername: string;
  stub: RootStub;
  onSuccess: OnToken;
}) {
  const [username, setUsername] = useState(initialUsername);
  useEffect(() => {
    if (initialUsername) setUsername(initialUsername);
  }, [initialUsername]);
  const [{ password, repeat }, setPasswords] = useState({ password: "", repeat: "" });
  const task = useFormSubmit();
  const ready = username.trim() !== "" && newPasswordReady(password, repeat) && !task.busy;
  const submit = () =>
    task.run("Password reset failed", async () => {
      const token = await resetWithLink(stub, { linkToken, username: username.trim(), password });
      if (!token) return "This reset link is invalid or has expired.";
      resetAddressToRoot();
      onSuccess(token);
    });
  if (!linkToken) return <Notice tone="bad">Missing reset token. Open the link from your email.</Notice>;
  return (
    <Form ready={ready} onSubmit={submit}>
      <UsernameField
        value={username}
        onChange={(event) => {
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

/** Takes a link's token out of the address bar, without a new history entry. */
export function resetAddressToRoot(): void {
  window.history.replaceState(window.history.state, "", "/");
}
