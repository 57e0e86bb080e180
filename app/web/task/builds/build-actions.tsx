import { useEffect, useState } from "react";
import { addToast, Button, KeyRound, Smartphone } from "../../ui/index.ts";
import { tellFailure } from "../tell-failure.ts";
import { ToolchainProgressBar } from "./build-card.tsx";
import { type FolderBuild, useBuildHere, useBuildView } from "./folder-build.ts";

/** Below the transcript: what the person can do with a project that becomes an Android app. `busy`: the agent works. */
export function BuildActions({ busy }: { busy: boolean }) {
  const build = useBuildHere();
  return build && <Actions build={build} busy={busy} />;
}

function Actions({ build, busy }: { build: FolderBuild; busy: boolean }) {
  const { snapshot, targets, capabilities, toolchains, pending, error } = useBuildView(build, (view) => view)!;
  const [isBackingUp, setIsBackingUp] = useState(false);
  const isBuilding = snapshot?.status === "building";
  const isAndroid = targets.some(({ id }) => id === "android") || snapshot?.kind === "android";
  useEffect(() => {
    if (!busy) build.lookAgain();
  }, [busy, build]);

  async function backUp() {
    setIsBackingUp(true);
    try {
      const saved = await build.bridge.exportKey(build.folder);
      if (saved.ok) addToast({ title: "Signing key backed up", description: saved.path, variant: "success" });
      else if (!saved.canceled)
        addToast({ title: "Could not back up the signing key", description: saved.error, variant: "error" });
    } catch (error) {
      tellFailure("Could not back up the signing key", error);
    }
    setIsBackingUp(false);
  }

  const offersBuild = isAndroid && !isBuilding && !busy;
  if (!offersBuild && !error && (!toolchains || isBuilding)) return null;
  return (
    <div className="grid gap-3">
      {toolchains && !isBuilding && <ToolchainProgressBar progress={toolchains} />}
      {offersBuild && (
        <div className="-ml-2 flex flex-wrap gap-2">
          {(!snapshot || snapshot.status === "idle") && (
            <Button variant="quiet" busy={pending} onClick={() => void build.start()}>
              {!pending && <Smartphone />}
              Build APK
            </Button>
          )}
          {capabilities.exportKey && (
            <Button variant="quiet" busy={isBackingUp} onClick={() => void backUp()}>
              {!isBackingUp && <KeyRound />}
              Back up signing key
            </Button>
          )}
        </div>
      )}
      {error && (
        <p role="alert" className="text-bad">
          {error}
        </p>
      )}
    </div>
  );
}
