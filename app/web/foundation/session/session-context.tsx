import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import type { ConsentRecord, CurrentUser } from "../../../../server-api/index.ts";
import { getDesktopBridge } from "../desktop.ts";
import { defineQuery, useQuery } from "../query-cache.ts";
import { setSession } from "./retry-call.ts";
import { useRpcStub } from "./rpc-context.tsx";
import type { AccountStub } from "./rpc-session.ts";
import { createSession, type SessionState } from "./session.ts";
import { clearSessionToken, getSessionToken, rereadSessionToken } from "./token-store.ts";

export type SessionAuth = SessionState & {
  isAuthenticated: boolean;
  /** Signs in with a token that was already stored. */
  login: (token: string) => Promise<void>;
  logout: () => Promise<void>;
};
const SessionContext = createContext<SessionAuth | null>(null);

/** Returns the sign-in state, and functions to sign in and out. */
export function useSessionAuth(): SessionAuth {
  const session = useContext(SessionContext);
  if (!session) throw new Error("useSessionAuth must be used within SessionAuthProvider");
  return session;
}

/** All windows of the application, or tabs of the browser, share one sign-in. */
const otherWindows = typeof BroadcastChannel === "undefined" ? null : new BroadcastChannel("velmo:session");

export function SessionAuthProvider({ children }: { children: ReactNode }) {
  const [session] = useState(() =>
    createSession({
      getToken: getSessionToken,
      clearToken: clearSessionToken,
      rereadToken: rereadSessionToken,
      tellOthers: () => void rereadSessionToken().then(() => otherWindows?.postMessage("changed")),
    }),
  );
  const stub = useRpcStub();
  useEffect(() => {
    const follow = () => void session.follow();
    otherWindows?.addEventListener("message", follow);
    return () => otherWindows?.removeEventListener("message", follow);
  }, [session]);
  useEffect(() => void session.connect(stub), [session, stub]);
  const state = useSyncExternalStore(session.subscribe, session.get);
  const value = useMemo(
    () => ({ ...state, isAuthenticated: state.authenticatedApi !== null, login: session.login, logout: session.logout }),
    [session, state],
  );
  return <SessionContext value={value}>{children}</SessionContext>;
}

const whoIsSignedIn = defineQuery((api: AccountStub) => api.whoami(), { what: "who is signed in" });
const administration = defineQuery((api: AccountStub) => api.amIAdmin(), { what: "the person's rights" });

/** The person's privacy choices. The desktop shell receives them, too. */
export const consent = defineQuery((api: AccountStub): PromiseLike<ConsentRecord> => api.getConsent(), {
  what: "what the person allows",
});

export type SignedIn = {
  authenticatedApi: AccountStub;
  logout: () => Promise<void>;
  /** Null until the server has returned the account. Stays set during a reconnect. */
  currentUser: CurrentUser | null;
  /** The request for the account failed. */
  userFailed: boolean;
  /** Loads the account again, for example after the person changed their name. */
  reloadUser: () => void;
  isAdmin: boolean;
};
const SignedInContext = createContext<SignedIn | null>(null);

/** Returns the account stub and the current user; null while signed out. */
export const useMaybeAuthenticatedApi = () => useContext(SignedInContext);
export function useAuthenticatedApi(): SignedIn {
  const signedIn = useMaybeAuthenticatedApi();
  if (!signedIn) throw new Error("useAuthenticatedApi must be used within an AuthProvider");
  return signedIn;
}

export function AuthProvider({
  authenticatedApi,
  onLogout,
  children,
}: {
  authenticatedApi: AccountStub;
  onLogout: () => Promise<void>;
  children: ReactNode;
}) {
  useEffect(() => {
    setSession(authenticatedApi);
    return () => setSession(null);
  }, [authenticatedApi]);
  const { value: currentUser = null, failed: userFailed, reload: reloadUser } = useQuery(whoIsSignedIn, authenticatedApi);
  const { value: isAdmin = false } = useQuery(administration, authenticatedApi);
  const allowed = useQuery(consent, authenticatedApi).value?.analytics;
  useEffect(() => {
    if (allowed !== undefined) getDesktopBridge()?.auth?.allowAnalytics?.(allowed);
  }, [allowed]);
  const value = useMemo(
    () => ({ authenticatedApi, logout: onLogout, currentUser, userFailed, reloadUser, isAdmin }),
    [authenticatedApi, onLogout, currentUser, userFailed, reloadUser, isAdmin],
  );
  return <SignedInContext value={value}>{children}</SignedInContext>;
}
