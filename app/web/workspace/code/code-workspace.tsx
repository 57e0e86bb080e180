/*
 * Shows the code of an app as a file list beside a view of the open file, which is an image
 * preview, a diff or a plain editor. `CodeWorkspace` handles loading and failure, and mounts
 * `OpenCode` for the other phases. `OpenCode` compares the accepted files with those of the
 * streamed version or the draft, and the result supplies both the list's names and their statuses.
 * Actions from the list go through `operations` to the editable version, and if they succeed,
 * `pick` moves the open file along with them.
 */
import { useMemo, useRef, useState, useSyncExternalStore } from "react";
import { fileKindOf } from "../../files/file-kinds.ts";
import { lazyComponent } from "../../foundation/lazy-component.tsx";
import { Button, Download, EmptyState, Files, IconButton, Notice, TriangleAlert } from "../../ui/index.ts";
import { CodeFileList, type CodeFileListHandle } from "./code-file-list.tsx";
import { DiffControls } from "./diff-controls.tsx";
import { useDiffLayout } from "./diff-layout.ts";
import type { DiffModel } from "./diff-model.ts";
import { downloadFile, fileOperations } from "./file-operations.ts";
import { FileChanges, filesIn, readImageUrl } from "./files.ts";
import type { SharedCode } from "./shared-code.ts";
import { useOpenFile } from "./use-open-file.ts";

/**
 * The import sits inside a function, so the module is fetched when it is first needed and not
 * together with the workspace. The same goes for the next two.
 */
const CodeFileEditor = lazyComponent(() => import("./code-file-editor.tsx").then((module) => module.CodeFileEditor));
const ImagePreview = lazyComponent(() => import("../../files/file-preview.tsx").then((module) => module.ImagePreview));
const DiffView = lazyComponent(() => import("./diff-view.tsx").then((module) => module.DiffView));

type Props = {
  code: SharedCode;
  /** Name of the Yjs map that contains the app's files. */
  filesRoot: string;
  /** The file of this app that the agent is writing. */
  streamingActiveFile: string | null;
  isAgentActive: boolean;
  isVisible: boolean;
};

/** Code of an app: the accepted version, or the version of the chosen chat. Edits are shared with collaborators immediately. */
export function CodeWorkspace(props: Props) {
  const { code } = props;
  // Subscribes separately from `OpenCode`, whose hooks don't run until the code is there. Going
  // back to "loading" unmounts `OpenCode` and drops its local state.
  const { phase } = useSyncExternalStore(code.subscribe, code.get);
  if (phase === "loading") return <p className="flex h-full items-center justify-center text-ink-soft">Loading code files...</p>;
  if (phase === "failed") {
    return (
      <EmptyState
        className="h-full"
        icon={<TriangleAlert />}
        title="The code couldn’t be loaded"
        description="Nothing of it is lost."
        actionLabel="Try again"
        onAction={code.retry}
      />
    );
  }
  return <OpenCode {...props} />;
}

function OpenCode({ code, filesRoot, streamingActiveFile, isAgentActive, isVisible }: Props) {
  const { chatId, draft, streaming, connectionIssue, endsWithPage, refusal } = useSyncExternalStore(code.subscribe, code.get);
  // The streamed version takes precedence over the draft. If both are null, the accepted version
  // is shown by itself, without a diff.
  const shown = streaming ?? draft;
  const isDiffMode = shown !== null;
  const editLocked = streaming !== null;
  const base = filesIn(code.base, filesRoot);
  const branch = shown && filesIn(shown, filesRoot);
  // Where edits go: to the draft, or directly to the accepted version if there is none. This can
  // differ from `branch`, which is the streamed version while there is one.
  const edited = draft ? filesIn(draft, filesRoot) : base;

  // Relies on `base` and `branch` keeping their identity between renders. A new object each time
  // would create and subscribe a new comparison on every render.
  const changes = useMemo(() => new FileChanges(base, branch), [base, branch]);
  const { names, fileChangeStatuses: statuses } = useSyncExternalStore(changes.subscribe, changes.get);
  const { openFile, isGone, pick } = useOpenFile({ filesRoot, names, chatId, isAgentActive, streamingActiveFile });
  // Shared text of the open file in the editable version. It is null if no file is open or that
  // version doesn't have it.
  const text = (openFile !== null && edited.get(openFile)) || null;
  // The text seen in the previous render, kept to notice when the open file's text is replaced or
  // disappears.
  const [opened, setOpened] = useState(text);
  const [remover, setRemover] = useState<string>();
  // Updates state during rendering, so React renders again before it shows anything. `opened` then
  // equals `text`, which ends the repetition.
  if (text !== opened) {
    setOpened(text);
    // `opened` still holds the previous text here, because the setter above takes effect in the
    // next render.
    setRemover(code.enderOf(opened));
    // Follows the open file if a collaborator renames it.
    const renamed = opened && code.renamedTo(opened, edited);
    if (renamed) pick(renamed);
  }
  const layout = useDiffLayout();
  // Reported by `DiffView` and displayed by `DiffControls` in the header.
  const [model, setModel] = useState<DiffModel | null>(null);
  const list = useRef<CodeFileListHandle>(null);
  // Name of the file last created here, which the editors receive as `isNew`.
  const [made, setMade] = useState<string | null>(null);
  const operations = useMemo(() => fileOperations(code, edited), [code, edited]);
  // Falls back to the accepted version, so that an image missing from the shown version can still
  // be viewed.
  const content =
    openFile !== null && fileKindOf(openFile) === "image" && (branch?.get(openFile) ?? base.get(openFile))?.toString();
  // A file with an image name whose content can't be read as an image is opened as text.
  const image = content && readImageUrl(content) ? content : null;
  // Takes the version on screen: during streaming this is the streamed text, not the draft.
  const download = (name: string) => downloadFile(name, (branch ?? base).get(name)?.toString());
  // Hiding removes the list and the editors but not this component, so the hooks above keep the
  // open file and the subscriptions. They must all stay before this return.
  if (!isVisible) return <div className="h-full" />;

  // Serves both the dialog, which passes no content, and `putBack`, which restores a file with its
  // content. The result tells the dialog whether it may close.
  const create = (name: string, content?: string) => {
    const created = operations.create(name, content);
    if (created) {
      pick(name);
      setMade(name);
    }
    return created;
  };
  // Creates the open file again under its name. It is undefined while editing is locked or no file
  // is open.
  const putBack = editLocked || openFile === null ? undefined : (content: string) => void create(openFile, content);
  return (
    <div className="@container flex h-full flex-col">
      {connectionIssue && (
        <p role="status" className="flex flex-none items-center gap-2 bg-warn-tint px-4 py-2 text-warn">
          <TriangleAlert className="size-4 flex-none" />
          Connection issue - changes will be saved when connection is restored
          {endsWithPage && ". They are too large to be kept without this page: leave it open."}
        </p>
      )}
      {refusal && (
        <Notice
          tone="bad"
          className="m-2 flex-none"
          title="Your last changes aren’t saved"
          action={
            <Button size="small" onClick={code.retryRefused}>
              Try again
            </Button>
          }
        >
          {refusal}
        </Notice>
      )}
      <div className="flex min-h-0 flex-1">
        <CodeFileList
          ref={list}
          names={names}
          fileChangeStatuses={statuses}
          activeFile={openFile}
          streamingActiveFile={streamingActiveFile}
          editLocked={editLocked}
          onFileSelect={(name) => {
            // Once the user chooses a file, the one created before no longer counts as new.
            setMade(null);
            pick(name);
          }}
          onFileCreate={create}
          onFileDelete={(name) => {
            // If the open file was removed, the first remaining name is opened, or none if the app
            // has no files left. The order is by character code, so "Z.ts" comes before "a.ts".
            if (operations.remove(name) && name === openFile) pick([...edited.keys()].sort()[0] ?? null);
          }}
          onFileRename={(old, next) => {
            // The open file is tracked by name, so it has to follow the rename. The result decides
            // whether the list closes its text field.
            const renamed = operations.rename(old, next);
            if (renamed && old === openFile) pick(next);
            return renamed;
          }}
          onFileDownload={download}
        />
        <div className="flex min-w-0 flex-1 flex-col">
          {openFile !== null && (
            <header className="flex h-11 flex-none items-center gap-1 border-b border-line pr-2 pl-4">
              <h3 className="min-w-0 flex-1 truncate text-ink-soft">
                <span className="@max-[560px]:sr-only">
                  {image ? "Viewing" : editLocked ? "Reviewing changes in" : isDiffMode ? "Editing changes in" : "Editing"}
                </span>{" "}
                <span className="font-mono font-medium text-ink">{openFile}</span>
              </h3>
              {isDiffMode && !image && <DiffControls model={model} layout={layout} />}
              <IconButton
                label="Download file"
                aria-label={`Download ${openFile}`}
                size="small"
                disabled={isGone}
                onClick={() => download(openFile)}
              >
                <Download />
              </IconButton>
            </header>
          )}
          <div ref={layout.measure} className="min-h-0 flex-1">
            {openFile === null ? (
              <EmptyState
                className="h-full"
                title="No files yet"
                icon={<Files />}
                description="Keep building with the agent in chat and files will appear here as it works, or create one yourself."
              >
                <Button variant="primary" disabled={editLocked} onClick={() => list.current?.openCreateModal()}>
                  New file
                </Button>
              </EmptyState>
            ) : image ? (
              <ImagePreview source={image} path={openFile} />
            ) : branch ? (
              <DiffView
                filename={openFile}
                originalYText={base.get(openFile) ?? null}
                modifiedYText={branch.get(openFile) ?? null}
                readOnly={editLocked}
                isNew={made === openFile}
                split={layout.split}
                remover={remover}
                onPutBack={putBack}
                onModel={setModel}
              />
            ) : (
              <CodeFileEditor
                filename={openFile}
                ytext={base.get(openFile) ?? null}
                readOnly={false}
                isNew={made === openFile}
                remover={remover}
                onPutBack={putBack}
              />
            )}
          </div>
        </div>
      </div>
    </div>
  );
}
