import { useCallback, useEffect, useState } from "react";
import type { GithubStatus } from "../../../bridge/records.ts";
import { addToast } from "../../ui/index.ts";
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
    if (!now) return;
    setStatus(now);
    // With several accounts, `gh` is now signed in with another one.
    if (!now.signedIn || now.user !== status?.user) return;
    addToast({
      title: `Could not sign out of GitHub (@${now.user}).`,
      description: "The GitHub CLI on this computer still uses this account.",
      variant: "error",
    });
  }, [status]);
  return { status, refresh, signOut };
}
