import { useRouter, useSearch } from "@tanstack/react-router";
import { useEffect } from "react";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { DesktopSignInScreen } from "../account/desktop-sign-in-screen.tsx";
import { isAgentSurfacePath, isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { savePendingHomePrompt } from "../foundation/pending-prompt.ts";
import { waitsForSignIn } from "../foundation/route-access.ts";
import type { AuthMode } from "../foundation/search-params.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { StudioSidebar } from "../studio/studio-shell.tsx";
import { addToast } from "../ui/index.ts";

const StudioHome = lazyComponent(() => import("../studio/home/studio-home.tsx").then((module) => module.StudioHome));
const AgentHome = lazyComponent(() => import("../studio/agents/agent-home.tsx").then((module) => module.AgentHome));
const GuestHomeComposer = lazyComponent(() =>
  import("../studio/agents/guest-agent-home.tsx").then((module) => module.GuestHomeComposer),
);
const WebHome = lazyComponent(() => import("../studio/home/web-home.tsx").then((module) => module.WebHome));
const LandingPage = lazyComponent(() => import("../public-pages/landing/landing-page.tsx").then((module) => module.LandingPage));
/** Preloads the probable home page while the session is being checked. */
export function expectHome({ signedIn }: { signedIn: boolean }) {
  if (!isDesktop() && !signedIn && window.location.pathname === "/") void LandingPage.fetch().catch(() => {});
  if (!isDesktop() || !signedIn) return;
  void StudioSidebar.fetch().catch(() => {});
  if (window.location.pathname === "/") void StudioHome.fetch().catch(() => {});
}

type SignInLink = { auth?: AuthMode; token?: string; u?: string; prompt?: string };
/** Opens the sign-in dialog if the link asks for it. The link's `prompt` is preserved until the person has signed in. */
export function useSignInLink({ auth, token, u, prompt }: SignInLink) {
  const openAuth = useMaybeAuthModal()?.openAuth;
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const { history } = useRouter();
  // After a reload, the requested page still waits for the sign-in.
  useEffect(() => {
    if (waitsForSignIn()) openAuth?.("login");
  }, [openAuth]);
  useEffect(() => {
    if (!auth || !(openAuth || signedIn)) return;
    if (signedIn) {
      const description = auth === "reset" ? "To set a new password with this link, sign out and open it again." : undefined;
      addToast({ title: "You are signed in already", description, variant: "info" });
    } else openAuth?.(auth, { token, username: u });
    if (prompt && !signedIn) savePendingHomePrompt(prompt);
    // Removes the parameters from the URL, so that a reload doesn't open the dialog again. The home page reads `prompt`.
    const rest = prompt && signedIn ? `?prompt=${encodeURIComponent(prompt)}` : "";
    history.replace(window.location.pathname + rest);
  }, [auth, token, u, prompt, openAuth, signedIn, history]);
}

/** The page of `/`. */
export function HomePage() {
  const search = useSearch({ from: "/" });
  useSignInLink(search);
  return <HomeScreen prompt={search.prompt} format={search.format} />;
}

/** The home page: the studio's when signed in, the landing page or the sign-in when signed out. */
export function HomeScreen(given: { prompt?: string; format?: string }) {
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const agents = isAgentSurfacePath(window.location.pathname);
  const title = agents ? "Agent" : "Home";
  const landing = !signedIn && !isDesktop() && !agents;
  useDocumentTitle(signedIn ? title : landing ? undefined : "");
  if (landing) return <LandingPage />;
  if (signedIn && isDesktop() && !agents) return <StudioHome {...given} />;
  if (!signedIn && !agents) return <DesktopSignInScreen />;
  if (!signedIn) return <GuestHomeComposer prompt={given.prompt} />;
  return agents ? <AgentHome prompt={given.prompt} /> : <WebHome {...given} />;
}
