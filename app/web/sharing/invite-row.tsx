/*
 * Form for giving a person access to the workspace, with a result shown below it. Submitting sends
 * the trimmed text and chosen role to the server, which answers with a collaborator or with
 * nothing. No match leaves an alert under the field; a match leads to a banner with the workspace
 * URL, or, if the person already holds more than "use", to a question before the role is lowered.
 * The chosen role belongs to the parent, while the text, the busy flag and both results live here.
 */
import { useId, useRef, useState } from "react";
import type { Collaborator, Profile, WorkspaceRole } from "../../../server-api/index.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast, Button, TextInput, UserPlus, Users } from "../ui/index.ts";
import { shareRoleLabel } from "./access-roles.ts";
import { ReadyBanner } from "./ready-banner.tsx";
import { ShareRolePicker } from "./role-controls.tsx";
import { copyOrShowError, useWorkspaceUrl } from "./share-lists.ts";

/** Tells password managers not to fill in the person's own name. */
const NOT_A_LOGIN = {
  "data-keeper-ignore": "true",
  "data-1p-ignore": "true",
  "data-lpignore": "true",
  "data-bwignore": "true",
  "data-form-type": "other",
};

/** Invites a person by username or e-mail address. */
export function InviteRow({
  overseer,
  workspaceId,
  role,
  onRoleChange,
  onAdded,
  onAccessChange,
}: {
  overseer: WorkspaceStub;
  workspaceId: string;
  role: WorkspaceRole;
  onRoleChange: (role: WorkspaceRole) => void;
  onAdded: (id: string) => Promise<void>;
  /** Called to change the role of a person who already has access. */
  onAccessChange: (person: Profile, role: WorkspaceRole) => Promise<void>;
}) {
  const [text, setText] = useState("");
  const [inviting, setInviting] = useState(false);
  // Holds the last person added, which keeps the banner up until it is dismissed or another person
  // replaces it. The flag switches its hint and button once the URL has been copied.
  const [added, setAdded] = useState<{ name: string; copied: boolean } | null>(null);
  /** The kind of text that was entered, if no account matches it. */
  const [unknown, setUnknown] = useState<"email address" | "username" | null>(null);
  const field = useRef<HTMLInputElement>(null);
  const problem = useId();
  // The trimmed text is what gets sent and what enables the button, so a field with only spaces
  // counts as empty.
  const person = text.trim();

  async function invite() {
    // Pressing Enter can submit the form again during a request, so the busy flag is tested here
    // as well as shown on the button.
    if (!person || inviting) return;
    setInviting(true);
    try {
      const collaborator = (await overseer.addCollaborator(person, role)) as Collaborator | null;
      // An "@" anywhere in the text decides the wording: "ann" is reported as a username,
      // "ann@home" as an email address. A match clears an earlier alert.
      setUnknown(collaborator ? null : person.includes("@") ? "email address" : "username");
      // Keeps the text and returns focus to it, so that a typing mistake can be corrected at once.
      if (!collaborator) return field.current?.focus();
      const { id, name } = collaborator.profile;
      // The answer carries the role the person holds, which can differ from the one asked for.
      // Asking for "use" and getting back "build" means they already had more, so nothing is
      // lowered without consent. Asking for "build" never enters this branch.
      if (role === "use" && collaborator.role !== "use") {
        const [now, next] = [shareRoleLabel(collaborator.role), shareRoleLabel(role)];
        const question = {
          title: `Change ${name}’s access?`,
          message: `${name} has “${now}” access. With “${next}” they can still use the apps, but not edit or chat here.`,
          confirmLabel: `Change to ${next}`,
          comesBack: true,
          icon: <Users />,
        };
        // Declining leaves the typed text in place and shows neither banner nor toast; the finally
        // block still ends the busy state.
        if (!(await askToConfirm(question))) return;
        setText("");
        // Awaited inside the try, so a failed role change is reported by the catch below and the
        // button stays busy until it settles.
        return await onAccessChange(collaborator.profile, role);
      }
      setText("");
      // Set before onAdded is awaited, so the banner with the URL doesn't wait for the parent's
      // work.
      setAdded({ name, copied: false });
      await onAdded(id);
      addToast({ title: `Added ${name} as a collaborator.`, variant: "success" });
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Failed to add collaborator."), variant: "error" });
    } finally {
      // Runs after the early returns too, which is why none of them resets the flag.
      setInviting(false);
    }
  }
  const url = useWorkspaceUrl(workspaceId);
  return (
    <>
      <form
        {...NOT_A_LOGIN}
        className="flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          void invite();
        }}
      >
        <div className="relative min-w-0 flex-1">
          <UserPlus className="absolute inset-y-0 left-3 my-auto text-ink-soft" />
          <TextInput
            {...NOT_A_LOGIN}
            type="search"
            name="brimlo-share-people-search"
            aria-label="Username or email"
            placeholder="Username or email"
            autoComplete="off"
            autoCorrect="off"
            autoCapitalize="off"
            ref={field}
            aria-invalid={unknown !== null}
            aria-describedby={unknown ? problem : undefined}
            className="h-8 pl-9"
            value={text}
            onChange={(event) => {
              setText(event.target.value);
              // The alert refers to the text that was sent, so it goes as soon as that text is
              // edited.
              setUnknown(null);
            }}
          />
        </div>
        <ShareRolePicker value={role} onValueChange={onRoleChange} ariaLabel="Access to grant" />
        <Button type="submit" variant="primary" disabled={!person} busy={inviting}>
          {inviting ? "Inviting…" : "Invite"}
        </Button>
      </form>
      {unknown && (
        <p id={problem} role="alert" className="text-small">
          <span className="text-bad">No account found for that {unknown}.</span>{" "}
          <span className="text-ink-soft">Create a share link instead: whoever opens it can sign up.</span>
        </p>
      )}
      {added && (
        <ReadyBanner
          title={`Added ${added.name}`}
          hint={added.copied ? "Link copied to your clipboard" : "Send them this link to open it"}
          url={url}
          copyLabel="Copy link"
          copied={added.copied}
          onCopy={async () => {
            if (await copyOrShowError(url, "Could not copy the workspace link.")) setAdded({ ...added, copied: true });
          }}
          dismissLabel="Dismiss added collaborator"
          onDismiss={() => setAdded(null)}
        />
      )}
    </>
  );
}
