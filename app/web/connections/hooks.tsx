/** Hooks of a workspace, which its connections use to trigger its apps. */
import { useState } from "react";
import type { HookRecord } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { defineQuery } from "../foundation/query-cache.ts";
import { addToast, Switch, Tooltip } from "../ui/index.ts";

export const workspaceHooks = defineQuery(
  (overseer: WorkspaceStub, _workspaceId: string): PromiseLike<HookRecord[]> => overseer.listHooks(),
  { what: "hooks", freshFor: 0 },
);

type Props = { overseer: WorkspaceStub; hookId: string; enabled: boolean };

/** Switch for a hook. Optimistic update: it switches back if the server rejects the change. */
export function HookToggle({ overseer, hookId, enabled }: Props) {
  // The requested state while a change is being sent, otherwise null. Null lets `enabled` from the
  // parent apply again.
  const [wanted, setWanted] = useState<boolean | null>(null);
  const on = wanted ?? enabled;
  async function toggle(next: boolean) {
    const verb = next ? "enable" : "disable";
    // Builds an updater that changes only this hook and leaves the other entries as they are. When
    // enabling, `now` sets it to true and `undo` to false.
    const show = (value: boolean) => (hooks: HookRecord[]) =>
      hooks.map((hook) => (hook.id === hookId ? { ...hook, enabled: value } : hook));
    // Shows the new state at once and disables the switch, so that a second toggle can't overlap
    // with this one.
    setWanted(next);
    try {
      await workspaceHooks.change([workspaceIdOf(overseer)], {
        now: show(next),
        undo: show(!next),
        send: () => (next ? overseer.enableHook(hookId) : overseer.disableHook(hookId)),
      });
    } catch (error) {
      console.error("Failed to toggle hook:", error);
      const description = errorMessageOr(error, "Please try again.");
      addToast({ title: `Failed to ${verb} hook`, description, variant: "error" });
    }
    // Reached after success and failure alike, because the error is caught above. Without this
    // step the switch would stay disabled.
    setWanted(null);
  }
  return (
    <Tooltip label={on ? "Disable this hook." : "Enable this hook."}>
      <span>
        <Switch
          aria-label={on ? "Disable hook" : "Enable hook"}
          checked={on}
          disabled={wanted !== null}
          onCheckedChange={(next) => void toggle(next)}
        />
      </span>
    </Tooltip>
  );
}
