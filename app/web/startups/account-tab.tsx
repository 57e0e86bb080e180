/*
 * Renders the account page of the startup dashboard: the display name, the password or a note
 * about the sign-in provider, a summary of the application, and logging out. A query decides which
 * password sheet appears. Both forms work alike: they check the input, block further submits while
 * the request runs, and report through an `Outcome`, which is cleared at the next keystroke.
 */
import { Link } from "@tanstack/react-router";
import { type SyntheticEvent, useState } from "react";
import { changePassword } from "../account/sign-in.ts";
import { longDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Button, Checkbox, Field, Notice, TextInput } from "../ui/index.ts";
import type { StartupDashboardData } from "./dashboard-data.ts";
import { ActionLink, Eyebrow, Lede, PageTitle, Rows, Sheet, StartupsTabLink, statusLabel } from "./parts.tsx";

const passwordLogin = defineQuery((api: AccountStub) => api.hasPasswordLogin(), { what: "how the founder signs in" });

/** The founder's name and password, and signing out. */
export function StartupsAccountTab({ data }: { data: StartupDashboardData }) {
  const { authenticatedApi: api, currentUser, logout } = useAuthenticatedApi();
  const { value, failed } = useQuery(passwordLogin, api);
  // Has three states. Undefined means that the answer is still awaited, and neither password sheet
  // is shown. A loaded value wins even if a later load fails; a failure without a value counts as
  // false.
  const hasPassword = value ?? (failed ? false : undefined);
  const username = currentUser?.username;
  return (
    <>
      <Eyebrow>Account</Eyebrow>
      <PageTitle>Account settings</PageTitle>
      <Lede>
        Your Velmo account. One sign-in opens your startup dashboard and the rest of Velmo, so changes here apply everywhere.
      </Lede>
      <div className="startups-columns mt-14" data-columns="wide-first">
        <div className="grid gap-6">
          <Sheet title="Profile">
            {/* Keyed by account, so that the fields take the new values when another account's data arrives. */}
            <StartupsProfileForm key={currentUser?.id} email={currentUser?.email ?? data.registration?.email} />
          </Sheet>
          {hasPassword && username && (
            <Sheet title="Password">
              <StartupsPasswordForm username={username} />
            </Sheet>
          )}
          {hasPassword === false && (
            <Sheet title="Password">
              <p className="text-ink-soft">You sign in to Velmo without a password, through your sign-in provider.</p>
            </Sheet>
          )}
        </div>
        <div className="grid gap-6">
          <YourStartup data={data} />
          <Sheet title="More settings">
            <p className="mb-5 text-ink-soft">
              Your profile photo, team, usage and plan, and deleting your account are in the full Velmo settings.
            </p>
            <ActionLink size="medium">
              <Link to="/profile">Open Velmo settings</Link>
            </ActionLink>
          </Sheet>
          <Sheet title="Log out">
            <p className="mb-5 text-ink-soft">Sign out of Velmo for Startups and Velmo on this device.</p>
            <Button onClick={() => void logout()}>Log out</Button>
          </Sheet>
        </div>
      </div>
    </>
  );
}

function YourStartup({ data: { registration } }: { data: StartupDashboardData }) {
  if (!registration)
    return (
      <Sheet title="Your startup">
        <p className="mb-5 text-ink-soft">You haven't applied to Velmo for Startups yet.</p>
        <ActionLink size="medium">
          <Link to="/startups/apply">Start application</Link>
        </ActionLink>
      </Sheet>
    );
  const { companyName, status, submittedAt, reviewedAt, approvedAt } = registration;
  // The approval date takes precedence over the review date. The row below also requires
  // `reviewedAt`, so an application that hasn't been reviewed passes no date.
  const decided = approvedAt ?? reviewedAt;
  return (
    <Sheet title="Your startup">
      <div className="mt-4 mb-3">
        <Rows
          rows={[
            { name: "Startup", value: companyName },
            { name: "Application", value: statusLabel(status) },
            { name: "Submitted", value: longDate(submittedAt) },
            { name: status === "approved" ? "Approved" : "Reviewed", value: reviewedAt && decided && longDate(decided) },
          ]}
        />
      </div>
      <StartupsTabLink tab="program" className="startups-link">
        View your application
      </StartupsTabLink>
    </Sheet>
  );
}

/**
 * Null means that there is nothing to report, and `Said` then renders nothing.
 */
type Outcome = { tone: "good" | "bad"; text: string } | null;
const Said = ({ outcome }: { outcome: Outcome }) => outcome && <Notice tone={outcome.tone}>{outcome.text}</Notice>;

function StartupsProfileForm({ email }: { email: string | undefined }) {
  const { authenticatedApi: api, currentUser, reloadUser } = useAuthenticatedApi();
  // Read only on mounting. If the user arrives later, the `key` set by the parent changes from
  // undefined to the id and remounts the form with the name. Reloading the same account after
  // saving keeps the `key`, so it doesn't overwrite what is being typed.
  const [name, setName] = useState(currentUser?.name ?? "");
  const [busy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>(null);
  // The trimmed name is what gets checked, saved and compared. If "Ada" is saved, typing " Ada "
  // leaves the button disabled, and a name of spaces alone is refused.
  const wanted = name.trim();
  async function save(event: SyntheticEvent) {
    event.preventDefault();
    // Keeps a second submit, such as pressing Enter again, from sending another request while the
    // first is running.
    if (busy) return;
    if (!wanted) return setOutcome({ tone: "bad", text: "Enter a display name." });
    setBusy(true);
    try {
      await api.setOwnDisplayName(wanted);
      // Fetches the user again, so that `currentUser.name` can catch up with the saved name and
      // disable the button. It isn't awaited, so the success message doesn't wait for it.
      reloadUser();
      setOutcome({ tone: "good", text: "Display name saved." });
    } catch (error) {
      setOutcome({ tone: "bad", text: errorMessageOr(error, "Could not save your name.") });
    } finally {
      setBusy(false);
    }
  }
  return (
    <form onSubmit={save} noValidate className="mt-4 grid gap-4 text-base">
      <Field label="Display name">
        <TextInput
          value={name}
          maxLength={80}
          autoComplete="name"
          onChange={(event) => {
            // The message belongs to the previous attempt and would no longer fit the text in the
            // field.
            setOutcome(null);
            setName(event.target.value);
          }}
        />
      </Field>
      <Said outcome={outcome} />
      <div>
        <Button type="submit" busy={busy} disabled={!currentUser || wanted === currentUser.name}>
          {busy ? "Saving…" : "Save"}
        </Button>
      </div>
      <Rows
        rows={[
          { name: "Username", value: currentUser?.username ?? "—" },
          { name: "Sign-in email", value: email || "—" },
        ]}
      />
    </form>
  );
}

/**
 * Serves as the initial state and as the reset after a successful change. Typing copies it into a
 * new object, so the shared constant stays empty.
 */
const NONE = { current: "", next: "", repeat: "" };
/**
 * Each `name` must be a key of `NONE`, because it selects the field's value in `typed`. `as const`
 * keeps the names as literal types, which that lookup needs to type-check.
 */
const PASSWORDS = [
  { name: "current", label: "Current password", autoComplete: "current-password", hint: undefined },
  { name: "next", label: "New password", autoComplete: "new-password", hint: "At least 8 characters." },
  { name: "repeat", label: "Confirm new password", autoComplete: "new-password", hint: undefined },
] as const;

function StartupsPasswordForm({ username }: { username: string }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const [typed, setTyped] = useState(NONE);
  // One switch for all three fields: they change between hidden and readable together.
  const [shown, setShown] = useState(false);
  const [busy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>(null);

  async function change(event: SyntheticEvent) {
    event.preventDefault();
    const { current, next, repeat } = typed;
    const showProblem = (text: string) => setOutcome({ tone: "bad", text });
    if (busy) return;
    // The checks run in order, and the first one that fails ends the attempt before the server is
    // called. "abcdefg" typed twice matches but has 7 characters, so it stops at the length check;
    // "abcdefgh" has 8 and passes. Nothing is trimmed, so spaces count as part of a password.
    if (!current || !next || !repeat) return showProblem("Fill in all three fields.");
    if (next.length < 8) return showProblem("Your new password must be at least 8 characters.");
    if (next !== repeat) return showProblem("The new passwords don’t match.");
    setBusy(true);
    try {
      await changePassword(api, username, current, next);
      // Cleared only on success. After an error the fields keep their text, so the founder can
      // correct one of them without typing all three again.
      setTyped(NONE);
      setOutcome({ tone: "good", text: "Password changed. Use the new one next time you sign in." });
    } catch (error) {
      showProblem(errorMessageOr(error, "Could not change your password."));
    } finally {
      setBusy(false);
    }
  }
  return (
    <form onSubmit={change} noValidate className="mt-4 grid gap-4 text-base">
      {/* For password managers. */}
      <input type="text" autoComplete="username" value={username} readOnly hidden />
      {PASSWORDS.map(({ name, label, autoComplete, hint }) => (
        <Field key={name} label={label} hint={hint}>
          <TextInput
            type={shown ? "text" : "password"}
            autoComplete={autoComplete}
            value={typed[name]}
            onChange={(event) => {
              setOutcome(null);
              // Replaces just the edited field; the other two are copied over.
              setTyped({ ...typed, [name]: event.target.value });
            }}
          />
        </Field>
      ))}
      <Checkbox checked={shown} onCheckedChange={setShown} label="Show passwords" />
      <Said outcome={outcome} />
      <div>
        <Button type="submit" busy={busy}>
          {busy ? "Changing…" : "Change password"}
        </Button>
      </div>
    </form>
  );
}
