/** Whether an address matches one of the hook filters that the shell uses: scheme, host and path with `*`. */
export function matchesFilter(address: string, filters: string[]): boolean {
  return filters.some((filter) => {
    if (filter === "<all_urls>") return true;
    const pattern = filter
      .split("*")
      .map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, "\\$&"))
      .join(".*");
    return new RegExp(`^${pattern}$`).test(address);
  });
}
