/*
 * Holds back `children` until the account's e-mail address is known to be confirmed. `verified`
 * starts as null, which shows a waiting screen; false shows the code form and true renders the
 * children. Two paths set it: a check repeated by timer, window focus and visibility changes,
 * which notices a link opened elsewhere, and the form, which exchanges the code for a new session
 * token. Once it is true, the effect's cleanup ends the checks.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import { useAuthenticatedApi, useSessionAuth } from "../foundation/session/session-context.tsx";
import { setSessionToken } from "../foundation/session/token-store.ts";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";
import { Button, Card, TextButton } from "../ui/index.ts";
import { CodeField, Form, SubmitButton, TaskNotices } from "./code-forms.tsx";
import { isWholeCode } from "./form-rules.ts";
import { useFormSubmit } from "./use-form-submit.ts";

const CHECK_EVERY = 5_000;

/** Shows the application only after the e-mail address is confirmed, with a code, or with the link in another window. */
export function EmailVerificationGate({ children }: { children: ReactNode }) {
  const { authenticatedApi, currentUser, userFailed, logout } = useAuthenticatedApi();
  const email = currentUser?.email ?? null;
  const { login } = useSessionAuth();
  const stub = useRpcStub();
  const [verified, setVerified] = useState<boolean | null>(null);
  const [code, setCode] = useState("");
  const task = useFormSubmit();

  // The effect depends on this boolean and not on `verified`, so the change from null to false
  // doesn't restart the timer and send another check at once.
  const isDone = verified === true;
  useEffect(() => {
    if (isDone) return;
    // Cleared in the cleanup, so that an answer arriving after an unmount or a change of
    // `authenticatedApi` is dropped.
    let current = true;
    // A failed check turns only null into true. If an earlier check answered false, the form stays
    // open.
    const check = () =>
      authenticatedApi.isEmailVerified().then(
        (answer) => current && setVerified(answer),
        // Let the person in if the check fails: a server error must not lock them out.
        () => current && setVerified((before) => before ?? true),
      );
    void check();
    const timer = setInterval(check, CHECK_EVERY);
    window.addEventListener("focus", check);
    document.addEventListener("visibilitychange", check);
    return () => {
      current = false;
      clearInterval(timer);
      window.removeEventListener("focus", check);
      document.removeEventListener("visibilitychange", check);
    };
  }, [authenticatedApi, isDone]);

  // Without the account's e-mail address, no code could be entered.
  if (verified || (userFailed && !currentUser)) return children;
  if (verified === null) return <WaitingScreen>Checking account…</WaitingScreen>;

  // `isWholeCode` trims before it counts the digits, so "123456 " is ready; `submit` trims in the
  // same way before sending.
  const ready = email !== null && isWholeCode(code) && !task.busy;
  const submit = () =>
    task.run("Verification failed", async () => {
      const token = await stub.verifyEmailOtp(email ?? "", code.trim());
      if (!token) return "Invalid or expired code.";
      // The new token is stored before `login` starts. `login` isn't awaited, so the gate opens
      // without waiting for it.
      setSessionToken(token);
      void login(token);
      setVerified(true);
    });
  const resend = () =>
    task.run("Could not resend email", async () => {
      task.setInfo("");
      await authenticatedApi.resendOwnVerificationEmail();
      task.setInfo(email ? `Sent a new code to ${email}.` : "Verification email sent.");
    });
  return (
    <main className="grid h-full place-items-center overflow-auto p-6">
      <Card className="grid w-full max-w-sm gap-4 p-7">
        <header className="grid gap-1">
          <h1 className="text-title">Verify your email</h1>
          <p className="text-ink-soft">
            Enter the 6-digit code we sent{email && ` to ${email}`}, or open the link in that email.
          </p>
        </header>
        <TaskNotices task={task} />
        <Form ready={ready} onSubmit={submit}>
          <CodeField label="Verification code" code={code} onChange={setCode} disabled={task.busy} autoFocus />
          <SubmitButton ready={ready} busy={task.busy}>
            Verify email
          </SubmitButton>
          <Button variant="quiet" busy={task.busy} onClick={resend}>
            Resend code
          </Button>
        </Form>
        <p className="text-center text-ink-soft">
          <TextButton onClick={() => void logout()}>Sign out</TextButton>
        </p>
      </Card>
    </main>
  );
}
