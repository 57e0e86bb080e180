/*
 * Lists an app's hooks with a toggle and a delete button each, and swaps a row for a confirmation
 * while its deletion is being decided. The hooks come from the parent, which reads them from the
 * `workspaceHooks` query; after a deletion that query is loaded again here.
 */
import { useState } from "react";
import type { BindingRecord, HookRecord } from "../../../../server-api/index.ts";
import { HookToggle, workspaceHooks } from "../../connections/hooks.tsx";
import { VendorLogoTile } from "../../connections/logo-tile.tsx";
import { errorMessageOr } from "../../foundation/errors.ts";
import { type WorkspaceStub, workspaceIdOf } from "../../foundation/open-workspace.ts";
import type { VendorBranding } from "../../foundation/vendors.ts";
import { addToast, IconButton, Trash2 } from "../../ui/index.ts";
import { DeleteQuestion } from "./delete-question.tsx";

type Props = {
  overseer: WorkspaceStub;
  hooks: readonly HookRecord[];
  bindings: readonly BindingRecord[];
  branding: VendorBranding;
};

/** List of the hooks that start the app, with buttons to delete them. */
export function HookList({ overseer, hooks, bindings, branding }: Props) {
  // Id of the hook whose row shows the question. A single value, so asking about another hook
  // withdraws the first question.
  const [doomed, setDoomed] = useState<string | null>(null);
  async function remove(id: string) {
    try {
      await overseer.deleteHook(id);
      // Awaited before the question closes, so that the deleted hook's normal row doesn't return
      // for a moment. The key is the workspace alone, as in the query of the connections pane.
      await workspaceHooks.load(overseer, [workspaceIdOf(overseer)]);
    } catch (error) {
      console.error("Failed to delete hook:", error);
      const description = errorMessageOr(error, "Please try again.");
      addToast({ title: "Failed to delete hook", description, variant: "error" });
    }
    // Also reached after an error: the row then returns to normal and the toast tells what
    // happened.
    setDoomed(null);
  }
  return (
    <ul className="divide-y divide-line overflow-hidden rounded-card border border-line">
      {hooks.map(({ id, gatekeeperId, enabled, description, resourceTitle, problem, obstacle }) => {
        if (id === doomed) {
          return (
            <DeleteQuestion
              key={id}
              title={`Delete hook "${description.title}"?`}
              onCancel={() => setDoomed(null)}
              onDelete={() => remove(id)}
            >
              This permanently removes the hook. Future events will stop being delivered.
            </DeleteQuestion>
          );
        }
        // The vendor is looked up through the binding whose target is the hook's gatekeeper. If
        // the app has no such binding, the hook is still listed.
        const vendorId = bindings.find(({ target }) => target === gatekeeperId)?.vendorId ?? "";
        const { logoUrl, color } = branding.get(vendorId) ?? {};
        // An obstacle hides the last failure, so at most one of the two red lines appears.
        return (
          <li key={id} className="flex min-h-14 items-center gap-3 px-3.5 py-2.5">
            <VendorLogoTile url={logoUrl} color={color} name={resourceTitle || "?"} size={32} />
            <div className="min-w-0 flex-1">
              <p className="font-medium">{description.title}</p>
              {description.description && <p className="text-small text-ink-soft">{description.description}</p>}
              {resourceTitle && <p className="truncate text-small text-ink-soft">{resourceTitle}</p>}
              {obstacle && <p className="text-small text-bad">{obstacle}</p>}
              {problem && !obstacle && <p className="text-small text-bad">Last time it failed: {problem}</p>}
            </div>
            <HookToggle overseer={overseer} hookId={id} enabled={enabled} />
            <IconButton label="Delete hook" size="small" danger onClick={() => setDoomed(id)}>
              <Trash2 />
            </IconButton>
          </li>
        );
      })}
    </ul>
  );
}
