/** What was dropped on the page: files by themselves, and each folder with everything in it. Read it in the drop itself. */
export async function readDropped(transfer: DataTransfer): Promise<{ files: File[]; folders: File[][] }> {
  const items = [...transfer.items].filter(({ kind }) => kind === "file");
  // Only now does the browser still say what they are.
  const entries = items.map((item) => ({ entry: item.webkitGetAsEntry?.() ?? null, file: item.getAsFile() }));
  const files = entries.flatMap(({ entry, file }) => (entry?.isDirectory || !file ? [] : [file]));
  const folders = entries.flatMap(({ entry }) => (entry?.isDirectory ? [filesIn(entry as FileSystemDirectoryEntry)] : []));
  return { files, folders: await Promise.all(folders) };
}

async function filesIn(folder: FileSystemDirectoryEntry): Promise<File[]> {
  const reader = folder.createReader();
  const found: File[] = [];
  for (;;) {
    // It tells a hundred at a time.
    const entries = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
    if (!entries.length) return found;
    for (const entry of entries) {
      if (entry.isDirectory) found.push(...(await filesIn(entry as FileSystemDirectoryEntry)));
      else {
        const file = await new Promise<File>((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject));
        // As a folder chooser names it.
        found.push(Object.defineProperty(file, "webkitRelativePath", { value: entry.fullPath.replace(/^\//, "") }));
      }
    }
  }
}
