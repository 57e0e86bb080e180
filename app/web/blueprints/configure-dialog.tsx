/*
 * Presents a modal form that turns one blueprint binding into an assignment. A gatekeeper binding
 * takes an account and a resource URL from the resource form, while the other types take a model
 * id. The hooks for both run on every render, and the binding type then decides which half is
 * shown, which one makes the form ready and which shape is handed out. A successful save passes
 * the assignment to the parent first and asks it to close the dialog afterwards.
 */
import { useRef, useState } from "react";
import type { BindingAssignment, BlueprintBinding } from "../../../server-api/index.ts";
import { useResourceForm } from "../connections/resource-form.tsx";
import { normalizeResourceUrl } from "../connections/resource-patterns.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { withAgentDisplayNames } from "../foundation/selected-model.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { Button, Dialog, Field, Notice, Select } from "../ui/index.ts";
import { type AvailableConnections, isSameVendor, resourceTypeOf } from "./assignments.ts";

/** The select value for "no agent" in the list of models. */
const NO_AGENT = "brimlos:sentinel:no-agent-model";

/** The path of a URL, which is what distinguishes resources of one service. */
const pathOf = (address: string) => (URL.canParse(address) && new URL(address).pathname.replace(/^\/+|\/+$/g, "")) || address;

type Props = {
  api: AccountStub;
  name: string;
  binding: BlueprintBinding;
  means: AvailableConnections;
  /**
   * The choice made so far, if there is one. It only provides the initial values of the form.
   */
  assignment?: BindingAssignment;
  onSave: (chosen: BindingAssignment) => void;
  onClose: () => void;
};

/** Configures one binding of the new app. Mount it only while it is open. */
export function ConfigureDialog({ api, name, binding, means, assignment, onSave, onClose }: Props) {
  const title = binding.title || name;
  // Null for bindings that need a model, and also for a gatekeeper binding whose resource type
  // isn't among the means. The second case shows Unavailable in place of the form.
  const resourceType = binding.type === "gatekeeper" ? (resourceTypeOf(means.types, binding) ?? null) : null;
  const chosen = assignment?.type === "gatekeeper" ? assignment : undefined;
  // An earlier choice takes precedence over the URL that the blueprint recommends. If normalizing
  // leaves an empty string, the form gets undefined, so that it starts without a URL.
  const resource = useResourceForm(api, resourceType, means.accounts, {
    accountId: chosen?.accountId,
    resourceUrl: normalizeResourceUrl(chosen?.resourceUrl ?? binding.resourceUrl ?? "") || undefined,
  });
  // Undefined means that nothing is chosen yet, null is the deliberate choice of no agent, and a
  // string is a model id. Readiness tests for undefined alone, so null can be saved.
  const [modelId, setModelId] = useState(assignment && assignment.type !== "gatekeeper" ? assignment.modelId : undefined);
  const [error, setError] = useState("");
  const [saving, setSaving] = useState(false);
  // A ref and not state, because a save that is already waiting must see the change. A state value
  // would remain the one captured when that save began.
  const closed = useRef(false);
  /** Also possible while saving: the service's page may never return the selected resource. */
  function close() {
    closed.current = true;
    onClose();
  }
  const isReady = binding.type === "gatekeeper" ? resource.isReady : modelId !== undefined;

  // Only the gatekeeper branch waits for something, so only there can the dialog be closed midway.
  // After a success `saving` stays true, because the parent is expected to unmount the dialog;
  // after a failure it is reset so that the person can try again.
  async function save() {
    setError("");
    setSaving(true);
    try {
      if (binding.type === "gatekeeper") {
        const { accountId, url } = await resource.collect();
        // A resource that arrives after cancelling must not be assigned. Going on would also call
        // onClose a second time, which could close a dialog that the parent has opened for another
        // binding since.
        if (closed.current) return;
        onSave({ type: "gatekeeper", accountId, resourceUrl: normalizeResourceUrl(url) });
      } else if (binding.type === "agentSpawner") onSave({ type: "agentSpawner", modelId: modelId ?? null });
      else if (modelId) onSave({ type: "aiModel", modelId });
      onClose();
    } catch (failure) {
      // Nobody is looking at this form any more, so a late failure is neither logged nor shown.
      if (closed.current) return;
      console.error("Failed to save connection:", failure);
      setError(errorMessageOr(failure, "Failed to save connection."));
      setSaving(false);
    }
  }

  return (
    <Dialog
      open
      onOpenChange={close}
      scrolls
      size="large"
      title={`Configure ${title}`}
      description={binding.description || "Choose the resource or model this new app should use."}
      footer={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button variant="primary" disabled={!isReady} busy={saving} onClick={save}>
            Save connection
          </Button>
        </>
      }
    >
      <div className="grid min-h-40 content-start gap-5">
        {binding.type !== "gatekeeper" ? (
          <ModelField binding={binding} title={title} means={means} value={modelId} onChange={setModelId} />
        ) : resourceType ? (
          <>
            {binding.resourceUrl && <p className="text-ink-soft">Blueprint recommends: {pathOf(binding.resourceUrl)}</p>}
            {resource.form}
          </>
        ) : (
          <Unavailable title={title} binding={binding} means={means} />
        )}
        {error && <Notice tone="bad">{error}</Notice>}
      </div>
    </Dialog>
  );
}

/**
 * Only an agent spawner gets the extra entry for no agent, so its list has at least one option.
 * For an AI model binding the list can be empty, which disables the select and shows the hint.
 */
function ModelField({
  binding,
  title,
  means,
  value,
  onChange,
}: {
  binding: BlueprintBinding;
  title: string;
  means: AvailableConnections;
  /**
   * Null is translated to the sentinel option and back again in onChange. Undefined reaches the
   * select as null, so the two must not be merged.
   */
  value: string | null | undefined;
  onChange: (modelId: string | null) => void;
}) {
  const models = withAgentDisplayNames(means.models).map(({ id, name }) => ({ value: id, label: name }));
  const forAgent = binding.type === "agentSpawner";
  const options = forAgent ? [{ value: NO_AGENT, label: "(No agent)" }, ...models] : models;
  return (
    <Field
      label={title}
      hint={options.length ? undefined : "No AI models are available yet. Add a model from AI Providers first."}
    >
      <Select
        placeholder={forAgent ? "Choose a model for the agent spawner" : "Choose an AI model"}
        disabled={!options.length}
        value={value === null ? NO_AGENT : (value ?? null)}
        options={options}
        onChange={(id) => onChange(id === NO_AGENT ? null : id)}
      />
    </Field>
  );
}

function Unavailable({ title, binding, means }: { title: string; binding: BlueprintBinding; means: AvailableConnections }) {
  // Separates two causes: the vendor is there but lacks the needed resource type, or no resource
  // type of this vendor exists at all.
  const vendor = means.types.find((type) => type.kind === "resource" && isSameVendor(type.service.id, binding.gatekeeperName));
  return (
    <Notice tone="bad" title={title}>
      {vendor
        ? `The required resource type for this binding isn't offered by ${vendor.vendor}.`
        : `The "${binding.gatekeeperName}" connector isn't available on your Velmo, so this connection can't be set up.`}
    </Notice>
  );
}
