/*
 * Shows a workspace role as a pill and lets a person pick one from a menu. The picker holds no
 * role itself: it displays the `value` it receives and reports a choice through `onValueChange`,
 * so the caller must pass the new role back.
 */
import type { WorkspaceRole } from "../../../server-api/index.ts";
import { Button, ChevronDown, Menu, MenuRadioGroup, Pill } from "../ui/index.ts";
import { SHARE_ROLE_LABELS, shareRoleLabel } from "./access-roles.ts";

export function AccessRoleBadge({ role }: { role: WorkspaceRole | null | undefined }) {
  // A null or undefined role isn't "use" either, so it gets the "live" tone.
  return <Pill tone={role === "use" ? "neutral" : "live"}>{shareRoleLabel(role)}</Pill>;
}

/** Selects the role for an invitation or link. */
export function ShareRolePicker({
  value,
  onValueChange,
  disabled,
  ariaLabel,
}: {
  value: WorkspaceRole;
  onValueChange: (role: WorkspaceRole) => void;
  disabled?: boolean;
  ariaLabel: string;
}) {
  return (
    <Menu
      align="end"
      className="w-75"
      trigger={
        <Button disabled={disabled} aria-label={`${ariaLabel}: ${shareRoleLabel(value)}`} className="group flex-none">
          {shareRoleLabel(value)}
          <ChevronDown className="transition-transform group-data-[state=open]:rotate-180" />
        </Button>
      }
    >
      <MenuRadioGroup value={value} options={SHARE_ROLE_LABELS} onChange={onValueChange} />
    </Menu>
  );
}
