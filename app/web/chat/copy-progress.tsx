import { useRef, useState } from "react";
import { Spinner, TextButton } from "../ui/index.ts";
import type { Copying } from "./copy-attachments.ts";

/** Progress of `copyAttachments`. `text` is null while nothing is copied. */
export function useCopyProgress() {
  const [text, setText] = useState<string | null>(null);
  const abort = useRef<AbortController>(null);
  return {
    text,
    cancel: () => abort.current?.abort(),
    start(): Copying {
      abort.current = new AbortController();
      return { signal: abort.current.signal, onProgress: setText };
    },
  };
}

type Props = { text: string | null; cancel: () => void; className: string };

export const CopyProgress = ({ text, cancel, className }: Props) => (
  // Not a live region: a screen reader would read every number.
  <p className={`flex h-6 items-center gap-2 text-small text-ink-soft ${className}`}>
    <Spinner />
    {text}
    <TextButton onClick={cancel}>Cancel</TextButton>
  </p>
);
