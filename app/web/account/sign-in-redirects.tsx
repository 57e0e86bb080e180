import { Navigate } from "@tanstack/react-router";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { WaitingScreen } from "../foundation/waiting-screen.tsx";

/** Routes `/login` and `/signup`: redirect to the home page and open the matching dialog if signed out. */
function Redirect({ auth }: { auth: "login" | "signup" }) {
  const { isLoading, isAuthenticated } = useSessionAuth();
  if (isLoading) return <WaitingScreen />;
  return <Navigate to="/" search={isAuthenticated ? {} : { auth }} replace />;
}
export const ToLogin = () => <Redirect auth="login" />;
export const ToSignup = () => <Redirect auth="signup" />;
