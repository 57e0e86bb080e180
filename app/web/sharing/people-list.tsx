/*
 * Shows who has access to the workspace: the owner first, without actions, then the collaborators
 * in the order received. Each collaborator's row says how they got access and offers a role picker
 * and a remove button. Role changes go to the parent, and removals go through the shared removal
 * state, which turns the matching row into a question about others who would lose access too. The
 * current user is marked and sees their own role as a badge that can't be changed.
 */
import type { BrimloMetadata, Collaborator, CurrentUser, Profile, ShareLink, WorkspaceRole } from "../../../server-api/index.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { IconButton, Trash2 } from "../ui/index.ts";
import { AccessRow, peopleLose } from "./access-row.tsx";
import { AccessRoleBadge, ShareRolePicker } from "./role-controls.tsx";
import type { useRemoval } from "./use-removal.ts";
import { UserAvatar } from "./user-avatar.tsx";

/** How the person got access. */
export function accessSourceText({ addedBy }: Pick<Collaborator, "addedBy">, links: readonly ShareLink[]): string {
  // Only the first two entries matter: the second shows whether there are several sources, the
  // first describes a single one.
  const [first, second] = addedBy;
  // Several sources are only counted, so three entries give "Access from 3 sources" whatever their
  // types.
  if (second) return `Access from ${addedBy.length} sources`;
  if (!first) return "Collaborator";
  if (first.type === "user") return `Added directly by ${first.sharer}`;
  // The link may be absent from the list or have no note; both cases fall back to the general
  // wording below.
  const note = links.find(({ linkId }) => linkId === first.keyId)?.note;
  return note ? `Joined through “${note}”` : "Joined through a share link";
}

export function PeopleList({
  people,
  links,
  metadata,
  currentUser,
  api,
  touched,
  removing,
  onAccessChange,
}: {
  people: readonly Collaborator[];
  links: readonly ShareLink[];
  metadata: BrimloMetadata;
  /**
   * May be null, in which case nobody is marked as "(you)" and each collaborator gets a picker.
   */
  currentUser: CurrentUser | null;
  api: AccountStub;
  touched: string | null;
  removing: ReturnType<typeof useRemoval>;
  onAccessChange: (person: Profile, role: WorkspaceRole) => Promise<void>;
}) {
  // If the metadata names no owner, the current user is shown as the owner. With neither known,
  // the owner row is left out.
  const owner = metadata.owner ?? currentUser;
  // Compares ids, not names, so two people with the same name aren't both marked.
  const named = ({ id, name }: { id: string; name: string }) => (id === currentUser?.id ? `${name} (you)` : name);
  return (
    <section aria-labelledby="people-with-access">
      <h3 id="people-with-access" className="mb-1">
        People with access
      </h3>
      <ul>
        {owner && (
          <AccessRow
            picture={<UserAvatar api={api} userId={owner.id} name={owner.name} />}
            title={named(owner)}
            detail={owner.username ?? owner.id}
          >
            <span className="text-ink-soft">Owner</span>
          </AccessRow>
        )}
        {people.map((person) => {
          const { id, name } = person.profile;
          // The same state also serves link revocations, so the kind is tested along with the id.
          // For the other rows this is null, which makes the count in their question 0, but a row
          // without a removal doesn't show the question.
          const removal = removing.removal?.kind === "remove" && removing.removal.id === id ? removing.removal : null;
          return (
            <AccessRow
              key={id}
              picture={<UserAvatar api={api} userId={id} name={name} />}
              title={named(person.profile)}
              detail={accessSourceText(person, links)}
              touched={touched === id}
              removal={removal}
              confirming={removing.confirming}
              question={`${peopleLose(removal?.dependents.length ?? 0, "other ")} access through ${name}. Keep anyone?`}
              onConfirm={removing.confirm}
              onCancel={removing.cancel}
              onKeep={removing.keep}
            >
              {id === currentUser?.id ? (
                <AccessRoleBadge role={person.role} />
              ) : (
                <ShareRolePicker
                  value={person.role ?? "build"}
                  onValueChange={(role) => void onAccessChange(person.profile, role)}
                  disabled={removing.confirming}
                  ariaLabel={`Access of ${name}`}
                />
              )}
              <IconButton
                label={`Remove ${name}`}
                danger
                className="share-quiet"
                disabled={removing.confirming}
                onClick={() => removing.begin("remove", id)}
              >
                <Trash2 />
              </IconButton>
            </AccessRow>
          );
        })}
      </ul>
    </section>
  );
}
