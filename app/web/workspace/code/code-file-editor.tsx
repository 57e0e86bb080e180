import type { Extension } from "@codemirror/state";
import { useLayoutEffect, useRef, useState } from "react";
import type * as Y from "yjs";
import { Button, focusNext, Notice } from "../../ui/index.ts";
import { createSharedEditor, type SharedEditor } from "./shared-editor.ts";

type Props = {
  filename: string;
  /** Null when the file is gone: its last text stays in sight. */
  ytext: Y.Text | null;
  /** It is gone because of the changes that are shown: there is nothing to see of it. */
  isDeleted?: boolean;
  readOnly: boolean;
  /** The person has just made this file, to write in it. */
  isNew?: boolean;
  /** Who removed a file that is gone, where that is known. */
  remover?: string;
  /** Puts a file back that is gone, as writing on in it does; absent where that can't be done. */
  onPutBack?: (content: string) => void;
  evenLines?: boolean;
  /** The same each time. */
  extensions?: Extension;
  onEditor?: (editor: SharedEditor | null) => void;
};

/** The editor of one file at a time, shared with everybody who has it open. */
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
