/*
 * Lists the open points of a page check in a collapsible block, with their number as its summary.
 */
import type { PageCheck } from "../../../../bridge/records.ts";
import { Disclosure, ScrollArea } from "../../../ui/index.ts";

/** Possible problems that the automatic check of the page couldn't confirm, for the person to look at. */
export function UnresolvedChecks({ check: { doubts = [], unchecked = [] } }: { check: PageCheck }) {
  // Only the first line of a doubt is shown. `split` returns at least one item, which is why the
  // `!` holds. A missing list counts as empty.
  const points = [...doubts.map((doubt) => doubt.split("\n")[0]!), ...unchecked.map((what) => `Not checked: ${what}.`)];
  if (!points.length) return null;
  return (
    <div className="mx-3 mb-2 flex-none px-2.5 text-small text-ink-soft">
      <Disclosure summary={points.length === 1 ? "1 thing to look at" : `${points.length} things to look at`}>
        <ScrollArea label="Things to look at" className="max-h-40">
          <ul className="flex list-disc flex-col gap-1 pl-4 [overflow-wrap:anywhere]">
            {points.map((point) => (
              <li key={point}>{point}</li>
            ))}
          </ul>
        </ScrollArea>
      </Disclosure>
    </div>
  );
}
