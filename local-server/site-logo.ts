/*
 * Keeps the logo in a single file whose existence is the whole state: `get` looks for it on each
 * call, and `set` writes or removes it.
 */
import { existsSync, rmSync } from "node:fs";
import { writeFileAtomic } from "../app/common/atomic-write.ts";
import { PublicError } from "./public-error.ts";

const MAX_BYTES = 256 * 1024;
/**
 * The signature that begins a PNG file. The rest of the image isn't examined.
 */
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** The custom logo that replaces the product's logo. */
export function createSiteLogo(file: string) {
  const get = (): { url: string } | null => (existsSync(file) ? { url: "/api/site-logo" } : null);
  return {
    file,
    get,
    set(png: unknown) {
      // `force` lets a removal succeed when there is no logo.
      if (png === null) rmSync(file, { force: true });
      else if (png instanceof Uint8Array && png.length <= MAX_BYTES && PNG.equals(png.subarray(0, PNG.length)))
        writeFileAtomic(file, png);
      else throw new PublicError("The logo must be a PNG of at most 256 KB.");
      return get();
    },
  };
}
