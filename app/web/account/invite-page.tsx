/*
 * Shows an invitation to a team and lets the person accept it. The sign-in state chooses between
 * two views: a signed-out person sees the invitation read through the root stub and gets buttons
 * that open the auth modal, while a signed-in person sees it read through the authenticated API
 * and can join. Both views draw their messages in the same empty-state frame. After a join, a
 * confirmation is shown briefly before the page moves on to the profile.
 */
import { Link, useNavigate, useParams } from "@tanstack/react-router";
import { type ComponentProps, type ReactNode, useEffect, useState } from "react";
import type { OrgInvitation } from "../../../server-api/index.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi, useSessionAuth } from "../foundation/session/session-context.tsx";
import { joinTeam } from "../foundation/teams.ts";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";
import { addToast, Button, EmptyState, Users } from "../ui/index.ts";
import { useAuthModal } from "./auth-modal.tsx";

/** Page of the route `/invite/$token`. Shows the invitation with a Join button. Opening the link never joins a team by itself. */
export function InvitePage() {
  useDocumentTitle("Team invite");
  const { token } = useParams({ from: "/invite/$token" });
  const { isAuthenticated, isLoading } = useSessionAuth();
  // `isLoading` is tested first, so that a signed-in person doesn't see the signed-out view while
  // the session is still being determined. The key gives each token its own `Invitation`, so a
  // state such as "joined" doesn't carry over to the next link.
  return (
    <div className="h-full">
      {isLoading ? <WaitingScreen /> : isAuthenticated ? <Invitation key={token} token={token} /> : <SignedOut token={token} />}
    </div>
  );
}

const anonymousInvitation = defineQuery((root: RootStub, token: string) => root.describeOrgInvite(token), {
  what: "an invitation",
  freshFor: 0,
  everybodys: true,
});

/** Sentence that names the inviting person and the team. */
const Inviter = ({ invitation: { name, invitedBy } }: { invitation: OrgInvitation }) => (
  <>
    {invitedBy ? <strong className="font-semibold text-ink">{invitedBy}</strong> : "Somebody"} invites you to the team{" "}
    <strong className="font-semibold text-ink">{name}</strong>.
  </>
);

function SignedOut({ token }: { token: string }) {
  const { openAuth } = useAuthModal();
  const { value, failed } = useQuery(anonymousInvitation, useRpcStub(), token);
  // Three results are told apart here: undefined without a failure is still loading, null means
  // that the invitation is gone, and a failure without a value still offers sign-in, with a
  // general text.
  if (value === undefined && !failed) return <WaitingScreen />;
  if (value === null) {
    return (
      <Invite gone text="This invitation is no longer valid. Ask for a new one.">
        <Button variant="primary" asChild>
          <Link to="/">Back home</Link>
        </Button>
      </Invite>
    );
  }
  return (
    <Invite
      text={
        value ? (
          <>
            <Inviter invitation={value} /> To join, sign in or create an account with the address {value.email}.
          </>
        ) : (
          "Sign in or create an account with the invited email to join this team."
        )
      }
      actionLabel="Sign in"
      onAction={() => openAuth("login")}
    >
      <Button variant="quiet" asChild>
        <Link to="/">Back home</Link>
      </Button>
      <Button onClick={() => openAuth("signup", { email: value?.email })}>Sign up</Button>
    </Invite>
  );
}

type InviteProps = Pick<ComponentProps<typeof EmptyState>, "actionLabel" | "onAction" | "gone" | "children"> & {
  text: ReactNode;
};
const Invite = ({ text, ...way }: InviteProps) => (
  <EmptyState page icon={<Users />} title="Team invite" description={text} {...way} />
);

/** Returns the error as a value, because its message is shown to the person. */
const invitation = defineQuery(
  async (api: AccountStub, token: string): Promise<{ team: OrgInvitation } | { problem: string }> => {
    try {
      return { team: await api.describeOrgInvite(token) };
    } catch (error) {
      return { problem: errorMessageOr(error, "Could not open this invite") };
    }
  },
  { what: "an invitation", freshFor: 0 },
);
const JOINED_FOR = 1_200;

function Invitation({ token }: { token: string }) {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const { value } = useQuery(invitation, authenticatedApi, token);
  // Starts as "asked". `join` moves it to "working" and then to an object with `joined` or
  // `problem`, or back to "asked" after a connection error.
  const [state, setState] = useState<"asked" | "working" | { joined: string } | { problem: string }>("asked");
  const navigate = useNavigate();
  const joined = typeof state === "object" && "joined" in state;
  // The cleanup cancels the timer, so a person who leaves within the 1.2 seconds isn't pulled to
  // the profile afterwards.
  useEffect(() => {
    if (!joined) return;
    const timer = setTimeout(() => void navigate({ to: "/profile" }), JOINED_FOR);
    return () => clearTimeout(timer);
  }, [joined, navigate]);

  async function join() {
    setState("working");
    try {
      setState({ joined: await joinTeam(authenticatedApi, token) });
    } catch (error) {
      const problem = errorMessageOr(error, "Could not accept invite");
      // Any other error is final for this view: its message replaces the Join button, so the same
      // attempt can't be repeated there.
      if (!isConnectionError(error)) return setState({ problem });
      // The person can retry on the next connection.
      setState("asked");
      addToast({ title: problem, variant: "error" });
    }
  }

  // Tested before the query's value, so that a later answer about the invitation can't replace the
  // confirmation.
  if (typeof state === "object" && "joined" in state) return <Invite text={<span role="status">Joined {state.joined}</span>} />;
  // The joined state has returned above, so an object in `state` can only hold a problem here.
  // While `state` is a string, the problem can only come from loading the invitation.
  const problem = typeof state === "object" ? state.problem : value && "problem" in value ? value.problem : null;
  if (problem) {
    return (
      <Invite gone text={<span role="alert">{problem}</span>}>
        <Button variant="primary" asChild>
          <Link to="/profile">Go to profile</Link>
        </Button>
      </Invite>
    );
  }
  if (!value || !("team" in value)) return <WaitingScreen />;
  return (
    <Invite
      text={
        <>
          <Inviter invitation={value.team} /> You join as {currentUser?.name}
          {currentUser?.email && ` (${currentUser.email})`}. Your AI use then counts towards the team’s allowance; you can switch
          back in your profile menu.
        </>
      }
    >
      <Button asChild>
        <Link to="/">Not now</Link>
      </Button>
      <Button variant="primary" busy={state === "working"} onClick={join}>
        Join
      </Button>
    </Invite>
  );
}
