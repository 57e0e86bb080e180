/** The one decision before any page: who sees it, and in which frame. */
import { Outlet, useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { type ReactNode, Suspense, useEffect, useState } from "react";
import { AuthModalProvider } from "../account/auth-modal.tsx";
import { hasInsetChrome, isDesktop, showsDownloadPage } from "../foundation/desktop.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { UiFeatureFlagsProvider } from "../foundation/feature-flags.tsx";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { nextPaint } from "../foundation/next-frame.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import {
  isAgentsEmbed,
  isAlwaysPublic,
  isGuestHome,
  isPublicWhenSignedOut,
  isWorkspaceEditor,
  parseEmailLink,
  saveReturnTo,
  takeReturnTo,
} from "../foundation/route-access.ts";
import { useServerConfig, useSignInSettings } from "../foundation/server-config.tsx";
import { connection } from "../foundation/session/connection.ts";
import { ConnectionLostPill, useConnectionLost } from "../foundation/session/rpc-context.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { ServerUnavailable } from "../foundation/session/server-unavailable.tsx";
import { SERVER_AWAY } from "../foundation/session/session.ts";
import { AuthProvider, useSessionAuth } from "../foundation/session/session-context.tsx";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";
import { StudioLayout } from "../studio/studio-shell.tsx";
import { SharedFilesQuestion } from "../task/publish/shared-files-question.tsx";

const AuthDialog = lazyComponent(async () => {
  // The screen that it opens on is there first.
  await nextPaint();
  return (await import("../account/auth-dialog.tsx")).AuthDialog;
});
const EmailVerificationGate = lazyComponent(() =>
  import("../account/email-verification-gate.tsx").then((module) => module.EmailVerificationGate),
);
const OnboardingSetup = lazyComponent(() => import("../account/onboarding.tsx").then((module) => module.OnboardingSetup));
const BillingAccountDialog = lazyComponent(() =>
  import("../billing/billing-account-dialog.tsx").then((module) => module.BillingAccountDialog),
);
const BrowserFrame = lazyComponent(() => import("../browser-frame/browser-frame.tsx").then((module) => module.BrowserFrame));
const GuestShell = lazyComponent(() => import("../browser-frame/guest-shell.tsx").then((module) => module.GuestShell));
const EmailLinkPage = lazyComponent(() => import("../public-pages/web-host-pages.tsx").then((module) => module.EmailLinkPage));
const DownloadAppPage = lazyComponent(() =>
  import("../public-pages/web-host-pages.tsx").then((module) => module.DownloadAppPage),
);

/** Of the page that the router draws: on the way to another address, that is still the old one. */
const usePath = () => useRouterState({ select: ({ matches, location }) => matches.at(-1)?.pathname ?? location.pathname });

/** On a public web host only a few pages exist; everywhere else the gate decides. */
export function RootRoute() {
  const path = usePath();
  // The page takes the link out of the address, so it is read once.
  const [emailLink] = useState(() => parseEmailLink(path, window.location.search));
  return (
    <Suspense fallback={<WaitingScreen />}>
      {!showsDownloadPage(path) ? (
        <AuthGate path={path} />
      ) : emailLink && path === "/" ? (
        <EmailLinkPage meanwhile={<WaitingScreen />} link={emailLink} />
      ) : (
        <DownloadAppPage meanwhile={<WaitingScreen />} />
      )}
    </Suspense>
  );
}

// After a sign-out nobody is led back to the page that was open, but to those that they ask for from then on.
let signedInEarlier = false;

function AuthGate({ path }: { path: string }) {
  const { authenticatedApi, isLoading, error, logout } = useSessionAuth();
  const connectionLost = useConnectionLost();
  const { emailVerificationRequired } = useSignInSettings();
  useEffect(() => {
    // Whoever is known on the new session has a working one.
    if (authenticatedApi) connection.markConnectionRestored();
  }, [authenticatedApi]);
  if (authenticatedApi) signedInEarlier = true;

  const signedOut = authenticatedApi === null;
  const isPublic = isAlwaysPublic(path) || (signedOut && isPublicWhenSignedOut(path));
  const guestHome = isGuestHome(path) && signedOut && !isLoading && !error;
  const isStranger = signedOut && !isLoading && (isPublic || guestHome);
  useEffect(() => {
    if (!isStranger) return;
    signedInEarlier = false;
    // Whoever signs in on a page that they may see stays there, wherever they wanted to go before.
    if (isPublicWhenSignedOut(path)) takeReturnTo();
  }, [isStranger, path]);

  if (isAgentsEmbed(path) && isDesktop() && !isLoading) {
    return (
      <main className="h-full">
        <Outlet />
      </main>
    );
  }
  if ((error || (isLoading && connectionLost)) && !isPublic) return <ServerUnavailable sentence={error ?? SERVER_AWAY} />;
  if (isLoading && !isPublic) return <WaitingScreen>Loading...</WaitingScreen>;
  if (isPublic || guestHome) {
    const offersSignIn = guestHome || isPublicWhenSignedOut(path);
    return (
      <AuthModalProvider>
        {guestHome && path === "/" && isDesktop() ? (
          <StudioLayout>
            <Outlet />
          </StudioLayout>
        ) : guestHome && path === "/agent" && !isDesktop() ? (
          <GuestShell meanwhile={<WaitingScreen />}>
            <Outlet />
          </GuestShell>
        ) : (
          <main className="h-full">
            <Outlet />
          </main>
        )}
        {offersSignIn && <AuthDialog />}
      </AuthModalProvider>
    );
  }
  if (signedOut) return <ToSignIn />;

  const application = <OnboardingGate authenticatedApi={authenticatedApi} connectionLost={connectionLost} path={path} />;
  return (
    <AuthProvider authenticatedApi={authenticatedApi} onLogout={logout}>
      <UiFeatureFlagsProvider>
        {emailVerificationRequired ? (
          <EmailVerificationGate meanwhile={<WaitingScreen />}>{application}</EmailVerificationGate>
        ) : (
          application
        )}
      </UiFeatureFlagsProvider>
    </AuthProvider>
  );
}

/** Sends somebody to the sign-in, and remembers where they wanted to go. */
function ToSignIn() {
  const navigate = useNavigate();
  const { state } = useRouter();
  // Only the address that led here counts.
  useEffect(() => {
    if (!signedInEarlier && state.location.pathname !== "/") saveReturnTo(state.location.href);
    void navigate({ to: "/", search: { auth: "login" }, replace: true });
  }, []);
  return <WaitingScreen />;
}

const onboarded = defineQuery(
  async (api: AccountStub): Promise<boolean> => {
    try {
      return await api.isOnboardingCompleted();
    } catch (error) {
      // The next session is asked.
      if (isConnectionError(error)) throw error;
      console.error("Failed to check onboarding status:", error);
      // Better in than locked out by a fault of ours.
      return onboarded.get([]).value ?? true;
    }
  },
  { what: "onboarding status" },
);

/** A new person is set up first; then the page appears in its frame, or the one they came for. */
function OnboardingGate({
  authenticatedApi,
  connectionLost,
  path,
}: {
  authenticatedApi: AccountStub;
  connectionLost: boolean;
  path: string;
}) {
  const { value: isSetUp } = useQuery(onboarded, authenticatedApi);
  const { history } = useRouter();
  const asksWhoPays = useServerConfig()?.cloudflareLimitsEnabled === true;
  useEffect(() => {
    const wanted = isSetUp && takeReturnTo();
    if (wanted) history.replace(wanted);
  }, [isSetUp, history]);

  const embed = isAgentsEmbed(path);
  if (isSetUp === undefined && !embed) return <WaitingScreen />;
  if (isSetUp === false)
    return <OnboardingSetup meanwhile={<WaitingScreen />} onComplete={() => onboarded.update([], () => true)} />;
  const alone = embed || (path === "/agent" && isDesktop() && !hasInsetChrome());
  const page: ReactNode = <Outlet />;
  const inFrame = isDesktop() ? (
    <StudioLayout>{page}</StudioLayout>
  ) : (
    <BrowserFrame meanwhile={<WaitingScreen />} editor={isWorkspaceEditor(path)}>
      {page}
    </BrowserFrame>
  );
  return (
    <>
      {connectionLost && <ConnectionLostPill />}
      {asksWhoPays && <BillingAccountDialog />}
      <SharedFilesQuestion />
      {alone ? <main className="h-full">{page}</main> : inFrame}
    </>
  );
}
