import { createContext, type ReactNode } from "react";

export const CodeHighlightContext = createContext(false);

/** Enables syntax highlighting for all code inside. */
export function CodeHighlightProvider({ children }: { children: ReactNode }) {
  return <CodeHighlightContext value={true}>{children}</CodeHighlightContext>;
}
