import { type DragEvent, type Ref, useState } from "react";
import { type Dropped, readDropped } from "./dropped-files.ts";

/** Hidden file input for files or a folder. Open it with `click()`. */
export function FileInput({
  inputRef,
  folder,
  onFiles,
}: {
  inputRef: Ref<HTMLInputElement>;
  folder?: boolean;
  onFiles: (files: readonly File[]) => void;
}) {
  return (
    <input
      ref={inputRef}
      type="file"
      multiple
      hidden
      aria-label={folder ? "Add folders" : "Add files"}
      {...(folder && { webkitdirectory: "" })}
      onChange={({ currentTarget }) => {
        const files = [...(currentTarget.files ?? [])];
        // Without this, choosing the same file again wouldn't fire an event.
        currentTarget.value = "";
        if (files.length || folder) onFiles(files);
      }}
    />
  );
}

/** Drop zone for files and folders. Counts `dragenter` and `dragleave`, which also fire for child elements. */
export function useDropZone(accepts: boolean, onDrop: (dropped: Dropped) => void) {
  const [depth, setDepth] = useState(0);
  const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");
  return {
    over: depth > 0,
    handlers: {
      onDragEnter: (event: DragEvent) => carriesFiles(event) && setDepth((count) => count + 1),
      onDragLeave: (event: DragEvent) => carriesFiles(event) && setDepth((count) => Math.max(0, count - 1)),
      onDragOver(event: DragEvent) {
        if (!carriesFiles(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = accepts ? "copy" : "none";
      },
      onDrop(event: DragEvent) {
        if (!carriesFiles(event)) return;
        event.preventDefault();
        setDepth(0);
        if (accepts) void readDropped(event.dataTransfer).then(onDrop);
      },
    },
  };
}
