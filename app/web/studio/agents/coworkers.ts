/** URLs of the coworkers service, where a deployment's named agents have their own pages. */
import { useServerConfig } from "../../foundation/server-config.tsx";

/** Returns the service's URL without a trailing slash. Null if the deployment doesn't use the service. */
export function useCoworkersUrl(): string | null {
  const config = useServerConfig();
  return (config?.coworkersEnabled && config.coworkersUrl?.replace(/\/+$/, "")) || null;
}

/** Returns the URL of an agent's page, or of the service's start page. */
export const coworkersPage = (base: string, agentId?: string) =>
  agentId ? `${base}/bot?agent=${encodeURIComponent(agentId)}` : `${base}/`;
