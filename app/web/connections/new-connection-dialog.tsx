import type { RpcStub } from "capnweb";
import { useEffect, useMemo, useRef, useState } from "react";
import type { Gatekeeper } from "../../../server-api/index.ts";
import { howMany } from "../../common/how-many.ts";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { loadSelectedAgentId, withAgentDisplayNames } from "../foundation/selected-model.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { ArrowLeft, addToast, Button, Dialog, Select } from "../ui/index.ts";
import { AccountPicker } from "./account-picker.tsx";
import {
  AgentSpawnerFields,
  FormSection,
  type SpawnerCandidate,
  type SpawnerDraft,
  spawnerProblem,
} from "./agent-spawner-fields.tsx";
import type { ConfiguratorFrame } from "./configurator-session.ts";
import { type ConnectedAccount, useConnectedAccounts } from "./connected-accounts.ts";
import { ConnectionTypeList } from "./connection-type-list.tsx";
import {
  accountsFor,
  type ConnectionType,
  connectionTypes,
  findWanted,
  isAddressOf,
  type ResourceType,
  type Wanted,
} from "./connection-types.ts";
import { ConfiguratorNote, type PickedResource, ResourceConfigurator } from "./resource-configurator.tsx";
import { missingGrants, urlPatternAccepts } from "./resource-patterns.ts";
import { openVendorPage } from "./vendor-pages.ts";

type GatekeeperStub = RpcStub<Gatekeeper>;
type Props = {
  onClose: () => void;
  getWorkspace: () => WorkspaceStub | PromiseLike<WorkspaceStub>;
  /** Gets the new connection, and is waited for; the dialog releases it. When this fails, the dialog stays open. */
  onCreated: (gatekeeper: GatekeeperStub) => Promise<unknown>;
  /** What an agent set-up may be given. */
  candidates?: readonly SpawnerCandidate[];
  /** What was asked for, chosen from the start. */
  wanted?: Wanted;
};

const models = defineAnswer(async (api: AccountStub) => withAgentDisplayNames(await api.listModels()), {
  what: "AI models",
  freshFor: 0,
});
const members = defineAnswer(async (workspace: ReturnType<Props["getWorkspace"]>) => (await workspace).listCollaborators(), {
  what: "who shares the workspace",
  freshFor: 0,
});
const NONE: never[] = [];

/** Makes one connection of a workspace. Show it for as long as it is needed. */
export function NewConnectionDialog(props: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const siteName = useSiteName();
  const vendors = useGatekeeperVendors(api);
  const known = useAnswer(models, api);
  const { accounts } = useConnectedAccounts(api);
  useEffect(() => {
    if (vendors.failed) addToast({ title: "Couldn't load connection options", variant: "error" });
  }, [vendors.failed]);
  useEffect(() => {
    if (known.failed) addToast({ title: "Couldn't load AI models", variant: "error" });
  }, [known.failed]);

  const types = useMemo(() => connectionTypes(vendors.value ?? NONE, siteName), [vendors.value, siteName]);
  const [chosenId, setChosenId] = useState<string | null>(null);
  const chosen = types.find(({ id }) => id === chosenId);
  // Once only: whoever goes back to the list wants another one.
  const preselected = useRef(false);
  useEffect(() => {
    const found = !preselected.current && props.wanted && findWanted(types, props.wanted);
    if (!found) return;
    preselected.current = true;
    setChosenId(found.id);
  }, [types, props.wanted]);

  const modelList = known.value ?? NONE;
  const [modelId, setModelId] = useState<string | null>(null);
  const model = modelId ?? modelList[0]?.id ?? null;
  const [spawner, setSpawner] = useState<Partial<SpawnerDraft>>({});
  const draft: SpawnerDraft = {
    displayName: "",
    modelId: loadSelectedAgentId(modelList) ?? modelList[0]?.id ?? null,
    bindings: (props.candidates ?? NONE).map((candidate) => ({ ...candidate, enabled: true })),
    ...spawner,
  };
  const resource = useResourceForm(api, chosen?.kind === "resource" ? chosen : null, accounts, props.wanted);

  const [creating, setCreating] = useState(false);
  async function create(type: ConnectionType) {
    const failure = FAILURES[type.kind];
    let made: GatekeeperStub | null = null;
    setCreating(true);
    try {
      made = await make(type);
      if (!made) return addToast({ title: failure.title, variant: "error" });
      await props.onCreated(made);
      props.onClose();
    } catch (error) {
      console.error(failure.log, error);
      const title = type.kind === "resource" ? errorMessageOr(error, failure.title) : failure.title;
      addToast({ title, variant: "error" });
    } finally {
      made?.[Symbol.dispose]();
      setCreating(false);
    }
  }
  async function make(type: ConnectionType): Promise<GatekeeperStub | null> {
    const workspace = await props.getWorkspace();
    if (type.kind === "ai-model") return workspace.newAiModelGatekeeper(model!);
    if (type.kind === "resource") {
      const { accountId, url } = await resource.collect();
      return workspace.newGatekeeper(accountId, url);
    }
    const given = draft.bindings.filter(({ enabled }) => enabled).map(({ name, target }) => [name, target]);
    return workspace.newAgentSpawnerGatekeeper({
      displayName: draft.displayName.trim(),
      modelId: draft.modelId,
      env: Object.fromEntries(given),
    });
  }
  const isReady =
    chosen?.kind === "ai-model"
      ? model !== null
      : chosen?.kind === "agent-spawner"
        ? draft.displayName.trim() !== "" && !spawnerProblem(draft)
        : resource.isReady;

  return (
    <Dialog
      open
      onOpenChange={props.onClose}
      dismissable={!creating}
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
            <FormSection label="Model" description="Choose the model this connection can use.">
              <Select
                aria-label="Select an AI model"
                placeholder="Select an AI model"
                value={model}
                options={modelList.map(({ id, name }) => ({ value: id, label: name }))}
                onChange={setModelId}
              />
            </FormSection>
          ) : (
            <AgentSpawnerFields draft={draft} models={modelList} onChange={setSpawner} />
          )}
        </div>
      )}
    </Dialog>
  );
}

const FAILURES = {
  "ai-model": { title: "Failed to create AI model connection", log: "Failed to create AI model gatekeeper:" },
  "agent-spawner": { title: "Failed to create agent spawner connection", log: "Failed to create agent spawner gatekeeper:" },
  resource: { title: "Failed to create connection", log: "Failed to create resource gatekeeper:" },
};

/** Says that others will be asked to show that they may see it, too. */
function AccountsNeeded({ getWorkspace }: Pick<Props, "getWorkspace">) {
  const { currentUser } = useAuthenticatedApi();
  const [workspace] = useState(getWorkspace);
  const { value: people = NONE } = useAnswer(members, workspace);
  const others = people.filter(({ profile }) => profile.id !== currentUser?.id).length;
  if (!others) return null;
  return (
    <p className="text-small text-ink-soft">
      {howMany(others, "other person", "other people")} in this workspace will need an account of their own that can open it, as
      soon as an accepted app uses it.
    </p>
  );
}

/** Whose account reaches a resource, and which one of its kind the person picks on the service's own page. */
function useResourceForm(
  api: AccountStub,
  type: ResourceType | null,
  accounts: readonly ConnectedAccount[],
  wanted: Wanted | undefined,
) {
  const fitting = type ? accountsFor(type, accounts) : [];
  const working = fitting.filter(({ credentialsValid }) => credentialsValid);
  const [chosen, setChosen] = useState<string | null>(null);
  const account = working.find(({ id }) => id === chosen) ?? working[0];
  const missing = (of: ConnectedAccount) => (type ? missingGrants(of.description, type.resource) : []);
  const reaches = account !== undefined && missing(account).length === 0;
  const urlPattern = type?.resource.urlPattern ?? "";
  const [attempt, setAttempt] = useState(0);
  const picker = usePickerPage(api, reaches ? account.id : null, urlPattern, attempt);
  const [selected, setSelected] = useState(false);
  const picked = useRef<PickedResource>(null);
  useEffect(() => setSelected(false), [picker.page]);

  const [opening, setOpening] = useState<string | null>(null);
  async function visit(
    key: string,
    page: () => PromiseLike<{ url: string }>,
    done: string,
    failure: { title: string; log: string },
  ) {
    setOpening(key);
    if ((await openVendorPage(page, failure)) === "opened") addToast({ title: done, variant: "success" });
    setOpening(null);
  }

  const initialUrl = wanted?.resourceUrl && isAddressOf(urlPattern, wanted.resourceUrl) ? wanted.resourceUrl : undefined;
  return {
    isReady: reaches && picker.page !== null && selected,
    async collect() {
      if (!type || !account || !picker.page || !picked.current) throw new Error("Configurator is not ready.");
      const url = await picked.current.collect();
      if (!url) throw new Error("Configurator did not provide a resource URL.");
      // The page is the service's own: what it answers may be something else than the person asked for.
      if (!urlPatternAccepts(urlPattern, String(url))) throw new Error(`What was picked is not a ${type.title}. Choose again.`);
      return { accountId: account.id, url: String(url) };
    },
    form: type && (
      <>
        <AccountPicker
          accounts={fitting}
          selectedId={account?.id ?? null}
          vendorId={type.service.id}
          vendorName={type.vendor}
          resourceTitle={type.title}
          missing={(of) => missing(of).length > 0}
          opening={opening}
          onSelect={setChosen}
          onConnect={() => {
            const patterns = type.resource.grantable ? [urlPattern] : undefined;
            void visit(
              type.service.id,
              () => api.connectAccount(type.service.id, patterns),
              "Complete the account connection in the new tab.",
              { title: "Failed to start connection flow", log: "Failed to initiate connection:" },
            );
          }}
          onReconnect={(id) =>
            void visit(id, () => api.reconnectAccount(id), "Complete the account reconnect in the new tab.", {
              title: "Failed to start reconnect flow",
              log: "Failed to initiate reconnect:",
            })
          }
          onGrant={(id) =>
            void visit(id, () => api.ensureAccountResources(id, [urlPattern]), "Grant the additional access in the new tab.", {
              title: "Failed to request additional access",
              log: "Failed to request additional access:",
            })
          }
        />
        {!account ? (
          <ConfiguratorNote>Choose an account before selecting a resource.</ConfiguratorNote>
        ) : !reaches ? null : picker.error ? (
          <ConfiguratorNote role="alert">{picker.error}</ConfiguratorNote>
        ) : picker.page ? (
          <ResourceConfigurator
            key={picker.number}
            ref={picked}
            page={picker.page}
            initialUrl={initialUrl}
            urlPattern={urlPattern}
            onSelection={setSelected}
            onRestart={() => setAttempt(attempt + 1)}
          />
        ) : (
          <ConfiguratorNote role="status">Loading configurator...</ConfiguratorNote>
        )}
      </>
    ),
  };
}

type PickerPage = { page: ConfiguratorFrame | null; error: string | null; number: number };
let pages = 0;

/** The service's page for one account and kind of resource. It is released when another takes its place. */
function usePickerPage(api: AccountStub, accountId: string | null, urlPattern: string, attempt: number): PickerPage {
  const [shown, setShown] = useState<PickerPage>({ page: null, error: null, number: 0 });
  useEffect(() => {
    setShown({ page: null, error: null, number: 0 });
    if (!accountId || !urlPattern) return;
    let current = true;
    let page: ConfiguratorFrame | null = null;
    api.startResourceConfigurator(accountId, urlPattern).then(
      (answer) => {
        if (!current) return answer[Symbol.dispose]();
        page = answer;
        setShown({ page: answer, error: null, number: ++pages });
      },
      (error) => {
        console.error("Failed to start resource configurator:", error);
        if (current) setShown({ page: null, error: errorMessageOr(error, "Could not start configurator."), number: 0 });
      },
    );
    return () => {
      current = false;
      page?.[Symbol.dispose]();
    };
  }, [api, accountId, urlPattern, attempt]);
  return shown;
}
