import { ConfirmDialog } from "../ui/index.ts";

/** Asks before a template is gone for good: an own one, or one that the person brought as a file. */
export function DeleteTemplateDialog({
  title,
  isOwn,
  onClose,
  onDelete,
}: {
  title: string;
  isOwn: boolean;
  onClose: () => void;
  /** Rejects when it failed; the question stays then. */
  onDelete: () => Promise<unknown>;
}) {
  const loss = isOwn
    ? "This blueprint link will stop working, but apps already created from it won’t be affected."
    : "This blueprint was uploaded manually and cannot be recovered.";
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      role="alertdialog"
      danger
      title="Delete blueprint"
      description={`Delete “${title}”? ${loss}`}
      confirmLabel="Delete"
      onConfirm={onDelete}
    />
  );
}
