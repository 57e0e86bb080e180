/*
 * Turns a downloaded zip or tar archive into files in a toolchain's folder. Zip entries are read
 * one by one in this process, while tar archives go to the `tar` program. A `single` layout is
 * extracted beside the folder first, and its one top folder is then renamed into place. Failures
 * of either format pass through `extract`, which logs the details and throws a message for the
 * person.
 */
import { createWriteStream } from "node:fs";
import { chmod, mkdir, readdir, rm, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { errorText, isDiskFull } from "../../common/disk-full.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../../common/retry-busy.ts";
import { startProgram } from "../../programs/program.ts";
import type { Layout } from "./catalog.ts";

type Unpacking = { format: "zip" | "tar"; layout: Layout; signal: AbortSignal | undefined };

/** Unpacks an archive into a toolchain's folder, as its `layout` says. The target folder must be missing or empty. */
export async function unpack(archive: string, folder: string, { layout, ...how }: Unpacking): Promise<void> {
  const place = join(folder, layout.into ?? "");
  if (!layout.single) return extract(archive, place, how);
  const target = `${folder}.unpacked`;
  // An interrupted installation may have left files.
  await rm(target, { recursive: true, force: true });
  try {
    await extract(archive, target, how);
    // Names with a leading dot don't count: `.meta` and `jdk` pass as the one folder `jdk`, but
    // `jdk` and `docs` are refused.
    const [top, ...others] = (await readdir(target)).filter((name) => !name.startsWith("."));
    if (!top || others.length) throw new Error("The archive does not hold the one folder that it should.");
    await mkdir(dirname(place), { recursive: true });
    // Without `into`, this is `folder` itself, which the installer has already created. Anything
    // unpacked here earlier is lost.
    await rm(place, { recursive: true, force: true });
    await renameWhenFree(join(target, top), place, FOLDER_RETRIES);
  } finally {
    await rm(target, { recursive: true, force: true });
  }
}

async function extract(archive: string, target: string, { format, signal }: Omit<Unpacking, "layout">) {
  await mkdir(target, { recursive: true });
  try {
    await (format === "zip" ? unzip(archive, target, signal) : untar(archive, target, signal));
  } catch (error) {
    // After a stop, throws the abort reason instead of blaming the archive.
    signal?.throwIfAborted();
    console.warn(`[velmo] could not unpack ${archive}:`, (error as Error).message);
    throw new Error(isDiskFull(error) ? errorText(error) : "What was downloaded could not be unpacked. Try again later.");
  }
}

async function untar(archive: string, target: string, signal: AbortSignal | undefined) {
  const run = startProgram("tar", ["-xf", archive, "-C", target, "--no-same-owner"], { dir: target, env: process.env, signal });
  const { code } = await run.exited;
  if (code !== 0) throw new Error(run.text().trim().slice(-2_000));
}

const FILE_KIND = 0o170000;
const LINK = 0o120000;

/** `yauzl` rejects entries with paths outside the target folder (path traversal). */
async function unzip(archive: string, target: string, signal: AbortSignal | undefined) {
  const { openPromise } = await import("yauzl");
  const zip = await openPromise(archive);
  const links: { path: string; to: string }[] = [];
  try {
    for await (const entry of zip.eachEntry()) {
      signal?.throwIfAborted();
      const path = join(target, entry.fileName);
      if (entry.fileName.endsWith("/")) {
        await mkdir(path, { recursive: true });
        continue;
      }
      // An archive need not list a folder before the files in it.
      await mkdir(dirname(path), { recursive: true });
      // The upper 16 bits hold the Unix mode. With 0o100755, the kind is 0o100000, so not a link,
      // and the execute bits lead to `chmod`. A mode of 0 gives a plain file.
      const mode = entry.externalFileAttributes >>> 16;
      const content = await zip.openReadStreamPromise(entry);
      if ((mode & FILE_KIND) === LINK) {
        links.push({ path, to: await text(content) });
        continue;
      }
      await pipeline(content, createWriteStream(path), { signal });
      if (mode & 0o111) await chmod(path, 0o755);
    }
  } finally {
    zip.close();
  }
  // Create symbolic links last, so that no file is written through a link to another place.
  for (const { path, to } of links) await symlink(to, path);
}
