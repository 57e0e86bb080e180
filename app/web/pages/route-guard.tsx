/** Decides for every page who may see it, and in which frame. */
import { Outlet, useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { type ReactNode, Suspense, useEffect, useState } from "react";
import { AuthModalProvider } from "../account/auth-modal.tsx";
import { useMessageQueue } from "../conversation/queued-message.ts";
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
import { SERVER_UNREACHABLE } from "../foundation/session/session.ts";
import { AuthProvider, useSessionAuth } from "../foundation/session/session-context.tsx";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";
import { StudioLayout } from "../studio/studio-shell.tsx";
import { SharedFilesQuestion } from "../task/publish/shared-files-question.tsx";
import { SiteQuestion } from "../task/publish/site-question.tsx";

const AuthDialog = lazyComponent(async () => {
  // Render the page behind the dialog first.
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

/** The path of the rendered page. During a navigation, `location` already has the next one. */
const usePath = () => useRouterState({ select: ({ matches, location }) => matches.at(-1)?.pathname ?? location.pathname });

/** Public web hosts serve only a few pages; on all other hosts `AuthGate` decides. */
export function RootRoute() {
  const path = usePath();
  return (
    <Suspense fallback={<WaitingScreen />}>
      {showsDownloadPage(path) ? (
        <EmailLinkGate>
          <DownloadAppPage meanwhile={<WaitingScreen />} />
        </EmailLinkGate>
      ) : (
        <AuthGate path={path} />
      )}
    </Suspense>
  );
}

/** Shows the page of an e-mailed link if one was opened. The link's account may differ from the signed-in one. */
function EmailLinkGate({ children }: { children: ReactNode }) {
  // Read once, since the page removes the link's parameters from the URL.
  const [link] = useState(() => parseEmailLink(window.location.pathname, window.location.search));
  return link ? <EmailLinkPage meanwhile={<WaitingScreen />} link={link} /> : children;
}

// True after a session in this window. After signing out, the page that was open isn't restored at the next sign-in, only pages requested
// later.
let signedInEarlier = false;

function AuthGate({ path }: { path: string }) {
  const { authenticatedApi, isLoading, error, logout } = useSessionAuth();
  const connectionLost = useConnectionLost();
  const { emailVerificationRequired } = useSignInSettings();
  useEffect(() => {
    // An authenticated session proves that the connection works.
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
    // After signing in on a public page, the person stays on that page: drop the stored return URL.
    if (isPublicWhenSignedOut(path)) takeReturnTo();
  }, [isStranger, path]);

  if (isAgentsEmbed(path) && isDesktop() && !isLoading) {
    return (
      <main className="h-full">
        <Outlet />
      </main>
    );
  }
  if ((error || (isLoading && connectionLost)) && !isPublic) return <ServerUnavailable sentence={error ?? SERVER_UNREACHABLE} />;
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
    <EmailLinkGate>
      <AuthProvider authenticatedApi={authenticatedApi} onLogout={logout}>
        <UiFeatureFlagsProvider>
          {emailVerificationRequired ? (
            <EmailVerificationGate meanwhile={<WaitingScreen />}>{application}</EmailVerificationGate>
          ) : (
            application
          )}
        </UiFeatureFlagsProvider>
      </AuthProvider>
    </EmailLinkGate>
  );
}

/** Redirects to the sign-in dialog, and stores the requested URL for afterwards. */
function ToSignIn() {
  const navigate = useNavigate();
  const { state } = useRouter();
  // Runs once: only the URL that led here is stored.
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
      // The next session retries the request.
      if (isConnectionError(error)) throw error;
      console.error("Failed to check onboarding status:", error);
      // If the check fails, skip the onboarding instead of locking the person out.
      return onboarded.get([]).value ?? true;
    }
  },
  { what: "onboarding status" },
);

/** Shows the onboarding to new accounts, then the requested page in its frame. */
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
  useMessageQueue();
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
      <SiteQuestion />
      {alone ? <main className="h-full">{page}</main> : inFrame}
    </>
  );
}
