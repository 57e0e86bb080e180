import { type DragEvent, type Ref, useState } from "react";

/** The browser's own choice of files, or of a whole folder; click it to open it. */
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
        // So that the same file can be chosen again.
        currentTarget.value = "";
        if (files.length || folder) onFiles(files);
      }}
    />
  );
}

/** Counts a drag that carries files in and out, since it also enters and leaves what lies inside. */
export function useDropZone(accepts: boolean, onDrop: (transfer: DataTransfer) => void) {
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
        if (accepts) onDrop(event.dataTransfer);
      },
    },
  };
}
