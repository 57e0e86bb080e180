/** Rules for actions that agents may do without approval. */
import { useState } from "react";
import { VendorLogo } from "../connections/vendor-logo.tsx";
import { type ApprovalKind, approvalKinds, autoApprovalKey } from "../conversation/approval-kinds.ts";
import { type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { addToast, Button, EmptyState, Notice, ShieldCheck, Spinner, Switch } from "../ui/index.ts";

function stateOf({ orphaned, alreadyEnabled, by }: ApprovalKind): string {
  if (orphaned) return "This connection no longer offers this action; the rule still applies.";
  if (!alreadyEnabled) return "Waits for your approval";
  return by ? `Applied without asking, for as long as ${by} works here` : "Applied without asking";
}

export function AutoApprovalList({ overseer }: { overseer: WorkspaceStub }) {
  const workspaceId = workspaceIdOf(overseer);
  const { value, failed, reload } = useQuery(approvalKinds, overseer, workspaceId);
  const [pending, setPending] = useState<ReadonlySet<string>>(new Set());
  const isIncomplete = failed || value?.isPartial;
  if (isIncomplete && !value?.kinds.length) {
    return (
      <EmptyState
        icon={<ShieldCheck />}
        title="Could not load auto-approval"
        description="The current rules may be incomplete. Try loading them again."
        actionLabel="Retry"
        onAction={reload}
      />
    );
  }
  if (!value) {
    return (
      <p role="status" className="flex items-center gap-2 text-ink-soft">
        <Spinner />
        Loading auto-approval…
      </p>
    );
  }
  if (!value.kinds.length) {
    return (
      <EmptyState
        icon={<ShieldCheck />}
        title="Nothing can run automatically"
        description="Action types appear here once a connected resource offers one its author marked safe to apply without review."
      />
    );
  }
  async function setEnabled(entry: ApprovalKind, on: boolean) {
    const { gatekeeperId, actionKind } = entry;
    const key = autoApprovalKey(entry);
    const show =
      (alreadyEnabled: boolean) =>
      <Known extends { kinds: ApprovalKind[] }>(known: Known): Known => ({
        ...known,
        kinds: known.kinds.map((item) => (autoApprovalKey(item) === key ? { ...item, alreadyEnabled } : item)),
      });
    setPending((before) => new Set(before).add(key));
    try {
      await approvalKinds.change([workspaceId], {
        now: show(on),
        undo: show(!on),
        send: () =>
          on
            ? overseer.setAutoApprovedActionKind(gatekeeperId, actionKind)
            : overseer.removeAutoApprovedActionKind(gatekeeperId, actionKind.tag),
      });
    } catch (error) {
      console.error("Failed to update auto-approval rule:", error);
      addToast({ title: `Failed to ${on ? "enable" : "disable"} auto-approval`, variant: "error" });
    }
    await approvalKinds.load(overseer, [workspaceId]);
    setPending((before) => new Set([...before].filter((item) => item !== key)));
  }
  const groups = [...Map.groupBy(value.kinds, ({ gatekeeperId }) => gatekeeperId)].toSorted(([, [a]], [, [b]]) =>
    a!.resourceTitle.localeCompare(b!.resourceTitle),
  );
  return (
    <>
      {isIncomplete ? (
        <Notice tone="bad" action={<Button onClick={reload}>Retry</Button>}>
          Some auto-approval options could not be loaded.
        </Notice>
      ) : (
        <p className="text-ink-soft">Actions agents may take without asking. Everything else waits for your review.</p>
      )}
      {groups.map(([id, entries]) => (
        <section key={id} className="mt-4 grid gap-3">
          <h3 className="flex items-center gap-2 font-medium">
            <VendorLogo vendorId={entries[0]!.vendorId ?? ""} name={entries[0]!.resourceTitle} size={20} />
            {entries[0]!.resourceTitle}
          </h3>
          {entries
            .toSorted((a, b) => a.actionKind.label.localeCompare(b.actionKind.label))
            .map((entry) => (
              <Switch
                key={entry.actionKind.tag}
                label={entry.actionKind.label}
                description={stateOf(entry)}
                aria-label={`${entry.alreadyEnabled ? "Disable" : "Enable"} auto-approval for ${entry.actionKind.label}`}
                checked={entry.alreadyEnabled}
                disabled={pending.has(autoApprovalKey(entry))}
                onCheckedChange={(on) => void setEnabled(entry, on)}
              />
            ))}
        </section>
      ))}
    </>
  );
}
