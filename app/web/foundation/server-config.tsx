import { createContext, useContext } from "react";
import type { ServerConfig } from "../../../server-api/index.ts";
import { siteNameOrDefault } from "./limits.ts";

/** Configuration of the deployment. Loaded again for each session; after a failed request, the previous values stay. */
export const ServerConfigContext = createContext<{ config: ServerConfig | null; failed: boolean }>({
  config: null,
  failed: false,
});

/** Null until the server has answered. */
export const useServerConfig = () => useContext(ServerConfigContext).config;
export const useServerConfigFailed = () => useContext(ServerConfigContext).failed;
export const useSiteName = () => siteNameOrDefault(useServerConfig()?.siteName);

/** Returns the sign-in options, with defaults for servers that don't send them. */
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
/** Adds a unique query parameter, so that a changed image isn't taken from the browser's cache. */
export function cacheBustUrl(url: string): string {
  return `${url}${url.includes("?") ? "&" : "?"}v=${Date.now().toString(36)}-${uses++}`;
}
