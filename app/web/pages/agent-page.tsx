import { useSearch } from "@tanstack/react-router";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useServerConfig, useServerConfigFailed } from "../foundation/server-config.tsx";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { coworkersPage, useCoworkersUrl } from "../studio/agents/coworkers.ts";
import { CoworkersFrame, CoworkersWaiting } from "../studio/agents/coworkers-frame.tsx";
import { HomeScreen, useSignInLink } from "./home-page.tsx";

/** The page of `/agent`: the deployment's own agent service if it has one, else the studio's home for agents. */
export function AgentPage() {
  const search = useSearch({ from: "/agent" });
  useSignInLink(search);
  const known = useServerConfig() !== null;
  const failed = useServerConfigFailed();
  const coworkers = useCoworkersUrl();
  // The agent service has no sign-in of its own.
  const signedIn = useMaybeAuthenticatedApi() !== null;
  useDocumentTitle(signedIn ? "Agent" : "");
  if (!known) return <CoworkersWaiting failed={failed} />;
  if (coworkers && signedIn && isDesktop()) {
    return <CoworkersFrame title="Velmo Agent" src={coworkersPage(coworkers, search.agent)} />;
  }
  return <HomeScreen prompt={search.prompt} />;
}
