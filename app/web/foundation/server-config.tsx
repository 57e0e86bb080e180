import { createContext, useContext } from "react";
import type { ServerConfig } from "../../../server-api/index.ts";
import { siteNameOrDefault } from "./limits.ts";

/** How the deployment is set up, as the newest session told it; a failed request keeps what was known. */
export const ServerConfigContext = createContext<{ config: ServerConfig | null; failed: boolean }>({
  config: null,
  failed: false,
});

/** Null until the server has answered for the first time. */
export const useServerConfig = () => useContext(ServerConfigContext).config;
export const useServerConfigFailed = () => useContext(ServerConfigContext).failed;
export const useSiteName = () => siteNameOrDefault(useServerConfig()?.siteName);

/** What the sign-in forms offer here, with the values of a server that doesn't say. */
export function useSignInSettings() {
  const config = useServerConfig();
  return {
    authVendors: config?.authVendors ?? [],
    passwordAuthEnabled: config?.passwordAuthEnabled ?? true,
    signupsEnabled: config?.signupsEnabled ?? true,
    emailVerificationRequired: config?.emailVerificationRequired ?? false,
    passwordResetEnabled: config?.passwordResetEnabled ?? false,
  };
}

let uses = 0;
/** The same address under a new name, so that a changed picture never comes from a cache. */
export function cacheBustUrl(url: string): string {
  return `${url}${url.includes("?") ? "&" : "?"}v=${Date.now().toString(36)}-${uses++}`;
}
