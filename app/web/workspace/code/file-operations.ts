/*
 * Creates, deletes, renames and downloads files. The operations check the names first, then change
 * the Yjs map directly or through the shared code, and their toast helpers supply the returned
 * true or false. The map must already belong to a document, because its size check and transaction
 * need one.
 */
import { fileId } from "../../../common/code-document.ts";
import { decodeBase64 } from "../../foundation/base64.ts";
import { addToast } from "../../ui/index.ts";
import { type Files, hasRoom, readImageUrl } from "./files.ts";
import type { SharedCode } from "./shared-code.ts";

const failed = (title: string) => {
  addToast({ title, variant: "error" });
  return false;
};
const done = (title: string) => {
  addToast({ title, variant: "success" });
  return true;
};

/** File operations of the person. Each shows its result and returns whether it succeeded. */
export function fileOperations(code: SharedCode, files: Files) {
  return {
    create(name: string, content = "") {
      if (files.has(name)) return failed(`File already exists: ${name}`);
      // hasRoom shows its own error, so this returns without a second toast.
      if (!hasRoom(files.doc!, content.length)) return false;
      code.create(files, name, content);
      return done(`Created file: ${name}`);
    },
    remove(name: string) {
      if (!files.has(name)) return failed("File not found");
      files.delete(name);
      return done(`Deleted file: ${name}`);
    },
    rename(old: string, next: string) {
      const text = files.get(old);
      if (!text) return failed("File not found");
      if (files.has(next)) return failed(`File already exists: ${next}`);
      // One transaction lets observers see both changes together. The text is copied, because a
      // Yjs text can't move to another key, and the copy is given the old file's id.
      files.doc!.transact(() => {
        code.create(files, next, text.toString(), fileId(text));
        files.delete(old);
      });
      return done(`Renamed file: ${old} → ${next}`);
    },
  };
}

/** Downloads a text or an image, named without its folders. */
export function downloadFile(name: string, text: string | undefined) {
  // An empty file can be downloaded. Only undefined counts as missing.
  if (text === undefined) return void failed(`Could not download ${name}`);
  const image = readImageUrl(text);
  const blob = image ? new Blob([decodeBase64(image.data)], { type: image.type }) : new Blob([text], { type: "text/plain" });
  const url = URL.createObjectURL(blob);
  // "src/a.png" is saved as "a.png". Without a slash, lastIndexOf returns -1, so the slice keeps
  // the whole name.
  Object.assign(document.createElement("a"), { href: url, download: name.slice(name.lastIndexOf("/") + 1) }).click();
  // The browser may still read the URL after the click has returned, so it isn't revoked
  // immediately.
  setTimeout(() => URL.revokeObjectURL(url), 10_000);
}
