/*
 * Draws page navigation in one of two forms: text buttons around the entries of `pageNumberList`,
 * where a gap becomes an ellipsis that can't be pressed, or two icon buttons around the current
 * page and the page count. Both forms spread the same `back` and `on` props, so they share limits
 * and targets. No state is kept here: a press calls `onPage`, and the display changes once the
 * caller passes a new `page`.
 */
import { Button, IconButton } from "./button.tsx";
import { ChevronLeft, ChevronRight } from "./icons.ts";
import { pageNumberList } from "./page-numbers.ts";

type Props = {
  /** Starts at 1. */
  page: number;
  pageCount: number;
  onPage: (page: number) => void;
  /** Shows a button for each page. Otherwise only the current page number is shown. */
  numbers?: boolean;
  /** Distinguishes two pagers of one table for screen readers, such as "top". */
  place?: string;
};

/** Page navigation of a table. */
export function Pager({ page, pageCount, onPage, numbers = false, place }: Props) {
  // Without `place`, two pagers on one page would give their landmarks the same name.
  const named = (name: string) => (place ? `${name}, ${place}` : name);
  const back = { disabled: page <= 1, onClick: () => onPage(page - 1) };
  // `>=` also covers an empty table: with page 1 of 0, both directions are disabled.
  const on = { disabled: page >= pageCount, onClick: () => onPage(page + 1) };
  return (
    <nav aria-label={named("Pages")} className="flex flex-wrap items-center gap-1 text-small text-ink-soft tabular-nums">
      {numbers ? (
        <>
          <Button variant="quiet" size="small" {...back}>
            Previous
          </Button>
          {pageNumberList(page, pageCount).map((number, index) =>
            number === "gap" ? (
              <span key={`gap ${index}`} className="px-1">
                …
              </span>
            ) : (
              <Button
                key={number}
                variant={number === page ? "secondary" : "quiet"}
                size="small"
                aria-label={`Page ${number}`}
                aria-current={number === page ? "page" : undefined}
                onClick={() => onPage(number)}
              >
                {number}
              </Button>
            ),
          )}
          <Button variant="quiet" size="small" {...on}>
            Next
          </Button>
        </>
      ) : (
        <>
          <IconButton label={named("Previous page")} size="small" {...back}>
            <ChevronLeft />
          </IconButton>
          Page {page} of {pageCount}
          <IconButton label={named("Next page")} size="small" {...on}>
            <ChevronRight />
          </IconButton>
        </>
      )}
    </nav>
  );
}
