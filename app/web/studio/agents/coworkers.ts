/** The service in which a deployment's named agents have pages of their own. */
import { useServerConfig } from "../../foundation/server-config.tsx";

/** Where it lies, without a slash at the end; null where the deployment has none. */
export function useCoworkersUrl(): string | null {
  const config = useServerConfig();
  return (config?.coworkersEnabled && config.coworkersUrl?.replace(/\/+$/, "")) || null;
}

/** One agent's page, or the first page of all. */
export const coworkersPage = (base: string, agentId?: string) =>
  agentId ? `${base}/bot?agent=${encodeURIComponent(agentId)}` : `${base}/`;
