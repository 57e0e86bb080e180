import { readText } from "./read-text.ts";

/** Parses a small JSON file. Returns undefined if it's missing, larger than 2 MiB or invalid. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readText(file).replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}
