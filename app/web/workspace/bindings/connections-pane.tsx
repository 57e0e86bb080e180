/*
 * Shows the resources an app is bound to and the hooks that can wake it, and lets the person
 * connect, rename, replace, delete or configure the connections. Both lists come from cached
 * queries, which get no stub while the pane is hidden. Renames and deletions go through `change`,
 * which calls the server, loads the bindings again and then tells the parent; a new connection
 * follows the same order in the dialog's `onCreated`. Row state is kept as a name and a mode, so
 * it is matched against the current list on each render.
 */
import type { RpcStub } from "capnweb";
import { type ReactNode, useEffect, useState } from "react";
import type { BindingRecord, Brimlo, Workpiece } from "../../../../server-api/index.ts";
import { workspaceHooks } from "../../connections/hooks.tsx";
import { VendorLogoTile } from "../../connections/logo-tile.tsx";
import { NewConnectionDialog } from "../../connections/new-connection-dialog.tsx";
import { errorMessageOr } from "../../foundation/errors.ts";
import { type WorkspaceStub, workspaceIdOf } from "../../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { useVendorBranding } from "../../foundation/vendors.ts";
import {
  addToast,
  Button,
  EmptyState,
  IconButton,
  Pencil,
  Pill,
  Plug,
  Settings,
  Skeleton,
  TextInput,
  Trash2,
} from "../../ui/index.ts";
import { BlueprintSettingsDialog } from "./blueprint-settings-dialog.tsx";
import { DeleteQuestion } from "./delete-question.tsx";
import { HookList } from "./hook-list.tsx";
import { useRowFocus } from "./row-focus.ts";

type Props = {
  overseer: WorkspaceStub;
  brimlo: RpcStub<Brimlo>;
  app: Workpiece;
  /** The chat whose changes to the connections are included. */
  chatId: number | null;
  isVisible: boolean;
  /** Increases when the app may have changed. */
  reloadTrigger: number;
  onConnectionsChange: () => void;
};

/**
 * The fetch itself uses just the stub and the chat. The workspace and app ids are there to tell
 * one app's list from another's, so a `load` after a change has to pass the same three values in
 * the same order as the `useQuery` call in the pane.
 */
const appBindings = defineQuery(
  (brimlo: RpcStub<Brimlo>, _workspaceId: string, _appId: number, chatId: number | null) => brimlo.listBindings(chatId),
  { what: "gatekeepers", freshFor: 0 },
);

/** Connections and hooks of an app. */
export function ConnectionsPane({ overseer, brimlo, app, chatId, isVisible, reloadTrigger, onConnectionsChange }: Props) {
  const branding = useVendorBranding(useAuthenticatedApi().authenticatedApi);
  const workspaceId = workspaceIdOf(overseer);
  // Loaded each time the tab is opened.
  const { value: bindings, failed, reload } = useQuery(appBindings, isVisible ? brimlo : null, workspaceId, app.id, chatId);
  // Hooks are loaded for the whole workspace and then narrowed to this app. Until the first result
  // arrives the list is empty, so the Hooks section stays out of view.
  const { value: everyHook, reload: reloadHooks } = useQuery(workspaceHooks, isVisible ? overseer : null, workspaceId);
  const hooks = (everyHook ?? []).filter(({ brimloId }) => brimloId === app.id);
  useEffect(() => {
    // Zero means that no change has been reported yet. The queries load by themselves when the
    // pane is shown, so nothing has to be reloaded on the first render.
    if (!reloadTrigger) return;
    reload();
    reloadHooks();
  }, [reloadTrigger, reload, reloadHooks]);
  useEffect(() => {
    // The effect depends on `failed` alone, so other renders during a lasting failure don't repeat
    // the toast. If an earlier list is still present, the toast is what reports the failure,
    // because the error state in the section needs `bindings` to be missing.
    if (failed) addToast({ title: "Failed to load connections", variant: "error" });
  }, [failed]);

  /** The dialog for a new connection is open. `inPlaceOf` is the connection that it replaces. */
  const [creating, setCreating] = useState<{ inPlaceOf?: BindingRecord } | null>(null);
  // One value for all rows: opening a second row, or another mode of the same row, replaces the
  // first. It holds the name and not the record, because a reload brings new record objects.
  const [open, setOpen] = useState<{ name: string; as: "editing" | "doomed" | "settings" } | null>(null);
  const close = () => setOpen(null);
  // Finds the current record of the open row if it is open in the mode `as`. The result is
  // undefined in another mode, before the list is loaded, or when the name is no longer in it.
  // Because it is the very element of `bindings`, the rows can compare it with `===`.
  const opened = (as: "editing" | "doomed" | "settings") =>
    open?.as === as ? bindings?.find(({ name }) => name === open.name) : undefined;

  // Common path for edits of a binding. It waits for the server call, then for the new list, and
  // calls `onConnectionsChange` only after both have succeeded. An error is logged and shown as a
  // toast and not passed on, so the callers can await this without a `catch` of their own.
  async function change(work: () => PromiseLike<unknown>, failure: { title: string; log: string }) {
    try {
      await work();
      await appBindings.load(brimlo, [workspaceId, app.id, chatId]);
      onConnectionsChange();
    } catch (error) {
      console.error(failure.log, error);
      addToast({ title: failure.title, description: errorMessageOr(error, "Please try again."), variant: "error" });
    }
    // Runs after success and failure alike. On success it has to come after the reload: closing
    // earlier would show the row from the old list until the new one arrived.
    close();
  }
  // Names are compared after trimming. For a binding named `docs`, typing " docs " just closes the
  // form without a server call, while " notes " is sent as `notes`. An empty name shows a toast
  // and leaves the form open, so the person can go on typing.
  async function rename({ name }: BindingRecord, typed: string) {
    const next = typed.trim();
    if (!next) return void addToast({ title: "Binding name cannot be empty", variant: "error" });
    if (next === name) return close();
    await change(() => brimlo.renameBinding(name, next, chatId), {
      title: "Failed to update binding name",
      log: "Failed to rename binding:",
    });
  }

  // An empty object opens the dialog for an additional connection; null would mean that the dialog
  // is closed.
  const connect = () => setCreating({});
  const settings = opened("settings");
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto grid max-w-180 grid-cols-[minmax(0,1fr)] gap-8 px-6 py-6">
        <PaneSection
          title="Connections"
          description="External resources this app can use."
          action={
            // Without connections, this button is in the empty state instead.
            bindings?.length !== 0 && (
              <Button variant="primary" onClick={connect}>
                Connect resource
              </Button>
            )
          }
        >
          {!bindings && !failed && (
            <div role="status" aria-label="Loading connections..." className="grid gap-2">
              <Skeleton className="h-14" />
              <Skeleton className="h-14" />
            </div>
          )}
          {!bindings && failed && (
            <EmptyState icon={<Plug />} title="Failed to load connections" actionLabel="Try again" onAction={reload} />
          )}
          {bindings?.length === 0 && (
            <EmptyState
              icon={<Plug />}
              title="No connected resources"
              description="Connect Google Docs, GitHub, Google Sheets, and other services so this app can safely use external data."
              actionLabel="Connect resource"
              onAction={connect}
            />
          )}
          {bindings && bindings.length > 0 && (
            <ul className="divide-y divide-line overflow-hidden rounded-card border border-line">
              {bindings.map((binding) => {
                const { name, resourceTitle, vendorId } = binding;
                // A vendor without branding gives undefined for both values, and the tile then has
                // just the name to work with.
                const { logoUrl, color } = branding.get(vendorId) ?? {};
                const logo = <VendorLogoTile url={logoUrl} color={color} name={resourceTitle || name} size={32} />;
                // The question takes the place of the whole row because it renders an `li` of its
                // own. The rename form below goes inside the normal `li` instead, next to the
                // logo.
                if (opened("doomed") === binding) {
                  return (
                    <DeleteQuestion
                      key={name}
                      title={`Delete ${resourceTitle}?`}
                      onCancel={close}
                      onDelete={() =>
                        change(() => brimlo.unbind(name, chatId), {
                          title: "Failed to remove connection",
                          log: "Failed to remove binding:",
                        })
                      }
                    >
                      The binding <code className="font-mono">{name}</code> will be removed from this app.
                      {hooks.some(({ gatekeeperId }) => gatekeeperId === binding.target) &&
                        " What happens there won’t wake it any more."}{" "}
                      Agents in this workspace can still use the connection.
                    </DeleteQuestion>
                  );
                }
                return (
                  <li key={name} className="flex min-h-14 items-center gap-3 px-3.5 py-2.5">
                    {logo}
                    {opened("editing") === binding ? (
                      <BindingNameForm name={name} onSave={(typed) => rename(binding, typed)} onCancel={close} />
                    ) : (
                      <BindingLine
                        binding={binding}
                        onOpen={(as) => setOpen({ name, as })}
                        onConnect={() => setCreating({ inPlaceOf: binding })}
                      />
                    )}
                  </li>
                );
              })}
            </ul>
          )}
        </PaneSection>
        {bindings && hooks.length > 0 && (
          <PaneSection title="Hooks" description="Callbacks that let connected resources wake up this app when events happen.">
            <HookList overseer={overseer} hooks={hooks} bindings={bindings} branding={branding} />
          </PaneSection>
        )}
      </div>
      {creating && (
        <NewConnectionDialog
          getWorkspace={() => overseer}
          spawnerEnvCandidates={[
            { target: app.id, targetTitle: `${app.title} (this app)`, name: "BRIMLO" },
            ...(bindings ?? [])
              .filter(({ target }) => target)
              .map(({ target, resourceTitle, name }) => ({ target, targetTitle: resourceTitle, name })),
          ]}
          wanted={creating.inPlaceOf && { ...creating.inPlaceOf, ...creating.inPlaceOf.awaited }}
          onClose={() => setCreating(null)}
          onCreated={async (gatekeeper) => {
            const id = await gatekeeper.getId();
            // When a connection is replaced, its old name is suggested, since that is the name by
            // which the app's code refers to it. For an additional connection the suggestion is
            // undefined.
            await brimlo.bindWithSuggestedName(id, chatId, creating.inPlaceOf?.name);
            // Decides whether the toast asks to accept the chat's changes. In chat 7, replacing a
            // binding with target 12 by a connection with id 15 is proposed; if the id is 12
            // again, the binding already points there and the plain message is shown. With
            // `chatId` null it is never a proposal.
            const isProposed = chatId !== null && creating.inPlaceOf?.target !== id;
            const title = isProposed
              ? "Connection created — accept the chat's changes to keep it"
              : "Connection created successfully";
            addToast({ title, variant: "success" });
            // The binding must exist on the server before this, or the loaded list would lack it.
            // Hooks are reloaded as well, which `change` doesn't do.
            await appBindings.load(brimlo, [workspaceId, app.id, chatId]);
            reloadHooks();
            onConnectionsChange();
          }}
        />
      )}
      {settings && (
        <BlueprintSettingsDialog
          key={settings.name}
          target={settings}
          brimlo={brimlo}
          onClose={close}
          onSaved={() => {
            addToast({ title: "Blueprint settings saved.", variant: "success" });
            close();
          }}
        />
      )}
    </div>
  );
}

/**
 * `action` may be `false`, which React renders as nothing; the pane uses that to leave out the
 * header button when the list is empty.
 */
type SectionProps = { title: string; description: string; action?: ReactNode; children: ReactNode };
function PaneSection({ title, description, action, children }: SectionProps) {
  return (
    <section aria-label={title} className="grid grid-cols-[minmax(0,1fr)] gap-4">
      <header className="flex flex-wrap items-center gap-x-4 gap-y-3">
        <div className="min-w-52 flex-1">
          <h2 className="text-[15px] font-semibold">{title}</h2>
          <p className="text-ink-soft">{description}</p>
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}

type LineProps = {
  binding: BindingRecord;
  onOpen: (as: "editing" | "doomed" | "settings") => void;
  /** Creates a connection for this name. */
  onConnect: () => void;
};
/**
 * Shows one binding in its normal state and holds no state itself: the buttons report a mode
 * through `onOpen`, and the pane then swaps the line for a form or question, or opens the settings
 * dialog.
 */
function BindingLine({ binding, onOpen, onConnect }: LineProps) {
  // An undefined `chatId` means that the binding isn't a draft of a chat. Template settings are
  // offered only for such bindings, and only if they aren't still awaiting a connection. Either
  // `problem` or `awaited` brings up the connect button; if both are set, the wording for
  // `awaited` wins.
  const { name, resourceTitle, chatId, problem, awaited } = binding;
  return (
    <>
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2">
          <span className="truncate font-medium">{resourceTitle}</span>
          {chatId !== undefined && (
            <Pill tone="outline" title="Added in this chat; kept when you accept the chat's changes">
              Draft
            </Pill>
          )}
          {awaited && <Pill tone="warn">Not connected</Pill>}
        </p>
        <p className="truncate text-small text-ink-soft">
          Referenced in code as: <code className="font-mono">{name}</code>
        </p>
        {problem && <p className="text-small text-bad">{problem}</p>}
        {awaited?.description && <p className="text-small whitespace-pre-line">{awaited.description}</p>}
      </div>
      {(problem || awaited) && (
        <Button size="small" onClick={onConnect}>
          {awaited ? "Add connection" : "Connect again"}
        </Button>
      )}
      <div className="flex flex-none">
        <IconButton label="Edit name used in code" size="small" onClick={() => onOpen("editing")}>
          <Pencil />
        </IconButton>
        {chatId === undefined && !awaited && (
          <IconButton label="Edit template settings" size="small" onClick={() => onOpen("settings")}>
            <Settings />
          </IconButton>
        )}
        <IconButton label="Delete connection" size="small" danger onClick={() => onOpen("doomed")}>
          <Trash2 />
        </IconButton>
      </div>
    </>
  );
}

/**
 * `onSave` gets the text as typed; trimming and the check for an empty name are up to the
 * receiver. It should resolve even when saving fails, because the form unlocks its buttons only
 * after that.
 */
type FormProps = { name: string; onSave: (typed: string) => Promise<void>; onCancel: () => void };
function BindingNameForm({ name, onSave, onCancel }: FormProps) {
  // Takes the name as its starting value only. Later changes of the prop don't overwrite what the
  // person has typed.
  const [typed, setTyped] = useState(name);
  const [saving, setSaving] = useState(false);
  const form = useRowFocus<HTMLFormElement>();
  return (
    <form
      ref={form}
      className="flex min-w-0 flex-1 flex-wrap items-center gap-2"
      onSubmit={async (event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Disables both buttons while the call runs, so that a second click can't send the rename
        // again.
        setSaving(true);
        await onSave(typed);
        setSaving(false);
      }}
      onKeyDown={(event) => {
        if (event.key === "Escape") onCancel();
        // Enter doesn't submit a form with a disabled button, so validate here to show the error.
        if (event.key === "Enter" && !typed.trim()) void onSave(typed);
      }}
    >
      <TextInput
        autoFocus
        aria-label="Binding name"
        placeholder="Binding name"
        className="min-w-40 flex-1 font-mono"
        value={typed}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value)}
      />
      <Button variant="primary" type="submit" disabled={saving || !typed.trim()}>
        Save
      </Button>
      <Button disabled={saving} onClick={onCancel}>
        Cancel
      </Button>
    </form>
  );
}
