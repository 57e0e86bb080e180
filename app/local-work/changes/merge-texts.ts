import { changedLines } from "../../common/changed-lines.ts";

/** Three-way merge of texts. Returns null on a conflict: both sides changed the same or adjacent lines differently. */
export function mergeTexts(first: string, ours: string, theirs: string): string | null {
  // If only some lines of a text end with CRLF, each line keeps its ending.
  const [end, ends] = /(?<!\r)\n/.test(ours) || !ours.includes("\r") ? ["\n", "\n"] : [/\r?\n/, "\r\n"];
  const [lines, own, others] = [first, ours, theirs].map((text) => text.split(end)) as [string[], string[], string[]];
  const changes = [own, others]
    .flatMap((text) => changedLines(lines, text).map(({ a, aEnd, b, bEnd }) => ({ a, aEnd, put: text.slice(b, bEnd) })))
    .sort((one, other) => one.a - other.a || one.aEnd - other.aEnd);
  const joined: string[][] = [];
  let [last] = changes;
  let next = 0;
  for (const change of changes) {
    const { a, aEnd, put } = change;
    if (change !== last && a <= last!.aEnd) {
      if (a === last!.a && aEnd === last!.aEnd && put.join("\n") === last!.put.join("\n")) continue;
      return null;
    }
    joined.push(lines.slice(next, a), put);
    next = aEnd;
    last = change;
  }
  return [...joined, lines.slice(next)].flat().join(ends);
}
