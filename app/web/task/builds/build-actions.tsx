/*
 * Decides which build buttons and messages appear below the transcript. `BuildActions` renders
 * nothing without a build and otherwise hands it to `Actions`, which derives what to offer from
 * the shared build view. Builds are started through the build object, key backups through its
 * bridge.
 */
import { useEffect, useState } from "react";
import { Button, KeyRound, Smartphone } from "../../ui/index.ts";
import { reportSaving, ToolchainProgressBar } from "./build-card.tsx";
import { type FolderBuild, useBuildHere, useBuildView } from "./folder-build.ts";

type Props = {
  /** The agent is working. */
  busy: boolean;
  /** Start time of the last build in the transcript. The card of that build has its own button to build again. */
  lastShown: number | undefined;
};

/** Build buttons below the transcript, for projects that can become an Android app. */
export function BuildActions(props: Props) {
  const build = useBuildHere();
  return build && <Actions build={build} {...props} />;
}

/**
 * Separate from `BuildActions` so that `build` is never null here, which the `!` after
 * `useBuildView` relies on.
 */
function Actions({ build, busy, lastShown }: Props & { build: FolderBuild }) {
  const { snapshot, targets, capabilities, toolchains, pending, error } = useBuildView(build, (view) => view)!;
  const [isBackingUp, setIsBackingUp] = useState(false);
  const isBuilding = snapshot?.status === "building";
  const canBuildAndroid = targets.some(({ id }) => id === "android");
  const isAndroid = canBuildAndroid || snapshot?.kind === "android";
  // The last build may have run in another folder. That one is used only if this folder has no
  // Android target itself.
  const dir = canBuildAndroid || !snapshot ? build.folder : snapshot.dir;
  // Runs on mount if the agent is idle, and again each time it stops working.
  useEffect(() => {
    if (!busy) build.lookAgain();
  }, [busy, build]);

  async function backUp() {
    setIsBackingUp(true);
    await reportSaving(build.bridge.exportKey(dir), "Signing key backed up", "Could not back up the signing key");
    // Also reached after a failed backup, because `reportSaving` catches the rejection.
    setIsBackingUp(false);
  }

  const offersBuild = isAndroid && !isBuilding && !busy;
  // Toolchain progress counts only while no build runs, since the card of a running build shows
  // it.
  if (!offersBuild && !error && (!toolchains || isBuilding)) return null;
  return (
    <div className="grid gap-3">
      {toolchains && !isBuilding && <ToolchainProgressBar progress={toolchains} />}
      {offersBuild && (
        <div className="-ml-2 flex flex-wrap gap-2">
          {(!snapshot?.startedAt || snapshot.startedAt !== lastShown) && (
            <Button variant="quiet" busy={pending} onClick={() => void build.start(dir)}>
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
