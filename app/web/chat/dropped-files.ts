export type Dropped = { files: File[]; folders: File[][] };

/** Reads dropped files and folders. Must be called synchronously in the drop event. */
export async function readDropped(transfer: DataTransfer): Promise<Dropped> {
  const items = [...transfer.items].filter(({ kind }) => kind === "file");
  // The items are only valid during the event, so read them before the first `await`.
  const entries = items.map((item) => ({ entry: item.webkitGetAsEntry?.() ?? null, file: item.getAsFile() }));
  const files = entries.flatMap(({ entry, file }) => (entry?.isDirectory || !file ? [] : [file]));
  const folders = entries.flatMap(({ entry }) => (entry?.isDirectory ? [filesIn(entry as FileSystemDirectoryEntry)] : []));
  return { files, folders: await Promise.all(folders) };
}

async function filesIn(folder: FileSystemDirectoryEntry): Promise<File[]> {
  const reader = folder.createReader();
  const found: File[] = [];
  for (;;) {
    // `readEntries` returns at most 100 entries per call.
    const entries = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
    if (!entries.length) return found;
    for (const entry of entries) {
      if (entry.isDirectory) found.push(...(await filesIn(entry as FileSystemDirectoryEntry)));
      else {
        const file = await new Promise<File>((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject));
        // Same path format as in a folder chosen with a file input.
        found.push(Object.defineProperty(file, "webkitRelativePath", { value: entry.fullPath.replace(/^\//, "") }));
      }
    }
  }
}
