/*
 * Asks for confirmation inside a list and locks its buttons and the Escape key while the deletion
 * runs; the parent decides when the question disappears.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../../ui/index.ts";
import { useRowFocus } from "./row-focus.ts";

type Props = { title: string; children: ReactNode; onDelete: () => Promise<void>; onCancel: () => void };

/** Confirmation that replaces the row to be deleted. */
export function DeleteQuestion({ title, children, onDelete, onCancel }: Props) {
  const [deleting, setDeleting] = useState(false);
  const row = useRowFocus<HTMLLIElement>();
  return (
    <li
      ref={row}
      data-own-escape=""
      className="flex flex-wrap items-center gap-x-4 gap-y-2 bg-bad-tint px-3.5 py-2.5"
      onKeyDown={({ key }) => key === "Escape" && !deleting && onCancel()}
    >
      <div className="min-w-56 flex-1">
        <strong className="font-semibold text-bad">{title}</strong>
        <p>{children}</p>
      </div>
      <div className="flex gap-2">
        <Button
          size="small"
          variant="danger"
          busy={deleting}
          onClick={async () => {
            // Set before the await so that Cancel and Escape have no effect once the deletion has
            // started. The reset below is reached only if `onDelete` resolves, so callers handle
            // their errors inside it.
            setDeleting(true);
            await onDelete();
            setDeleting(false);
          }}
        >
          {deleting ? "Deleting..." : "Delete"}
        </Button>
        <Button size="small" autoFocus disabled={deleting} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </li>
  );
}
