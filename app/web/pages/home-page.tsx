import { useRouter, useSearch } from "@tanstack/react-router";
import { useEffect } from "react";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { DesktopSignInScreen } from "../account/desktop-sign-in-screen.tsx";
import { isAgentSurfacePath, isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { savePendingHomePrompt } from "../foundation/pending-prompt.ts";
import type { AuthMode } from "../foundation/search-params.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { StudioSidebar } from "../studio/studio-shell.tsx";
import { addToast } from "../ui/index.ts";

const StudioHome = lazyComponent(() => import("../studio/home/studio-home.tsx").then((module) => module.StudioHome));
const AgentHome = lazyComponent(() => import("../studio/agents/agent-home.tsx").then((module) => module.AgentHome));
const GuestAgentHome = lazyComponent(() =>
  import("../studio/agents/guest-agent-home.tsx").then((module) => module.GuestAgentHome),
);
const WebHome = lazyComponent(() => import("../studio/home/web-home.tsx").then((module) => module.WebHome));
const LandingPage = lazyComponent(() => import("../public-pages/landing/landing-page.tsx").then((module) => module.LandingPage));
/** While it is still being checked who is there, the home that they will probably see is fetched. */
export function expectHome({ signedIn }: { signedIn: boolean }) {
  if (!isDesktop() && !signedIn && window.location.pathname === "/") void LandingPage.fetch().catch(() => {});
  if (!isDesktop() || !signedIn) return;
  void StudioSidebar.fetch().catch(() => {});
  if (window.location.pathname === "/") void StudioHome.fetch().catch(() => {});
}

type SignInLink = { auth?: AuthMode; token?: string; u?: string; prompt?: string };
/** Opens the sign-in that a link asks for. Its text waits until then. */
export function useSignInLink({ auth, token, u, prompt }: SignInLink) {
  const openAuth = useMaybeAuthModal()?.openAuth;
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const { history } = useRouter();
  useEffect(() => {
    if (!auth || !(openAuth || signedIn)) return;
    if (signedIn) {
      const description = auth === "reset" ? "To set a new password with this link, sign out and open it again." : undefined;
      addToast({ title: "You are signed in already", description, variant: "info" });
    } else openAuth?.(auth, { token, username: u });
    if (prompt && !signedIn) savePendingHomePrompt(prompt);
    // A reload doesn't ask again. The home takes the text that came with the link.
    const rest = prompt && signedIn ? `?prompt=${encodeURIComponent(prompt)}` : "";
    history.replace(window.location.pathname + rest);
  }, [auth, token, u, prompt, openAuth, signedIn, history]);
}

/** The page of "/". */
export function HomePage() {
  const search = useSearch({ from: "/" });
  useSignInLink(search);
  return <HomeScreen prompt={search.prompt} format={search.format} />;
}

/** The home for whoever is there: the studio's own when signed in, the way in when not. */
export function HomeScreen(given: { prompt?: string; format?: string }) {
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const agents = isAgentSurfacePath(window.location.pathname);
  const title = agents ? "Agent" : "Home";
  const landing = !signedIn && !isDesktop() && !agents;
  useDocumentTitle(signedIn ? title : landing ? undefined : "");
  if (landing) return <LandingPage />;
  if (signedIn && isDesktop() && !agents) return <StudioHome {...given} />;
  if (!signedIn && !agents) return <DesktopSignInScreen />;
  if (!signedIn) return <GuestAgentHome prompt={given.prompt} />;
  return agents ? <AgentHome prompt={given.prompt} /> : <WebHome {...given} />;
}
