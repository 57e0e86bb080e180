/*
 * Renders the side bar that lists an app's files and lets the user open, create, rename, delete
 * and download them. The files themselves belong to the parent: an action goes out through a
 * callback, and the list keeps just the state of its own dialogs and of the row being renamed.
 * Creating and renaming report back with a boolean, so that a refused name leaves the dialog or
 * field open for another try. Choosing Rename in a row's menu swaps that row for a text field,
 * whose result comes back through `onRenamed` to `rename`, which checks it against the other
 * names.
 */
import { type Ref, useImperativeHandle, useRef, useState } from "react";
import {
  addToast,
  Button,
  ConfirmDialog,
  Dialog,
  Download,
  Ellipsis,
  focusIfLost,
  IconButton,
  Menu,
  MenuItem,
  Pencil,
  Plus,
  TextInput,
  Tooltip,
  Trash2,
} from "../../ui/index.ts";
import type { FileChangeStatus, FileList } from "./files.ts";

const TAKEN = "A file with this name already exists";
const showError = (title: string) => addToast({ title, variant: "error" });

/** File names are paths, so disable spell checking and autocorrection. */
const AS_TYPED = { spellCheck: false, autoCapitalize: "none", autoCorrect: "off" } as const;

type FileControls = {
  onFileSelect: (name: string) => void;
  /** Returns whether it succeeded, like `onFileRename`. */
  onFileCreate: (name: string) => boolean;
  onFileDelete: (name: string) => void;
  onFileRename: (old: string, next: string) => boolean;
  onFileDownload: (name: string) => void;
};
type Props = FileList &
  FileControls & {
    activeFile: string | null;
    /** The file that the agent is writing. */
    streamingActiveFile: string | null;
    /**
     * Disables the button for a new file and hides Rename and Delete. Opening and downloading
     * files stay possible.
     */
    editLocked: boolean;
    ref?: Ref<CodeFileListHandle>;
  };
export type CodeFileListHandle = { openCreateModal: () => void };

/** The files of an app, with their actions. */
export function CodeFileList({
  names,
  fileChangeStatuses: statuses,
  activeFile,
  streamingActiveFile,
  editLocked,
  ref,
  ...controls
}: Props) {
  const [creating, setCreating] = useState(false);
  // Name of the row that is shown as a text field, or null. A single name, so at most one row is
  // being renamed.
  const [renaming, setRenaming] = useState<string | null>(null);
  // Name that waits for confirmation. The dialog is open as long as this isn't null.
  const [deleting, setDeleting] = useState<string | null>(null);
  useImperativeHandle(ref, () => ({ openCreateModal: () => setCreating(true) }), []);

  const rows = useRef<HTMLUListElement>(null);

  /** Null keeps the name. */
  function rename(old: string, typed: string | null) {
    // Null and blank input both fall back to the old name, so they end renaming without calling
    // the parent. For example, " b.ts " becomes "b.ts", and "  " becomes `old`.
    const next = typed?.trim() || old;
    if (next !== old) {
      // Returning here or on the next line skips `setRenaming(null)`, so the field stays open with
      // what was typed.
      if (names.includes(next)) return showError(TAKEN);
      if (!controls.onFileRename(old, next)) return;
    }
    setRenaming(null);
    // The field that had the focus disappears with the state change above. The button of the
    // renamed file is found by its `title`, which `CodeFileRow` sets to the file name, so the two
    // must stay in step.
    focusIfLost(() => [...rows.current!.querySelectorAll("button")].find(({ title }) => title === next));
  }
  return (
    <nav
      aria-label="Files"
      className="flex w-61 flex-none flex-col border-r border-line bg-ground @max-[640px]:w-40 @max-[420px]:w-32"
    >
      <header className="flex h-11 flex-none items-center justify-between pr-2 pl-4.5">
        <h2 className="text-small text-ink-soft">Files</h2>
        <IconButton label="New file" size="small" disabled={editLocked} onClick={() => setCreating(true)}>
          <Plus />
        </IconButton>
      </header>
      <ul ref={rows} className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {names.map((name) => (
          <li key={name}>
            <CodeFileRow
              name={name}
              status={statuses?.get(name) ?? null}
              isOpen={name === activeFile}
              isStreaming={name === streamingActiveFile}
              isRenaming={name === renaming}
              editLocked={editLocked}
              onSelect={() => controls.onFileSelect(name)}
              onDownload={() => controls.onFileDownload(name)}
              onRename={() => setRenaming(name)}
              onRenamed={(next) => rename(name, next)}
              onDelete={() => (names.length > 1 ? setDeleting(name) : showError("Cannot delete the last remaining file"))}
            />
          </li>
        ))}
      </ul>
      {creating && (
        <NewFileDialog
          names={names}
          onClose={() => setCreating(false)}
          onCreate={(name) => controls.onFileCreate(name) && setCreating(false)}
        />
      )}
      <ConfirmDialog
        open={deleting !== null}
        onOpenChange={(open) => !open && setDeleting(null)}
        title="Delete file?"
        description={
          <>
            This removes <code className="font-mono text-ink">{deleting}</code> from the app. You can't undo this.
          </>
        }
        confirmLabel="Delete"
        danger
        onConfirm={() => deleting !== null && controls.onFileDelete(deleting)}
      />
    </nav>
  );
}

/**
 * "unchanged" has no entry: such a row gets no coloured dot and no spoken status, just fainter
 * text.
 */
const DOTS: Partial<Record<FileChangeStatus, string>> = { added: "bg-good", deleted: "bg-bad", modified: "bg-warn" };

type RowProps = {
  name: string;
  /** Null if there is nothing to compare with. */
  status: FileChangeStatus | null;
  isOpen: boolean;
  isStreaming: boolean;
  isRenaming: boolean;
  editLocked: boolean;
  onSelect: () => void;
  onDownload: () => void;
  onRename: () => void;
  onRenamed: (next: string | null) => void;
  onDelete: () => void;
};

function CodeFileRow({ name, status, isOpen, isStreaming, isRenaming, editLocked, ...controls }: RowProps) {
  // True from choosing Rename until the menu has closed. It is a ref because nothing on screen
  // depends on it, and it must stay above the early return so that the hooks run in the same order
  // in both cases.
  const chosen = useRef(false);
  if (isRenaming) return <RenameFile name={name} onRenamed={controls.onRenamed} />;
  const dot = status && DOTS[status];
  return (
    <div
      className="group relative flex items-center rounded-control hover:bg-tint/65 has-aria-[current=true]:bg-tint"
      data-status={status ?? undefined}
    >
      <button
        type="button"
        aria-current={isOpen || undefined}
        title={name}
        className={`flex h-8.25 min-w-0 flex-1 items-center gap-2 rounded-control pr-2 pl-2 text-left outline-offset-[-2px] ${status === "unchanged" ? "text-ink-faint" : ""}`}
        onClick={controls.onSelect}
      >
        <span className={`size-1.5 flex-none rounded-pill ${dot ?? ""}`} aria-hidden="true" />
        <span className="truncate">{name}</span>
        {dot && <span className="sr-only">, {status}</span>}
      </button>
      {isStreaming && (
        <Tooltip label="Agent is editing this file">
          <span
            role="img"
            aria-label={`${name} is being edited`}
            className="mx-2 size-2 flex-none rounded-pill bg-good ring-4 ring-good-tint group-focus-within:hidden group-hover:hidden"
          />
        </Tooltip>
      )}
      {status !== "deleted" && (
        <Menu
          align="end"
          // The rename field that replaces the row has the focus.
          onCloseAutoFocus={(event) => {
            // Stops the menu from moving the focus back to its button, which would take it from
            // the rename field.
            if (chosen.current) event.preventDefault();
            // Reset for the next time: closing the menu after Download or with Escape should
            // return the focus as usual.
            chosen.current = false;
          }}
          trigger={
            <IconButton
              label={`Actions for ${name}`}
              size="small"
              className="absolute right-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
            >
              <Ellipsis />
            </IconButton>
          }
        >
          <MenuItem icon={<Download />} onSelect={controls.onDownload}>
            Download
          </MenuItem>
          {!editLocked && (
            <>
              <MenuItem
                icon={<Pencil />}
                onSelect={() => {
                  // Set before the row is replaced, so that the handler for closing already sees
                  // it.
                  chosen.current = true;
                  controls.onRename();
                }}
              >
                Rename
              </MenuItem>
              <MenuItem icon={<Trash2 />} danger onSelect={controls.onDelete}>
                Delete
              </MenuItem>
            </>
          )}
        </Menu>
      )}
    </div>
  );
}

function RenameFile({ name, onRenamed }: Pick<RowProps, "name" | "onRenamed">) {
  // Set once Escape has cancelled, so that a blur while the field is removed doesn't submit the
  // discarded text.
  const over = useRef(false);
  return (
    <TextInput
      {...AS_TYPED}
      aria-label={`Rename ${name}`}
      defaultValue={name}
      className="font-mono"
      ref={(field) => {
        if (!field || over.current) return;
        // Waits until the menu has closed, because closing it moves the focus.
        const timer = setTimeout(() => {
          // Selects the name without its extension: "app.test.ts" has its last dot at 8, so
          // "app.test" is selected. With no dot (-1) or just a leading one (0), as in ".env", the
          // whole name is selected.
          const dot = name.lastIndexOf(".");
          field.focus();
          field.setSelectionRange(0, dot > 0 ? dot : name.length);
        });
        // Cancels the pending focus if the field goes away before the timer fires.
        return () => clearTimeout(timer);
      }}
      onKeyDown={(event) => {
        if (event.key === "Enter") onRenamed(event.currentTarget.value);
        if (event.key !== "Escape") return;
        // Must come before `onRenamed`, which removes the field and can thereby cause a blur.
        over.current = true;
        onRenamed(null);
      }}
      onBlur={(event) => {
        // Leaving the field submits its text, just as Enter does.
        if (!over.current) onRenamed(event.currentTarget.value);
      }}
    />
  );
}

type NewFileProps = { names: readonly string[]; onClose: () => void; onCreate: (name: string) => void };
function NewFileDialog({ names, onClose, onCreate }: NewFileProps) {
  const [typed, setTyped] = useState("");
  const name = typed.trim();
  // Enter calls this too, even while the button is disabled, so a blank name has to be checked
  // here again. The dialog stays open after an error, and the parent closes it once `onFileCreate`
  // returns true.
  function create() {
    if (!name) showError("Filename cannot be empty");
    else if (names.includes(name)) showError(TAKEN);
    else onCreate(name);
  }
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title="New file"
      description="Create a new file in this app."
      size="small"
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button variant="primary" disabled={!name} onClick={create}>
            Create file
          </Button>
        </>
      }
    >
      <TextInput
        {...AS_TYPED}
        autoFocus
        aria-label="Filename"
        placeholder="filename.ts"
        className="font-mono"
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => event.key === "Enter" && create()}
      />
    </Dialog>
  );
}
