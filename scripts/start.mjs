// @ts-check
/** `npm start`: installs what is missing, builds what has changed, and opens the application with its built-in server. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { installPackages, installPrograms } from "./setup.mjs";

installPackages();
const { build, root } = await import("./build.mjs");

const args = process.argv.slice(2).filter((arg) => arg !== "--electron");
const electron = process.platform !== "linux" || process.argv.includes("--electron");
if (!electron) installPrograms(["chromium"]);
await build({ host: electron ? "electron" : "chromium" });

const seen = electron || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
console.log(`Velmo is opening with its built-in server${seen ? "" : ", without a display"}. Press Ctrl+C to stop it.`);
const program = electron
  ? { command: (await import("electron")).default, args: [".", ...args] }
  : { command: process.execPath, args: [join(root, "dist/app/main.host.js"), ...args] };
const child = spawn(/** @type {any} */ (program.command), program.args, { cwd: root, stdio: "inherit" });
for (const signal of /** @type {const} */ (["SIGINT", "SIGTERM", "SIGHUP"])) process.on(signal, () => child.kill(signal));
// npm forwards signals only to its shell, which ends silently. End the application when the parent process changes.
const parent = process.ppid;
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== parent && child.kill("SIGTERM"), 300).unref();
child.on("exit", (code, signal) => process.exit(signal ? 1 : (code ?? 0)));
