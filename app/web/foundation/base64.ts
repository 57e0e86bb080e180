export function toBase64(bytes: Uint8Array): string {
  let characters = "";
  // Converts in chunks: JavaScript engines limit the number of arguments of a call.
  for (let at = 0; at < bytes.length; at += 0x8000) characters += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(characters);
}

/** Returns the SHA-256 hash in Base64. */
export const sha256 = async (bytes: Uint8Array<ArrayBuffer>) =>
  toBase64(new Uint8Array(await crypto.subtle.digest("SHA-256", bytes)));

export const decodeBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
