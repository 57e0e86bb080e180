import type { BlueprintBinding } from "../../../server-api/index.ts";
import { BindingBadge, bindingBadges } from "./binding-badges.tsx";

const suggestionOf = ({ resourceUrl, suggestedModel }: BlueprintBinding) =>
  suggestedModel ? `${suggestedModel.provider} / ${suggestedModel.modelName}` : resourceUrl;

/** What an app made from a template has to be connected to, in its author's words. */
export function RequiredConnections({ bindings }: { bindings: Record<string, BlueprintBinding> }) {
  const entries = Object.entries(bindings);
  if (!entries.length) return null;
  return (
    <section className="grid grid-cols-[minmax(0,1fr)] gap-1">
      <h2 className="font-medium">Required connections</h2>
      <p className="text-small text-ink-soft">The new app’s Connections tab lists them, to be connected one by one.</p>
      <ul className="divide-y divide-line">
        {entries.map(([name, binding]) => (
          <li key={name} className="grid gap-1 py-2.5">
            <span className="flex items-center gap-2">
              <strong className="truncate font-medium">{binding.title || name}</strong>
              <code className="text-small text-ink-soft">{name}</code>
              {bindingBadges({ [name]: binding }).map((badge) => (
                <BindingBadge key={badge.key} badge={badge} />
              ))}
            </span>
            {binding.description && <p className="whitespace-pre-line text-ink-soft">{binding.description}</p>}
            {suggestionOf(binding) && <p className="truncate text-small text-ink-soft">Suggested: {suggestionOf(binding)}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}
