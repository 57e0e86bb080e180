import { appendFile, lstat, readFile } from "node:fs/promises";
import { join } from "node:path";

/** What no project wants in its repository. */
export const GITIGNORE_ESSENTIALS = [
  "node_modules/",
  "dist/",
  "build/",
  ".expo/",
  ".next/",
  "*.log",
  ".DS_Store",
  ".env",
  ".env.*",
  "!.env.example",
];
/** Git itself follows no such link either. */
export const LINKED =
  "The file .gitignore is a link to another file, which Velmo leaves alone. Put a file of the project’s own in its place.";
/** The rest may be a folder that this very project keeps its source in. */
const ALWAYS = ["node_modules/", ".env"];

/**
 * Adds to the folder's `.gitignore` what it lacks, and answers the lines. Nothing that stands there is written anew, so it keeps whatever
 * it holds. Fails when the file is there and can't be read.
 */
export async function ensureGitignore(dir: string, wanted: readonly string[] = GITIGNORE_ESSENTIALS): Promise<string[]> {
  const file = join(dir, ".gitignore");
  const about = await lstat(file).catch(() => null);
  if (about?.isSymbolicLink()) throw new Error(LINKED);
  const text = await readFile(file, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return "";
    throw error;
  });
  const present = new Set(text.split("\n").map((line) => line.trim()));
  const missing = wanted.filter((line) => !present.has(line) && !present.has(line.replace(/\/$/, "")));
  if (!missing.length) return [];
  const before = text ? `${text.endsWith("\n") ? "" : "\n"}\n# Added by Velmo\n` : "";
  await appendFile(file, `${before}${missing.join("\n")}\n`);
  return missing;
}

/** The same before a commit. A project that has commits already, or its own list, decides about everything else by itself. */
export async function ensureIgnoredSecrets(dir: string, isFirstCommit: boolean): Promise<void> {
  const hasOwn = await readFile(join(dir, ".gitignore")).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "ENOENT",
  );
  await ensureGitignore(dir, isFirstCommit && !hasOwn ? GITIGNORE_ESSENTIALS : ALWAYS);
}
