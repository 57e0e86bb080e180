/** Pictures that come with a message, as files in the task's folder: an agent can't put into a page what it only sees. */
import { mkdir, realpath } from "node:fs/promises";
import { join, parse } from "node:path";
import { replaceFile, writeFileAtomic } from "../../common/atomic-write.ts";
import { isRecord } from "../../common/is-record.ts";
import { sha256 } from "../../common/sha256.ts";
import { slugify } from "../../common/slug.ts";

/** No website and no commit takes anything from here: many a picture only shows the agent something. */
const HOME = [".velmo", "attached"];
/** As of any file of a project: a web server reads its copies, too. */
const MODE = 0o666;

type Picture = { mime: string; url: string; filename?: unknown };
const isPicture = (part: unknown): part is Picture => isRecord(part) && part.type === "file" && typeof part.url === "string";

/** Keeps the pictures of a checked message, and gives it with the names of their files. Where they can't be kept, it goes as it is. */
export async function withPictureFiles(folder: string, message: unknown): Promise<unknown> {
  const parts = isRecord(message) && Array.isArray(message.parts) ? message.parts : [];
  const pictures = parts.filter(isPicture);
  if (!pictures.length) return message;
  try {
    const home = await ownFolder(folder);
    writeFileAtomic(join(home, ".gitignore"), "*\n", { mode: MODE });
    const names: string[] = [];
    // The same picture may be there twice.
    for (const picture of pictures) names.push(await keep(home, picture));
    const text = `The attached pictures are also files: ${names.map((name) => [...HOME, name].join("/")).join(", ")}. For use in the product, copy them to where its pictures lie.`;
    return { ...(message as object), parts: [...parts, { type: "text", synthetic: true, text }] };
  } catch (error) {
    console.warn("[velmo] attached pictures were not kept as files:", (error as Error).message);
    return message;
  }
}

/** Makes the folder for them. What is there may have come with the project, and lead out of it: files are replaced, never written into. */
async function ownFolder(folder: string): Promise<string> {
  let at = await realpath(folder);
  for (const name of HOME) {
    at = join(at, name);
    await mkdir(at, { recursive: true });
    if ((await realpath(at)) !== at) throw new Error(`${at} leads elsewhere.`);
  }
  return at;
}

/** The name tells the content too, so that the same picture is kept once and none takes another one's place. */
async function keep(home: string, { mime, url, filename }: Picture): Promise<string> {
  const bytes = Buffer.from(url.slice(url.indexOf(",") + 1), "base64");
  const words = slugify(parse(String(filename ?? "")).name).slice(0, 60) || "picture";
  const name = `${words}-${sha256(bytes).slice(0, 8)}.${mime === "image/jpeg" ? "jpg" : mime.slice("image/".length)}`;
  await replaceFile(join(home, name), bytes, { mode: MODE });
  return name;
}
