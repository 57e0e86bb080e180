import type { Extension } from "@codemirror/state";
import { useLayoutEffect, useRef, useState } from "react";
import type * as Y from "yjs";
import { Button, focusNext, Notice } from "../../ui/index.ts";
import { createSharedEditor, type SharedEditor } from "./shared-editor.ts";

type Props = {
  filename: string;
  /** Null if the file was deleted. Its last text stays visible. */
  ytext: Y.Text | null;
  /** The file is deleted by the shown changes, so nothing is displayed. */
  isDeleted?: boolean;
  readOnly: boolean;
  /** The person has just created this file, so the editor gets the focus. */
  isNew?: boolean;
  /** Name of the person who deleted the file, if known. */
  remover?: string;
  /** Restores the deleted file, also when the person types in it. Undefined if that isn't possible. */
  onPutBack?: (content: string) => void;
  evenLines?: boolean;
  /** Must have a stable identity. */
  extensions?: Extension;
  onEditor?: (editor: SharedEditor | null) => void;
};

/** Collaborative editor for one file. */
export function CodeFileEditor(props: Props) {
  const {
    filename,
    ytext,
    isDeleted = false,
    readOnly,
    isNew = false,
    remover,
    onPutBack,
    evenLines,
    extensions,
    onEditor,
  } = props;
  const place = useRef<HTMLDivElement>(null);
  const latest = useRef(onPutBack);
  latest.current = onPutBack;
  const [editor, setEditor] = useState<SharedEditor | null>(null);
  useLayoutEffect(() => {
    const made = createSharedEditor({ parent: place.current!, evenLines, extensions });
    setEditor(made);
    return () => made.close();
  }, [evenLines, extensions]);
  useLayoutEffect(() => {
    if (isDeleted && !ytext) editor?.showNothing(filename);
    else if (ytext || !latest.current) editor?.show({ text: ytext, filename }, readOnly);
    else editor?.showEnded(filename, (content) => latest.current?.(content));
  }, [editor, ytext, filename, isDeleted, readOnly]);
  useLayoutEffect(() => {
    if (isNew && editor) focusNext(editor.view.contentDOM);
  }, [editor, isNew, filename]);
  useLayoutEffect(() => {
    onEditor?.(editor);
    return () => onEditor?.(null);
  }, [editor, onEditor]);
  return (
    <div className="flex h-full min-h-0 min-w-0 flex-col">
      {!ytext && !isDeleted && (
        <Notice
          tone="warn"
          className="m-3 flex-none"
          action={
            onPutBack && (
              <Button size="small" onClick={() => editor && onPutBack(editor.content())}>
                Put it back
              </Button>
            )
          }
        >
          {remover ? `${remover} removed ${filename}.` : `${filename} was removed.`} This is its last text.
        </Notice>
      )}
      <div ref={place} className="min-h-0 flex-1" />
    </div>
  );
}
