/*
 * Pages that open from an e-mailed link, one to confirm an address and one to set a new password.
 * Both receive the link's token and use it only after the person acts. When the server answers
 * with a session token, the page ends that session again, clears the address bar and shows a final
 * text that sends the person back to the application.
 */
import { useState } from "react";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { Notice, Spinner } from "../ui/index.ts";
import { ResetPasswordWithLinkForm, resetAddressToRoot } from "./code-forms.tsx";
import { ConfirmAccount } from "./confirm-account.tsx";
import { authErrorMessage } from "./sign-in.ts";

/**
 * Ends the session that an e-mailed link has created, so that the browser tab stays signed out. The person continues in the application.
 */
export async function endLinkSession(root: RootStub, token: string): Promise<void> {
  try {
    const account = (await root.authenticate(token)) as unknown as AccountStub;
    // `Promise.resolve` turns the result of the call into a real promise. A failed logout is
    // swallowed here, so that the stub is still disposed on the next line.
    await Promise.resolve(account.logout()).catch(() => {});
    account[Symbol.dispose]();
  } catch {
    // Ignore errors: the link has worked, and the session expires on its own.
  }
}

const Column = ({ children }: { children: React.ReactNode }) => <div className="grid w-full max-w-sm gap-4">{children}</div>;

/** Confirms an e-mail address with the token of an e-mailed link, after the person has agreed. */
export function ConfirmEmailPage({ linkToken, username, stub }: { linkToken: string; username: string; stub: RootStub }) {
  // A string is a step of the normal course, and an object carries the text of a failure. The last
  // `return` relies on this: once the three strings are handled, only the object is left.
  const [state, setState] = useState<"asking" | "working" | "done" | { problem: string }>("asking");
  function confirm() {
    // Replaces the button with the spinner, so the link's token can't be sent twice.
    setState("working");
    stub.verifyEmail(linkToken).then(
      (token) => {
        // Not awaited, as the result doesn't depend on it. `endLinkSession` catches its own
        // errors, so no rejection goes unhandled.
        if (token) void endLinkSession(stub, token);
        // An answer without a token clears the address too, while a rejected call leaves it
        // unchanged.
        resetAddressToRoot();
        setState(token ? "done" : { problem: "This confirmation link is invalid or has expired." });
      },
      (error) => setState({ problem: authErrorMessage(error, "Could not confirm your email") }),
    );
  }
  if (state === "asking") {
    return (
      <Column>
        <h1 className="text-title">Is this account yours?</h1>
        <ConfirmAccount username={username} onConfirm={confirm} />
      </Column>
    );
  }
  if (state === "working") {
    return (
      <p role="status" className="flex items-center gap-2.5 text-ink-soft">
        <Spinner />
        Confirming your email…
      </p>
    );
  }
  if (state === "done") {
    return (
      <Column>
        <h1 className="text-title">Email confirmed</h1>
        <p className="text-read text-ink-soft">You can close this tab and go back to the Velmo app.</p>
      </Column>
    );
  }
  return (
    <Column>
      <h1 className="text-title">Couldn’t confirm your email</h1>
      <Notice tone="bad">{state.problem}</Notice>
      <p className="text-ink-soft">In the Velmo app, enter the 6-digit code from the same email, or ask it to send a new one.</p>
    </Column>
  );
}

/** Sets a new password for the account of an e-mailed link. */
export function PasswordResetPage({ linkToken, username, stub }: { linkToken: string; username: string; stub: RootStub }) {
  // Kept here and not in the form, because the final text replaces the form completely.
  const [done, setDone] = useState(false);
  if (done) {
    return (
      <Column>
        <h1 className="text-title">Password changed</h1>
        <p className="text-read text-ink-soft">Sign in to the Velmo app with your new password. You can close this tab.</p>
      </Column>
    );
  }
  return (
    <Column>
      <ResetPasswordWithLinkForm
        linkToken={linkToken}
        initialUsername={username}
        stub={stub}
        onSuccess={(token) => {
          // Gets the token only after the form has finished its API key step, so the session isn't
          // ended while that step may still need it.
          void endLinkSession(stub, token);
          resetAddressToRoot();
          setDone(true);
        }}
      >
        <h1 className="text-title">Choose a new password</h1>
      </ResetPasswordWithLinkForm>
    </Column>
  );
}
