/** What people saved from the studio since the start, by its path. Only these are shown in their folder when a page asks. */
export const savedFiles = new Set<string>();
