/*
 * A dialog for adding a server or editing a saved one. It edits a Profile, the part of a server
 * that is saved, and keeps the starting profile beside it to tell whether there are unsaved
 * changes. Saving checks that a role was chosen, asks before a changed connection ends a busy
 * terminal, and then hands the profile to the remote. On success the parent is told through
 * onSaved; on failure the dialog stays open with the error.
 */
import { useState } from "react";
import type { ServerView } from "../../bridge/records.ts";
import type { Remote } from "../foundation/remote-bridge.ts";
import { Button, Checkbox, Dialog, Field, SegmentedControl, Select, TextInput } from "../ui/index.ts";
import { confirmEndTerminal } from "./end-terminal.ts";

export const SERVER_ENVIRONMENT_LABELS = { dev: "Development", staging: "Staging", production: "Production" } as const;
/**
 * The form asks about visitors instead of naming environments; each answer is stored as a role.
 * "No" is saved as "dev", for example.
 */
const VISITED = [
  { value: "production", label: "Yes" },
  { value: "staging", label: "Only to try it out" },
  { value: "dev", label: "No" },
] as const;

/**
 * The path belongs to "key", but "auto" can carry one as well, and it is then tried first.
 */
type Auth = { type: "auto" | "agent" | "key" | "password"; keyPath?: string };
export type Profile = Pick<
  ServerView,
  "name" | "host" | "port" | "username" | "defaultDir" | "askBeforeChanges" | "roleUnsaid"
> & {
  auth: Auth;
  /** Null until the person chooses. It decides whether the live website is protected by a staging copy. */
  role: ServerView["role"] | null;
};
/**
 * The null role makes save stop with a message until the person has answered the question about
 * visitors.
 */
const NEW_SERVER: Profile = {
  name: "",
  host: "",
  port: 22,
  username: "",
  role: null,
  defaultDir: null,
  auth: { type: "auto" },
  askBeforeChanges: false,
};
/** The fields of a server that are saved. The shell computes the others. */
export const profileOf = (server: ServerView): Profile => {
  // The optional roleUnsaid is added only when set. The key is otherwise absent, not undefined or
  // false.
  const { name, host, port, username, role, roleUnsaid, defaultDir, askBeforeChanges, auth } = server;
  return {
    name,
    host,
    port,
    username,
    role,
    ...(roleUnsaid && { roleUnsaid }),
    defaultDir,
    askBeforeChanges,
    auth: auth as Auth,
  };
};

/**
 * Tells whether a change affects how the connection is made. Port 22 to 2222 does, and so does
 * another key file; a new name or project folder does not, so it never raises the question about
 * the terminal. The sign-in settings are compared as JSON because they are objects, which !==
 * would compare by identity.
 */
const connectsOtherwise = (before: Profile, after: Profile) =>
  (["host", "port", "username"] as const).some((field) => before[field] !== after[field]) ||
  JSON.stringify(before.auth) !== JSON.stringify(after.auth);

const METHODS = [
  { value: "auto", label: "Automatic (keys, then password)" },
  { value: "agent", label: "SSH agent" },
  { value: "key", label: "Key file…" },
  { value: "password", label: "Password" },
];
/**
 * For a key file the hint is the chosen path itself, which the form shows nowhere else. For "auto"
 * a stored path is put in front: "/k, then your SSH agent and…".
 */
function signInHint({ type, keyPath }: Auth): string {
  if (type === "key") return keyPath ?? "";
  if (type === "password")
    return "Velmo asks for the password in its own window when it connects, and never shows it to the AI. A key is safer.";
  if (type === "agent")
    return "Your SSH agent, or the default keys in your .ssh folder (id_ed25519, id_rsa…), as the ssh command does.";
  return `${keyPath ? `${keyPath}, then your` : "Your"} SSH agent and the default keys in your .ssh folder; a password only if the server asks for one, in Velmo's own window.`;
}

/** The error message is at the end of the form, which is taller than most windows. */
const scrollTo = (line: HTMLElement | null) => line?.scrollIntoView({ block: "nearest" });

/**
 * A null server means that a new one is added.
 */
type Props = { remote: Remote; server: ServerView | null; onClose: () => void; onSaved: () => void };

/** Adds a server or changes its settings. */
export function ServerForm({ remote, server, onClose, onSaved }: Props) {
  // Fixed at the first render, so a refresh of the server prop neither overwrites what was typed
  // nor shifts the comparison for unsaved changes.
  const [before] = useState<Profile>(server ? profileOf(server) : NEW_SERVER);
  const [profile, setProfile] = useState(before);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Merges at the top level only, so auth has to be given whole: choosing "agent" also drops the
  // key path. Any edit clears the error, which may no longer apply.
  function set(change: Partial<Profile>) {
    setProfile((before) => ({ ...before, ...change }));
    setError(null);
  }
  // An explicit answer removes roleUnsaid, which set could not do because it only merges. While
  // that mark is there, the control shows no choice even if a role is stored.
  function setRole(role: Profile["role"]) {
    const { roleUnsaid: _unsaid, ...said } = profile;
    setProfile({ ...said, role });
    setError(null);
  }
  // The method changes only once a file was picked. Without one, the form keeps the previous
  // method, so "key" is never set here without a path.
  const pickKey = async () => {
    const keyPath = await remote.pickKey();
    if (keyPath) set({ auth: { type: "key", keyPath } });
  };
  async function save() {
    if (!profile.role) return setError("Say whether people visit a website on it.");
    const request = {
      title: "Save and end the terminal?",
      message: `Something is still running in the terminal on ${server?.name}. Connecting another way ends it.`,
      confirmLabel: "Save",
    };
    // Compared with the server as it is now, not with the profile at opening, since the question
    // is whether the current connection changes. A new server has no terminal, so nothing is
    // asked. Declining returns before anything is saved and leaves the form as it was.
    if (server && connectsOtherwise(profileOf(server), profile) && !(await confirmEndTerminal(remote, server.id, request)))
      return;
    setSaving(true);
    setError(null);
    try {
      // Emptied fields are saved as null. Clearing the port gives Number("") = 0, which the field
      // shows as empty and which is sent as null; a folder of only spaces is trimmed to "" and
      // also becomes null.
      const { port, defaultDir } = profile;
      const result = await remote.save(server?.id ?? null, {
        ...profile,
        port: port || null,
        defaultDir: defaultDir?.trim() || null,
      });
      if (result.ok) onSaved();
      else setError(result.error);
    } catch {
      setError("The server could not be saved. Try again.");
    } finally {
      // Runs after success, a returned error and a rejected call alike. While saving is true the
      // dialog can't be closed, so leaving it set would lock the person in.
      setSaving(false);
    }
  }
  return (
    <Dialog
      open
      scrolls
      onOpenChange={(open) => !open && !saving && onClose()}
      unsaved={!saving && JSON.stringify(profile) !== JSON.stringify(before)}
      title={server ? "Edit server" : "Add a server"}
      footer={
        <>
          <Button onClick={onClose} disabled={saving}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" form="server-form" busy={saving}>
            {saving ? "Saving…" : "Save"}
          </Button>
        </>
      }
    >
      <form
        id="server-form"
        noValidate
        className="grid gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new page.
          event.preventDefault();
          void save();
        }}
      >
        <Field label="Name">
          <TextInput
            autoFocus
            placeholder="Dev box"
            value={profile.name}
            onChange={(event) => set({ name: event.target.value })}
          />
        </Field>
        <Field
          label="Do people visit a website on it?"
          hint="If they do, Velmo changes the website in a copy, and you put it live. Otherwise its changes are live at once."
        >
          <SegmentedControl
            label="Do people visit a website on it?"
            value={profile.roleUnsaid ? null : profile.role}
            options={VISITED}
            onChange={setRole}
          />
        </Field>
        <Field label="Address" hint="A host name or IP address.">
          <TextInput
            spellCheck={false}
            placeholder="server.example.com"
            value={profile.host}
            onChange={(event) => set({ host: event.target.value })}
          />
        </Field>
        <div className="grid grid-cols-[1fr_96px] gap-3">
          <Field label="User">
            <TextInput
              spellCheck={false}
              placeholder="velmo"
              value={profile.username}
              onChange={(event) => set({ username: event.target.value })}
            />
          </Field>
          <Field label="Port">
            <TextInput
              type="number"
              min={1}
              max={65535}
              value={String(profile.port || "")}
              onChange={(event) => set({ port: Number(event.target.value) })}
            />
          </Field>
        </div>
        <Field label="Project folder" hint="Where Velmo Code works on this server. You can approve more later.">
          <TextInput
            spellCheck={false}
            placeholder="/home/velmo/app"
            value={profile.defaultDir ?? ""}
            onChange={(event) => set({ defaultDir: event.target.value })}
          />
        </Field>
        <Field label="Sign in with" hint={signInHint(profile.auth)}>
          <span className="flex gap-2">
            <Select
              value={profile.auth.type}
              options={METHODS}
              onChange={(type) => (type === "key" ? void pickKey() : set({ auth: { type: type as Auth["type"] } }))}
            />
            {profile.auth.type === "key" && <Button onClick={() => void pickKey()}>Change</Button>}
          </span>
        </Field>
        <div>
          <Checkbox
            label="Ask me before Velmo Code changes anything here"
            checked={profile.askBeforeChanges}
            onCheckedChange={(askBeforeChanges) => set({ askBeforeChanges })}
          />
          <p className="mt-1 ml-6 text-small text-ink-soft">
            Off by default. When on, file changes, deletions, deploys, pushes and commands that do more than look wait for your
            yes, inside folders you approve. Only what leaves everything there as it is needs none: a new folder or empty file, a
            Git commit or a new branch.
          </p>
        </div>
        <p className="text-small text-ink-faint">
          Give Velmo its own account on the server if you want to limit it: that account is what really limits what any command
          can do. Velmo keeps no copy of your key, and a password is only kept if you tick "Remember" when asked.
        </p>
        {error && (
          <p role="alert" ref={scrollTo} className="text-bad">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  );
}
