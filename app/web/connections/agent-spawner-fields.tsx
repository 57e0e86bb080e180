/*
 * Renders the controlled form for a connection that starts agents, and works out the error for its
 * binding names. The parent owns the draft: an edit builds a new draft and passes it to
 * `onChange`, and nothing is kept in local state. `spawnerProblem` is exported so that other code
 * can apply the same check as the one shown below the list. The form only displays that message
 * and doesn't block further edits.
 */
import type { Model } from "../../../server-api/index.ts";
import { Checkbox, Select, TextInput } from "../ui/index.ts";
import { bindingsProblem } from "./binding-names.ts";

/** Resource that an agent started through this connection may use. */
export type SpawnerCandidate = { target: string | number; targetTitle: string; name: string };
export type SpawnerDraft = {
  displayName: string;
  /** Null for no model. */
  modelId: string | null;
  /**
   * A disabled binding stays in the list with its name, so enabling it again brings the name back.
   * `target` is the React key of the row and must be unique even as a string: 1 and "1" would
   * collide.
   */
  bindings: readonly (SpawnerCandidate & { enabled: boolean })[];
};
/**
 * Stands for a null `modelId` in the select. No model may have this id, because choosing it would
 * store null.
 */
const NO_MODEL = "none";

/**
 * Checks the enabled bindings only, so a disabled one may have an invalid or duplicate name. With
 * two enabled bindings named `db`, the result is `Two bindings are both named "db".`; with one of
 * them disabled, it is null.
 */
export const spawnerProblem = ({ bindings }: SpawnerDraft) =>
  bindingsProblem(bindings.filter(({ enabled }) => enabled).map(({ name }) => name));

export function ConnectionFormSection({
  label,
  description,
  children,
}: {
  label: string;
  description: string;
  children: React.ReactNode;
}) {
  return (
    <section>
      <h3 className="font-medium">{label}</h3>
      <p className="pb-2 text-small text-ink-soft">{description}</p>
      {children}
    </section>
  );
}

/** Fields of a connection that starts agents: name, model, and the resources that the agents may use. */
export function AgentSpawnerFields({
  draft,
  models,
  onChange,
}: {
  draft: SpawnerDraft;
  models: readonly Model[];
  onChange: (draft: SpawnerDraft) => void;
}) {
  const { displayName, modelId, bindings } = draft;
  // Derived from the draft on each render, so the message follows the typing. An enabled binding
  // with an empty name counts as invalid.
  const problem = spawnerProblem(draft);
  // Finds the binding by its position and copies only that entry. `change(1, { enabled: false })`
  // switches off the second binding and keeps its name.
  const change = (index: number, changes: Partial<SpawnerDraft["bindings"][number]>) =>
    onChange({ ...draft, bindings: bindings.map((binding, at) => (at === index ? { ...binding, ...changes } : binding)) });
  return (
    <>
      <ConnectionFormSection label="Display name" description="Name this agent capability for this connection.">
        <TextInput
          autoFocus
          aria-label="Agent display name"
          placeholder="e.g. Email Responder"
          value={displayName}
          onChange={(event) => onChange({ ...draft, displayName: event.target.value })}
        />
      </ConnectionFormSection>
      <ConnectionFormSection
        label="Model"
        description="Choose the model spawned agents will use. What the app has them do is at your cost."
      >
        <Select
          aria-label="Agent model"
          placeholder="Select a model"
          value={modelId ?? NO_MODEL}
          options={[{ value: NO_MODEL, label: "None (no agent)" }, ...models.map(({ id, name }) => ({ value: id, label: name }))]}
          onChange={(next) => onChange({ ...draft, modelId: next === NO_MODEL ? null : next })}
        />
        <p className="pt-2 text-small text-ink-soft">Choose "None" to create conversations without an agent.</p>
      </ConnectionFormSection>
      <ConnectionFormSection label="Agent bindings" description="What spawned agents may use, and the names they see it under.">
        {bindings.length === 0 && (
          <p className="text-ink-soft">
            Nothing is available to offer spawned agents here. Create the agent from an app's Connections tab to give it access to
            that app and its resources.
          </p>
        )}
        <ul className="grid gap-2">
          {bindings.map(({ target, targetTitle, name, enabled }, index) => (
            <li key={target} className="flex items-center gap-3">
              <Checkbox
                aria-label={`Give spawned agents access to ${targetTitle}`}
                checked={enabled}
                onCheckedChange={(on) => change(index, { enabled: on })}
              />
              <TextInput
                aria-label={`Binding name for ${targetTitle}`}
                className="w-44 font-mono"
                disabled={!enabled}
                value={name}
                onChange={(event) => change(index, { name: event.target.value })}
              />
              <span className="min-w-0 truncate text-ink-soft">{targetTitle}</span>
            </li>
          ))}
        </ul>
        {problem && (
          <p role="alert" className="pt-2 text-small text-bad">
            {problem}
          </p>
        )}
      </ConnectionFormSection>
    </>
  );
}
