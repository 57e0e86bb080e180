import { Navigate } from "@tanstack/react-router";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";

/** Addresses that people remember: home when signed in, else the dialog that they name. */
function Redirect({ auth }: { auth: "login" | "signup" }) {
  const { isLoading, isAuthenticated } = useSessionAuth();
  if (isLoading) return <WaitingScreen />;
  return <Navigate to="/" search={isAuthenticated ? {} : { auth }} replace />;
}
export const ToLogin = () => <Redirect auth="login" />;
export const ToSignup = () => <Redirect auth="signup" />;
