/** Returns a path next to the file, such as "notes (my edits).txt", for edits that can't be saved to the file itself. */
export function conflictCopyName(path: string, attempt: number): string {
  const name = path.split(/[\\/]/).at(-1)!;
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  return `${path.slice(0, path.length - name.length)}${stem} (my edits${attempt > 1 ? ` ${attempt}` : ""})${extension}`;
}
