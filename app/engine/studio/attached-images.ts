/** Stores images that are attached to a message as files in the task's folder, so that the agent can use them in a page. */
import { mkdir, realpath } from "node:fs/promises";
import { join, parse } from "node:path";
import { replaceFile, writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { sha256 } from "../../common/sha256.ts";
import { slugify } from "../../common/slug.ts";

/** Folder for the images. Websites and commits leave it out, because many images only show the agent something. */
const HOME = [".velmo", "attached"];
/** The usual mode of project files, because a web server must be able to read copies of the images. */
const MODE = 0o666;

type Picture = { mime: string; url: string; filename?: unknown };
const isPicture = (part: unknown): part is Picture => isRecord(part) && part.type === "file" && typeof part.url === "string";

/**
 * Stores the images of a validated message, and returns the message with the names of their files. Returns it unchanged if they can't be
 * stored.
 */
export async function storeAttachedImages(folder: string, message: unknown): Promise<unknown> {
  const parts = isRecord(message) && Array.isArray(message.parts) ? message.parts : [];
  const pictures = parts.filter(isPicture);
  if (!pictures.length) return message;
  try {
    const home = await ownFolder(folder);
    writeFileAtomic(join(home, ".gitignore"), "*\n", { mode: MODE });
    const names: string[] = [];
    // Sequential, because the same image may be attached twice.
    for (const picture of pictures) names.push(await keep(home, picture));
    const text = `The attached pictures are also files: ${names.map((name) => [...HOME, name].join("/")).join(", ")}. For use in the product, copy them to where its pictures lie.`;
    return { ...(message as object), parts: [...parts, { type: "text", synthetic: true, text }] };
  } catch (error) {
    console.warn("[velmo] could not store attached images:", (error as Error).message);
    return message;
  }
}

/**
 * Creates the folder and returns its path. A project may come with a link in its place that leads out of the project: throws in that case.
 * For the same reason, files are replaced and never written into.
 */
async function ownFolder(folder: string): Promise<string> {
  let at = await realpath(folder);
  for (const name of HOME) {
    at = join(at, name);
    await mkdir(at, { recursive: true });
    if ((await realpath(at)) !== at) throw new Error(`${at} leads elsewhere.`);
  }
  return at;
}

/**
 * Stores an image and returns its file name. The name contains a hash of the content, so that the same image is stored once and never
 * replaces another one.
 */
async function keep(home: string, { mime, url, filename }: Picture): Promise<string> {
  const bytes = Buffer.from(url.slice(url.indexOf(",") + 1), "base64");
  const words = slugify(parse(String(filename ?? "")).name).slice(0, 60) || "picture";
  const name = `${words}-${sha256(bytes).slice(0, 8)}.${mime === "image/jpeg" ? "jpg" : mime.slice("image/".length)}`;
  await replaceFile(join(home, name), bytes, { mode: MODE });
  return name;
}
