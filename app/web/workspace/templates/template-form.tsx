/*
 * Shows the form that creates or edits a template of an app, and saves it. On mount, a hook loads
 * the annotations of the app's bindings and holds the edited copies, next to the form's own title,
 * description and screenshot. From all of these the form derives whether it is untouched, typed or
 * saving, and reports that to its parent. Submitting writes the annotations first and then creates
 * or updates the blueprint, and the parent is told to close the form only after both succeeded.
 */
import type { RpcStub } from "capnweb";
import { type FormEvent, useEffect, useRef, useState } from "react";
import type { BlueprintAnnotation, Brimlo, WorkspaceBlueprint } from "../../../../server-api/index.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { addToast, Button, Notice, SingleFileInput, TextArea, TextInput } from "../../ui/index.ts";
import { type BindingAnnotationData, BindingAnnotationEditor, loadBindingAnnotation } from "../bindings/binding-annotation.tsx";
import { prepareBlueprintScreenshot } from "./prepare-screenshot.ts";

/** Output formats whose text is app data, which templates don't include. */
const STORES_CONTENT: ReadonlySet<string | undefined> = new Set(["document", "spreadsheet", "presentation"]);

/** "typed": the form has unsaved input. */
export type FormState = "untouched" | "typed" | "saving";

type Props = {
  overseer: WorkspaceStub;
  brimlo: RpcStub<Brimlo>;
  /** Id of the app's output format. */
  outputId: string | undefined;
  workspaceTitle: string;
  /** Null for a new template. */
  editing: WorkspaceBlueprint | null;
  /**
   * Called after each change of the state, and with "untouched" on unmount. Must keep its identity
   * between renders, or the effect that calls it runs again each time.
   */
  onState: (state: FormState) => void;
  onBack: () => void;
  onSaved: () => void;
};

/** Descriptions of the app's connections in the template, with unsaved changes. */
function useGuidance(brimlo: RpcStub<Brimlo>) {
  const [rows, setRows] = useState<BindingAnnotationData[] | null>(null);
  const [failed, setFailed] = useState(false);
  // Stays true once set: typing the old text back doesn't undo it.
  const [changed, setChanged] = useState(false);
  // After a reconnect, the new stub is the same app, so the typed text must not be reloaded.
  const app = useRef(brimlo);
  // Lets a load that is still running make its next calls on the newest stub.
  app.current = brimlo;
  useEffect(() => {
    let current = true;
    async function load() {
      const bindings = await app.current.listBindings();
      const found = await Promise.all(bindings.map((binding) => loadBindingAnnotation(app.current, binding)));
      // Bindings whose result is null aren't shown, and `save` doesn't write them. If one of the
      // parallel requests rejects, this line isn't reached and the whole load counts as failed.
      if (current) setRows(found.filter((row) => row !== null));
    }
    load().catch((error) => {
      console.error("Failed to load bindings:", error);
      if (current) setFailed(true);
    });
    return () => {
      current = false;
    };
  }, []);
  return {
    rows,
    failed,
    changed,
    loading: !rows && !failed,
    change(name: string, annotation: BlueprintAnnotation) {
      setChanged(true);
      // With rows A and B, a change to B gives a new array that still holds the same A. The
      // updater form lets two quick changes build on each other.
      setRows((known) => known?.map((row) => (row.bindingName === name ? { ...row, annotation } : row)) ?? null);
    },
    // Writes every loaded row, changed or not. Without rows, as after a failed load, it resolves
    // with nothing written. The writes run in parallel: if one fails, others may already be
    // stored.
    save: () =>
      Promise.all((rows ?? []).map(({ bindingName, annotation }) => brimlo.setBlueprintAnnotation(bindingName, annotation))),
  };
}

/** Form for the title, description, screenshot and connections of a template. */
export function TemplateForm({ overseer, brimlo, outputId, workspaceTitle, editing, onState, onBack, onSaved }: Props) {
  // State without a setter keeps the first values, so a workspace rename while the form is open
  // doesn't count as typing. A new template in the workspace "Budget" starts with the title
  // "Budget" and an empty description.
  const [before] = useState({ title: editing?.title ?? workspaceTitle, description: editing?.description ?? "" });
  const [title, setTitle] = useState(before.title);
  const [description, setDescription] = useState(before.description);
  /** Undefined: the screenshot is unchanged. Null: it is removed. */
  const [picked, setPicked] = useState<{ content: Uint8Array; url: string } | null>();
  const [processing, setProcessing] = useState(false);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState("");
  const guidance = useGuidance(brimlo);
  const picker = useRef<HTMLInputElement>(null);
  // Frees the preview's URL when another picture replaces it, when it is cleared and on unmount.
  useEffect(() => () => void (picked && URL.revokeObjectURL(picked.url)), [picked]);

  // The saved screenshot counts only while nothing was picked or cleared. After "Clear", `picked`
  // is null, so this and `shown` are both undefined and the preview disappears.
  const kept = picked === undefined ? editing?.screenshotUrl : undefined;
  const shown = picked?.url ?? kept;
  const busy = processing || saving;
  // A cleared screenshot counts as well, because null differs from undefined. Title and
  // description are compared untrimmed, so one added space makes the form "typed".
  const isTouched = title !== before.title || description !== before.description || picked !== undefined || guidance.changed;
  const state = saving ? "saving" : isTouched ? "typed" : "untouched";
  useEffect(() => {
    onState(state);
    // Without this, the parent would still hold "typed" or "saving" after the form is gone, and
    // would treat the list as unsaved.
    return () => onState("untouched");
  }, [state, onState]);

  async function pick(file: File) {
    if (!file.type.startsWith("image/")) return addToast({ title: "Please select an image file.", variant: "error" });
    setProcessing(true);
    try {
      const content = await prepareBlueprintScreenshot(file);
      // The preview shows the same JPEG bytes that are uploaded later. If the conversion fails,
      // this isn't reached and the earlier picture stays.
      setPicked({ content, url: URL.createObjectURL(new Blob([content], { type: "image/jpeg" })) });
    } catch (failure) {
      console.error("Failed to process blueprint screenshot:", failure);
      addToast({ title: "Failed to process screenshot", variant: "error" });
    } finally {
      setProcessing(false);
    }
  }
  async function save(event: FormEvent) {
    event.preventDefault();
    // Ignores a second submit while one runs. Also waits for the connections, because their rows
    // would otherwise be missing from the save. A failed load doesn't block saving.
    if (busy || guidance.loading) return;
    setSaving(true);
    setError("");
    const screenshot = picked && { mimeType: "image/jpeg" as const, content: picked.content };
    try {
      // Comes first, so that a failure here leaves the blueprint untouched. If the call after it
      // fails, the annotations are already stored, and the next try writes them again.
      await guidance.save();
      if (editing) {
        // When editing, a blank title falls back to the saved one. A new template sends null
        // instead.
        const named = title.trim() || editing.title;
        // The key is left out if the picture is unchanged, since null in it means removal. An
        // untouched picture gives {}, and "Clear" gives { screenshot: null }.
        const picture = screenshot === undefined ? {} : { screenshot };
        const changes = { title: named, description: description.trim(), updateBindings: true, ...picture };
        await overseer.updateBlueprint(editing.id, changes);
      } else await brimlo.createBlueprint(title.trim() || null, description.trim() || null, screenshot ?? null);
      addToast({ title: editing ? "Blueprint updated." : "Blueprint created.", variant: "success" });
      onSaved();
    } catch (failure) {
      setError(errorMessageOr(failure, editing ? "Could not update blueprint." : "Could not create blueprint."));
      // Reset only on failure. After a success the form stays busy until `onSaved` makes the
      // parent unmount it, so it can't be submitted twice.
      setSaving(false);
    }
  }
  const [verb, doing] = editing ? ["Save", "Saving..."] : ["Create", "Creating..."];
  const label = saving ? doing : processing ? "Processing..." : guidance.loading ? "Loading..." : verb;
  return (
    <form onSubmit={save} className="grid grid-cols-[minmax(0,1fr)] gap-3">
      {STORES_CONTENT.has(outputId) && <Notice>It begins empty: your text stays here.</Notice>}
      <TextInput
        aria-label="Blueprint title"
        placeholder="Title"
        value={title}
        maxLength={200}
        onChange={(event) => setTitle(event.target.value)}
      />
      <TextArea
        aria-label="Blueprint description"
        placeholder="Description (optional)"
        rows={3}
        value={description}
        onChange={(event) => setDescription(event.target.value)}
      />
      <div className="grid gap-3 rounded-control border border-line p-3">
        <div className="flex items-start gap-2">
          <div className="min-w-0 flex-1">
            <h3 className="font-medium">Screenshot</h3>
            <p className="text-small text-ink-soft">
              Optional image shown on Explore and the blueprint detail page.
              {kept && " The current screenshot will stay unless you upload a new one."}
            </p>
          </div>
          {shown && (
            <Button size="small" variant="quiet" disabled={busy} onClick={() => setPicked(null)}>
              Clear
            </Button>
          )}
          <Button size="small" disabled={busy} onClick={() => picker.current?.click()}>
            {processing ? "Processing..." : shown ? "Change" : "Upload"}
          </Button>
          <SingleFileInput ref={picker} accept="image/*" aria-label="Screenshot file" onFile={pick} />
        </div>
        {shown && (
          <img
            src={shown}
            alt="Blueprint screenshot preview"
            className="aspect-video w-full rounded-control border border-line object-cover"
          />
        )}
        {picked === null && editing?.screenshotUrl && (
          <p className="text-small text-ink-soft">Screenshot will be removed when you save.</p>
        )}
      </div>
      {guidance.loading && <p className="text-ink-soft">Loading connections...</p>}
      {guidance.failed && <p className="text-small text-bad">Could not load connections.</p>}
      {guidance.rows && guidance.rows.length > 0 && (
        <section className="grid grid-cols-[minmax(0,1fr)] gap-3">
          <div>
            <h3 className="font-medium">Connections</h3>
            <p className="text-small text-ink-soft">Name each connection and add guidance for people using this blueprint.</p>
          </div>
          {guidance.rows.map((row) => (
            <BindingAnnotationEditor
              key={row.bindingName}
              data={row}
              onChange={(annotation) => guidance.change(row.bindingName, annotation)}
            />
          ))}
        </section>
      )}
      <p className="text-small text-ink-soft">
        Anyone with the template’s link can start from it. They get what the app is made of, and nothing that was entered in it.
      </p>
      {/* Sticky, so that the buttons stay visible while the form scrolls. */}
      <div className="sticky -bottom-6 -mx-6 -mb-6 flex items-center justify-end gap-2 rounded-b-[17px] bg-raised px-6 pt-3 pb-6">
        {error && (
          <p role="alert" className="mr-auto text-small text-bad">
            {error}
          </p>
        )}
        <Button disabled={saving} onClick={onBack}>
          Back
        </Button>
        <Button variant="primary" type="submit" busy={saving} disabled={processing || guidance.loading}>
          {label}
        </Button>
      </div>
    </form>
  );
}
