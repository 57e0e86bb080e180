import { ConfirmDialog } from "../ui/index.ts";

/** Confirms that a template is deleted permanently: an own one, or one uploaded as a file. */
export function DeleteTemplateDialog({
  title,
  isOwn,
  onClose,
  onDelete,
}: {
  title: string;
  isOwn: boolean;
  onClose: () => void;
  /** If it rejects, the dialog stays open. */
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
