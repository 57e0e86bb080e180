/** What a clipboard holds: each form of it with its bytes in base64. */
export type Copied = { type: string; data: string }[];

/** Reads the clipboard in the page that this runs in. */
export const TAKE = `async () => {
  const forms = (await navigator.clipboard.read()).flatMap((item) => item.types.map((type) => ({ item, type })));
  return Promise.all(forms.map(async ({ item, type }) => {
    const bytes = new Uint8Array(await (await item.getType(type)).arrayBuffer());
    let data = "";
    for (let at = 0; at < bytes.length; at += 8192) data += String.fromCharCode(...bytes.subarray(at, at + 8192));
    return { type, data: btoa(data) };
  }));
}`;

/** Fills it there; nothing at all is an empty text. */
export const PUT = `async (copied) => {
  const forms = copied.map(({ type, data }) => [type, new Blob([Uint8Array.from(atob(data), (char) => char.charCodeAt(0))], { type })]);
  if (forms.length) await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(forms))]);
  else await navigator.clipboard.writeText("");
}`;
