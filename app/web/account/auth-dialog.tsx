import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from "react";
import { comesByShareLink } from "../foundation/addresses.ts";
import { sitePage } from "../foundation/downloads.ts";
import type { AuthMode } from "../foundation/search-values.ts";
import { useServerConfig, useServerConfigFailed, useSignInSettings, useSiteName } from "../foundation/server-config.tsx";
import { useConnectionLost, useRpcStub } from "../foundation/session/rpc-context.tsx";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { getSessionToken, setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Dialog, Field, Notice, PasswordInput, Spinner, TextInput } from "../ui/index.ts";
import { AuthArt } from "./auth-art.tsx";
import { useAuthModal } from "./auth-modal.tsx";
import {
  Form,
  NewPasswordFields,
  ResetPasswordWithCodeForm,
  ResetPasswordWithLinkForm,
  resetAddressToRoot,
  SubmitButton,
  TaskNotices,
  TextButton,
  UsernameField,
  VerifyEmailCodeForm,
} from "./code-forms.tsx";
import { emailProblem, newPasswordReady, usernameProblem } from "./form-rules.ts";
import { OAuthButtons } from "./outside-buttons.tsx";
import { loginWithPassword, signUp as makeAccount } from "./sign-in.ts";
import { useTask } from "./use-task.ts";

const TITLES: Record<AuthMode, string> = {
  login: "Sign in to continue",
  signup: "Create your account",
  verify: "Confirm your email",
  forgot: "Reset your password",
  reset: "Choose a new password",
};
export const authDialogTitle = (mode: string) => (mode in TITLES ? TITLES[mode as AuthMode] : "");

type Typed = [typeof EMPTY, Dispatch<SetStateAction<typeof EMPTY>>];
const EMPTY = { username: "", email: "", password: "", repeat: "" };

/** Every way into an account: signing in and up, confirming an address, and a forgotten password. */
export function AuthDialog() {
  const { open, mode, closeAuth } = useAuthModal();
  // Here, because what was typed outlives a closed dialog.
  const typed = useState(EMPTY);
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && closeAuth()}
      title={useSiteName()}
      description={
        mode === "login" && comesByShareLink() ? "Sign in to open the workspace that was shared with you" : authDialogTitle(mode)
      }
      size="small"
      art={<AuthArt />}
    >
      <WhenConfigured typed={typed} />
    </Dialog>
  );
}

/** The forms depend on what the server offers. */
function WhenConfigured({ typed }: { typed: Typed }) {
  const config = useServerConfig();
  const failed = useServerConfigFailed();
  const lost = useConnectionLost();
  if (config) return <AuthForms typed={typed} />;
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
  const { authVendors, passwordAuthEnabled, signupsEnabled, emailVerificationRequired, passwordResetEnabled } =
    useSignInSettings();
  const stub = useRpcStub();
  const session = useSessionAuth();
  const task = useTask();
  const [codeSent, setCodeSent] = useState(false);
  const { username, email, password, repeat } = fields;
  const address = email.trim();

  const change = (next: Partial<typeof EMPTY>) => setFields((before) => ({ ...before, ...next }));
  function type(next: Partial<typeof EMPTY>) {
    task.setError("");
    change(next);
  }
  function finish(token: string) {
    setSessionToken(token);
    void session.login(token);
    closeAuth();
    change(EMPTY);
    task.setError("");
    task.setInfo("");
  }
  function go(next: AuthMode) {
    task.setError("");
    task.setInfo("");
    setMode(next);
  }

  // Only entering a mode fills the field.
  useEffect(() => {
    if ((mode === "verify" || mode === "forgot") && pendingEmail) change({ email: pendingEmail });
    if (mode !== "forgot") setCodeSent(false);
  }, [mode, pendingEmail]);

  const spent = useRef("");
  // A link is spent once, on whichever connection is there.
  useEffect(() => {
    if (mode !== "verify" || !authToken || spent.current === authToken) return;
    spent.current = authToken;
    let current = true;
    void task.run("Verification failed", async () => {
      const token = await stub.verifyEmail(authToken);
      if (!current) return;
      if (!token) return "This verification link is invalid or has expired.";
      finish(token);
      resetAddressToRoot();
    });
    return () => {
      current = false;
    };
  }, [mode, authToken]);

  const logIn = () =>
    task.run("Login failed", async () => {
      const token = await loginWithPassword(stub, username, password);
      if (!token) return "Invalid username, email, or password";
      finish(token);
    });
  const signUp = () =>
    task.run("Account creation failed", async () => {
      const token = await makeAccount(stub, { username, email: address, password });
      if (!token) return "Username already exists";
      if (!emailVerificationRequired) return void finish(token);
      setSessionToken(token);
      void session.login(token);
      openAuth("verify", { email: address });
      task.setInfo(`We sent a confirmation link to ${address}.`);
      change({ password: "", repeat: "" });
    });
  const requestCode = () =>
    task.run("Could not send reset email", async () => {
      task.setInfo("");
      await stub.requestPasswordReset(address);
      setCodeSent(true);
      task.setInfo(
        "If an account exists for that email, we sent a 6-digit code. Enter it below with your username and a new password.",
      );
    });
  const resendCode = () =>
    task.run("Could not resend reset email", async () => {
      await stub.requestPasswordReset(address);
      task.setInfo("If an account exists for that email, we sent a new code.");
    });
  const resendConfirmation = () =>
    task.run("Could not resend email", async () => {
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
  const emailField = (autoFocus: boolean) => (
    <Field label="Email" error={emailProblem(email)}>
      <TextInput
        type="email"
        value={email}
        onChange={(event) => type({ email: event.currentTarget.value })}
        placeholder="you@example.com"
        autoComplete="email"
        disabled={task.busy}
        autoFocus={autoFocus}
      />
    </Field>
  );

  if (mode === "verify") {
    return (
      <>
        {authToken && task.busy && (
          <p role="status" className="flex items-center justify-center gap-2.5 py-4 text-ink-soft">
            <Spinner />
            Confirming your email…
          </p>
        )}
        <TaskNotices task={task} />
        {!authToken && (
          <VerifyEmailCodeForm
            email={email || pendingEmail}
            stub={stub}
            task={task}
            onSuccess={finish}
            onResend={resendConfirmation}
          />
        )}
        {backToLogIn}
      </>
    );
  }
  if (mode === "forgot") {
    if (!passwordResetEnabled) return null;
    if (codeSent) {
      const back = () => {
        task.setError("");
        task.setInfo("");
        setCodeSent(false);
      };
      return (
        <ResetPasswordWithCodeForm
          email={address}
          stub={stub}
          task={task}
          onBack={back}
          onResend={resendCode}
          onSuccess={finish}
        />
      );
    }
    const ready = address !== "" && !emailProblem(email) && !task.busy;
    return (
      <Form ready={ready} onSubmit={requestCode}>
        {emailField(true)}
        <TaskNotices task={task} />
        <SubmitButton ready={ready} busy={task.busy}>
          Send reset code
        </SubmitButton>
        {backToLogIn}
      </Form>
    );
  }
  if (mode === "reset") {
    if (!passwordResetEnabled) return null;
    return <ResetPasswordWithLinkForm linkToken={authToken} initialUsername={resetUsername} stub={stub} onSuccess={finish} />;
  }

  const isSignUp = mode === "signup";
  const showsPassword = passwordAuthEnabled && (!isSignUp || signupsEnabled);
  const ready =
    !task.busy &&
    username !== "" &&
    password !== "" &&
    (!isSignUp || (address !== "" && !usernameProblem(username) && !emailProblem(email) && newPasswordReady(password, repeat)));
  const nameLabel = isSignUp ? "Username" : "Username or email";
  return (
    <>
      {isSignUp && !signupsEnabled && (
        <Notice title="Signups are closed">New account registration is currently disabled on this deployment.</Notice>
      )}
      {showsPassword && (
        // Another mode is another form: its first field takes the focus.
        <Form key={mode} ready={ready} onSubmit={isSignUp ? signUp : logIn}>
          <UsernameField
            label={nameLabel}
            problem={isSignUp ? usernameProblem(username) : ""}
            value={username}
            onChange={(event) => type({ username: event.currentTarget.value })}
            placeholder={nameLabel}
            disabled={task.busy}
          />
          {isSignUp ? (
            <>
              {emailField(false)}
              <NewPasswordFields
                labels={["Password", "Confirm Password"]}
                placeholders={["Password", "Confirm password"]}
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
                passwordResetEnabled && (
                  <span className="text-small text-ink-soft">
                    <TextButton onClick={() => go("forgot")}>Forgot password?</TextButton>
                  </span>
                )
              }
            >
              <PasswordInput
                value={password}
                onChange={(event) => type({ password: event.currentTarget.value })}
                placeholder="Password"
                autoComplete="current-password"
                disabled={task.busy}
              />
            </Field>
          )}
          {task.error && <Notice tone="bad">{task.error}</Notice>}
          <SubmitButton ready={ready} busy={task.busy}>
            {isSignUp ? "Create account" : "Log in"}
          </SubmitButton>
        </Form>
      )}
      {authVendors.length > 0 && (
        <>
          {showsPassword && (
            <div className="flex items-center gap-3 text-[11px] text-ink-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              OR
            </div>
          )}
          <OAuthButtons
            stub={stub}
            vendors={authVendors}
            onSuccess={() => {
              const token = getSessionToken();
              if (token) finish(token);
            }}
          />
        </>
      )}
      <div className="grid gap-1.5 text-center text-ink-soft">
        {passwordAuthEnabled && (
          <p>
            {isSignUp ? "Already have an account? " : "Don't have an account? "}
            <span className="text-ink">
              <TextButton onClick={() => go(isSignUp ? "login" : "signup")}>{isSignUp ? "Log in" : "Create one"}</TextButton>
            </span>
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
