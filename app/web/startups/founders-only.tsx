/*
 * Gates its children behind the session that useSessionAuth reports. Without an authenticated API
 * it shows a failure page or a waiting screen, and an effect redirects once the session is known
 * to be absent. With one, it puts the API into AuthProvider for the pages below and, if the server
 * settings ask for it, adds the e-mail check inside that provider.
 */
import { useNavigate } from "@tanstack/react-router";
import { type ReactNode, useEffect } from "react";
import { EmailVerificationGate } from "../account/email-verification-gate.tsx";
import { useSignInSettings } from "../foundation/server-config.tsx";
import { ConnectionLostPill, useConnectionLost } from "../foundation/session/rpc-context.tsx";
import { ServerUnavailable } from "../foundation/session/server-unavailable.tsx";
import { SERVER_UNREACHABLE } from "../foundation/session/session.ts";
import { AuthProvider, useSessionAuth } from "../foundation/session/session-context.tsx";
import { Spinner } from "../ui/index.ts";
import { StartupsFrame, StartupsHeader } from "./startups-chrome.tsx";

export const Waiting = ({ label = "Loading" }: { label?: string }) => (
  <div className="grid min-h-60 place-items-center">
    <Spinner label={label} className="size-6" />
  </div>
);

/** Shows a page to signed-in founders, with a confirmed e-mail address if the server requires one. Others are sent to the sign-in. */
export function FoundersOnly({ children }: { children: ReactNode }) {
  const { authenticatedApi, isLoading, error, logout } = useSessionAuth();
  const connectionLost = useConnectionLost();
  const { emailVerificationRequired } = useSignInSettings();
  const navigate = useNavigate();
  // Signed out only once loading has ended without an error, so a slow or failing server never
  // sends a founder to the sign-in.
  const signedOut = !authenticatedApi && !isLoading && !error;
  useEffect(() => {
    // Replacing the history entry keeps the Back button from returning to this guarded page and
    // being redirected again.
    if (signedOut) void navigate({ to: "/startups/signin", replace: true });
  }, [signedOut, navigate]);

  if (!authenticatedApi) {
    // A lost connection counts as failure only while loading; with a session, the page stays and
    // gets a pill.
    if (error || (isLoading && connectionLost)) return <ServerUnavailable sentence={error ?? SERVER_UNREACHABLE} />;
    return (
      <StartupsFrame name="waiting" header={<StartupsHeader />}>
        <Waiting />
      </StartupsFrame>
    );
  }
  return (
    <AuthProvider authenticatedApi={authenticatedApi} onLogout={logout}>
      {connectionLost && <ConnectionLostPill />}
      {emailVerificationRequired ? <EmailVerificationGate>{children}</EmailVerificationGate> : children}
    </AuthProvider>
  );
}
