import { useLayoutEffect } from "react";
import { announce } from "../ui/index.ts";
import { useSiteName } from "./server-config.tsx";

/**
 * Names the window while the view shows: "<title> - <site name>", the site name alone for an empty title, the bare title
 * with `exact`, and nothing new without one. What stood there before comes back afterwards. A screen reader says the title: nobody
 * else tells it that a link has led to another page.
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
