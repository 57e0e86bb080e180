/** Entry point of the built-in server's process. The shell starts it and sends the options over the IPC channel. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { startServer } from "./server.ts";

type Start = { type: "start"; port: number; dataDir: string; admins: string[]; openrouterKey: string | null };
type Message = Start | { type: "stop" };

/** Possible folders of the built studio, relative to this script: in the repository, or next to it in an installed application. */
const STUDIOS = ["../../dist/app/web", "../app.asar/dist/app/web", "../app/dist/app/web"];

function findStudio(): string | null {
  const folders = [process.env.VELMO_STUDIO_DIR, ...STUDIOS.map((path) => join(import.meta.dirname, path))];
  return folders.find((folder) => folder && existsSync(join(folder, "index.html"))) ?? null;
}

let close: (() => Promise<void>) | null = null;

async function leave() {
  await close?.();
  process.exit(0);
}

process.on("message", async (message: Message) => {
  if (message.type === "stop") return leave();
  if (message.type !== "start" || close) return;
  try {
    const server = await startServer({ ...message, studioDir: findStudio() });
    close = server.close;
    process.send?.({ type: "ready", url: server.url, damagedFile: server.damagedFile });
  } catch (error) {
    console.error("could not start:", error);
    process.send?.({ type: "error", message: error instanceof Error ? error.message : String(error) }, () => process.exit(1));
  }
});
// Keep running: one failed request must not end the other sessions.
process.on("uncaughtException", (error) => console.error("uncaught exception:", error));
process.on("unhandledRejection", (reason) => console.error("unhandled rejection:", reason));
// The shell's process ended.
process.on("disconnect", leave);
