import { useEffect, useState } from "react";
import { SectionLabel } from "../ui/index.ts";
import type { FilesBridge } from "./files-bridge.ts";

type SearchReply = Awaited<ReturnType<NonNullable<FilesBridge["search"]>>>;
/** `looked`: how many files were looked at so far, while there are more. */
type Found =
  Exclude<SearchReply, { ok: true }> | (Omit<Extract<SearchReply, { ok: true }>, "next"> & { looked?: number; over: boolean });
type Shown = Extract<Found, { ok: true }>;
/** The most that are shown: beyond that, the search has to be narrowed. */
const MAX_MATCHES = 200;

const PART = "Nothing found in the part of this folder that was looked through.";
/** How many characters must be typed before a search begins. */
export const SHORTEST_SEARCH = 2;

function joined(all: Shown, answer: Extract<SearchReply, { ok: true }>): Shown {
  const names = [...all.names, ...answer.names];
  const matches = [...all.matches, ...answer.matches];
  const isFull = matches.length >= MAX_MATCHES || names.length >= MAX_MATCHES;
  const over = isFull || answer.next === undefined;
  return { ok: true, names, matches, truncated: answer.truncated && over, looked: answer.next, over };
}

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
    /** A large folder is searched piece by piece, and each piece is shown. */
    async function search() {
      let all: Shown = { ok: true, names: [], matches: [], truncated: false, over: false };
      let from: number | undefined = 0;
      while (current && from !== undefined) {
        const answer: SearchReply | null | undefined = await files.search?.(folder, wanted, from).catch(() => null);
        if (!current) return;
        if (!answer?.ok) {
          if (from === 0) setFound(answer ?? { ok: false, error: "The search did not work." });
          else setFound({ ...all, over: true });
          return;
        }
        all = joined(all, answer);
        setFound(all);
        from = all.over ? undefined : answer.next;
      }
    }
    const timer = setTimeout(() => void search(), 250);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [files, folder, wanted, refreshKey]);
  if (!found) return <p className="px-3 py-2 text-ink-soft">Searching…</p>;
  if (!found.ok) return <p className="px-3 py-2 text-bad">{found.error}</p>;
  const looked = found.looked?.toLocaleString();
  if (!found.names.length && !found.matches.length) {
    if (looked === undefined) return <p className="px-3 py-2 text-ink-soft">{found.truncated ? PART : "Nothing found."}</p>;
    const state = found.over ? "" : " Searching on…";
    return <p className="px-3 py-2 text-ink-soft">{`Nothing found in the first ${looked} files.${state}`}</p>;
  }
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
      {looked !== undefined && !found.over && (
        <p className="px-3 py-2 text-small text-ink-soft">Looked through {looked} files. Searching on…</p>
      )}
      {found.truncated && <p className="px-3 py-2 text-small text-ink-soft">More matches than are shown: narrow the search.</p>}
    </>
  );
}
