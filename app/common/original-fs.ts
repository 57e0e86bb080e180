import fs from "node:fs";
import { createRequire } from "node:module";

/** File system without Electron's patch, which shows `.asar` archives as folders. */
export const originalFs: typeof fs = process.versions.electron ? createRequire(import.meta.url)("original-fs") : fs;
