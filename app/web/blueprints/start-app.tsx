/*
 * Lets a person start an app from a blueprint, with one component for signed-out and one for
 * signed-in visitors. When signed in, the main button leads through the remaining steps: it opens
 * the dialog for the first missing binding, asks for consent if another author's app would reach
 * connected accounts, and then creates the workspace. Choices made in the dialog go back through
 * the assignments hook, which updates the list, the button's label and the next step together.
 */
import { type ReactNode, useState } from "react";
import type { Blueprint } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { accountLabel } from "../connections/connected-accounts.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { Button, ConfirmDialog } from "../ui/index.ts";
import { requiredBindings } from "./assignments.ts";
import { ConfigureDialog } from "./configure-dialog.tsx";
import { RequiredConnections } from "./required-connections.tsx";
import { useAssignments } from "./use-assignments.ts";

/**
 * Without an account nothing is available to choose from, so the list can show only what the
 * blueprint itself says.
 */
const NO_MEANS = { types: [], accounts: [], models: [] };

type Props = {
  blueprint: Blueprint;
  /** Rendered beside the button that creates the app. */
  beside: ReactNode;
  /** Rendered below both. */
  notice: ReactNode;
};

/** The start section while signed out: shows what the template needs, and a button to sign in. */
export function SignInToStart({ blueprint, beside, notice, busy, onSignIn }: Props & { busy: boolean; onSignIn: () => void }) {
  // The buttons in the list also lead to signing in. The callback is handed a binding's name
  // there, which its type lets it ignore.
  return (
    <>
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" disabled={busy} onClick={onSignIn}>
          Log in to create an app
        </Button>
        {beside}
      </div>
      {notice}
      <RequiredConnections bindings={blueprint.metadata.bindings} assignments={{}} means={NO_MEANS} onConfigure={onSignIn} />
    </>
  );
}

/** Assigns the required connections, then creates the app. */
export function StartApp({
  api,
  blueprint,
  isOwn,
  beside,
  notice,
  onError,
}: Props & { api: AccountStub; isOwn: boolean; onError: (sentence: string) => void }) {
  const { id, metadata } = blueprint;
  // Until `settled` is true, assignments may still be filled in automatically. The button
  // therefore stays disabled while something is missing, so that nobody is sent to configure a
  // binding that is about to be resolved.
  const { means, assignments, settled, assign } = useAssignments(api, blueprint);
  // Holds the name of the binding whose dialog is open, or null. The name is kept because it is
  // the key for both the binding and its assignment.
  const [configured, configure] = useState<string | null>(null);
  const [asking, setAsking] = useState(false);
  const [creating, setCreating] = useState(false);
  const missing = requiredBindings(metadata.bindings).filter(([name]) => !assignments[name]);
  const binding = configured === null ? undefined : metadata.bindings[configured];
  // One entry per binding, not per account: an account used by two bindings is listed twice, each
  // time with its own URL. Model assignments yield false in the first step and drop out.
  const reached = Object.entries(assignments).flatMap(([name, chosen]) => {
    const account = chosen.type === "gatekeeper" && means.accounts.find((account) => account.id === chosen.accountId);
    return account ? [{ name, account, url: chosen.resourceUrl }] : [];
  });

  async function create() {
    setCreating(true);
    onError("");
    // The call isn't awaited; its result is used directly as a workspace stub, and the first wait
    // is for the metadata inside the try block, where a failure can be reported.
    const workspace = api.newBrimloFromBlueprint(id, { ...assignments }) as unknown as WorkspaceStub;
    try {
      const made = await workspace.getMetadata();
      // A full page load, so that every workspace list includes the new workspace.
      window.location.assign(`/workspace/${made.id}`);
    } catch (failure) {
      console.error("Failed to create app from blueprint:", failure);
      onError(errorMessageOr(failure, "Failed to create app from blueprint."));
      // Reset only on failure. After a success the button stays busy until the browser has left
      // the page, which prevents a second workspace from another click.
      setCreating(false);
    } finally {
      // Only the id was needed, so the stub is released on both paths.
      workspace[Symbol.dispose]();
    }
  }
  // Handles one step per click. With three required bindings and one assigned, the label counts
  // two and the click opens the first of them; after saving, the next click opens the other.
  // Consent comes last, when the list of reached accounts is complete.
  function go() {
    if (missing.length) configure(missing[0]![0]);
    // Another author's code will get access to these resources: confirm first.
    else if (!isOwn && reached.length) setAsking(true);
    else void create();
  }

  // The dialog is keyed by the binding's name because it reads its initial values only when
  // mounted. Without the key, switching bindings could carry over a model or an error.
  return (
    <>
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" busy={creating} disabled={missing.length > 0 && !settled} onClick={go}>
          {creating
            ? "Creating..."
            : missing.length
              ? `Configure ${pluralize(missing.length, "remaining connection", "remaining connections")}`
              : "Create App"}
        </Button>
        {beside}
      </div>
      {notice}
      <RequiredConnections bindings={metadata.bindings} assignments={assignments} means={means} onConfigure={configure} />
      {binding && configured !== null && (
        <ConfigureDialog
          key={configured}
          api={api}
          name={configured}
          binding={binding}
          means={means}
          assignment={assignments[configured]}
          onSave={(chosen) => assign(configured, chosen)}
          onClose={() => configure(null)}
        />
      )}
      <ConfirmDialog
        open={asking}
        onOpenChange={setAsking}
        size="medium"
        title="Let this app use your accounts?"
        description={`Its code was written by ${metadata.author.name}. The new app will reach:`}
        confirmLabel="Create App"
        onConfirm={create}
      >
        <ul className="divide-y divide-line border-line border-y">
          {reached.map(({ name, account, url }) => (
            <li key={name} className="py-2.5">
              <strong className="block font-medium">
                {account.vendorDescription.displayName}: {accountLabel(account.accountDescription)}
              </strong>
              <span className="block text-small text-ink-soft [overflow-wrap:anywhere]">{url}</span>
            </li>
          ))}
        </ul>
      </ConfirmDialog>
    </>
  );
}
