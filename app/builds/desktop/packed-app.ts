/** Reads the files inside a packaged Electron app. */
import { join, posix } from "node:path";
import { originalFs } from "../../common/original-fs.ts";

/**
 * Returns the text of a file, or null if it's missing. Paths are relative to the app's `package.json`; `../` reaches files outside the
 * archive.
 */
export type PackedApp = (path: string) => string | null;

type Entry = { files?: Record<string, Entry>; offset?: string; size?: number; unpacked?: boolean; link?: string };

/** Opens the first app in the packager's output. Returns null if there is none, or only in a format that can't be read. */
export function openPackedApp(output: string): PackedApp | null {
  const paths = originalFs.readdirSync(output, { recursive: true, encoding: "utf8" });
  const resources = paths.filter((path) => /(?:^|[\\/])resources$/i.test(path)).sort((one, other) => one.length - other.length);
  for (const folder of resources.map((path) => join(output, path))) {
    const archive = join(folder, "app.asar");
    if (isFile(archive)) return inArchive(archive);
    if (isFile(join(folder, "app/package.json"))) return onDisk(join(folder, "app"));
  }
  return null;
}

/** All paths in the packager's output folder, including files inside `.asar` archives. */
export function packedPaths(output: string): string[] {
  const paths = originalFs.readdirSync(output, { recursive: true, encoding: "utf8" }).map((path) => path.replaceAll("\\", "/"));
  const archives = paths.filter((path) => path.endsWith(".asar") && isFile(join(output, path)));
  return [...paths, ...archives.flatMap((path) => pathsIn(readList(join(output, path)).list, path))];
}

const pathsIn = ({ files = {} }: Entry, folder: string): string[] =>
  Object.entries(files).flatMap(([name, entry]) => [`${folder}/${name}`, ...pathsIn(entry, `${folder}/${name}`)]);

const isFile = (path: string) => originalFs.statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

const onDisk =
  (root: string): PackedApp =>
  (path) => {
    try {
      return originalFs.readFileSync(join(root, path), "utf8");
    } catch {
      // The file is missing or is a folder.
      return null;
    }
  };

/** Reads the header of an `.asar` archive: a JSON list of its files. The contents start at `start`. */
function readList(archive: string): { list: Entry; start: number } {
  const sizes = read(archive, 0, 16);
  return { list: JSON.parse(read(archive, 16, sizes.readUInt32LE(12)).toString()), start: 8 + sizes.readUInt32LE(4) };
}

function inArchive(archive: string): PackedApp {
  const { list, start } = readList(archive);
  return (path) => {
    const inside = posix.normalize(path);
    if (inside.startsWith("../")) return onDisk(archive)(inside);
    const entry = inside.split("/").reduce<Entry | undefined>((folder, name) => {
      return folder?.files && Object.hasOwn(folder.files, name) ? folder.files[name] : undefined;
    }, list);
    if (!entry || entry.files) return null;
    if (entry.unpacked) return onDisk(`${archive}.unpacked`)(inside);
    // Symbolic link: only its existence matters here, because the target is listed too.
    return entry.link === undefined ? read(archive, start + Number(entry.offset), entry.size ?? 0).toString() : "";
  };
}

function read(file: string, from: number, length: number): Buffer {
  const open = originalFs.openSync(file, "r");
  try {
    const bytes = Buffer.alloc(Math.min(length, originalFs.fstatSync(open).size));
    originalFs.readSync(open, bytes, 0, bytes.length, from);
    return bytes;
  } finally {
    originalFs.closeSync(open);
  }
}
