import { useCallback, useEffect, useState } from "react";
import type { GithubStatus } from "../../../bridge/records.ts";
import { getGithubBridge } from "./github-bridge.ts";

/** GitHub account status. Null until `refresh` is called or the status changes. */
export function useGithubStatus() {
  const [status, setStatus] = useState<GithubStatus | null>(null);
  useEffect(() => getGithubBridge()?.onStatus(setStatus), []);
  const refresh = useCallback(async () => {
    const now = await getGithubBridge()?.status();
    if (now) setStatus(now);
  }, []);
  const signOut = useCallback(async () => {
    const now = await getGithubBridge()?.signOut();
    if (now) setStatus(now);
  }, []);
  return { status, refresh, signOut };
}
