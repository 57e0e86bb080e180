/*
 * Shows the changes between two shared texts in an editor for the modified text, with a second
 * editor for the original beside it if `split` is set. Both editors are kept in state once they
 * exist, and a layout effect then compares the texts, draws one model into the editors and passes
 * it to `onModel`. Later edits reach that effect through a ref, at a rate that depends on how long
 * the last drawing took.
 */
import { language } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import type * as Y from "yjs";
import { oncePerFrame } from "../../foundation/next-frame.ts";
import { CodeFileEditor } from "./code-file-editor.tsx";
import { diffMarks, drawDiff } from "./diff-marks.ts";
import { buildDiffModel, type DiffModel } from "./diff-model.ts";
import { Comparison } from "./line-changes.ts";
import { createOriginalEditor } from "./original-editor.ts";
import type { SharedEditor } from "./shared-editor.ts";
import "./diff.css";

type Props = {
  filename: string;
  /** Null if the file doesn't exist on that side. */
  originalYText: Y.Text | null;
  modifiedYText: Y.Text | null;
  readOnly: boolean;
  isNew: boolean;
  split: boolean;
  remover?: string;
  onPutBack?: (content: string) => void;
  /** Called with the model after each comparison. */
  onModel: (model: DiffModel | null) => void;
};
type OriginalEditor = ReturnType<typeof createOriginalEditor>;

/** Comparison time in ms per frame. Above it, comparisons are delayed. */
const FRAME_SHARE = 6;

/** Diff of a file between the accepted version and a chat's version. The chat's version can be edited. */
export function DiffView({ filename, originalYText, modifiedYText, readOnly, isNew, split, remover, onPutBack, onModel }: Props) {
  const [modified, setModified] = useState<SharedEditor | null>(null);
  const [original, setOriginal] = useState<OriginalEditor | null>(null);
  // The update listener is created once, but the drawing function changes with each run of the
  // effect. The ref connects them without replacing the editor's extensions.
  const redraw = useRef(() => {});
  const extensions = useMemo<Extension>(
    () => [
      diffMarks,
      EditorView.updateListener.of(({ docChanged, startState, state }) => {
        if (docChanged || startState.facet(language) !== state.facet(language)) redraw.current();
      }),
    ],
    [],
  );

  // Compares the texts and draws the diff: immediately for another file, otherwise at most once per frame.
  useLayoutEffect(() => {
    if (!modified) return;
    const comparison = new Comparison();
    // Keys of the expanded runs. The set belongs to this run of the effect, so another file or
    // editor starts with nothing expanded.
    const expanded = new Set<string>();
    // Original text, kept between drawings so that typing on the other side doesn't convert the
    // shared text again. Null means that it must be read anew.
    let before: string | null = null;
    let took = 0;
    const draw = () => {
      const begin = performance.now();
      before ??= originalYText?.toString() ?? "";
      const after = modifiedYText ? modified.content() : "";
      const model = buildDiffModel({
        original: before,
        modified: after,
        hasOriginal: originalYText !== null,
        hasModified: modifiedYText !== null,
        lineChanges: originalYText && modifiedYText ? comparison.lineChanges(before, after) : null,
      });
      const onExpand = (key: string) => {
        expanded.add(key);
        draw();
      };
      // The original editor gets its text before its marks, because the model's line numbers refer
      // to this text.
      original?.show(before, filename);
      drawDiff(modified.view, { model, side: "modified", split: original !== null, expanded, onExpand });
      if (original) drawDiff(original.view, { model, side: "original", split: true, expanded, onExpand });
      onModel(originalYText || modifiedYText ? model : null);
      took = performance.now() - begin;
    };
    const frame = oncePerFrame(draw);
    let timer: ReturnType<typeof setTimeout> | undefined;
    /** Delays the comparison of long files, so that typing stays fast. */
    const ask = () => {
      if (took < FRAME_SHARE) return frame.ask();
      // A timer that is already running is kept, so steady typing can't postpone the drawing
      // endlessly. If the last drawing took 20 ms, the next one waits 100 ms and then for a frame,
      // which limits drawing to about a sixth of the time.
      timer ??= setTimeout(() => {
        timer = undefined;
        frame.ask();
      }, took * 5);
    };
    redraw.current = ask;
    const originalChanged = () => {
      before = null;
      ask();
    };
    originalYText?.observe(originalChanged);
    draw();
    // Stops whatever could still draw, as a late `draw` would use the editors and texts of the
    // previous run.
    return () => {
      redraw.current = () => {};
      clearTimeout(timer);
      frame.cancel();
      originalYText?.unobserve(originalChanged);
    };
  }, [modified, original, filename, originalYText, modifiedYText, onModel]);
  // Separate from the effect above, so that null is reported on unmount but not whenever an editor
  // or text changes. `onModel` must keep its identity between renders, or both effects start again
  // and the expanded runs are lost.
  useLayoutEffect(() => () => onModel(null), [onModel]);

  useLayoutEffect(() => {
    if (!modified || !original) return;
    return scrollTogether(modified.view.scrollDOM, original.view.scrollDOM);
  }, [modified, original]);

  return (
    <div className="brimlos-diff-surface flex h-full min-h-0">
      {split && (
        <div className="min-w-0 flex-1 basis-0 border-r border-line">
          <OriginalPane onEditor={setOriginal} />
        </div>
      )}
      <div className="min-w-0 flex-1 basis-0">
        <CodeFileEditor
          filename={filename}
          ytext={modifiedYText}
          // A file that the chat deletes is shown as a deletion.
          isDeleted={originalYText !== null}
          readOnly={readOnly}
          isNew={isNew}
          remover={remover}
          onPutBack={onPutBack}
          evenLines
          extensions={extensions}
          onEditor={setModified}
        />
      </div>
    </div>
  );
}

function OriginalPane({ onEditor }: { onEditor: (editor: OriginalEditor | null) => void }) {
  // React detaches and reattaches a ref callback that changes, which would close this editor and
  // create another. `useCallback` prevents this while `onEditor` stays the same.
  const place = useCallback(
    (parent: HTMLElement | null) => {
      if (!parent) return;
      const editor = createOriginalEditor(parent, diffMarks);
      onEditor(editor);
      return () => {
        onEditor(null);
        editor.close();
      };
    },
    [onEditor],
  );
  return <div ref={place} className="brimlos-diff-original h-full" />;
}

/** Synchronizes the vertical scroll position of both sides. */
function scrollTogether(leading: HTMLElement, other: HTMLElement) {
  const follow = (from: HTMLElement, to: HTMLElement) => () => {
    // Setting `scrollTop` fires a scroll event on the other side, whose handler answers. The
    // tolerance of 1 px ends this exchange even if the browser rounds positions.
    if (Math.abs(from.scrollTop - to.scrollTop) >= 1) to.scrollTop = from.scrollTop;
  };
  const [there, back] = [follow(leading, other), follow(other, leading)];
  // Aligns the second side at once, as the first may already be scrolled when the second one
  // opens.
  there();
  leading.addEventListener("scroll", there, { passive: true });
  other.addEventListener("scroll", back, { passive: true });
  return () => {
    leading.removeEventListener("scroll", there);
    other.removeEventListener("scroll", back);
  };
}
