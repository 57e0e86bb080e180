/*
 * Keeps the state of the sign-in dialog in one React context, so that components below the
 * provider can open it, close it or switch its mode. The provider holds the state and draws no
 * dialog. Opening merges the given values into the earlier state. Closing drops the token but
 * keeps the mode, the e-mail address and the username.
 */
import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from "react";
import type { AuthMode } from "../foundation/search-params.ts";

type State = {
  open: boolean;
  mode: AuthMode;
  /** E-mail address that received a code or an invitation. */
  pendingEmail: string;
  /** Token from an e-mailed link. */
  authToken: string;
  resetUsername: string;
};
export type AuthModal = State & {
  openAuth: (mode?: AuthMode, given?: { email?: string; token?: string; username?: string }) => void;
  closeAuth: () => void;
  setMode: (mode: AuthMode) => void;
};
const ModalContext = createContext<AuthModal | null>(null);

/** State of the sign-in dialog. Null while signed in, when the dialog isn't available. */
export const useMaybeAuthModal = () => useContext(ModalContext);
export function useAuthModal(): AuthModal {
  const modal = useMaybeAuthModal();
  if (!modal) throw new Error("useAuthModal must be used within AuthModalProvider");
  return modal;
}

export function AuthModalProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState<State>({ open: false, mode: "login", pendingEmail: "", authToken: "", resetUsername: "" });
  const openAuth = useCallback<AuthModal["openAuth"]>((mode = "login", { email, token, username } = {}) => {
    // `??` keeps the earlier value of a field that is left out, while an empty string replaces it.
    setState((before) => ({
      open: true,
      mode,
      pendingEmail: email ?? before.pendingEmail,
      authToken: token ?? before.authToken,
      resetUsername: username ?? before.resetUsername,
    }));
  }, []);
  // Without clearing the token here, a later `openAuth` that gives none would pick up the old one.
  const closeAuth = useCallback(() => setState((before) => ({ ...before, open: false, authToken: "" })), []);
  const setMode = useCallback((mode: AuthMode) => setState((before) => ({ ...before, mode })), []);
  // The three callbacks keep their identity, so this value changes only with `state`, and effects
  // can safely depend on `openAuth`.
  const modal = useMemo(() => ({ ...state, openAuth, closeAuth, setMode }), [state, openAuth, closeAuth, setMode]);
  return <ModalContext value={modal}>{children}</ModalContext>;
}
