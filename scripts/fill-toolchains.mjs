// @ts-check
/**
 * For a release: downloads each archive of the toolchain catalog that has no hash yet, and adds its hash and size. Archives without a hash
 * are never installed.
 */
import { createHash } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const file = process.argv[2] ?? fileURLToPath(new URL("../app/builds/toolchains/catalog.json", import.meta.url));
const catalog = JSON.parse(readFileSync(file, "utf8"));
/** @type {Map<string, Promise<{ sha256: string, size: number }>>} */
const known = new Map();

async function look(/** @type {string} */ url) {
  console.log(url);
  const answer = await fetch(url);
  if (!answer.ok || !answer.body) throw new Error(`${url} answered ${answer.status}`);
  const hash = createHash("sha256");
  let size = 0;
  for await (const chunk of answer.body) {
    hash.update(chunk);
    size += chunk.length;
  }
  return { sha256: hash.digest("hex"), size };
}

for (const { downloads } of Object.values(catalog.toolchains)) {
  for (const download of Object.values(downloads)) {
    for (const archive of [download, ...(download.extras ?? [])]) {
      if (archive.sha256 || archive.sha512 || archive.sha1) continue;
      if (!known.has(archive.url)) known.set(archive.url, look(archive.url));
      Object.assign(archive, await known.get(archive.url));
      // Save after each download, in case a later one fails.
      catalog.generatedAt = new Date().toISOString();
      writeFileSync(file, `${JSON.stringify(catalog, null, 2)}\n`);
    }
  }
}
