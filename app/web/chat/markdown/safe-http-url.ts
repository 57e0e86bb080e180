/** Returns the normalized URL if it is http or https, otherwise null. Blocks links such as `javascript:`. */
export function safeHttpUrl(address: string | null | undefined): string | null {
  const url = address ? URL.parse(address) : null;
  return url?.protocol === "https:" || url?.protocol === "http:" ? url.href : null;
}
