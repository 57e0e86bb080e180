/*
 * Shows a dialog that switches between the list of the workspace's blueprints and the form for
 * creating or editing one. One state value decides which of the two is mounted, and the form
 * reports its own state back, which controls how the dialog may be closed. Deleting, retrying and
 * updating from the list share a helper that runs the call, shows the outcome and loads the list
 * again. A row awaits that helper to know how long its button is busy.
 */
import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { Brimlo, WorkspaceBlueprint } from "../../../../server-api/index.ts";
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { useLinkOrigin, whereLinkOpens } from "../../foundation/links-for-others.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { useTemporaryState } from "../../foundation/use-temporary-state.ts";
import {
  ArrowRight,
  addToast,
  Button,
  Check,
  Dialog,
  IconButton,
  Link,
  Notice,
  Pencil,
  Pill,
  RefreshCw,
  RotateCcw,
  Spinner,
  Trash2,
} from "../../ui/index.ts";
import { DeleteQuestion } from "../bindings/delete-question.tsx";
import { type FormState, TemplateForm } from "./template-form.tsx";

type Props = {
  overseer: WorkspaceStub;
  brimlo: RpcStub<Brimlo>;
  /** Id of the app's output format. */
  outputId: string | undefined;
  workspace: { id: string; title: string };
  onClose: () => void;
};

/**
 * The loader ignores the id and asks the overseer alone. `useQuery` and `act` both pass the
 * workspace's id, so a change to the arguments must be made in both places.
 */
const workspaceBlueprints = defineQuery(
  (overseer: WorkspaceStub, _workspaceId: string): PromiseLike<WorkspaceBlueprint[]> => overseer.listBlueprints(),
  { what: "blueprints", freshFor: 0 },
);

/**
 * How long a row shows whether its link was copied.
 */
const COPIED_MS = 1_500;
const HEADS = {
  list: ["Templates", "Turn this app into a reusable starting point."],
  create: ["Create template", "Describe what people get when they start from this blueprint."],
  edit: ["Edit template", "Update the details, screenshot, and connection guidance for this blueprint."],
} as const;

/** Dialog to create templates of the shown app and to manage the workspace's templates. Mount it again for each opening. */
export function TemplatesDialog({ overseer, brimlo, outputId, workspace, onClose }: Props) {
  // A list that is already there stays visible when `failed` is set. The notice with "Try again"
  // appears only if there is no list to show.
  const { value: blueprints, failed, reload } = useQuery(workspaceBlueprints, overseer, workspace.id);
  /** The open form. `editing` is null for a new template. */
  const [form, setForm] = useState<{ editing: WorkspaceBlueprint | null } | null>(null);
  // Set by the form, which also resets it to "untouched" when it unmounts. So the list view
  // doesn't hold the dialog open.
  const [formState, setFormState] = useState<FormState>("untouched");
  /** The template whose deletion must be confirmed. */
  const [doomed, setDoomed] = useState<string | null>(null);

  // In an effect, so that the message appears once when `failed` becomes true and not on each
  // render.
  useEffect(() => {
    if (failed) addToast({ title: "Failed to load blueprints", variant: "error" });
  }, [failed]);

  // Runs one change to a blueprint and reports how it went. An error of `work` ends in a message
  // and isn't thrown, which the rows rely on to end their busy state. After a success the list is
  // loaded again, since `work` returns no new data.
  async function act(work: () => PromiseLike<void>, done: string, fallback: string) {
    try {
      await work();
    } catch (error) {
      addToast({ title: errorMessageOr(error, fallback), variant: "error" });
      // Skips the rest, so that an open delete question stays and the person can try again.
      return;
    }
    addToast({ title: done, variant: "success" });
    setDoomed(null);
    // Awaited, so that the button in the row stays busy until this load has finished.
    await workspaceBlueprints.load(overseer, [workspace.id]);
  }

  // Null gives "list", { editing: null } gives "create" and a blueprint in `editing` gives "edit".
  // The wrapper object is needed to tell the first two apart.
  const [title, description] = HEADS[form ? (form.editing ? "edit" : "create") : "list"];
  // The dialog is marked as not dismissable while a save runs, and as unsaved while there is typed
  // input. List and form replace each other, so "Back" unmounts the form and drops what was typed.
  // The delete question takes the place of the row whose id is in `doomed`, so at most one
  // blueprint is in question at a time.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={formState !== "saving"}
      unsaved={formState === "typed"}
      title={title}
      description={description}
      scrolls
    >
      {form ? (
        <TemplateForm
          overseer={overseer}
          brimlo={brimlo}
          outputId={outputId}
          workspaceTitle={workspace.title}
          editing={form.editing}
          onState={setFormState}
          onBack={() => setForm(null)}
          onSaved={() => {
            // Unmounts the form, then fetches the list so that it can show the new or changed
            // blueprint.
            setForm(null);
            reload();
          }}
        />
      ) : (
        <>
          <button
            type="button"
            className="flex items-center gap-3 rounded-control border border-line px-3.5 py-3 text-left hover:bg-tint"
            onClick={() => setForm({ editing: null })}
          >
            <span className="min-w-0 flex-1">
              <strong className="block font-medium">Create template</strong>
              <span className="text-small text-ink-soft">Publish this app as a reusable template.</span>
            </span>
            <ArrowRight />
          </button>
          <section className="grid grid-cols-[minmax(0,1fr)] gap-2">
            <h3 className="font-medium">Existing blueprints</h3>
            {!blueprints && !failed && (
              <p className="flex items-center gap-2 text-ink-soft">
                <Spinner />
                Loading blueprints...
              </p>
            )}
            {!blueprints && failed && (
              <Notice tone="bad" action={<Button onClick={reload}>Try again</Button>}>
                The blueprints couldn’t be loaded.
              </Notice>
            )}
            {blueprints?.length === 0 && <p className="text-ink-soft">No blueprints yet.</p>}
            {blueprints && blueprints.length > 0 && (
              <ul className="divide-y divide-line rounded-control border border-line">
                {blueprints.map((blueprint) =>
                  blueprint.id === doomed ? (
                    <DeleteQuestion
                      key={blueprint.id}
                      title={`Delete "${blueprint.title}"?`}
                      onCancel={() => setDoomed(null)}
                      onDelete={() =>
                        act(() => overseer.deleteBlueprint(blueprint.id), "Template deleted.", "Failed to delete blueprint.")
                      }
                    >
                      People who started an app from this blueprint won't be affected, but the link will stop working.
                    </DeleteQuestion>
                  ) : (
                    <BlueprintRow
                      key={blueprint.id}
                      blueprint={blueprint}
                      onEdit={() => setForm({ editing: blueprint })}
                      onDelete={() => setDoomed(blueprint.id)}
                      onRetry={() =>
                        act(
                          () => overseer.retryBlueprintPublish(blueprint.id),
                          "Blueprint published successfully.",
                          "Retry failed.",
                        )
                      }
                      onUpdate={() =>
                        act(
                          () => overseer.updateBlueprint(blueprint.id, { updateCode: true }),
                          "Blueprint updated to current code.",
                          "Failed to update blueprint.",
                        )
                      }
                    />
                  ),
                )}
              </ul>
            )}
          </section>
        </>
      )}
    </Dialog>
  );
}

type RowProps = {
  blueprint: WorkspaceBlueprint;
  onEdit: () => void;
  onDelete: () => void;
  /**
   * Must settle only when the work is done, and must not reject for a failed call: the row awaits
   * it and clears its busy state afterwards. The same holds for `onRetry`.
   */
  onUpdate: () => Promise<void>;
  onRetry: () => Promise<void>;
};

function BlueprintRow({ blueprint, onEdit, onDelete, onUpdate, onRetry }: RowProps) {
  // `dirty` is true if the last publish failed. It changes the tone of the version pill and adds
  // the "Retry publish" button.
  const { id, title, description, version, codeVersionDate, dirty } = blueprint;
  // Null shows "Copy link", true shows "Copied" and false shows "Copy failed".
  const [copied, setCopied] = useTemporaryState<boolean>(COPIED_MS);
  // For the id "abc" this ends in /blueprint/abc. The same string is copied and used for the
  // button's tooltip.
  const url = `${useLinkOrigin()}/blueprint/${id}`;
  const [running, setRunning] = useState<"update" | "retry" | null>(null);
  async function run(what: "update" | "retry") {
    setRunning(what);
    await (what === "update" ? onUpdate() : onRetry());
    setRunning(null);
  }
  return (
    <li className="grid grid-cols-[minmax(0,1fr)] gap-1 px-3.5 py-2.5">
      <div className="flex items-center gap-2">
        <strong className="truncate font-semibold">{title}</strong>
        <Pill tone={dirty ? "warn" : "neutral"} title={dirty ? "Last publish failed" : undefined}>
          v{version} · {codeVersionDate.toLocaleDateString()}
        </Pill>
        <span className="flex-1" />
        <IconButton label="Edit template" size="small" onClick={onEdit}>
          <Pencil />
        </IconButton>
        <IconButton label="Delete blueprint" size="small" danger onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
      <p className={`line-clamp-3 whitespace-pre-line ${description ? "text-ink-soft" : "text-ink-faint"}`}>
        {description || "No description"}
      </p>
      <div className="-ml-2 flex gap-1">
        <Button size="small" variant="quiet" busy={running === "update"} onClick={() => run("update")}>
          {running !== "update" && <RefreshCw />}
          Update code
        </Button>
        {dirty && (
          <Button size="small" variant="quiet" busy={running === "retry"} onClick={() => run("retry")}>
            {running !== "retry" && <RotateCcw />}
            Retry publish
          </Button>
        )}
        <Button
          size="small"
          variant="quiet"
          title={whereLinkOpens(url)}
          onClick={async () => setCopied(await copyToClipboard(url))}
        >
          {copied ? <Check /> : <Link />}
          {copied === null ? "Copy link" : copied ? "Copied" : "Copy failed"}
        </Button>
      </div>
    </li>
  );
}
