import fs from "node:fs";
import { createRequire } from "node:module";

/** The disk as it is: Electron's own `fs` shows the archive of a packaged app as a folder. */
export const originalFs: typeof fs = process.versions.electron ? createRequire(import.meta.url)("original-fs") : fs;
