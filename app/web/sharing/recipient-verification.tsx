/*
 * Tells the person sharing which connections recipients must be able to reach with their own
 * accounts. The requirements for both roles are loaded in one query, then compared for the role
 * being invited and the role of the link being created. Equal requirements give one list,
 * different ones give two. The owner can also remove a connection, which asks for confirmation in
 * the entry itself and then reloads the query so that the lists follow.
 */
import { useId, useState } from "react";
import type { ObserverRequirement, WorkspaceRole } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { addToast, IconButton, ShieldCheck, Trash2 } from "../ui/index.ts";
import { shareRoleLabel } from "./access-roles.ts";
import { InlineConfirm } from "./access-row.tsx";

type ListProps = {
  /**
   * Null goes with a failed load, where a notice takes the place of the entries.
   */
  requirements: ObserverRequirement[] | null;
  failed: boolean;
  /** Set if everyone who is being invited gets this role. */
  role?: WorkspaceRole;
  heading: string;
  /** Removes a connection from the workspace. Only for its owner. */
  onRemove?: (gatekeeperId: string) => Promise<void>;
};

/** The resources that people must be able to access with their own accounts before they can open the workspace. */
function RecipientVerificationList({ requirements, failed, role, heading, onRemove }: ListProps) {
  const id = useId();
  // Nothing to verify means no section at all. A failure still renders, so that it isn't mistaken
  // for having no requirements.
  if (!failed && !requirements?.length) return null;
  return (
    <section aria-labelledby={id} className="flex gap-2.5 px-3 py-1">
      <ShieldCheck className="mt-0.5 flex-none text-ink-soft" />
      <div className="grid min-w-0 flex-1 gap-1">
        <h3 id={id}>{heading}</h3>
        {failed ? (
          <p className="text-small text-ink-soft">Couldn’t check which connections recipients will be asked to verify.</p>
        ) : (
          <>
            <p className="text-small text-ink-soft">
              {role ? (
                <>
                  People with <strong className="font-semibold text-ink">{shareRoleLabel(role)}</strong> access must
                </>
              ) : (
                "Recipients must"
              )}
              {" prove their own account can reach:"}
            </p>
            <ul className="max-h-32 overflow-y-auto">
              {requirements?.map((requirement) => (
                <Requirement key={requirement.gatekeeperId} {...requirement} onRemove={onRemove} />
              ))}
            </ul>
          </>
        )}
      </div>
    </section>
  );
}

function Requirement({ gatekeeperId, resourceTitle, resourceUrl, onRemove }: ObserverRequirement & Pick<ListProps, "onRemove">) {
  // Moves from "shown" to "asking" to "busy". Cancelling or a failed removal goes back to "shown",
  // so another try needs a new confirmation.
  const [state, setState] = useState<"shown" | "asking" | "busy">("shown");
  async function remove() {
    setState("busy");
    try {
      // Success doesn't reset the state, so the confirm buttons remain locked for as long as this
      // entry is mounted. It disappears when the reloaded requirements no longer contain its
      // gatekeeperId, which is its key.
      await onRemove?.(gatekeeperId);
    } catch (error) {
      console.error("Failed to remove connection:", error);
      addToast({ title: errorMessageOr(error, "Failed to remove connection"), variant: "error" });
      setState("shown");
    }
  }
  return (
    <li className="flex min-h-8 items-center gap-2">
      <span className="truncate font-medium">{resourceTitle}</span>
      <span className="min-w-0 flex-1 truncate font-mono text-small text-ink-soft">{resourceUrl}</span>
      {onRemove && state === "shown" && (
        <IconButton label={`Remove the connection to ${resourceTitle}`} onClick={() => setState("asking")}>
          <Trash2 />
        </IconButton>
      )}
      {state !== "shown" && (
        <InlineConfirm
          label="Remove for all apps"
          busy={state === "busy"}
          onConfirm={() => void remove()}
          onCancel={() => setState("shown")}
        />
      )}
    </li>
  );
}

/**
 * The fetch itself ignores the workspace id, but the id is one of the query's arguments, so
 * useQuery and load below have to pass the same one.
 */
const requirementsOf = defineQuery(
  async (overseer: WorkspaceStub, _workspaceId: string) => {
    // Both roles are fetched together, so changing a role picker only selects another list and
    // needs no request. If either call fails, the whole query fails.
    const [use, build] = await Promise.all([
      overseer.listObserverRequirements("use"),
      overseer.listObserverRequirements("build"),
    ]);
    return { use, build } as Record<WorkspaceRole, ObserverRequirement[]>;
  },
  { what: "observer requirements", freshFor: 0 },
);

/** Shows one list if invitations and links have the same requirements, else one for each. Reloads on window focus. */
export function RecipientVerification({
  overseer,
  workspaceId,
  isOwner,
  inviteRole,
  linkRole,
}: {
  overseer: WorkspaceStub;
  workspaceId: string;
  isOwner: boolean;
  inviteRole: WorkspaceRole;
  /** Null while no link is being created. */
  linkRole: WorkspaceRole | null;
}) {
  const { value, failed, reload } = useQuery(requirementsOf, overseer, workspaceId);
  useRefetchOnFocus(reload);
  const heading = "Recipient verification";
  // Tested before the value, so a failure shows the notice even if a value is present.
  if (failed) return <RecipientVerificationList requirements={null} failed heading={heading} />;
  if (!value) return null;
  // Left undefined for anyone but the owner, which is what hides the remove buttons in the
  // entries.
  const onRemove = isOwner
    ? async (gatekeeperId: string) => {
        await overseer.removeGatekeeper(gatekeeperId);
        // Awaited after the removal, so the entry stays busy during the reload, and an error from
        // either step reaches its catch block.
        await requirementsOf.load(overseer, [workspaceId]);
      }
    : undefined;
  const invited = value[inviteRole];
  // With no link being created this is the same array as the invited one, so the comparison below
  // holds and a single list appears.
  const byLink = value[linkRole ?? inviteRole];
  // Compares ids position by position, so [a, b] and [b, a] count as different. The length test is
  // needed because every() would accept [a] against [a, b]. Two empty lists are equal, and the
  // section then renders nothing.
  const same =
    invited.length === byLink.length && invited.every(({ gatekeeperId }, at) => gatekeeperId === byLink[at]?.gatekeeperId);
  if (same) {
    // A role is named only if it fits everyone. Inviting with "build" while the link grants "use"
    // gives undefined, and the text speaks of "Recipients" instead.
    const role = !linkRole || linkRole === inviteRole ? inviteRole : undefined;
    return <RecipientVerificationList requirements={invited} failed={false} role={role} heading={heading} onRemove={onRemove} />;
  }
  // Each list hides itself when empty, so if only one role has requirements, only its section is
  // visible.
  return (
    <>
      <RecipientVerificationList
        requirements={invited}
        failed={false}
        role={inviteRole}
        heading="Direct invite verification"
        onRemove={onRemove}
      />
      <RecipientVerificationList
        requirements={byLink}
        failed={false}
        role={linkRole ?? inviteRole}
        heading="Share-link verification"
        onRemove={onRemove}
      />
    </>
  );
}
