/** Names the folder of a task that was started without one. */
import { existsSync } from "node:fs";
import { join } from "node:path";

const KIND_PHRASE = /^\s*(?:build|make)\s+this\s+as\s[^:]{0,200}:\s*/i;
const SLUG_LENGTH = 32;

/** Returns a folder name made from the start of a task's first message. */
export function taskFolderSlug(text: string): string {
  const plain = text
    .replace(KIND_PHRASE, "")
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();
  let slug = "";
  for (const [word] of plain.matchAll(/[a-z0-9]+/g)) {
    const longer = slug ? `${slug}-${word}` : word;
    if (longer.length > SLUG_LENGTH) break;
    slug = longer;
  }
  return slug || "task";
}

/** Returns an unused path under `base`. Doesn't create the folder. */
export function newTaskFolderPath(base: string, text: string, { now = new Date(), exists = existsSync } = {}): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())].join("-");
  const first = join(base, `${taskFolderSlug(text)}-${day}-${two(now.getHours())}${two(now.getMinutes())}`);
  if (!exists(first)) return first;
  for (let number = 2; number <= 999; number++) if (!exists(`${first}-${number}`)) return `${first}-${number}`;
  throw new Error("Could not find a free folder name for the new task.");
}
