import { useEffect, useRef, useState } from "react";
import type { createEditor, EditorMemory } from "./code-mirror.ts";

let loading: Promise<typeof createEditor> | null = null;
/** Fetched once for all editors of the page; after a failure the next one tries again. */
export function loadCodeEditor(): Promise<typeof createEditor> {
  loading ??= import("./code-mirror.ts").then(
    (module) => module.createEditor,
    (error) => {
      loading = null;
      throw error;
    },
  );
  return loading;
}

export type Reveal = { path: string; line: number };
type Props = {
  path: string;
  value: string;
  memory: EditorMemory;
  onChange: (text: string) => void;
  onSave: () => void;
  /** The line to go to, once. */
  reveal: Reveal | null;
  onRevealed: () => void;
};

/** One file's text. Give it a key of the path: it is made anew for each file. */
export function CodeEditorPane(props: Props) {
  const { path, value, memory, reveal } = props;
  const place = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  latest.current = props;
  const [editor, setEditor] = useState<ReturnType<typeof createEditor> | null>(null);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    let made: ReturnType<typeof createEditor> | null = null;
    let shown = true;
    loadCodeEditor().then(
      (create) => {
        if (!shown) return;
        made = create({
          parent: place.current!,
          path,
          memory,
          text: latest.current.value,
          onChange: (text) => latest.current.onChange(text),
          onSave: () => latest.current.onSave(),
        });
        setEditor(made);
      },
      () => shown && setFailed(true),
    );
    return () => {
      shown = false;
      made?.close();
    };
  }, [path, memory]);
  useEffect(() => editor?.setText(value), [editor, value]);
  useEffect(() => {
    if (!editor || reveal?.path !== path) return;
    editor.reveal(reveal.line);
    latest.current.onRevealed();
  }, [editor, reveal, path]);
  return (
    <div ref={place} className="h-full min-h-0">
      {!editor && <p className="p-4 text-ink-soft">{failed ? "The editor could not start." : "Opening the editor…"}</p>}
    </div>
  );
}
