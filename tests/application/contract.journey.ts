/*
 * Builds a set of checks with Vite, runs it as a separate program and judges the lines it prints
 * and its exit code. The same procedure runs once in Node against `host/` and once in Electron, if
 * that is installed.
 */
import { spawn } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { build } from "vite";
import { expect, test, vi } from "vitest";

const root = join(import.meta.dirname, "../..");

/** The path of Electron's program, or null if it isn't installed. */
function electronProgram(): string | null {
  const folder = join(createRequire(import.meta.url).resolve("electron/package.json"), "..");
  // This note holds the program's path relative to `dist`. Without the note, or if it names a
  // missing file, the result is null and the Electron test is skipped.
  const note = join(folder, "path.txt");
  const program = existsSync(note) ? join(folder, "dist", readFileSync(note, "utf8")) : "";
  return program && existsSync(program) ? program : null;
}

async function pointsOf(modes: string[], program: string, file: string) {
  // The builds run one after the other, and the program starts only when the last one has
  // finished.
  for (const mode of modes) await build({ configFile: join(root, "vite.config.ts"), mode });
  const child = spawn(program, [join(root, "dist/contract", file)], { env: { ...process.env, DISPLAY: "" } });
  let text = "";
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (chunk) => (text += chunk));
  const code = await new Promise((resolve) => child.once("exit", resolve));
  return { code, text };
}

// Opens many windows in sequence, which is slow on a busy machine. Each test point has its own timeout.
vi.setConfig({ testTimeout: 240_000 });

test("host/ behaves like Electron wherever the shell relies on it", async () => {
  // Runs up to its first `await` and then lets the copying below proceed, so the scripts are in
  // place before the program is spawned. They must already exist in `dist/app`, or the copy
  // throws.
  const run = pointsOf(["contract-preload-host", "contract-host"], process.execPath, "main.host.js");
  mkdirSync(join(root, "dist/contract"), { recursive: true });
  for (const script of ["page-world.host.js", "on-screen.host.js", "views.host.js", "choosers.host.js"]) {
    copyFileSync(join(root, "dist/app", script), join(root, "dist/contract", script));
  }
  const { code, text } = await run;
  expect(text).not.toMatch(/^broken: /m);
  // Without this line, a program that printed nothing and exited with 0 would pass.
  expect(text).toMatch(/^holds: /m);
  expect(code).toBe(0);
});

test.skipIf(!electronProgram())("and so does Electron", async () => {
  const { code, text } = await pointsOf(["contract-preload", "contract"], electronProgram()!, "main.js");
  expect(text).not.toMatch(/^broken: /m);
  expect(code).toBe(0);
});
