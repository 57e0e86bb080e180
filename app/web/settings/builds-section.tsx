/*
 * Reads and saves one setting of the desktop application through its bridge and shows it as a
 * switch. The `autoBuild` query holds the value; a change shows at once, is then sent, and is
 * turned back if sending fails. Failures to read and to save both end up in one message below the
 * switch.
 */
import { useState } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { Switch } from "../ui/index.ts";
import { SettingsPanel } from "./panel.tsx";

type BuildBridge = VelmoDesktop["build"];
const autoBuild = defineQuery(
  async (bridge: BuildBridge): Promise<boolean> => {
    // A rejected call becomes null and so takes the same path as a reply that isn't ok: the query
    // fails, with the bridge's own text if there is one.
    const reply = await bridge.settings().catch(() => null);
    if (!reply?.ok) throw new Error(reply?.error || "Could not read the setting.");
    return reply.settings.autoBuildApk;
  },
  { what: "whether apps are built by themselves", freshFor: 0, everybodys: true },
);

/** Whether this computer builds mobile apps automatically. Desktop application only. */
export function AppBuildSettings() {
  // The check is separate from `AutoBuild` so that the hooks there can count on a bridge.
  const bridge = getDesktopBridge()?.build;
  return bridge ? <AutoBuild bridge={bridge} /> : null;
}

function AutoBuild({ bridge }: { bridge: BuildBridge }) {
  const { value, error } = useQuery(autoBuild, bridge);
  const [refused, setRefused] = useState(false);
  async function change(autoBuildApk: boolean) {
    setRefused(false);
    const send = async () => {
      const reply = await bridge.settings({ autoBuildApk });
      // A refusal arrives as an ordinary reply, so it must be thrown for the change to count as
      // failed.
      if (!reply.ok) throw new Error(reply.error);
    };
    try {
      // `undo` can derive the old value because the setting has two states: if turning it on
      // fails, it returns false.
      await autoBuild.change([], { now: () => autoBuildApk, send, undo: () => !autoBuildApk });
    } catch (failure) {
      console.error("Failed to save whether apps are built by themselves:", failure);
      setRefused(true);
    }
  }
  // A failed save comes before a read error, which is shown only while there is no value at all.
  const problem = refused
    ? "Could not save the setting. Try again."
    : value === undefined && (error as Error | undefined)?.message;
  return (
    <SettingsPanel title="App builds">
      <Switch
        className="w-full flex-row-reverse items-center justify-between gap-8 px-5 py-4"
        label={<span className="font-medium">Build APK automatically after Mobile app tasks</span>}
        description="When a Mobile app task on this computer finishes, Velmo offers to build an installable Android APK (and an AAB for Google Play), and shows you the plan first. Off: Velmo builds only when you ask for it."
        checked={value === true}
        disabled={value === undefined}
        onCheckedChange={(on) => void change(on)}
      />
      {problem && (
        <p role="alert" className="px-5 py-3.5 text-bad">
          {problem}
        </p>
      )}
    </SettingsPanel>
  );
}
