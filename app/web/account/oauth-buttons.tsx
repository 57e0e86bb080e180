/*
 * Signs a person in with an OAuth provider through a popup. A click opens the popup, asks the
 * server for the provider's URL, points the popup to it and leaves the waiting to
 * `waitForOAuthLogin`, which yields the token or fails. The refs `gone` and `cancel` tie a running
 * sign-in to the component's life: unmounting ends the wait and keeps a late result from being
 * used. On the desktop, the sign-in continues in the system browser, and a status line with a
 * Cancel button is shown meanwhile.
 */
import { useEffect, useRef, useState } from "react";
import type { AuthVendor } from "../../../server-api/index.ts";
import { bringDesktopWindowForward, isDesktop } from "../foundation/desktop.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { openPopupWindow, POPUP_BLOCKED_MESSAGE, writeSigningInPage } from "../foundation/popup.ts";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Notice, Spinner } from "../ui/index.ts";
import { SIGN_IN_CONNECTION_LOST_MESSAGE, waitForOAuthLogin } from "./oauth-login.ts";

/** Redirect URL after the sign-in. It opens the desktop application. */
const BACK_TO_THE_APPLICATION = "velmo://auth-complete";

/** Sign-in buttons of the OAuth providers. The token is stored before `onSuccess` is called. */
export function OAuthButtons({ stub, vendors, onSuccess }: { stub: RootStub; vendors: AuthVendor[]; onSuccess?: () => void }) {
  const [error, setError] = useState("");
  const [running, setRunning] = useState<string | null>(null);
  const [inBrowser, setInBrowser] = useState(false);
  // In a ref, because the connection may change before the claim is redeemed.
  const root = useRef(stub);
  root.current = stub;
  const gone = useRef(false);
  const cancel = useRef(() => {});
  useEffect(() => {
    // Reset here because React's Strict Mode runs the cleanup and then the effect again on the
    // same refs in development. Otherwise `gone` would stay true and every sign-in would be
    // dropped.
    gone.current = false;
    return () => {
      gone.current = true;
      cancel.current();
    };
  }, []);

  async function signIn(vendorId: string) {
    setError("");
    setRunning(vendorId);
    // Opened before the first `await`, while the click still counts as a user gesture. Browsers
    // tend to block popups that are opened later.
    const popup = openPopupWindow({ name: "gatekeeper-login", desktopPopup: true });
    if (!popup) {
      setRunning(null);
      return setError(POPUP_BLOCKED_MESSAGE);
    }
    writeSigningInPage(popup);
    try {
      const desktop = isDesktop();
      const { url, attempt, claim } = await root.current.startGatekeeperLogin(vendorId, {
        reclaimable: true,
        ...(desktop && { completionRedirect: BACK_TO_THE_APPLICATION }),
      });
      // The component may have been unmounted while the server answered. `waitForOAuthLogin`
      // hasn't taken over `attempt` yet, so it is disposed here; after the handover, `done` does
      // that.
      if (gone.current) {
        attempt[Symbol.dispose]();
        popup.close();
        return;
      }
      popup.location.replace(url);
      setInBrowser(desktop);
      const login = waitForOAuthLogin({
        popup,
        wait: () => attempt.wait(),
        claim,
        redeem: (value) => root.current.claimGatekeeperLogin(value),
        done: () => attempt[Symbol.dispose](),
        inSystemBrowser: desktop,
      });
      cancel.current = login.cancel;
      const token = await login.promise;
      if (gone.current) return;
      setInBrowser(false);
      setSessionToken(token);
      if (desktop) bringDesktopWindowForward();
      // `running` stays set on success, so the buttons can't start a second sign-in while the
      // callback or the reload takes over.
      if (onSuccess) onSuccess();
      else window.location.reload();
    } catch (failure) {
      // The Cancel button leads here too: it rejects `login.promise`, and its message is then
      // shown like that of other failures.
      try {
        popup.close();
      } catch {
        // The popup is already closed.
      }
      if (gone.current) return;
      setInBrowser(false);
      setRunning(null);
      if (isConnectionError(failure)) setError(SIGN_IN_CONNECTION_LOST_MESSAGE);
      else setError(failure instanceof Error ? failure.message : "Could not sign in");
    }
  }

  if (vendors.length === 0) return null;
  return (
    <div className="grid gap-2">
      {error && <Notice tone="bad" title={error} />}
      {inBrowser && (
        <div role="status" className="flex items-center gap-3 text-ink-soft">
          <Spinner />
          <p className="flex-1">Finish signing in in your browser. You are signed in here as soon as you are done.</p>
          <Button size="small" onClick={() => cancel.current()}>
            Cancel
          </Button>
        </div>
      )}
      {vendors.map(({ vendorId, displayName, logo }) => (
        <Button
          key={vendorId}
          size="large"
          className="w-full"
          busy={running === vendorId}
          disabled={running !== null && running !== vendorId}
          onClick={() => signIn(vendorId)}
        >
          {logo && <img src={logo.url} alt="" className="h-4.5" />}
          Continue with {displayName}
        </Button>
      ))}
    </div>
  );
}
