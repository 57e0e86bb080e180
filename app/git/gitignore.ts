import { appendFile, lstat, readFile } from "node:fs/promises";
import { join } from "node:path";

/** Files that belong in no repository. */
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
/** Git doesn't follow a `.gitignore` that is a symbolic link, either. */
export const LINKED =
  "The file .gitignore is a link to another file, which Velmo leaves alone. Put a file of the project’s own in its place.";
/** Added to every project. The other patterns may match folders in which a project has its source, such as `build/`. */
const ALWAYS = ["node_modules/", ".env"];

/**
 * Appends missing patterns to the folder's `.gitignore` and returns them. Existing lines aren't changed. Throws if the file exists but
 * can't be read.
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

/** Updates `.gitignore` before a commit. Only a first commit without a `.gitignore` gets all patterns; other projects get `ALWAYS`. */
export async function ensureIgnoredSecrets(dir: string, isFirstCommit: boolean): Promise<void> {
  const hasOwn = await readFile(join(dir, ".gitignore")).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "ENOENT",
  );
  await ensureGitignore(dir, isFirstCommit && !hasOwn ? GITIGNORE_ESSENTIALS : ALWAYS);
}
