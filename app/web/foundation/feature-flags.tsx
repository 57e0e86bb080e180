import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import type { AccountStub } from "./rpc-session.ts";
import { useAuthenticatedApi } from "./session-context.tsx";

/** Each flag that this studio knows, as it is while the server says nothing. */
const DEFAULTS = { "placeholder-flag": false };
type Flags = typeof DEFAULTS;
const FlagsContext = createContext<{ flags: Flags; loading: boolean }>({ flags: DEFAULTS, loading: true });

/** Parts of the studio that the server switches on for a person. */
export const useUiFeatureFlags = () => useContext(FlagsContext);

export function UiFeatureFlagsProvider({ children }: { children: ReactNode }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [answer, setAnswer] = useState<{ from: AccountStub; flags: Flags } | null>(null);
  useEffect(() => {
    let current = true;
    const use = (flags: Record<string, boolean>) => {
      if (current) setAnswer({ from: authenticatedApi, flags: { ...DEFAULTS, ...flags } });
    };
    authenticatedApi.getUiFeatureFlags().then(use, () => use({}));
    return () => {
      current = false;
    };
  }, [authenticatedApi]);
  const value = useMemo(
    () => (answer?.from === authenticatedApi ? { flags: answer.flags, loading: false } : { flags: DEFAULTS, loading: true }),
    [answer, authenticatedApi],
  );
  return <FlagsContext value={value}>{children}</FlagsContext>;
}
