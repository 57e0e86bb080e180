/*
 * Deletes the signed-in person's account after they have typed their own name for it into a
 * dialog. The dialog also loads and lists what the deletion means for other people. Confirming
 * compares the typed text, asks the server to delete, and only then logs out. Each failure is
 * shown as a toast and thrown on to the dialog.
 */
import { useState } from "react";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Button, ConfirmDialog, TextInput, Trash2 } from "../ui/index.ts";
import { SettingsLine, SettingsPanel } from "./panel.tsx";

const concerns = defineQuery((api: AccountStub) => api.previewDeleteAccount(), {
  what: "whom the deletion of the account concerns",
  freshFor: 0,
});

/** Says which other people are affected if the account is deleted. */
function AffectedPeople() {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value, failed } = useQuery(concerns, authenticatedApi);
  // If the preview fails, a general warning takes its place, so the dialog doesn't suggest that
  // nobody else is affected. While it loads, `value` is undefined and nothing is shown. The
  // sentences serve as React keys, so they must differ from each other.
  const sentences = failed ? ["Whoever works in them loses them, too. A team that you own goes to somebody else in it."] : value;
  return sentences?.map((sentence) => (
    <span key={sentence} className="my-2 block text-ink">
      {sentence}
    </span>
  ));
}

export function DeleteAccountSection() {
  const { authenticatedApi, currentUser, logout } = useAuthenticatedApi();
  const [open, setOpen] = useState(false);
  const [typed, setTyped] = useState("");
  if (!currentUser) return null;
  const { username, email, name } = currentUser;
  // Accounts from an external login provider have no username.
  const [own, what] = username ? [username, "username"] : email ? [email, "email address"] : [name, "name"];

  // Outer spaces and case are ignored in the comparison: " Velmo-User " passes for "velmo-user".
  // The server gets the trimmed text with its case as typed.
  async function remove() {
    const given = typed.trim();
    if (given.toLowerCase() !== own.toLowerCase()) {
      const title = `Type your ${what} exactly to confirm`;
      addToast({ title, variant: "error" });
      // Ends `onConfirm` in a rejection before any request is made.
      throw new Error(title);
    }
    try {
      await authenticatedApi.deleteAccount(given);
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Could not delete your account"), variant: "error" });
      // Leaves before the logout below, so a failed deletion keeps the person signed in.
      throw error;
    }
    addToast({ title: "Your account has been deleted", variant: "success" });
    // Comes last because the deletion call needs the session that this ends.
    await logout();
  }
  return (
    <SettingsPanel title="Delete account" danger>
      <SettingsLine words="Permanently delete your account, your workspaces and everything in them. This can't be undone.">
        <Button
          className="text-bad"
          onClick={() => {
            // Text left from an earlier opening must not count as confirmation, so each opening
            // starts empty.
            setTyped("");
            setOpen(true);
          }}
        >
          <Trash2 />
          Delete account
        </Button>
      </SettingsLine>
      <ConfirmDialog
        open={open}
        onOpenChange={setOpen}
        title="Delete your account?"
        description={
          <>
            This permanently deletes your account, every workspace you own, and your profile photo. Plans that you pay for stop
            renewing.
            <AffectedPeople /> Type <strong className="font-mono break-all">{own}</strong> to confirm.
          </>
        }
        confirmLabel="Delete account"
        busyLabel="Deleting account…"
        danger
        onConfirm={remove}
      >
        <TextInput
          aria-label={`Type your ${what} to confirm`}
          placeholder={own}
          autoComplete="off"
          autoCapitalize="none"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </ConfirmDialog>
    </SettingsPanel>
  );
}
