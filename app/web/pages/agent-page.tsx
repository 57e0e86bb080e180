import { useNavigate, useSearch } from "@tanstack/react-router";
import { useEffect } from "react";
import { useMaybeAuthModal } from "../account/auth-modal.tsx";
import { HomeScreen } from "./home-page.tsx";

/** The entrance of the agent surface: opens the sign-in that a link asks for, then shows the home. */
export function AgentPage() {
  const { auth, token, u, prompt } = useSearch({ from: "/agent" });
  const openAuth = useMaybeAuthModal()?.openAuth;
  const navigate = useNavigate();
  useEffect(() => {
    if (!auth || !openAuth) return;
    openAuth(auth, { token, username: u });
    void navigate({ to: "/agent", replace: true });
  }, [auth, token, u, openAuth, navigate]);
  return <HomeScreen prompt={prompt} />;
}
