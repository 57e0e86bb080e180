/*
 * Shows the counts of a diff once there is a model, followed by two buttons that store the
 * preferred layout. A narrow container hides the buttons through its styles.
 */
import { Columns2, IconButton, Rows2 } from "../../ui/index.ts";
import type { useDiffLayout } from "./diff-layout.ts";
import type { DiffModel } from "./diff-model.ts";

/**
 * `chosen` is the stored preference, while `split` is the layout in effect, which also needs
 * `isWide`. Choosing "split" in a wide view and then narrowing it therefore shows the stacked
 * layout without losing the preference.
 */
type Props = { model: DiffModel | null; layout: ReturnType<typeof useDiffLayout> };

/** Number of changed lines, and buttons for the layout. */
export function DiffControls({ model, layout: { chosen, isWide, split, choose } }: Props) {
  return (
    <>
      {model && (
        <p className="flex flex-none gap-2 px-2 font-mono text-small">
          {model.status !== "Modified" && <span className="font-sans text-ink-soft">{model.status}</span>}
          <span className="text-bad">-{model.deletions}</span>
          <span className="text-good">+{model.additions}</span>
        </p>
      )}
      <IconButton
        label="Stacked diff"
        aria-label="Use stacked diff layout"
        size="small"
        className="@max-[420px]:hidden"
        aria-pressed={chosen === "stacked"}
        onClick={() => choose("stacked")}
      >
        <Rows2 />
      </IconButton>
      <IconButton
        label={isWide ? "Split diff" : "Split diff needs more space"}
        aria-label="Use split diff layout"
        size="small"
        className="@max-[420px]:hidden"
        aria-pressed={split}
        disabled={!isWide}
        onClick={() => choose("split")}
      >
        <Columns2 />
      </IconButton>
    </>
  );
}
