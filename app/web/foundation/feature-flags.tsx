/*
 * Provides the UI feature flags to the components below through a context, with a query on the
 * signed-in session as their source.
 */
import { createContext, type ReactNode, useMemo } from "react";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";
import { useAuthenticatedApi } from "./session/session-context.tsx";

/** Default value of each feature flag, used until the server has answered. */
const DEFAULTS = { "placeholder-flag": false };
type Flags = typeof DEFAULTS;
const FlagsContext = createContext<{ flags: Flags; loading: boolean }>({ flags: DEFAULTS, loading: true });

const uiFlags = defineQuery((api: AccountStub) => api.getUiFeatureFlags(), { what: "feature flags" });

export function UiFeatureFlagsProvider({ children }: { children: ReactNode }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value: flags, loading } = useQuery(uiFlags, authenticatedApi);
  // The answer is spread last so that it overrides the defaults; a missing answer adds nothing.
  // The memo keeps the same object between renders, which spares consumers needless updates.
  const value = useMemo(() => ({ flags: { ...DEFAULTS, ...flags }, loading }), [flags, loading]);
  return <FlagsContext value={value}>{children}</FlagsContext>;
}
