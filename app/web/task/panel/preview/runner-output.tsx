/*
 * Shows the collected output of one folder in a panel of limited height, with a button that hides
 * it through the parent.
 */
import { AutoScrollArea } from "../../../chat/auto-scroll.tsx";
import { samePath } from "../../../engine/paths.ts";
import { ChevronDown } from "../../../ui/index.ts";
import type { PrintedLine } from "../../use-local-workspace.ts";
import { ToolButton } from "./toolbar.tsx";

/** Output of the app. Scrolls automatically while the person is at its end. */
export function RunnerOutput({ logs, folder, onHide }: { logs: readonly PrintedLine[]; folder: string; onHide: () => void }) {
  // Filters before handing the lines on. Lines without a `dir` are kept, as they can't be assigned
  // to another folder.
  return (
    <section aria-label="Output" className="flex-none border-t border-line">
      <header className="flex h-9 items-center justify-between pr-3 pl-4 text-small text-ink-soft">
        Output
        <ToolButton label="Hide output" onClick={onHide}>
          <ChevronDown />
        </ToolButton>
      </header>
      <Lines lines={logs.filter(({ dir }) => !dir || samePath(dir, folder))} />
    </section>
  );
}

function Lines({ lines }: { lines: readonly PrintedLine[] }) {
  // Tests the filtered lines, so output from other folders alone still gives this message.
  if (!lines.length) return <p className="px-4 pb-3 text-small text-ink-faint">No output yet.</p>;
  // The lines become one text, so repeated lines are fine and need no keys.
  return (
    <AutoScrollArea label="What the app printed" className="h-44 bg-sunken">
      <pre className="px-4 py-2 font-mono text-small whitespace-pre-wrap [overflow-wrap:anywhere]">
        {lines.map(({ line }) => line).join("\n")}
      </pre>
    </AutoScrollArea>
  );
}
