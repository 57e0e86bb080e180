/** What is at the position of a right click. */
export type ContextMenuParams = {
  x: number;
  y: number;
  linkURL: string;
  isEditable: boolean;
  selectionText: string;
  editFlags: Record<"canUndo" | "canRedo" | "canCut" | "canCopy" | "canPaste", boolean>;
};

/** Screen position of the right click whose event is being handled. */
export const clicked: { place: { left: number; top: number } | null } = { place: null };

/** Page script that returns the context menu parameters for a position. */
export const contextMenuScript = `(x, y) => {
  const element = document.elementFromPoint(x, y);
  const field = element?.closest("input:not([type=button], [type=checkbox], [type=radio], [type=submit]), textarea");
  const isEditable = Boolean(field && !field.readOnly && !field.disabled) || Boolean(element?.isContentEditable);
  const marked = field ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : "";
  const selectionText = marked || String(getSelection() ?? "");
  const editFlags = {
    canUndo: isEditable, canRedo: isEditable, canCut: isEditable && selectionText !== "", canCopy: selectionText !== "",
    canPaste: isEditable, canDelete: isEditable && selectionText !== "", canSelectAll: true,
  };
  const link = element?.closest("a[href]");
  return { linkURL: link?.href ?? "", linkText: link?.textContent ?? "", srcURL: element?.currentSrc ?? "", isEditable, selectionText, editFlags };
}`;
