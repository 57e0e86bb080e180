/** The built-in server's run script: started by the shell, told what to serve over the message channel between them. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { startServer } from "./server.ts";

type Start = { type: "start"; port: number; dataDir: string; admins: string[]; openrouterKey: string | null };
type Message = Start | { type: "stop" };

/** Where the built studio lies, seen from this script: in the repository, or beside it in an installed application. */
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
// One request that goes wrong must not end everybody else's.
process.on("uncaughtException", (error) => console.error("uncaught exception:", error));
process.on("unhandledRejection", (reason) => console.error("unhandled rejection:", reason));
// The shell is gone: nobody is left to serve.
process.on("disconnect", leave);
