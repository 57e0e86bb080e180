/*
 * Searches file names and contents of a folder part by part and lists what has been found so far.
 * After a pause in typing, an effect calls `files.search` in a loop, in which the `next` of one
 * answer is the start of the following call. `joined` adds each answer to the running total. The
 * loop ends when there is no `next`, a list is full, a call fails or the inputs change; `over`
 * tells the rendering that no more results will come.
 */
import { useEffect, useState } from "react";
import { SectionLabel } from "../ui/index.ts";
import type { FilesBridge } from "./files-bridge.ts";

type SearchReply = Awaited<ReturnType<NonNullable<FilesBridge["search"]>>>;
/** `looked`: number of files searched so far, while the search is running. */
type Found =
  Exclude<SearchReply, { ok: true }> | (Omit<Extract<SearchReply, { ok: true }>, "next"> & { looked?: number; over: boolean });
type Shown = Extract<Found, { ok: true }>;
/** Maximum number of results. Above it, the search stops. */
const MAX_MATCHES = 200;

const PART = "Nothing found. Only part of this folder was searched.";
/** Minimum length of the search text. */
export const SHORTEST_SEARCH = 2;

function joined(all: Shown, answer: Extract<SearchReply, { ok: true }>): Shown {
  const names = [...all.names, ...answer.names];
  const matches = [...all.matches, ...answer.matches];
  // The two lists are counted separately: 150 names and 120 matches don't end the search. Nothing
  // is cut off either, so 190 matches and 30 more give 220.
  const isFull = matches.length >= MAX_MATCHES || names.length >= MAX_MATCHES;
  const over = isFull || answer.next === undefined;
  const hasLargeTexts = all.hasLargeTexts || answer.hasLargeTexts;
  // A full list leaves something out only if there was more to search.
  const leftOut = all.leftOut || answer.leftOut || (isFull && answer.next !== undefined);
  // An answer's own `truncated` counts only at the end, while large or omitted texts in any part
  // are remembered.
  const truncated = leftOut === true || hasLargeTexts === true || (answer.truncated && over);
  return { ok: true, names, matches, truncated, leftOut, hasLargeTexts, looked: answer.next, over };
}

/** Results of a search in file names and contents. The previous results stay until the new ones arrive. */
export function SearchResults(props: {
  files: FilesBridge;
  folder: string;
  wanted: string;
  /** A change repeats the search. */
  refreshKey: unknown;
  onOpen: (path: string, line?: number) => void;
}) {
  const { files, folder, wanted, refreshKey, onOpen } = props;
  const [found, setFound] = useState<Found | null>(null);
  useEffect(() => {
    let current = true;
    /** The shell searches a large folder in parts, and the results of each part are shown immediately. */
    async function search() {
      let all: Shown = { ok: true, names: [], matches: [], truncated: false, over: false };
      let from: number | undefined = 0;
      while (current && from !== undefined) {
        // A missing `search` method gives undefined and a rejected call null; both are treated as
        // failures below.
        const answer: SearchReply | null | undefined = await files.search?.(folder, wanted, from).catch(() => null);
        // The inputs may have changed during the wait, and this answer would then overwrite newer
        // results.
        if (!current) return;
        if (!answer?.ok) {
          // Only a failure of the first part is shown as an error. Later ones keep the results so
          // far and end the search.
          if (from === 0) setFound(answer ?? { ok: false, error: "The search did not work." });
          else setFound({ ...all, over: true });
          return;
        }
        all = joined(all, answer);
        setFound(all);
        from = all.over ? undefined : answer.next;
      }
    }
    // Debounce: search 250 ms after the last key press.
    const timer = setTimeout(() => void search(), 250);
    // The timer stops a search that hasn't begun, the flag one that is running.
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [files, folder, wanted, refreshKey]);
  if (!found) return <p className="px-3 py-2 text-ink-soft">Searching…</p>;
  if (!found.ok) return <p className="px-3 py-2 text-bad">{found.error}</p>;
  const looked = found.looked?.toLocaleString();
  if (!found.names.length && !found.matches.length) {
    // `looked` is undefined once the last part has arrived. If the search ended earlier, the
    // number of searched files is given instead.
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
        <p className="px-3 py-2 text-small text-ink-soft">Searched {looked} files so far…</p>
      )}
      {found.truncated && found.over && (
        <p className="px-3 py-2 text-small text-ink-soft">
          {found.leftOut
            ? "More matches than are shown: narrow the search."
            : "Some files weren’t searched, such as texts over 2 MB."}
        </p>
      )}
    </>
  );
}
