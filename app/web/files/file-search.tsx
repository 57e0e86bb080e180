import { useEffect, useState } from "react";
import { SectionLabel } from "../ui/index.ts";
import type { FilesBridge } from "./files-bridge.ts";

type Found = Awaited<ReturnType<NonNullable<FilesBridge["search"]>>>;
/** So much must be typed before a search begins. */
export const SHORTEST_SEARCH = 2;

/** What a search finds in the folder's names and texts; the last answer stays until the new one is there. */
export function SearchResults(props: {
  files: FilesBridge;
  folder: string;
  wanted: string;
  /** Searches again when it changes. */
  refreshKey: unknown;
  onOpen: (path: string, line?: number) => void;
}) {
  const { files, folder, wanted, refreshKey, onOpen } = props;
  const [found, setFound] = useState<Found | null>(null);
  useEffect(() => {
    let current = true;
    const timer = setTimeout(async () => {
      const answer = await files.search?.(folder, wanted).catch(() => null);
      if (current) setFound(answer ?? { ok: false, error: "The search did not work." });
    }, 250);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [files, folder, wanted, refreshKey]);
  if (!found) return <p className="px-3 py-2 text-ink-soft">Searching…</p>;
  if (!found.ok) return <p className="px-3 py-2 text-bad">{found.error}</p>;
  if (!found.names.length && !found.matches.length) return <p className="px-3 py-2 text-ink-soft">Nothing found.</p>;
  return (
    <>
      {found.names.length > 0 && <SectionLabel>File names</SectionLabel>}
      {found.names.map((path) => (
        <button key={path} type="button" className="files-row" title={path} data-path={path} onClick={() => onOpen(path)}>
          <span className="truncate">{path}</span>
        </button>
      ))}
      {found.matches.length > 0 && <SectionLabel>In files</SectionLabel>}
      {found.matches.map(({ path, line, text }) => (
        <button
          key={`${path}:${line}`}
          type="button"
          className="files-row h-auto! flex-col items-start! gap-0! py-1"
          title={path}
          data-path={path}
          onClick={() => onOpen(path, line)}
        >
          <span className="max-w-full truncate text-small text-ink-soft">
            {path}:{line}
          </span>
          <span className="max-w-full truncate font-mono text-small">{text}</span>
        </button>
      ))}
      {found.truncated && <p className="px-3 py-2 text-small text-ink-soft">More matches than are shown: narrow the search.</p>}
    </>
  );
}
