import { useEffect, useRef, useState } from "react";
import { samePath } from "../../../engine/paths.ts";
import { Button, ChevronDown, ChevronUp, ScrollArea } from "../../../ui/index.ts";
import type { PrintedLine } from "../../use-local-workspace.ts";

/** What the app prints, on demand. It stays at the last line for as long as the person does. */
export function RunnerOutput({ logs, folder }: { logs: readonly PrintedLine[]; folder: string }) {
  const [open, setOpen] = useState(false);
  return (
    <div className="flex-none border-t border-line">
      <Button variant="quiet" size="small" className="m-1" aria-expanded={open} onClick={() => setOpen(!open)}>
        {open ? <ChevronDown /> : <ChevronUp />}
        {open ? "Hide output" : "Show output"}
      </Button>
      {open && <Lines lines={logs.filter(({ dir }) => !dir || samePath(dir, folder))} />}
    </div>
  );
}

function Lines({ lines }: { lines: readonly PrintedLine[] }) {
  const end = useRef<HTMLPreElement>(null);
  const follows = useRef(true);
  useEffect(() => {
    const area = end.current?.parentElement;
    if (area && follows.current) area.scrollTop = area.scrollHeight;
  }, [lines.length, lines.at(-1)]);
  if (!lines.length) return <p className="px-4 pb-3 text-small text-ink-faint">No output yet.</p>;
  return (
    <ScrollArea
      label="Output"
      className="h-44 bg-sunken"
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        follows.current = scrollHeight - scrollTop - clientHeight < 24;
      }}
    >
      <pre ref={end} className="px-4 py-2 font-mono text-small whitespace-pre-wrap [overflow-wrap:anywhere]">
        {lines.map(({ line }) => line).join("\n")}
      </pre>
    </ScrollArea>
  );
}
