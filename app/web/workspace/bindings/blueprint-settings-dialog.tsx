import type { RpcStub } from "capnweb";
import { useEffect, useRef, useState } from "react";
import type { BindingRecord, Brimlo } from "../../../../server-api/index.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { Button, Dialog, Notice, Spinner } from "../../ui/index.ts";
import { type BindingAnnotationData, BindingAnnotationEditor, loadBindingAnnotation } from "./binding-annotation.tsx";

type Props = { target: BindingRecord; brimlo: RpcStub<Brimlo>; onClose: () => void; onSaved: () => void };

/** Template settings of one connection. Use a `key` per binding. */
export function BlueprintSettingsDialog({ target, brimlo, onClose, onSaved }: Props) {
  const [data, setData] = useState<BindingAnnotationData | null>(null);
  const [typed, setTyped] = useState(false);
  const [problem, setProblem] = useState("");
  const [saving, setSaving] = useState(false);
  // Loaded only once: a reconnect must not overwrite typed text.
  const opened = useRef({ brimlo, target });
  useEffect(() => {
    let current = true;
    loadBindingAnnotation(opened.current.brimlo, opened.current.target).then(
      (found) => {
        if (!current) return;
        if (found) setData(found);
        else setProblem("Connection not found.");
      },
      (error) => current && setProblem(errorMessageOr(error, "Could not load binding.")),
    );
    return () => {
      current = false;
    };
  }, []);

  async function save() {
    if (!data) return;
    setSaving(true);
    setProblem("");
    try {
      await brimlo.setBlueprintAnnotation(data.bindingName, data.annotation);
      onSaved();
    } catch (error) {
      setProblem(errorMessageOr(error, "Could not save."));
      setSaving(false);
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!saving}
      unsaved={typed}
      title="Blueprint settings"
      description="How this connection appears in blueprints."
      footer={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" disabled={saving || !data} onClick={() => void save()}>
            {saving ? "Saving..." : "Save"}
          </Button>
        </>
      }
    >
      {data && (
        <BindingAnnotationEditor
          flat
          autoFocusDescription
          data={data}
          onChange={(annotation) => {
            setTyped(true);
            setData({ ...data, annotation });
          }}
        />
      )}
      {problem && <Notice tone="bad">{problem}</Notice>}
      {!data && !problem && (
        <p role="status" className="flex items-center gap-2 text-ink-soft">
          <Spinner />
          Loading...
        </p>
      )}
    </Dialog>
  );
}
