import { useEffect } from "react";
import { hasInsetChrome } from "../foundation/desktop.ts";
import { DEFAULT_SITE_NAME } from "../foundation/limits.ts";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { useSiteName } from "../foundation/server-config.tsx";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { Button, Notice, Wordmark } from "../ui/index.ts";
import { useAuthModal } from "./auth-modal.tsx";

/** Screen of the desktop application while signed out. Opens the sign-in dialog automatically. */
export function DesktopSignInScreen() {
  const { openAuth } = useAuthModal();
  const siteName = useSiteName();
  const { error } = useSessionAuth();
  // Don't open the dialog if the stored token could not be checked: the person is probably still signed in and should read the error first.
  useEffect(() => {
    if (!error) openAuth("login");
  }, [error, openAuth]);
  return (
    <div className="sign-in-welcome relative grid h-full place-content-center justify-items-center gap-3 p-6 text-center">
      {hasInsetChrome() && <div className="window-drag absolute inset-x-0 top-0 h-12" />}
      <h1 className="flex items-center gap-3.5">
        <SiteLogo size={40} />
        {siteName === DEFAULT_SITE_NAME ? <Wordmark /> : <span className="font-serif text-display">{siteName}</span>}
      </h1>
      <p className="text-read text-ink-soft">Sign in to pick up your chats, agents and code.</p>
      <div className="mt-4 flex gap-2">
        <Button variant="primary" size="large" autoFocus onClick={() => openAuth("login")}>
          Sign in
        </Button>
        <Button size="large" onClick={() => openAuth("signup")}>
          Create account
        </Button>
      </div>
      {error && (
        <Notice
          tone="bad"
          className="mt-4 max-w-md text-left"
          action={
            <Button size="small" onClick={() => window.location.reload()}>
              Retry
            </Button>
          }
        >
          Authentication error: {error}
        </Notice>
      )}
    </div>
  );
}
