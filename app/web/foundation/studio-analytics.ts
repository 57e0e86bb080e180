import { useQuery } from "./query-cache.ts";
import { consent, useAuthenticatedApi } from "./session/session-context.tsx";

const CAPTURE = "https://us.i.posthog.com/i/v0/e/";

export type StudioAnalytics = { capture: (event: string, properties: Record<string, unknown>) => Promise<void> };

/**
 * Returns the analytics client. Null if the deployment has no analytics key or the person didn't consent. The build writes the key from
 * `VITE_POSTHOG_KEY` into a `<meta>` tag.
 */
export function useStudioAnalytics(): StudioAnalytics | null {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const allowed = useQuery(consent, authenticatedApi).value?.analytics;
  const key = document.querySelector<HTMLMetaElement>('meta[name="studio-analytics"]')?.content;
  if (!key || !allowed || !currentUser) return null;
  return {
    async capture(event, properties) {
      const body = JSON.stringify({ api_key: key, event, distinct_id: currentUser.id, properties });
      const { ok } = await fetch(CAPTURE, { method: "POST", headers: { "content-type": "application/json" }, body });
      if (!ok) throw new Error(`The analytics service refused "${event}".`);
    },
  };
}
