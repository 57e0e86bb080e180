/*
 * Renders the workspace's apps as a column that is either wide with titles or narrow with icons.
 * The parent owns the width state and the app data, and the rail passes selections and new names
 * up to it. Its own state is which row is being renamed; that row is replaced by a small form. In
 * the narrow form, labels and pills shrink to dots and small icons, and the tooltip carries the
 * words.
 */
import { useState } from "react";
import type { Workpiece } from "../../../../server-api/index.ts";
import { ArrowLeft, ArrowRight, Check, IconButton, Pencil, Pill, TextInput, Tooltip, X, Zap } from "../../ui/index.ts";
import { AppIcon } from "./app-icon.tsx";

type Props = {
  apps: readonly Workpiece[];
  /** The app whose file the agent is writing. */
  agentEditingId: number | null;
  /** Apps with an enabled hook. */
  hookedBrimloIds: ReadonlySet<number>;
  expanded: boolean;
  onExpandedChange: (expanded: boolean) => void;
  onSelect: (id: number) => void;
  onRename: (id: number, title: string) => void;
};

/** List of the workspace's apps beside the chat, while no app is open. */
export function OutputsRail({
  apps,
  agentEditingId: editedId,
  hookedBrimloIds: hooked,
  expanded,
  onExpandedChange,
  onSelect,
  onRename,
}: Props) {
  // Id of the app being renamed. A single value means that starting on another row closes the
  // first form and drops its text.
  const [renaming, setRenaming] = useState<number | null>(null);
  const toggle = expanded ? "Collapse outputs" : "Expand outputs";
  return (
    <aside
      aria-label="Outputs"
      className="flex h-full flex-none flex-col overflow-hidden transition-[width] duration-200 ease-out motion-reduce:transition-none"
      style={{ width: expanded ? 220 : 48 }}
    >
      <Tooltip label={toggle}>
        <button
          type="button"
          aria-label={toggle}
          aria-expanded={expanded}
          className={`flex h-12 flex-none items-center text-ink-soft ${expanded ? "justify-between pr-3 pl-4" : "justify-center"}`}
          onClick={() => {
            // Ends renaming in both directions, since the text field has no room in a rail 48
            // pixels wide.
            setRenaming(null);
            onExpandedChange(!expanded);
          }}
        >
          {expanded && "Outputs"}
          {expanded ? <ArrowRight /> : <ArrowLeft />}
        </button>
      </Tooltip>
      <ul className="grid min-h-0 grid-cols-1 content-start gap-0.5 overflow-y-auto px-1.5">
        {apps.map((app) => (
          <li key={app.id}>
            {renaming === app.id ? (
              <RenameApp title={app.title} onClose={() => setRenaming(null)} onRename={(title) => onRename(app.id, title)} />
            ) : (
              <AppRow
                app={app}
                expanded={expanded}
                edited={app.id === editedId}
                hooked={hooked.has(app.id)}
                onSelect={() => onSelect(app.id)}
                onRename={() => setRenaming(app.id)}
              />
            )}
          </li>
        ))}
      </ul>
    </aside>
  );
}

/**
 * `edited` marks the app whose file the agent is writing, shown as a pulsing dot. `onRename` only
 * opens the form; the new name is sent from there.
 */
type RowProps = {
  app: Workpiece;
  expanded: boolean;
  edited: boolean;
  hooked: boolean;
  onSelect: () => void;
  onRename: () => void;
};
function AppRow({ app, expanded, edited, hooked, onSelect, onRename }: RowProps) {
  const draft = app.chatId !== undefined;
  // Serves as both tooltip and accessible name. A collapsed draft with hooks reads "Orders (Draft)
  // · Hooks enabled". When expanded, "(Draft)" is left out because the row shows a pill.
  const about = `${app.title}${draft && !expanded ? " (Draft)" : ""}${hooked ? " · Hooks enabled" : ""}`;
  // The rename button is a sibling laid over the row, because a button can't contain another one.
  // It is made transparent rather than removed, so the keyboard can still reach it, and focus
  // makes it visible.
  return (
    <div className="group relative flex items-center">
      <Tooltip label={about} side="left">
        <button
          type="button"
          aria-label={about}
          className={`flex items-center gap-2.5 rounded-control hover:bg-tint ${expanded ? "h-8 w-full min-w-0 px-2.5" : "size-9 justify-center"}`}
          onClick={onSelect}
        >
          <AppIcon app={app} className={expanded ? "" : "size-5"} />
          {expanded && <span className="min-w-0 flex-1 truncate text-left">{app.title}</span>}
          {edited && (
            <span className={`size-1.5 animate-pulse rounded-full bg-live ${expanded ? "" : "absolute top-1 right-1"}`} />
          )}
          {draft &&
            (expanded ? (
              <Pill tone="outline">Draft</Pill>
            ) : (
              <span className="absolute right-1 bottom-1 size-1.5 rounded-full bg-ink-faint" />
            ))}
          {hooked && (
            <Zap
              aria-hidden="false"
              role="img"
              aria-label="Hooks enabled"
              className={expanded ? "size-3.5 text-ink-faint" : "absolute bottom-1 left-1 size-2.5"}
            />
          )}
        </button>
      </Tooltip>
      {expanded && (
        <IconButton
          label={`Rename ${app.title}`}
          size="small"
          className="absolute right-1 bg-tint opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={onRename}
        >
          <Pencil />
        </IconButton>
      )}
    </div>
  );
}

function RenameApp({ title, onRename, onClose }: { title: string; onRename: (title: string) => void; onClose: () => void }) {
  // Starts as a copy of the title. If the title changes elsewhere during editing, the typed text
  // stays.
  const [value, setValue] = useState(title);
  return (
    <form
      className="flex items-center gap-0.5"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Spaces around the name are dropped. A blank name doesn't get here, because the disabled
        // save button blocks submission by Enter. An unchanged name is still passed on.
        onRename(value.trim());
        // Closes without waiting for the result, so the row shows the old title until the parent
        // supplies the new one.
        onClose();
      }}
      onKeyDown={({ key }) => {
        // Enter doesn't submit a form with a disabled button.
        if (key === "Escape" || (key === "Enter" && !value.trim())) onClose();
      }}
    >
      <TextInput
        aria-label="App name"
        autoFocus
        value={value}
        className="min-w-0"
        onChange={(event) => setValue(event.target.value)}
      />
      <IconButton label="Save app name" size="small" type="submit" disabled={!value.trim()}>
        <Check />
      </IconButton>
      <IconButton label="Cancel rename" size="small" onClick={onClose}>
        <X />
      </IconButton>
    </form>
  );
}
