/** An address that may become a link: the whole address when it leads to the web, null for anything else. */
export function safeHttpUrl(address: string | null | undefined): string | null {
  const url = address ? URL.parse(address) : null;
  return url?.protocol === "https:" || url?.protocol === "http:" ? url.href : null;
}
