/*
 * Connects a message box to its attachment tray. Chosen, pasted and dropped files all end in the
 * tray's `addFiles` or `addFolder`, and the subscription brings the new list back to the box. The
 * caller must render `inputs`, because `chooseFiles` and `chooseFolder` click the hidden file
 * inputs in it, and must put the attributes in `card` on the element that accepts drops.
 */
import { type ClipboardEvent, type RefObject, useRef, useSyncExternalStore } from "react";
import { AttachmentList } from "./attachment-list.tsx";
import type { AttachmentTray } from "./attachment-tray.ts";
import { FileInput, useDropZone } from "./file-chooser.tsx";
import { filesFromClipboard } from "./prepare-attachment.ts";

/** Attachments of a message box. Files can be chosen, pasted, or dropped on the box's card. */
export function useComposerFiles(tray: AttachmentTray, textBox: RefObject<HTMLTextAreaElement | null>, disabled: boolean) {
  const attachments = useSyncExternalStore(tray.subscribe, tray.get);
  const fileChooser = useRef<HTMLInputElement>(null);
  const folderChooser = useRef<HTMLInputElement>(null);
  const focusText = () => textBox.current?.focus();
  const addFiles = (files: readonly File[]) => {
    // A drop can consist of folders alone. Without this check the tray would be called with an
    // empty list.
    if (!files.length) return;
    focusText();
    void tray.addFiles(files);
  };
  const addFolder = (files: readonly File[]) => {
    focusText();
    tray.addFolder(files);
  };
  // A destination without a limit gives infinity, so `full` stays false.
  const { maxAttachments: most = Number.POSITIVE_INFINITY } = tray.destination();
  const full = attachments.length >= most;
  const drop = useDropZone(!full && !disabled, ({ files, folders }) => {
    addFiles(files);
    folders.forEach(addFolder);
  });
  return {
    attachments,
    chooseFiles: () => fileChooser.current?.click(),
    chooseFolder: () => folderChooser.current?.click(),
    paste(event: ClipboardEvent) {
      const pasted = filesFromClipboard(event.clipboardData);
      if (!pasted.length) return;
      // Reached only if the clipboard holds files. Pasted text returns earlier and keeps the
      // browser's own insertion.
      event.preventDefault();
      addFiles(pasted);
    },
    /** Attributes of the card. */
    card: { className: "composer-card", "data-disabled": disabled ? "" : undefined, ...drop.handlers },
    list: <AttachmentList attachments={attachments} tray={tray} onRemoved={focusText} />,
    /** Last content of the card: the hidden file inputs, and the hint while files are dragged over the card. */
    inputs: (
      <>
        {drop.over && !disabled && (
          <div className="composer-drop" data-full={full ? "" : undefined}>
            {full ? `Messages are limited to ${most} attachments` : "Drop files to attach"}
          </div>
        )}
        <FileInput inputRef={fileChooser} onFiles={addFiles} />
        <FileInput inputRef={folderChooser} folder onFiles={addFolder} />
      </>
    ),
  };
}
