import type { RpcStub } from "capnweb";
import { type ChangeEvent, type FormEvent, useEffect, useRef, useState } from "react";
import type { Brimlo, WorkspaceBlueprint } from "../../../../server-api/index.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { addToast, Button, TextArea, TextInput } from "../../ui/index.ts";
import { prepareBlueprintScreenshot } from "./prepare-screenshot.ts";

type Props = {
  overseer: WorkspaceStub;
  brimlo: RpcStub<Brimlo>;
  workspaceTitle: string;
  /** Null for a new one. */
  editing: WorkspaceBlueprint | null;
  onBack: () => void;
  onSaved: () => void;
};

/** What people read and see of a template before they start from it. */
export function TemplateForm({ overseer, brimlo, workspaceTitle, editing, onBack, onSaved }: Props) {
  const [title, setTitle] = useState(editing?.title ?? workspaceTitle);
  const [description, setDescription] = useState(editing?.description ?? "");
  /** Undefined leaves the picture as it is, null removes it. */
  const [picked, setPicked] = useState<{ content: Uint8Array; url: string } | null>();
  const [processing, setProcessing] = useState(false);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState("");
  const picker = useRef<HTMLInputElement>(null);
  useEffect(() => () => void (picked && URL.revokeObjectURL(picked.url)), [picked]);

  const kept = picked === undefined ? editing?.screenshotUrl : undefined;
  const shown = picked?.url ?? kept;
  const busy = processing || saving;

  async function pick({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    // The same file can be chosen again.
    target.value = "";
    if (!file) return;
    if (!file.type.startsWith("image/")) return addToast({ title: "Please select an image file.", variant: "error" });
    setProcessing(true);
    try {
      const content = await prepareBlueprintScreenshot(file);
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
    if (busy) return;
    setSaving(true);
    setError("");
    const screenshot = picked && { mimeType: "image/jpeg" as const, content: picked.content };
    try {
      if (editing) {
        const named = title.trim() || editing.title;
        const picture = screenshot === undefined ? {} : { screenshot };
        await overseer.updateBlueprint(editing.id, { title: named, description: description.trim(), ...picture });
      } else await brimlo.createBlueprint(title.trim() || null, description.trim() || null, screenshot ?? null);
      addToast({ title: editing ? "Blueprint updated." : "Blueprint created.", variant: "success" });
      onSaved();
    } catch (failure) {
      setError(errorMessageOr(failure, editing ? "Could not update blueprint." : "Could not create blueprint."));
      setSaving(false);
    }
  }
  return (
    <form onSubmit={save} className="grid grid-cols-[minmax(0,1fr)] gap-3">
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
          <input ref={picker} type="file" accept="image/*" hidden aria-label="Screenshot file" onChange={pick} />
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
      {error && (
        <p role="alert" className="text-small text-bad">
          {error}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button disabled={saving} onClick={onBack}>
          Back
        </Button>
        <Button variant="primary" type="submit" busy={saving} disabled={processing}>
          {saving ? (editing ? "Saving..." : "Creating...") : processing ? "Processing..." : editing ? "Save" : "Create"}
        </Button>
      </div>
    </form>
  );
}
