import { execFile } from "node:child_process";
import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

/** Writes an Office file to disk and checks its archive. */
export async function officeFile(base64: string, extension: string) {
  const folder = await mkdtemp(join(tmpdir(), "office-"));
  const path = join(folder, `file${extension}`);
  await writeFile(path, Buffer.from(base64, "base64"));
  await run("unzip", ["-tq", path]);
  return {
    path,
    /** The text of one part of the archive. */
    part: async (name: string) => (await run("unzip", ["-p", path, name], { maxBuffer: 1e8 })).stdout,
    /** The text of the pages, line by line, as LibreOffice renders them. */
    async lines(): Promise<string[]> {
      // Parallel LibreOffice processes need separate profiles.
      const home = `-env:UserInstallation=file://${folder}/home`;
      await run("soffice", [home, "--headless", "--convert-to", "pdf", "--outdir", folder, path]);
      const { stdout } = await run("pdftotext", ["-layout", join(folder, "file.pdf"), "-"]);
      return stdout
        .split("\n")
        .map((line) => line.trim().replaceAll(/\s+/g, " "))
        .filter(Boolean);
    },
  };
}
