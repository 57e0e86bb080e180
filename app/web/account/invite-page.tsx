import { Link, useNavigate, useParams } from "@tanstack/react-router";
import { type ReactNode, useEffect, useState } from "react";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { useHasPage } from "../foundation/open-pages.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi, useSessionAuth } from "../foundation/session/session-context.tsx";
import { joinTeam } from "../foundation/teams.ts";
import { Button, Spinner, Users } from "../ui/index.ts";
import { useAuthModal } from "./auth-modal.tsx";

/** The page of `/invite/$token`: what the link leads to, and a button that joins. A link alone never makes anybody join. */
export function InvitePage() {
  useDocumentTitle("Team invite");
  const { token } = useParams({ from: "/invite/$token" });
  const { isAuthenticated, isLoading } = useSessionAuth();
  return (
    <div className="grid h-full place-content-center justify-items-center gap-4 p-6 text-center">
      {isLoading ? (
        <Spinner label="Loading" className="size-6" />
      ) : (
        <>
          <span className="ui-tile">
            <Users />
          </span>
          <h1 className="text-title">Team invite</h1>
          {isAuthenticated ? <Invitation key={token} token={token} /> : <SignedOut />}
        </>
      )}
    </div>
  );
}

function SignedOut() {
  const { openAuth } = useAuthModal();
  return (
    <>
      <p className="max-w-sm text-balance text-ink-soft">
        Sign in or create an account with the invited email to join this team.
      </p>
      <div className="flex gap-2">
        <Button variant="primary" onClick={() => openAuth("login")}>
          Sign in
        </Button>
        <Button onClick={() => openAuth("signup")}>Sign up</Button>
      </div>
      <Link to="/" className="text-link">
        Back home
      </Link>
    </>
  );
}

/** Kept as a value: the reason is for the person to read. */
const invitation = defineAnswer(
  async (api: AccountStub, token: string): Promise<{ team: string } | { problem: string }> => {
    try {
      return { team: (await api.describeOrgInvite(token)).name };
    } catch (error) {
      return { problem: errorMessageOr(error, "Could not open this invite") };
    }
  },
  { what: "an invitation", freshFor: 0 },
);
const JOINED_FOR = 1_200;

function Invitation({ token }: { token: string }) {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const { value } = useAnswer(invitation, authenticatedApi, token);
  const [state, setState] = useState<"asked" | "working" | { joined: string } | { problem: string }>("asked");
  const navigate = useNavigate();
  const after = useHasPage()("/profile") ? "/profile" : "/";
  const joined = typeof state === "object" && "joined" in state;
  useEffect(() => {
    if (!joined) return;
    const timer = setTimeout(() => void navigate({ to: after }), JOINED_FOR);
    return () => clearTimeout(timer);
  }, [joined, after, navigate]);

  async function join() {
    setState("working");
    try {
      setState({ joined: await joinTeam(authenticatedApi, token) });
    } catch (error) {
      setState({ problem: errorMessageOr(error, "Could not accept invite") });
    }
  }

  if (joined) return <p role="status">Joined {state.joined}</p>;
  const problem = typeof state === "object" ? state.problem : value && "problem" in value ? value.problem : null;
  if (problem) {
    return (
      <>
        <p role="alert" className="max-w-sm text-balance text-bad">
          {problem}
        </p>
        <WayOn to={after}>{after === "/" ? "Back home" : "Go to profile"}</WayOn>
      </>
    );
  }
  if (!value || !("team" in value)) return <Spinner label="Loading the invitation" />;
  return (
    <>
      <p className="max-w-sm text-balance text-ink-soft">
        Join <strong className="font-semibold text-ink">{value.team}</strong> as {currentUser?.name}
        {currentUser?.email && ` (${currentUser.email})`}. Your AI use then counts towards the team’s allowance; you can switch
        back in your profile menu.
      </p>
      <Button variant="primary" busy={state === "working"} onClick={join}>
        Join
      </Button>
      <WayOn to="/">Not now</WayOn>
    </>
  );
}

const WayOn = ({ to, children }: { to: "/" | "/profile"; children: ReactNode }) => (
  <Link to={to} className="text-link">
    {children}
  </Link>
);
