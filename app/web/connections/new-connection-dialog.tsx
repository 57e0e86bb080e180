/*
 * Lets a person choose a type of connection, fill in the fields for it and create the connection
 * in a workspace. The chosen type's kind selects the form, the condition for being ready, the RPC
 * call and the error texts. The primary button runs `create`, which gets a stub from `make`,
 * passes it to `onCreated`, then disposes of it and closes the dialog. The resource form hook and
 * the `closed` ref are shared between rendering and this sequence, because a person can leave
 * while the service's page is still being asked.
 */
import type { RpcStub } from "capnweb";
import { useEffect, useMemo, useRef, useState } from "react";
import type { Gatekeeper } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { errorMessageOr, friendlyErrorMessage } from "../foundation/errors.ts";
import { type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { loadSelectedAgentId, modelList, withAgentDisplayNames } from "../foundation/selected-model.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { ArrowLeft, addToast, Button, Dialog, Select } from "../ui/index.ts";
import {
  AgentSpawnerFields,
  ConnectionFormSection,
  type SpawnerCandidate,
  type SpawnerDraft,
  spawnerProblem,
} from "./agent-spawner-fields.tsx";
import { useConnectedAccounts } from "./connected-accounts.ts";
import { ConnectionTypeList } from "./connection-type-list.tsx";
import { type ConnectionType, connectionTypes, findWanted, type Wanted } from "./connection-types.ts";
import { useResourceForm } from "./resource-form.tsx";

type GatekeeperStub = RpcStub<Gatekeeper>;
type Props = {
  onClose: () => void;
  getWorkspace: () => WorkspaceStub | PromiseLike<WorkspaceStub>;
  /**
   * Receives the new connection. The dialog waits for the promise, then disposes of the stub and closes. It shows an error if the promise
   * rejects.
   */
  onCreated: (gatekeeper: GatekeeperStub) => Promise<unknown>;
  /** Resources that can be passed to the agents of an agent connection. */
  spawnerEnvCandidates?: readonly SpawnerCandidate[];
  /** Preselected connection type. */
  wanted?: Wanted;
};

/**
 * The workspace may still be opening, so it is awaited before the call. The load itself doesn't
 * use the id that is passed along with it.
 */
const members = defineQuery(
  async (workspace: ReturnType<Props["getWorkspace"]>, _workspaceId: string) => (await workspace).listCollaborators(),
  { what: "who shares the workspace", freshFor: 0 },
);
/**
 * Shared empty list for data that hasn't loaded. `never[]` fits a list of any element type, so
 * vendors, models, candidates and people can all fall back to it.
 */
const NONE: never[] = [];

/** Dialog that creates a connection for a workspace. Mount it only while it is needed. */
export function NewConnectionDialog(props: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const siteName = useSiteName();
  const vendors = useGatekeeperVendors(api);
  const known = useQuery(modelList, api);
  const { accounts } = useConnectedAccounts(api);
  // Depends on the flag alone, so rendering again while the failure lasts doesn't show the toast
  // again.
  useEffect(() => {
    if (vendors.failed) addToast({ title: "Couldn't load connection options", variant: "error" });
  }, [vendors.failed]);
  useEffect(() => {
    if (known.failed) addToast({ title: "Couldn't load AI models", variant: "error" });
  }, [known.failed]);

  // Memoized because the preselection effect depends on the list's identity. Before the vendors
  // load, the list is built from no vendors at all.
  const types = useMemo(() => connectionTypes(vendors.value ?? NONE, siteName), [vendors.value, siteName]);
  const [chosenId, setChosenId] = useState<string | null>(null);
  // Looked up by id on each render, so the choice follows a rebuilt list. If the id is no longer
  // in the list, the dialog shows the list of types again.
  const chosen = types.find(({ id }) => id === chosenId);
  // Preselect only once, so that the person can go back to the list.
  const preselected = useRef(false);
  // The wanted type may only appear once the vendors have loaded. The flag stays false until a
  // match is found, so a search in the early, shorter list doesn't use up the one preselection.
  useEffect(() => {
    const found = !preselected.current && props.wanted && findWanted(types, props.wanted);
    if (!found) return;
    preselected.current = true;
    setChosenId(found.id);
  }, [types, props.wanted]);

  const models = useMemo(() => withAgentDisplayNames(known.value ?? NONE), [known.value]);
  const [modelId, setModelId] = useState<string | null>(null);
  // Until the person picks a model, the first one counts as selected. With no models this is null,
  // which keeps the create button disabled.
  const model = modelId ?? models[0]?.id ?? null;
  const [spawner, setSpawner] = useState<Partial<SpawnerDraft>>({});
  // Defaults are computed on each render and overlaid with the edits held in `spawner`. The
  // default model can therefore still appear after the models load. The overlay is shallow: once
  // `spawner` has `bindings`, that list replaces the one from the candidates as a whole.
  const draft: SpawnerDraft = {
    displayName: "",
    modelId: loadSelectedAgentId(models),
    bindings: (props.spawnerEnvCandidates ?? NONE).map((candidate) => ({ ...candidate, enabled: true })),
    ...spawner,
  };
  // Hooks must run on every render, so this one is called for the other kinds too, with null as
  // the type.
  const resource = useResourceForm(api, chosen?.kind === "resource" ? chosen : null, accounts, props.wanted);

  const [creating, setCreating] = useState(false);
  /** The service's page is being asked for the selected resource. It may never answer, so the person can close the dialog. */
  const [collecting, setCollecting] = useState(false);
  // A ref rather than state, because a running `create` keeps the values of the render that
  // started it and wouldn't see a later state change.
  const closed = useRef(false);
  function close() {
    closed.current = true;
    props.onClose();
  }
  // `failure` and `made` record how far the sequence got. While `made` is null, an error belongs
  // to making the connection. Once a stub has arrived, `failure` becomes `NOT_ADDED`, so an error
  // from `onCreated` is reported as a failure to add it.
  async function create(type: ConnectionType) {
    let failure = FAILURES[type.kind];
    let made: GatekeeperStub | null = null;
    setCreating(true);
    try {
      made = await make(type);
      // The person left during the wait, so the connection isn't handed over. The `finally` block
      // still runs and disposes of a stub that arrived late.
      if (closed.current) return;
      if (!made) return addToast({ title: failure.title, variant: "error" });
      failure = NOT_ADDED;
      await props.onCreated(made);
    } catch (error) {
      // After the dialog is closed, an error is neither logged nor shown.
      if (closed.current) return;
      console.error(failure.log, error);
      // For resources, the error's own message is preferred, as `collect` throws sentences meant
      // for the person, such as "Configurator is not ready." The other kinds show only their fixed
      // title.
      if (made)
        addToast({ title: failure.title, description: friendlyErrorMessage(error, "Please try again."), variant: "error" });
      else addToast({ title: type.kind === "resource" ? errorMessageOr(error, failure.title) : failure.title, variant: "error" });
    } finally {
      // Runs after `onCreated` has settled, so a receiver that needs the stub for longer must hold
      // its own duplicate.
      made?.[Symbol.dispose]();
      setCreating(false);
      // The connection exists, even if a later step failed. Close the dialog, so that it isn't created twice.
      if (made) props.onClose();
    }
  }
  // Makes one RPC call on the workspace, depending on the kind. It returns null when the dialog
  // was closed while the resource was being collected.
  async function make(type: ConnectionType): Promise<GatekeeperStub | null> {
    const workspace = await props.getWorkspace();
    // The assertion holds because `isReady` requires a model before the button can be pressed.
    if (type.kind === "ai-model") return workspace.newAiModelGatekeeper(model!);
    if (type.kind === "resource") {
      // Makes the dialog dismissable again although `creating` is true. The `finally` ends this
      // whether collecting succeeds or fails, so the dialog is locked again before the connection
      // is requested.
      setCollecting(true);
      const { accountId, url } = await resource.collect().finally(() => setCollecting(false));
      // Stops before the RPC call, so that no connection is created for a dialog that is gone.
      if (closed.current) return null;
      return workspace.newGatekeeper(accountId, url);
    }
    // Turns the enabled bindings into a record. With "inbox" enabled and "notes" disabled, `env`
    // has the single key "inbox".
    const given = draft.bindings.filter(({ enabled }) => enabled).map(({ name, target }) => [name, target]);
    return workspace.newAgentSpawnerGatekeeper({
      displayName: draft.displayName.trim(),
      modelId: draft.modelId,
      env: Object.fromEntries(given),
    });
  }
  // With no type chosen this falls through to the resource form, which isn't ready without a type.
  // The button isn't rendered then either.
  const isReady =
    chosen?.kind === "ai-model"
      ? model !== null
      : chosen?.kind === "agent-spawner"
        ? draft.displayName.trim() !== "" && !spawnerProblem(draft)
        : resource.isReady;

  // Both ways back to the list are disabled while creating, so the type can't change under a
  // running `create`. Dismissing is possible when idle or collecting, but not while the workspace
  // is creating the connection or `onCreated` is pending.
  return (
    <Dialog
      open
      onOpenChange={close}
      dismissable={!creating || collecting}
      scrolls
      size="large"
      title={chosen?.title ?? "Create New Connection"}
      description={chosen?.description ?? "Choose what this app should be able to use."}
      footer={
        chosen && (
          <>
            <Button disabled={creating} onClick={() => setChosenId(null)}>
              Back
            </Button>
            <Button variant="primary" disabled={creating || !isReady} onClick={() => void create(chosen)}>
              {creating ? "Creating..." : chosen.kind === "resource" ? "Add connection" : "Create connection"}
            </Button>
          </>
        )
      }
    >
      {!chosen ? (
        <ConnectionTypeList types={types} onChoose={({ id }) => setChosenId(id)} />
      ) : (
        <div className="grid min-h-70 content-start gap-5">
          <Button
            variant="quiet"
            size="small"
            className="-ml-2.5 justify-self-start"
            disabled={creating}
            onClick={() => setChosenId(null)}
          >
            <ArrowLeft /> All connection types
          </Button>
          {chosen.kind === "resource" ? (
            <>
              {resource.form}
              {chosen.resource.auth?.method !== "none" && <AccountsNeeded getWorkspace={props.getWorkspace} />}
            </>
          ) : chosen.kind === "ai-model" ? (
            <ConnectionFormSection
              label="Model"
              description="Choose the model this connection can use. What the app asks it is at your cost, whoever uses the app."
            >
              <Select
                aria-label="Select an AI model"
                placeholder="Select an AI model"
                value={model}
                options={models.map(({ id, name }) => ({ value: id, label: name }))}
                onChange={setModelId}
              />
            </ConnectionFormSection>
          ) : (
            <AgentSpawnerFields draft={draft} models={models} onChange={setSpawner} />
          )}
        </div>
      )}
    </Dialog>
  );
}

/**
 * Keyed by the type's kind. It can stand below the component because it is only read when `create`
 * runs.
 */
const FAILURES = {
  "ai-model": { title: "Failed to create AI model connection", log: "Failed to create AI model gatekeeper:" },
  "agent-spawner": { title: "Failed to create agent spawner connection", log: "Failed to create agent spawner gatekeeper:" },
  resource: { title: "Failed to create connection", log: "Failed to create resource gatekeeper:" },
};
/**
 * Used once the connection exists but handing it over has failed.
 */
const NOT_ADDED = { title: "Failed to add connection", log: "Failed to finalize connection:" };

/** Notice that collaborators will need their own accounts for this resource. */
function AccountsNeeded({ getWorkspace }: Pick<Props, "getWorkspace">) {
  const { currentUser } = useAuthenticatedApi();
  // The function is passed as the initializer, so later renders keep the same workspace instead of
  // asking for another.
  const [workspace] = useState(getWorkspace);
  const { value: people = NONE } = useQuery(members, workspace, workspaceIdOf(workspace));
  // Leaves out the current user: three collaborators including that user give 2. While the list is
  // loading the count is 0 and the notice stays hidden.
  const others = people.filter(({ profile }) => profile.id !== currentUser?.id).length;
  if (!others) return null;
  return (
    <p className="text-small text-ink-soft">
      {pluralize(others, "other person", "other people")} in this workspace will need an account of their own that can open it, as
      soon as an accepted app uses it.
    </p>
  );
}
