/** Tabs of the open files, messages about conflicts, and the selected file. */
import { useEffect, useId, useRef, useState } from "react";
import { baseName } from "../engine/paths.ts";
import { Button, focusIfLost, IconButton, Notice, TabListRole, X } from "../ui/index.ts";
import { CodeEditorPane } from "./code-editor.tsx";
import type { EditorMemory } from "./code-mirror.ts";
import { fileKindOf, isDocument, isRenderedFileKind } from "./file-kinds.ts";
import { ExternalFileNotice, LocalFilePreview } from "./file-preview.tsx";
import { UnsavedMark } from "./file-tree.tsx";
import type { FilesBridge } from "./files-bridge.ts";
import { OpenFileButton } from "./open-file-button.tsx";
import { isDirty, type OpenFileState } from "./open-files.ts";
import type { OpenFilesView } from "./use-open-files.ts";

type Props = {
  view: OpenFilesView;
  files: FilesBridge | null;
  folder: string;
  /** A change reloads the displayed file. */
  refreshKey: unknown;
  /** Opens the preview of the folder's app. */
  onShowApp?: () => void;
};

/**
 * Shows one thing at a time: a file from `view.outside` if there is one, or else the active tab.
 * The state of the files belongs to `view`; this component keeps only the editor memory and the
 * elements needed for moving the focus.
 */
export function OpenFileArea({ view, files, folder, refreshKey, onShowApp }: Props) {
  // Kept here because the editor is mounted anew for each path and would lose its memory on a
  // change of tab.
  const memory = useRef<EditorMemory>(new Map());
  const active = view.files.find(({ path }) => path === view.active);
  const isRendered = active !== undefined && isRenderedFileKind(fileKindOf(active.path));
  const shown = view.outside ?? active;
  const isTableOutside = view.outside?.kind === "table";
  // A single saved file without problems needs no bar. Its first edit makes it dirty, and the bar
  // appears with the Save button. A table from `outside` needs the bar for its open button.
  const needsBar =
    isTableOutside ||
    view.files.length > 1 ||
    (active && (isDirty(active) || active.status !== "ok" || active.saving || isRendered));

  const area = useRef<HTMLDivElement>(null);
  const text = useRef<HTMLDivElement>(null);
  // The target is given as a function because the next selected tab is known only after the closed
  // one is gone. If the bar has disappeared too, the text area takes the focus.
  const focusNextFile = () =>
    focusIfLost(() => area.current?.querySelector<HTMLElement>("[role=tab][aria-selected=true]") ?? text.current);

  /** Moves the focus to the text after the clicked button has disappeared. */
  const thenWrite = (settled: Promise<void>) =>
    void settled.then(() => focusIfLost(() => text.current?.querySelector<HTMLElement>(".cm-content") ?? text.current));

  // The order of the checks decides what wins: a missing bridge, then an error, then a file from
  // `outside`, and the active file last. The tabs stay in place meanwhile.
  function content() {
    const { outside } = view;
    if (!files) return <p className="p-4 text-ink-soft">Files open in the desktop app.</p>;
    if (view.error) return <p className="p-4 text-bad">{view.error}</p>;
    // With a `reason` the file gets a notice in place of a preview.
    if (outside?.reason) return <ExternalFileNotice files={files} folder={folder} {...outside} />;
    if (outside) return <LocalFilePreview files={files} folder={folder} refreshKey={refreshKey} {...outside} />;
    if (!active) return <p className="grid h-full place-content-center p-4 text-ink-soft">Choose a file to see it here.</p>;
    const { path, draft } = active;
    // The preview gets the draft, so it also shows edits that are not saved yet. Choosing the
    // source switches only this path to the editor.
    if (isRendered && !view.asSource.has(path))
      return (
        <LocalFilePreview files={files} folder={folder} path={path} kind={fileKindOf(path)} text={draft} onShowApp={onShowApp} />
      );
    // The key gives each path its own editor, so text typed in one file can't be reported under
    // the path of another.
    return (
      <CodeEditorPane
        key={path}
        path={path}
        value={draft}
        memory={memory.current}
        onChange={(text) => view.edit(path, text)}
        onSave={() => void view.save(path)}
        reveal={view.reveal}
        onRevealed={view.revealed}
      />
    );
  }
  // Save is offered for a file that is gone even without edits, so that it can be written again.
  // It is left out while a file is outdated, because the notice then asks which version to keep.
  // No tab is marked as selected while a file from `outside` is displayed.
  return (
    <div ref={area} className="flex min-h-0 min-w-0 flex-1 flex-col">
      {needsBar && (
        <div className="flex flex-none items-center gap-1 border-b border-line px-1.5 py-1">
          <div className="ui-tabs min-w-0 flex-1">
            <TabListRole label="Open files" />
            {view.files.map((file) => (
              <FileTab
                key={file.path}
                file={file}
                view={view}
                selected={file === active && !view.outside}
                onClosed={focusNextFile}
              />
            ))}
          </div>
          {active && isRendered && !view.outside && (
            <Button size="small" variant="quiet" onClick={() => view.showSource(active.path, !view.asSource.has(active.path))}>
              {view.asSource.has(active.path) ? "Preview" : "Edit source"}
            </Button>
          )}
          {shown && isDocument(shown.path) && (isTableOutside || !view.outside) && (
            <OpenFileButton folder={folder} path={shown.path} />
          )}
          {active && active.status !== "outdated" && (isDirty(active) || active.status === "gone") && (
            <Button size="small" disabled={active.saving} onClick={() => thenWrite(view.save(active.path))}>
              {active.saving ? "Saving…" : "Save"}
            </Button>
          )}
        </div>
      )}
      {active?.message && active.status !== "ok" && (
        <Notice tone={active.status === "failed" ? "bad" : "warn"} className="m-2 flex-none">
          {active.message}
          {active.status === "outdated" && (
            <span className="mt-2 flex flex-wrap gap-2">
              <Button size="small" onClick={() => thenWrite(view.resolve(active.path, false))}>
                Load the version on disk
              </Button>
              <Button size="small" onClick={() => thenWrite(view.resolve(active.path, true))}>
                Keep my edits
              </Button>
            </span>
          )}
        </Notice>
      )}
      {/* Disabled while another file is loading: clicks are meant for that file. */}
      <div ref={text} tabIndex={-1} inert={view.opening} className="min-h-0 flex-1 overflow-auto -outline-offset-2">
        {content()}
      </div>
    </div>
  );
}

/** Tab of an open file. The selected tab, and a tab that asks for confirmation, are scrolled into view. */
function FileTab(props: { file: OpenFileState; view: OpenFilesView; selected: boolean; onClosed: () => void }) {
  const { file, view, selected, onClosed } = props;
  const [asking, setAsking] = useState(false);
  const place = useRef<HTMLSpanElement>(null);
  const id = useId();
  const { path } = file;
  const name = baseName(path);
  const dirty = isDirty(file);
  // Tied to `dirty` so that the question disappears by itself if the file is saved while it is
  // being asked.
  const isQuestion = asking && dirty;
  // `dirty` is a dependency because the Save button appears next to the tabs and reduces their width.
  useEffect(() => {
    // "nearest" scrolls only as far as needed and leaves a tab that is fully visible where it is.
    if (selected || isQuestion) place.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [selected, isQuestion, dirty]);
  /** Replaces the tab's buttons with the question, or back, and moves the focus to the last button: "Keep" or the close button. */
  function ask(asks: boolean) {
    setAsking(asks);
    // The buttons are replaced only when the new state renders, so the target is looked up by a
    // function and not here.
    focusIfLost(() => place.current?.querySelector<HTMLElement>("button:last-of-type"));
  }
  function close() {
    // Closing comes first, because the focus then moves to whichever tab is selected afterwards.
    view.close(path);
    onClosed();
  }
  // The only way to close a file with unsaved edits: the first button drops them and the second
  // brings the tab back.
  if (isQuestion) {
    return (
      <span ref={place} className="flex flex-none items-center gap-1">
        <Button size="small" variant="danger" onClick={close}>
          Discard changes?
        </Button>
        <Button size="small" variant="quiet" onClick={() => ask(false)}>
          Keep
        </Button>
      </span>
    );
  }
  // The close button stands beside the tab's button because buttons can't be nested. It closes a
  // saved file at once and asks first if there are unsaved edits.
  return (
    <span ref={place} className="flex flex-none items-center">
      <button
        type="button"
        role="tab"
        id={id}
        aria-selected={selected}
        data-state={selected ? "active" : "inactive"}
        className="ui-tab px-2!"
        title={path}
        onClick={() => view.select(path)}
      >
        <span className="max-w-40 truncate">{name}</span>
        {dirty && <UnsavedMark />}
      </button>
      <IconButton label="Close" aria-label={`Close ${name}`} size="small" onClick={() => (dirty ? ask(true) : close())}>
        <X className="size-3.5" />
      </IconButton>
    </span>
  );
}
