import { useEffect, useState } from "react";
import { baseName } from "../../engine/paths.ts";
import { isDocument } from "../../files/file-kinds.ts";
import { OpenFileButton } from "../../files/open-file-button.tsx";
import { FileText } from "../../ui/index.ts";
import { getLocalChangesBridge } from "../panel/changes/use-task-changes.ts";

/** The Changes tab has them all. */
const MAX = 4;

type Props = {
  sessionId: string;
  folder: string;
  /** Another one when the task's files may have changed. */
  version: unknown;
};

/** The documents that the task wrote, each to be opened with one press: to the person they are the answer. */
export function MadeDocuments({ sessionId, folder, version }: Props) {
  const [paths, setPaths] = useState<readonly string[]>([]);
  useEffect(() => {
    let current = true;
    getLocalChangesBridge()
      ?.list(folder, sessionId)
      .then(
        (answer) => {
          if (!current || !answer.ok) return;
          // What the person accepted is no open change any more.
          const accepted = answer.decisions.flatMap(({ kind, files }) => (kind === "accepted" ? files : []));
          // What an undo left is somebody else's.
          const own = answer.changes.filter(({ kept }) => !kept);
          const written = [...own, ...accepted].filter(({ status }) => status !== "deleted");
          // Hundreds of renamed scans must not hide the one new letter.
          written.sort((a, b) => Number(b.status === "added") - Number(a.status === "added"));
          setPaths([...new Set(written.map(({ path }) => path))].filter(isDocument).slice(0, MAX));
        },
        // The Changes tab tells why it can't be read.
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
