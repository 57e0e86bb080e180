/*
 * Opens the registrations desk for administrators, either as a page of its own or embedded with a
 * given theme. Without a session it shows a password form; with one, a gate first asks for admin
 * access and only then draws the desk. The sign-in form doesn't navigate anywhere: once the
 * session has started, the page renders again and the gate takes its place.
 */
import { Link, useSearch } from "@tanstack/react-router";
import { useLayoutEffect, useState } from "react";
import { EMPTY_FIELDS, PasswordForm } from "../account/account-form.tsx";
import { loginWithPassword } from "../account/sign-in.ts";
import { useFormSubmit } from "../account/use-form-submit.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { applyStoredThemeMode, applyThemeMode } from "../foundation/look/theme.ts";
import { useAdminApi } from "../foundation/session/admin-api.ts";
import { ConnectionLostPill, useConnectionLost, useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { ServerUnavailable } from "../foundation/session/server-unavailable.tsx";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Notice } from "../ui/index.ts";
import { RegistrationsDesk } from "./desk.tsx";
import { Waiting } from "./founders-only.tsx";
import { DeskHead } from "./parts.tsx";
import { HeaderBar } from "./startups-chrome.tsx";

/** The page on which administrators decide about applications. It can be embedded in another page with its own theme. */
export function RegistrationsDeskPage() {
  useDocumentTitle("Registrations");
  // A theme in the address marks the embedded case: the page then follows that theme and leaves
  // out the header bar.
  const { theme } = useSearch({ from: "/desk/registration" });
  // A layout effect runs before the browser paints, so the page doesn't appear in the stored theme
  // first.
  useLayoutEffect(() => {
    if (!theme) return;
    applyThemeMode(theme);
    // Lets the background of the embedding page show through.
    document.body.style.background = "transparent";
    return () => {
      // Remove the theme that `index.html` set for the first frame.
      document.getElementById("desk-look")?.remove();
      // An empty string removes the inline style, so the stylesheet's background applies again.
      // The stored theme is restored for the rest of the app.
      document.body.style.background = "";
      applyStoredThemeMode();
    };
  }, [theme]);
  const { authenticatedApi, isLoading, error } = useSessionAuth();
  const connectionLost = useConnectionLost();

  if (error) return <ServerUnavailable sentence={error} />;
  // The session's API is checked first, then loading. The sign-in form therefore appears only when
  // it is settled that there is no session, and not briefly during the start.
  return (
    <div className="startups text-base!">
      {connectionLost && <ConnectionLostPill />}
      {!theme && (
        <HeaderBar>
          <Button asChild className="rounded-pill">
            <Link to="/">Open Velmo</Link>
          </Button>
        </HeaderBar>
      )}
      <div className="mx-auto w-full max-w-[1040px] px-6 py-10 max-[560px]:px-4">
        {authenticatedApi ? <RegistrationsDeskGate api={authenticatedApi} /> : isLoading ? <Waiting /> : <DeskSignInForm />}
      </div>
    </div>
  );
}

/**
 * `admin` has three states: undefined while the answer is pending, another empty value for an
 * account without admin rights, and otherwise the stub that the desk works with.
 */
function RegistrationsDeskGate({ api }: { api: AccountStub }) {
  const { admin, failed } = useAdminApi(api);
  // Comes before the check for undefined, since a failed request may leave no answer and would
  // then look like endless waiting.
  if (failed) return <Notice tone="bad">Could not open registrations. Reload to try again.</Notice>;
  if (admin === undefined) return <Waiting />;
  if (!admin) return <DeskHead>Only Velmo admins can review startup registrations.</DeskHead>;
  return <RegistrationsDesk admin={admin} />;
}

function DeskSignInForm() {
  const stub = useRpcStub();
  const session = useSessionAuth();
  const task = useFormSubmit();
  const [fields, setFields] = useState(EMPTY_FIELDS);
  const signIn = () =>
    task.run("Sign in failed", async () => {
      const token = await loginWithPassword(stub, fields.username, fields.password);
      // An empty token means refused credentials. The sentence goes back to `task.run`, and no
      // session is started.
      if (!token) return "Invalid username, email, or password";
      setSessionToken(token);
      // Awaited so that the task stays pending until the session has started.
      await session.login(token);
    });
  return (
    <div className="mx-auto grid max-w-[380px] gap-6 pt-10">
      <DeskHead>Sign in with your Velmo admin account to review startup registrations.</DeskHead>
      <PasswordForm
        words={{ submit: "Sign in" }}
        fields={fields}
        onChange={(next) => setFields((before) => ({ ...before, ...next }))}
        task={task}
        onSubmit={signIn}
      />
    </div>
  );
}
