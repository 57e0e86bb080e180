/*
 * Shows the dialog for signing in, signing up, confirming an email address and resetting a
 * password, and picks the form from the mode that `useAuthModal` holds. The typed text lives in
 * the outer component, passes through a middle one that waits for the server's configuration, and
 * reaches `AuthForms`, which sends most of the requests. There, one `task` carries the busy state,
 * error and info text of nearly all forms, so it must be cleared when the form changes. A request
 * that yields a session token ends in `finish`, except a sign-up that still needs its email
 * confirmed.
 */
import { useRouterState } from "@tanstack/react-router";
import { type Dispatch, type SetStateAction, useEffect, useState } from "react";
import { sitePage } from "../foundation/downloads.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { waitsForSignIn } from "../foundation/route-access.ts";
import type { AuthMode } from "../foundation/search-params.ts";
import { useServerConfig, useServerConfigFailed, useSignInSettings, useSiteName } from "../foundation/server-config.tsx";
import { useConnectionLost, useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Dialog, Notice, Spinner, TextButton } from "../ui/index.ts";
import { AccountForm, type AccountFormWords, EMPTY_FIELDS } from "./account-form.tsx";
import { AuthArt } from "./auth-art.tsx";
import { useAuthModal } from "./auth-modal.tsx";
import {
  type CodeFormWords,
  RequestCodeForm,
  ResetPasswordWithCodeForm,
  ResetPasswordWithLinkForm,
  resetAddressToRoot,
  TaskNotices,
  VerifyEmailCodeForm,
} from "./code-forms.tsx";
import { ConfirmAccount } from "./confirm-account.tsx";
import { loginWithPassword, signUp as makeAccount } from "./sign-in.ts";
import { useFormSubmit } from "./use-form-submit.ts";

/**
 * Typed by `AuthMode`, so a new mode doesn't compile until it has a title here.
 */
const TITLES: Record<AuthMode, string> = {
  login: "Sign in to continue",
  signup: "Create your account",
  verify: "Confirm your email",
  forgot: "Reset your password",
  reset: "Choose a new password",
};
/**
 * Only these two modes can be described by what follows the sign-in. The others have no entry, so
 * the dialog falls back to their title.
 */
const WAYS_IN: Partial<Record<string, string>> = { login: "Sign in to", signup: "Create an account to" };
const sharedWorkspace = defineQuery(
  (root: RootStub, workspaceId: string, key: string) => root.describeShareLink(workspaceId, key),
  { what: "a shared workspace", everybodys: true },
);
/**
 * Accepts a plain string because the mode may be empty; an empty one gives an empty title.
 */
export const authDialogTitle = (mode: string) => (mode in TITLES ? TITLES[mode as AuthMode] : "");

const FORM_WORDS = {
  passwordPlaceholder: "Password",
  repeat: { label: "Confirm Password", placeholder: "Confirm password" },
} satisfies Partial<AccountFormWords>;
const VERIFY_WORDS: CodeFormWords = {
  code: "Verification code",
  submit: "Verify email",
  resend: "Resend code",
  wrong: "Invalid or expired code. Try again or resend.",
  failure: "Verification failed",
};
const RESET_WORDS: CodeFormWords = {
  code: "Reset code",
  submit: "Reset password",
  resend: "Resend code",
  wrong: "Invalid or expired code.",
  failure: "Password reset failed",
};

type Typed = [typeof EMPTY_FIELDS, Dispatch<SetStateAction<typeof EMPTY_FIELDS>>];

/** Dialog for signing in, signing up, confirming an e-mail address, and resetting a password. */
export function AuthDialog() {
  const { open, mode, closeAuth } = useAuthModal();
  // Stored here, so that typed text survives closing the dialog.
  const typed = useState(EMPTY_FIELDS);
  // The effect below returns `closeAuth` as its cleanup instead of calling it. React runs it
  // before the effect repeats for a new path, and on unmount, so mounting doesn't itself close a
  // dialog that is already open.
  const path = useRouterState({ select: ({ location }) => location.pathname });
  // Close the dialog after a navigation.
  useEffect(() => closeAuth, [path, closeAuth]);
  const way = mode && WAYS_IN[mode];
  const waiting = way ? waitsForSignIn() : null;
  // `typeof null` is "object" too, so `link` is null both when nothing waits and when what waits
  // isn't a share link.
  const link = typeof waiting === "object" ? waiting : null;
  const root = useRpcStub();
  // The stub is passed only while the dialog is open and a share link waits. The empty strings
  // merely fill the arguments in the other cases.
  const { value: shared } = useQuery(sharedWorkspace, open && link ? root : null, link?.workspaceId ?? "", link?.key ?? "");
  // Until the description of the share has loaded, a general text stands in. In login mode, a
  // share titled Plan by Ana then reads: Sign in to open “Plan”, which Ana shared with you.
  // Without a title it says “the workspace” instead.
  const leadsTo = !link
    ? "the page you asked for"
    : !shared
      ? "the workspace that was shared with you"
      : `${shared.title ? `“${shared.title}”` : "the workspace"}, which ${shared.sharedBy} shared with you`;
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && closeAuth()}
      title={useSiteName()}
      description={waiting ? `${way} open ${leadsTo}` : authDialogTitle(mode)}
      size="small"
      art={<AuthArt />}
    >
      <WhenConfigured typed={typed} />
    </Dialog>
  );
}

/** The forms need the server's configuration. */
function WhenConfigured({ typed }: { typed: Typed }) {
  const config = useServerConfig();
  const failed = useServerConfigFailed();
  const lost = useConnectionLost();
  if (config) return <AuthForms typed={typed} />;
  // A lost connection is left to the status below, which says that it is being retried. Reloading
  // is offered only if the configuration failed while the connection holds.
  if (failed && !lost) {
    return (
      <Notice
        tone="bad"
        action={
          <Button size="small" onClick={() => window.location.reload()}>
            Reload
          </Button>
        }
      >
        Couldn't reach Velmo. Check your connection and try again.
      </Notice>
    );
  }
  return (
    <p role="status" className="flex items-center justify-center gap-2.5 py-6 text-ink-soft">
      <Spinner />
      {lost ? "Can't reach the server. Retrying…" : "Loading…"}
    </p>
  );
}

function AuthForms({ typed: [fields, setFields] }: { typed: Typed }) {
  const { mode, pendingEmail, authToken, resetUsername, openAuth, closeAuth, setMode } = useAuthModal();
  const { passwordAuthEnabled, signupsEnabled, emailVerificationRequired, passwordResetEnabled } = useSignInSettings();
  const stub = useRpcStub();
  const session = useSessionAuth();
  const task = useFormSubmit();
  const [codeSent, setCodeSent] = useState(false);
  const { username, email, password } = fields;
  const address = email.trim();

  // Merges into the latest state, not into the `fields` of this render, so that two changes in a
  // row don't undo each other.
  const change = (next: Partial<typeof EMPTY_FIELDS>) => setFields((before) => ({ ...before, ...next }));
  // For the form that requests a reset code. `AccountForm` gets plain `change`, because
  // `PasswordForm` clears the error itself.
  function type(next: Partial<typeof EMPTY_FIELDS>) {
    task.setError("");
    change(next);
  }
  // The fields must be emptied here: they outlive the closed dialog, so the password would
  // otherwise stay in memory and reappear in the form.
  function finish(token: string) {
    setSessionToken(token);
    void session.login(token);
    closeAuth();
    change(EMPTY_FIELDS);
    task.setError("");
    task.setInfo("");
  }
  // `AuthForms` stays mounted across modes, so without this a message from the old form would show
  // in the next one.
  function go(next: AuthMode) {
    task.setError("");
    task.setInfo("");
    setMode(next);
  }

  // Runs only when the mode changes, so that it doesn't overwrite typed text.
  useEffect(() => {
    // Prefills the modes that use `email`; an empty `pendingEmail` leaves the typed text alone. A
    // changed `pendingEmail` also triggers this, not just a new mode.
    if (mode !== "login" && mode !== "reset" && pendingEmail) change({ email: pendingEmail });
    // Leaving the reset request discards its second step, so coming back starts with the email
    // again.
    if (mode !== "forgot") setCodeSent(false);
  }, [mode, pendingEmail]);

  const confirmEmail = () =>
    task.run("Verification failed", async () => {
      // Here `authToken` comes from the confirmation link, while the result is a session token. If
      // there is none, the address stays as it is and the person sees the message.
      const token = await stub.verifyEmail(authToken);
      if (!token) return "This verification link is invalid or has expired.";
      finish(token);
      resetAddressToRoot();
    });

  const logIn = () =>
    task.run("Login failed", async () => {
      const token = await loginWithPassword(stub, username, password);
      // One message for every rejected login, so it doesn't tell whether the name or the password
      // was wrong.
      if (!token) return "Invalid username, email, or password";
      finish(token);
    });
  const signUp = () =>
    task.run("Account creation failed", async () => {
      const token = await makeAccount(stub, { username, email: address, password });
      if (!token) return "Username already exists";
      if (!emailVerificationRequired) return void finish(token);
      // The person is signed in already, but the dialog stays open to confirm the email. That is
      // why `finish` isn't used: it would close the dialog and empty the email that the next form
      // needs. Only the passwords are dropped.
      setSessionToken(token);
      void session.login(token);
      openAuth("verify", { email: address });
      task.setInfo(`We sent a confirmation link to ${address}.`);
      change({ password: "", repeat: "" });
    });
  const requestCode = () =>
    task.run("Could not send reset email", async () => {
      task.setInfo("");
      // The result isn't read, and the text below is worded conditionally, so the form doesn't
      // reveal whether the email has an account.
      await stub.requestPasswordReset(address);
      setCodeSent(true);
      task.setInfo("If an account exists for that email, we sent a 6-digit code.");
    });
  const resendCode = () =>
    task.run("Could not resend reset email", async () => {
      await stub.requestPasswordReset(address);
      task.setInfo("If an account exists for that email, we sent a new code.");
    });
  const resendConfirmation = () =>
    task.run("Could not resend email", async () => {
      // The typed address wins. `pendingEmail` serves when the field is empty, and with neither,
      // nothing is sent.
      const to = address || pendingEmail.trim();
      if (!to) return;
      await stub.resendVerificationEmail(to);
      task.setInfo(`Verification email sent to ${to}.`);
    });

  const backToLogIn = (
    <p className="text-center">
      <TextButton onClick={() => go("login")}>Back to log in</TextButton>
    </p>
  );
  // An empty address adds nothing, so the sentence reads “the 6-digit code we sent, or use the
  // link”.
  const to = (address: string) => address && ` to ${address}`;

  // With a token from a link, the person only confirms the account; without one, they enter the
  // code.
  if (mode === "verify") {
    return (
      <>
        <TaskNotices task={task} />
        {authToken && <ConfirmAccount username={resetUsername} busy={task.busy} onConfirm={confirmEmail} />}
        {!authToken && (
          <VerifyEmailCodeForm
            words={VERIFY_WORDS}
            email={email || pendingEmail}
            stub={stub}
            task={task}
            onSuccess={finish}
            onResend={resendConfirmation}
          >
            <p className="text-ink-soft">
              Enter the 6-digit code we sent{to(email || pendingEmail)}, or use the link in the email.
            </p>
          </VerifyEmailCodeForm>
        )}
        {backToLogIn}
      </>
    );
  }
  if (mode === "forgot") {
    if (!passwordResetEnabled) return null;
    if (codeSent) {
      // Keeps the typed email, so the first step opens prefilled for correction.
      const back = () => {
        task.setError("");
        task.setInfo("");
        setCodeSent(false);
      };
      return (
        <ResetPasswordWithCodeForm
          words={RESET_WORDS}
          repeatLabel="Confirm password"
          email={address}
          stub={stub}
          task={task}
          onResend={resendCode}
          onSuccess={finish}
          backButton={
            <p className="text-center">
              <TextButton onClick={back}>Use a different email</TextButton>
            </p>
          }
        >
          <p className="text-ink-soft">
            Enter the 6-digit code we sent{to(address)}, and a new password. You can also open the reset link in the email.
          </p>
        </ResetPasswordWithCodeForm>
      );
    }
    return (
      <>
        <RequestCodeForm email={email} onChange={(next) => type({ email: next })} task={task} onSubmit={requestCode} />
        {backToLogIn}
      </>
    );
  }
  if (mode === "reset") {
    if (!passwordResetEnabled) return null;
    // Gets no `task`, unlike the form for a code, so messages of the shared one don't appear here.
    return <ResetPasswordWithLinkForm linkToken={authToken} initialUsername={resetUsername} stub={stub} onSuccess={finish} />;
  }

  // Any remaining mode, even an empty one, shows the sign-in form. If signups are closed,
  // `AccountForm` leaves out the password form, and the notice explains why; OAuth buttons may
  // still appear.
  const isSignUp = mode === "signup";
  return (
    <>
      {isSignUp && !signupsEnabled && (
        <Notice title="Signups are closed">New account registration is currently disabled on this deployment.</Notice>
      )}
      <AccountForm
        isSignUp={isSignUp}
        words={{ ...FORM_WORDS, submit: isSignUp ? "Create account" : "Log in" }}
        fields={fields}
        onChange={change}
        task={task}
        onSubmit={isSignUp ? signUp : logIn}
        onForgot={() => go("forgot")}
        or="OR"
        onOutside={finish}
      />
      <div className="grid gap-1.5 text-center text-ink-soft">
        {passwordAuthEnabled && (
          <p>
            {isSignUp ? "Already have an account? " : "Don't have an account? "}
            <TextButton onClick={() => go(isSignUp ? "login" : "signup")}>{isSignUp ? "Log in" : "Create one"}</TextButton>
          </p>
        )}
        <p className="text-small text-ink-faint">
          By continuing, you agree to our{" "}
          <a href={sitePage("/terms")} target="_blank" rel="noopener noreferrer" className="underline underline-offset-2">
            Terms
          </a>{" "}
          and{" "}
          <a href={sitePage("/privacy")} target="_blank" rel="noopener noreferrer" className="underline underline-offset-2">
            Privacy Policy
          </a>
          .
        </p>
      </div>
    </>
  );
}
