import { createContext, type ReactNode } from "react";

export const CodeHighlightContext = createContext(false);

/** Turns on the colours of all code inside it. */
export function CodeHighlightProvider({ children }: { children: ReactNode }) {
  return <CodeHighlightContext value={true}>{children}</CodeHighlightContext>;
}
