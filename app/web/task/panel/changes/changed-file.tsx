/*
 * Renders one row of the list of changes: a header button that folds the row, and below it the
 * diff or a sentence if there is no patch. The parent owns the open state and the mark, so the row
 * only reports clicks through `onToggle` and `onOpenFile`. Its one effect scrolls a requested file
 * into view.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { baseName } from "../../../engine/paths.ts";
import { ChevronRight, Visible } from "../../../ui/index.ts";
import { LineCounts } from "../line-counts.tsx";
import type { ChangeRow } from "./change-rows.ts";
import { PatchView } from "./patch-view.tsx";

/**
 * Lets the browser skip closed rows that are off screen. The 41px are the 40px header plus the 1px
 * border, so a change of the header height belongs here too. Open rows don't get it, as a diff can
 * have any height.
 */
const ROW_HEIGHT = "[contain-intrinsic-block-size:auto_41px] [content-visibility:auto]";
/**
 * A status that isn't listed shows no label. A rename isn't listed because the row recognizes it
 * by `from`, whatever the status is.
 */
const CHANGE_STATUS_LABELS: Readonly<Record<string, string>> = { added: "Added", deleted: "Deleted", modified: "Changed" };

/** A changed file, which expands to its diff. The header is sticky while the diff scrolls. `children` are its buttons. */
export function ChangedFile({
  row: { path, from, status, additions, deletions, patch },
  open,
  onToggle,
  marked,
  onOpenFile,
  children,
}: {
  row: ChangeRow;
  open: boolean;
  onToggle: () => void;
  /** Not null: the file was requested. It is highlighted, and scrolls into view each time the number changes. */
  marked: number | null;
  /**
   * Used only by the link in the text that replaces a missing patch.
   */
  onOpenFile: () => void;
  children?: ReactNode;
}) {
  const item = useRef<HTMLLIElement>(null);
  // Runs when the number changes, so a second request for the same file needs a new number to
  // scroll again. With "nearest", a row that is already fully visible doesn't move.
  useEffect(() => {
    if (marked !== null) item.current?.scrollIntoView({ block: "nearest" });
  }, [marked]);
  const name = baseName(path);
  // Keeps the slash at the end: "src/ui/a.ts" with the name "a.ts" leaves "src/ui/". A file at the
  // top level leaves an empty text, and then the minimum width below is dropped as well.
  const folder = path.slice(0, -name.length);
  // `children` stand next to the toggle, not in it, because a button can't contain other buttons.
  // An empty patch counts as missing: with `from` set the row says that only the name changed,
  // otherwise it points to the Files tab.
  return (
    <li ref={item} className={`border-b border-line ${open ? "" : ROW_HEIGHT}`} aria-current={marked !== null || undefined}>
      <div
        className={`sticky top-0 z-1 flex min-h-10 flex-wrap items-center gap-x-1 bg-ground pr-2.5 ${marked !== null ? "shadow-[inset_2px_0_var(--live)]" : ""}`}
      >
        <button
          type="button"
          className="flex h-10 min-w-44 flex-1 items-center @min-[440px]:min-w-56 gap-2 pl-3 text-left -outline-offset-2"
          aria-expanded={open}
          title={from ? `${from} → ${path}` : path}
          onClick={onToggle}
        >
          <ChevronRight className={`size-3.5! text-ink-faint transition-transform ${open ? "rotate-90" : ""}`} />
          <span className="min-w-0 leading-tight">
            <span className="flex">
              {/* On a narrow panel, the folder is truncated before the file name. */}
              <span className={`shrink-1000 truncate text-ink-soft ${folder && "min-w-5"}`}>{folder}</span>
              <span className="truncate font-medium">
                {/* Escapes bidirectional control characters, which can disguise a file name. */}
                <Visible text={name} />
              </span>
            </span>
            {from && <span className="block truncate text-small text-ink-soft">was {from}</span>}
          </span>
          <span className="text-small text-ink-faint">{from ? "Renamed" : CHANGE_STATUS_LABELS[status]}</span>
          <LineCounts additions={additions} deletions={deletions} />
        </button>
        {children}
      </div>
      {open &&
        (patch ? (
          <PatchView patch={patch} />
        ) : (
          <p className="px-9 pb-3 text-ink-soft">
            {from ? (
              "Only its name changed."
            ) : (
              <>
                Written in full; see it in{" "}
                <button type="button" className="text-ink underline underline-offset-3" onClick={onOpenFile}>
                  Files
                </button>
                .
              </>
            )}
          </p>
        ))}
    </li>
  );
}
