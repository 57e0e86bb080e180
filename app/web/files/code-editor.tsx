/*
 * Shows one file in a CodeMirror editor whose module is loaded on demand. One effect creates the
 * editor inside the `div` and closes it again, a second passes new text to it, and a third scrolls
 * to a requested line. All three wait for the module: until then `create` or `editor` is empty and
 * a message is shown.
 */
import { useEffect, useRef, useState } from "react";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { createEditor, EditorMemory } from "./code-mirror.ts";

const editorMaker = defineQuery(async (_: typeof globalThis) => (await import("./code-mirror.ts")).createEditor, {
  what: "the editor",
  everybodys: true,
});

export type Reveal = { path: string; line: number };
type Props = {
  path: string;
  value: string;
  memory: EditorMemory;
  onChange: (text: string) => void;
  onSave: () => void;
  /** Line to scroll to, once. */
  reveal: Reveal | null;
  onRevealed: () => void;
};

/** Editor for one file. Needs the path as its `key`. */
export function CodeEditorPane(props: Props) {
  const { path, value, memory, reveal } = props;
  const place = useRef<HTMLDivElement>(null);
  const latest = useRef(props);
  // Refreshed at each render, so that the editor's callbacks reach the newest props. As effect
  // dependencies, they would rebuild the editor whenever a parent passes new functions.
  latest.current = props;
  const { value: create, failed } = useQuery(editorMaker, globalThis);
  const [editor, setEditor] = useState<ReturnType<typeof createEditor> | null>(null);
  useEffect(() => {
    if (!create) return;
    const made = create({
      parent: place.current!,
      path,
      memory,
      text: latest.current.value,
      onChange: (text) => latest.current.onChange(text),
      onSave: () => latest.current.onSave(),
    });
    setEditor(made);
    return () => made.close();
  }, [create, path, memory]);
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
