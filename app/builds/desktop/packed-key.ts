/** Whether a packaged app gives away the key that signs the project's Android app. */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { plainFs } from "../../common/plain-fs.ts";

/** Where that key lies. */
export const KEYS = ".velmo/keys";

/**
 * Looks into the packages themselves: a packager's settings have too many ways to say what goes in. It leaves the app unpacked beside
 * its installers, with the project's files in it as they are.
 */
export async function holdsKey(output: string, dir: string): Promise<boolean> {
  const folder = join(dir, KEYS);
  const names = existsSync(folder) ? readdirSync(folder) : [];
  const keys = names.filter((name) => name.includes(".p12")).map((name) => readFileSync(join(folder, name)));
  const secrets = keys.filter(({ length }) => length > 0);
  if (!secrets.length) return false;
  const files = plainFs.readdirSync(output, { recursive: true, encoding: "utf8" }).map((path) => join(output, path));
  for (const file of files.filter((file) => plainFs.lstatSync(file).isFile())) if (await holdsAny(file, secrets)) return true;
  return false;
}

async function holdsAny(file: string, secrets: Buffer[]): Promise<boolean> {
  const overlap = Math.max(...secrets.map(({ length }) => length)) - 1;
  let rest = Buffer.alloc(0);
  for await (const chunk of plainFs.createReadStream(file, { highWaterMark: 4 << 20 })) {
    const part = Buffer.concat([rest, chunk]);
    if (secrets.some((secret) => part.includes(secret))) return true;
    rest = part.subarray(Math.max(0, part.length - overlap));
  }
  return false;
}
