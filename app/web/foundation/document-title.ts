import { useLayoutEffect } from "react";
import { announce } from "../ui/index.ts";
import { useSiteName } from "./server-config.tsx";

/**
 * Sets the document title while the view is mounted and restores the previous title afterwards: "<title> - <site name>", the site name for
 * an empty title, the unchanged title with `exact`. Does nothing without a title. Also announces the title to screen readers, which don't
 * notice client-side navigation.
 */
export function useDocumentTitle(title?: string, { exact = false }: { exact?: boolean } = {}): void {
  const siteName = useSiteName();
  useLayoutEffect(() => {
    if (title === undefined) return;
    const before = document.title;
    document.title = exact ? title : title ? `${title} - ${siteName}` : siteName;
    announce(title || siteName);
    return () => {
      document.title = before;
    };
  }, [title, siteName, exact]);
}
