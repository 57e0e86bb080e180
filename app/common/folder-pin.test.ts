/*
 * Checks which folders may be used: `pinFolder` runs against real folders and links on Linux,
 * while `isSystemFolder` gets its platform and environment as arguments, so its cases for other
 * systems run anywhere.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { isSystemFolder, pinFolder } from "./folder-pin.ts";

test.runIf(process.platform === "linux")("pinFolder resolves symbolic links before it checks a folder", async () => {
  // Resolved up front, because the expected results are real paths.
  const home = realpathSync(mkdtempSync(join(homedir(), ".velmo-pin-")));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const at = (name: string) => join(home, name);
  for (const name of ["app/src", "app2"]) mkdirSync(at(name), { recursive: true });
  // One link is another name for the allowed folder, and two lead out of it: to a system folder
  // and to a sibling.
  symlinkSync(at("app"), at("door"));
  symlinkSync("/usr/local", at("app/out"));
  symlinkSync(at("app2"), at("app/beside"));
  // "app2" starts with the same letters as "app" but isn't inside it, so comparing needs the
  // separator. Allowed entries that are empty, missing or system folders are skipped, so "/"
  // doesn't admit everything.
  const cases: [dir: unknown, allowed: unknown[], real: string | null][] = [
    [at("app/src"), [at("app")], at("app/src")],
    [at("door/src"), [null, "", at("gone"), at("app")], at("app/src")],
    [at("app"), [at("door")], at("app")],
    [at("app2"), [at("app")], null],
    [at("app/beside"), [at("app")], null],
    [at("app/out"), [at("app"), "/", "/usr/local"], null],
    [at("app/gone"), [at("app")], null],
    [`${at("app")}\0`, [at("app")], null],
    [undefined, [at("app")], null],
  ];
  for (const [dir, allowed, real] of cases) expect(await pinFolder(dir, allowed), `${dir} in ${allowed}`).toBe(real);
});

/**
 * ProgramFiles is left out, so "D:\Program Files" is recognized only through SystemDrive and the
 * built-in names.
 */
const env = { SystemDrive: "D:", SystemRoot: "D:\\WinNT", "ProgramFiles(x86)": "E:\\Tools" };
test.each([
  ["linux", "/", true],
  ["linux", "/usr/local/", true],
  ["linux", "/usrs", false],
  ["linux", "/var/home/ada/shop", false],
  ["linux", "/var/homes", true],
  ["darwin", "/private/var/db", true],
  ["darwin", "/Users/ada/Library", false],
  ["win32", "C:\\", true],
  ["win32", "d:/winnt/System32", true],
  ["win32", "D:\\Program Files\\x", true],
  ["win32", "e:\\tools", true],
  ["win32", "E:\\Toolset", false],
  ["win32", "\\\\nas\\team\\", true],
  ["win32", "\\\\nas\\team\\shop", false],
  ["win32", "C:\\Users\\Ada", false],
] as const)("on %s, %s is a system folder: %s", (platform, dir, expected) => {
  expect(isSystemFolder(dir, { platform, env })).toBe(expected);
});
