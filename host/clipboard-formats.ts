/** Content of the clipboard: each format with its bytes in base64. */
export type Copied = { type: string; data: string }[];

/** Page script that reads the clipboard. */
export const READ_CLIPBOARD_SCRIPT = `async () => {
  const forms = (await navigator.clipboard.read()).flatMap((item) => item.types.map((type) => ({ item, type })));
  return Promise.all(forms.map(async ({ item, type }) => {
    const bytes = new Uint8Array(await (await item.getType(type)).arrayBuffer());
    let data = "";
    for (let at = 0; at < bytes.length; at += 8192) data += String.fromCharCode(...bytes.subarray(at, at + 8192));
    return { type, data: btoa(data) };
  }));
}`;

/** Page script that writes the clipboard. Without any format, it writes an empty text. */
export const WRITE_CLIPBOARD_SCRIPT = `async (copied) => {
  const forms = copied.map(({ type, data }) => [type, new Blob([Uint8Array.from(atob(data), (char) => char.charCodeAt(0))], { type })]);
  if (forms.length) await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(forms))]);
  else await navigator.clipboard.writeText("");
}`;
