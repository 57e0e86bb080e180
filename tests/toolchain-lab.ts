/** Serves toolchains like their publishers do: Debian's Java, Gradle and Android tools in archives, and a catalog that lists them. */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { crc32 } from "node:zlib";
import type { Catalog } from "../app/builds/toolchains/catalog.ts";
import { listenOnLoopback } from "../app/common/loopback-server.ts";
import { afterFile } from "./test-cleanup.ts";

/**
 * `exec` replaces the shell, so exit code and signals are those of the real program, and `"$@"`
 * passes arguments with spaces unchanged.
 */
const instead = (program: string) => `#!/bin/bash\nexec ${program} "$@"\n`;

/** Installs packages only after the licence was accepted, like the real `sdkmanager`. */
const SDK_MANAGER = `#!/bin/bash
sdk="$(cd "$(dirname "$0")/../../.." && pwd)"
grep -q 24333f8a63b6825ea9c5514f83c2829b004d1fee "$sdk/licenses/android-sdk-license" || { echo "Licence not accepted"; exit 1; }
"$JAVA_HOME/bin/java" -version 2>/dev/null || { echo "No Java"; exit 1; }
for name; do
  echo "[=====     ] 50% Fetching $name"
  mkdir -p "$sdk/\${name//;//}"
done
rm -r "$sdk/build-tools/36.0.0" && ln -s /usr/lib/android-sdk/build-tools/debian "$sdk/build-tools/36.0.0"
printf '#!/bin/bash\\n' > "$sdk/platform-tools/adb"
`;

/**
 * Maps each archive's name to its files, path to script text. The ending of the name decides how
 * it is packed: `.zip` with `zipOf`, others with `tarOf`.
 */
const ARCHIVES: Record<string, Record<string, string>> = {
  "jdk.tar.gz": Object.fromEntries(
    ["java", "javac", "keytool", "jar"].map((name) => [`jdk-17/bin/${name}`, instead(`/usr/bin/${name}`)]),
  ),
  "node.tar.gz": Object.fromEntries(
    ["node", "npm", "npx"].map((name) => [`node-v22/bin/${name}`, instead(`"$VELMO_LAB_NODE/${name}"`)]),
  ),
  // Run with bash: Debian's start script uses sh, which drops some environment variables.
  "gradle.zip": { "gradle-8.14/bin/gradle": instead("bash /usr/bin/gradle") },
  "sdk.zip": { "cmdline-tools/bin/sdkmanager": SDK_MANAGER, "cmdline-tools/bin/avdmanager": instead("true") },
};
/**
 * Maps ids in the catalog to archives. Toolchains that aren't listed here keep their shipped
 * downloads.
 */
const BY_ID: Record<string, string> = { jdk: "jdk.tar.gz", node: "node.tar.gz", gradle: "gradle.zip", "android-sdk": "sdk.zip" };

/** Creates an uncompressed ZIP archive of executable files. */
export function zipOf(files: Record<string, string>): Buffer {
  // `parts` holds the files with their local headers, `list` the entries of the central directory,
  // and `at` the offset of the next local header.
  const parts: Buffer[] = [];
  const list: Buffer[] = [];
  let at = 0;
  for (const [name, text] of Object.entries(files)) {
    const [path, content] = [Buffer.from(name), Buffer.from(text)];
    // These 26 bytes are the same in the local header and the directory entry, so they are built
    // once. Method 0 means stored, which is why both sizes are equal.
    const about = Buffer.alloc(26);
    about.writeUInt16LE(20, 0);
    about.writeUInt32LE(crc32(content), 10);
    about.writeUInt32LE(content.length, 14);
    about.writeUInt32LE(content.length, 18);
    about.writeUInt16LE(path.length, 22);
    const more = Buffer.alloc(14);
    // The upper 16 bits hold the Unix mode of an executable regular file. The shift gives a
    // negative number, which `writeUInt32LE` would reject, so `>>> 0` makes it unsigned.
    more.writeUInt32LE((0o100755 << 16) >>> 0, 6);
    more.writeUInt32LE(at, 10);
    list.push(Buffer.from("PK\x01\x02\x14\x03", "latin1"), about, more, path);
    const part = Buffer.concat([Buffer.from("PK\x03\x04", "latin1"), about, path, content]);
    parts.push(part);
    // Advances only after the entry has recorded its own offset. A one-byte name with two bytes of
    // content takes 4 + 26 + 1 + 2 = 33 bytes, so the second file starts at 33.
    at += part.length;
  }
  const directory = Buffer.concat(list);
  const end = Buffer.alloc(18);
  const count = Object.keys(files).length;
  end.writeUInt16LE(count, 4);
  end.writeUInt16LE(count, 6);
  end.writeUInt32LE(directory.length, 8);
  // After the loop, `at` is the length of all parts and therefore the start of the directory.
  end.writeUInt32LE(at, 12);
  return Buffer.concat([...parts, directory, Buffer.from("PK\x05\x06", "latin1"), end]);
}

/**
 * Packs through a scratch folder, which must be new or empty: whatever else it holds would be
 * packed and then deleted.
 */
export function tarOf(files: Record<string, string>, folder: string): Buffer {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
    chmodSync(join(folder, name), 0o755);
  }
  const packed = execFileSync("tar", ["-czf", "-", "."], { cwd: folder, maxBuffer: 1e8 });
  // The next archive uses the same folder and would otherwise contain these files too.
  rmSync(folder, { recursive: true });
  return packed;
}

/** Serves the archives until the tests end, and returns the catalog. */
export async function startToolchainLab(folder: string) {
  const archives = new Map(
    Object.entries(ARCHIVES).map(([name, files]) => [
      name,
      name.endsWith(".zip") ? zipOf(files) : tarOf(files, join(folder, "packing")),
    ]),
  );
  /** The requested files, in order. */
  const fetched: string[] = [];
  /** Archives whose download is interrupted once. */
  const breaksOff = new Set<string>();
  const server = await listenOnLoopback((request, response) => {
    const name = request.url!.slice(1);
    // Understands only an open range: `bytes=100-` gives 100. Without a header, or with another
    // form, the whole file is sent.
    const from = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? "")?.[1] ?? 0);
    fetched.push(from ? `${name} from ${from}` : name);
    const content = archives.get(name);
    if (!content) return response.writeHead(404).end();
    if (from >= content.length) return response.writeHead(416).end();
    response.writeHead(from ? 206 : 200, { "content-length": content.length - from });
    // `delete` returns true only if the name was in the set, so the next request for it is served
    // normally.
    if (!breaksOff.delete(name)) return response.end(content.subarray(from));
    // Announces more than the 100 bytes it sends, so the client notices the break. The short delay
    // lets those bytes arrive first.
    return response.write(content.subarray(0, 100), () => setTimeout(() => response.destroy(), 100));
  });
  afterFile(server.close);
  const shipped = readFileSync(new URL("../app/builds/toolchains/catalog.json", import.meta.url), "utf8");
  const catalog: Catalog = JSON.parse(shipped);
  catalog.generatedAt = "2030-01-01T00:00:00.000Z";
  for (const [id, name] of Object.entries(BY_ID)) {
    // The layout is taken from the Linux entry on every platform, because the lab serves the same
    // archives everywhere.
    const { layout } = catalog.toolchains[id]!.downloads["linux-x64"]!;
    const bytes = archives.get(name)!;
    // Computed from the served bytes. A test that replaces an entry in `archives` later makes the
    // download differ from its checksum.
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    const download = { url: `${server.url}/${name}`, layout, sha256, size: bytes.length };
    catalog.toolchains[id]!.downloads = { [`${process.platform}-${process.arch}`]: download };
  }
  // The collections are live: a test adds names to `breaksOff` and reads `fetched` while the
  // server runs.
  return { catalog, fetched, archives, breaksOff };
}
