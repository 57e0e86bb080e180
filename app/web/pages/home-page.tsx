import { useNavigate, useSearch } from "@tanstack/react-router";
import { lazy, Suspense, useEffect } from "react";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { DesktopSignInScreen } from "../account/desktop-sign-in-screen.tsx";
import { isAgentSurfacePath, isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { NotHereYet } from "../foundation/message-pages.tsx";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { loadSidebar } from "../studio/studio-shell.tsx";

const loadStudioHome = () => import("../studio/home/studio-home.tsx").then((module) => ({ default: module.StudioHome }));
const StudioHome = lazy(loadStudioHome);
const WebHome = lazy(() => import("../studio/home/web-home.tsx").then((module) => ({ default: module.WebHome })));
const LandingPage = lazy(() =>
  import("../public-pages/landing/landing-page.tsx").then((module) => ({ default: module.LandingPage })),
);
/** For somebody with a session, the sidebar and the home are fetched while that is still being checked. */
export function expectHome() {
  if (!isDesktop()) return;
  void loadSidebar().catch(() => {});
  if (window.location.pathname === "/") void loadStudioHome().catch(() => {});
}

/** The page of "/": opens the sign-in that a link asks for, then shows the home that fits. */
export function HomePage() {
  const { auth, token, u, prompt, format } = useSearch({ from: "/" });
  const modal = useMaybeAuthModal();
  const openAuth = modal?.openAuth;
  const navigate = useNavigate();
  useEffect(() => {
    if (!auth || !openAuth) return;
    openAuth(auth, { token, username: u });
    // A reload doesn't ask again.
    void navigate({ to: "/", replace: true });
  }, [auth, token, u, openAuth, navigate]);
  return <HomeScreen prompt={prompt} format={format} />;
}

/** The home for whoever is there: the studio's own when signed in, the way in when not. */
export function HomeScreen(given: { prompt?: string; format?: string }) {
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const agents = isAgentSurfacePath(window.location.pathname);
  const title = agents ? "Agent" : "Home";
  const landing = !signedIn && !isDesktop() && !agents;
  useDocumentTitle(signedIn ? title : landing ? undefined : "");
  if (landing) {
    return (
      <Suspense>
        <LandingPage />
      </Suspense>
    );
  }
  if (signedIn && isDesktop() && !agents) {
    return (
      <Suspense>
        <StudioHome {...given} />
      </Suspense>
    );
  }
  if (signedIn && !agents) {
    return (
      <Suspense>
        <WebHome {...given} />
      </Suspense>
    );
  }
  return signedIn ? <NotHereYet title={title} /> : <DesktopSignInScreen />;
}
