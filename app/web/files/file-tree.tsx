import { ChevronRight, FileIcon, Folder, FolderOpen } from "../ui/index.ts";
import type { FolderTree } from "./use-folder-tree.ts";

type Props = {
  tree: FolderTree;
  /** The path of the file in front. */
  active: string | null;
  isUnsaved: (path: string) => boolean;
  onOpen: (path: string) => void;
  /** Which folder's content this is, and how deep it lies. */
  path?: string;
  depth?: number;
};

export function FileTree({ path = "", depth = 0, ...props }: Props) {
  const { tree, active, isUnsaved, onOpen } = props;
  const entries = tree.listings[path];
  if (entries?.length === 0 && !path) return <p className="px-3 py-2 text-ink-soft">This folder is empty.</p>;
  return entries?.map((entry) => {
    const isFolder = entry.type === "directory";
    const isOpen = isFolder && tree.expanded.has(entry.path);
    const Icon = isFolder ? (isOpen ? FolderOpen : Folder) : FileIcon;
    return (
      <div key={entry.path}>
        <button
          type="button"
          className={`files-row ${entry.ignored ? "opacity-55" : ""}`}
          style={{ paddingLeft: 8 + depth * 14 }}
          title={entry.path}
          aria-expanded={isFolder ? isOpen : undefined}
          aria-current={entry.path === active ? "true" : undefined}
          data-path={entry.path}
          data-folder={isFolder ? "" : undefined}
          onClick={() => (isFolder ? tree.toggle(entry.path) : onOpen(entry.path))}
        >
          <ChevronRight
            className={`size-3 flex-none text-ink-faint transition-transform ${isOpen ? "rotate-90" : ""} ${isFolder ? "" : "invisible"}`}
          />
          <Icon className="size-3.5 flex-none text-ink-soft" />
          <span className="truncate">{entry.name}</span>
          {isUnsaved(entry.path) && <UnsavedMark />}
        </button>
        {isOpen && <FileTree {...props} path={entry.path} depth={depth + 1} />}
      </div>
    );
  });
}

export const UnsavedMark = () => (
  <span role="img" aria-label="unsaved" className="flex-none text-live">
    ●
  </span>
);
