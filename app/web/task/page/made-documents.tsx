import { useEffect, useState } from "react";
import { baseName } from "../../engine/paths.ts";
import { isDocument } from "../../files/file-kinds.ts";
import { OpenFileButton } from "../../files/open-file-button.tsx";
import { FileText } from "../../ui/index.ts";
import { getLocalChangesBridge } from "../panel/changes/use-task-changes.ts";

/** Maximum number of documents shown. The Changes tab lists all of them. */
const MAX = 4;

type Props = {
  sessionId: string;
  folder: string;
  /** Changes when the task's files may have changed. */
  version: unknown;
};

/** List of documents that the task wrote. A click opens a document. */
export function MadeDocuments({ sessionId, folder, version }: Props) {
  const [paths, setPaths] = useState<readonly string[]>([]);
  useEffect(() => {
    let current = true;
    getLocalChangesBridge()
      ?.list(folder, sessionId)
      .then(
        (answer) => {
          if (!current || !answer.ok) return;
          // Accepted files are no longer in the list of open changes.
          const accepted = answer.decisions.flatMap(({ kind, files }) => (kind === "accepted" ? files : []));
          // `kept`: an undo left the file as it was saved since, so its content may not be the task's.
          const own = answer.changes.filter(({ kept }) => !kept);
          const written = [...own, ...accepted].filter(({ status }) => status !== "deleted");
          // New files first: hundreds of renamed files must not hide the one new document.
          written.sort((a, b) => Number(b.status === "added") - Number(a.status === "added"));
          setPaths([...new Set(written.map(({ path }) => path))].filter(isDocument).slice(0, MAX));
        },
        // The Changes tab shows the error.
        () => {},
      );
    return () => {
      current = false;
    };
  }, [sessionId, folder, version]);
  if (!paths.length) return null;
  return (
    <ul aria-label="Documents" className="-mt-2 divide-y divide-line rounded-card border border-line">
      {paths.map((path) => (
        <li key={path} className="flex items-center gap-2.5 py-1.5 pr-1.5 pl-3">
          <FileText className="flex-none text-ink-soft" />
          <span className="min-w-0 flex-1 truncate" title={path}>
            {baseName(path)}
          </span>
          <OpenFileButton folder={folder} path={path} />
        </li>
      ))}
    </ul>
  );
}
