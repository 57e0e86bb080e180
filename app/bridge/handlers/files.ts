/*
 * Connects the file channels of a page to the file service and to Electron's shell. Each request
 * first has its folder approved, and the work then uses the folder that the approval returned, not
 * the value from the page. Paths, names, queries and contents are handed on as they came, typed as
 * unknown, so checking them is the service's job. Opening and revealing take two steps: the
 * service locates the path, then the shell receives the absolute one.
 */
import { shell } from "electron";
import type { Bridge } from "../bridge.ts";
import type { AnswerOf } from "../channels.ts";
import type { Result } from "../records.ts";
import { approvedFolder, noFolder } from "./approved-folder.ts";
import type { ShellServices } from "./index.ts";

/** The files of a folder. Every path stays inside the folder, links followed; whether the folder may be used is asked here. */
export type LocalFiles = {
  readTextFile: (dir: string, path: unknown) => Promise<AnswerOf<"local:file-read">>;
  /** Saves only over the version that was edited; null expects that there is no such file yet. */
  writeTextFile: (
    dir: string,
    path: unknown,
    content: unknown,
    baseVersion: string | null,
    options: { bom: boolean },
  ) => Promise<AnswerOf<"local:file-write">>;
  searchFiles: (dir: string, query: unknown) => Promise<AnswerOf<"local:file-search">>;
  renamePath: (dir: string, path: unknown, name: unknown) => Promise<AnswerOf<"local:file-rename">>;
  /**
   * The caller supplies `trash`, so an implementation needs no Electron of its own.
   */
  deletePath: (dir: string, path: unknown, options: { trash: (path: string) => Promise<void> }) => Promise<Result>;
  locatePath: (dir: string, path: unknown) => Promise<Result<{ abs: string }>>;
  readPreviewFile: (dir: string, path: unknown) => Promise<AnswerOf<"local:file-preview">>;
};

export function registerFileIpc({ remoteHandle }: Bridge, services: ShellServices) {
  // Reads the service on every call, so one that is set after registration is still found. Without
  // an approved folder or a service, `work` doesn't run and the answer is `noFolder`.
  function inFolder<Answer>(dir: unknown, work: (files: LocalFiles, folder: string) => Answer): Answer | typeof noFolder {
    const folder = approvedFolder(services, dir);
    return folder && services.files ? work(services.files, folder) : noFolder;
  }

  remoteHandle("local:file-read", (_message, { dir, path }) =>
    inFolder(dir, (files, folder) => files.readTextFile(folder, path)),
  );
  remoteHandle("local:file-write", (_message, { dir, path, content, baseVersion, bom }) =>
    inFolder(dir, (files, folder) => {
      // A missing version must not pass as null, which means a new file: undefined is refused
      // here, while null and any string go on.
      if (baseVersion !== null && typeof baseVersion !== "string")
        return { ok: false, error: "Nothing says which version this edits." } as const;
      // Only a real true counts: 1 or "true" gives false.
      return files.writeTextFile(folder, path, content, baseVersion, { bom: bom === true });
    }),
  );
  remoteHandle("local:file-search", (_message, { dir, query }) =>
    inFolder(dir, (files, folder) => files.searchFiles(folder, query)),
  );
  remoteHandle("local:file-rename", (_message, { dir, path, name }) =>
    inFolder(dir, (files, folder) => files.renamePath(folder, path, name)),
  );
  remoteHandle("local:file-delete", (_message, { dir, path }) =>
    inFolder(dir, (files, folder) => files.deletePath(folder, path, { trash: (item) => shell.trashItem(item) })),
  );
  remoteHandle("local:file-open", (_message, { dir, path }) =>
    inFolder(dir, async (files, folder) => {
      const located = await files.locatePath(folder, path);
      if (!located.ok) return located;
      // Resolves to an empty string on success, otherwise to the error message.
      const problem = await shell.openPath(located.abs);
      return problem ? { ok: false, error: `It could not be opened: ${problem}` } : { ok: true };
    }),
  );
  remoteHandle("local:file-reveal", (_message, { dir, path }) =>
    inFolder(dir, async (files, folder) => {
      const located = await files.locatePath(folder, path);
      if (!located.ok) return located;
      // Returns nothing, so the ok below only means that the path was located.
      shell.showItemInFolder(located.abs);
      return { ok: true };
    }),
  );
  remoteHandle("local:file-preview", (_message, { dir, path }) =>
    inFolder(dir, (files, folder) => files.readPreviewFile(folder, path)),
  );
}
