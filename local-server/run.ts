/** The built-in server's run script: started by the shell, told what to serve over the message channel between them. */
import { startServer } from "./server.ts";

type Start = { type: "start"; port: number; dataDir: string; admins: string[]; openrouterKey: string | null };
type Message = Start | { type: "stop" };

let close: (() => Promise<void>) | null = null;

async function leave() {
  await close?.();
  process.exit(0);
}

process.on("message", async (message: Message) => {
  if (message.type === "stop") return leave();
  if (message.type !== "start" || close) return;
  try {
    const server = await startServer(message);
    close = server.close;
    process.send?.({ type: "ready", url: server.url });
  } catch (error) {
    console.error("could not start:", error);
    process.send?.({ type: "error", message: error instanceof Error ? error.message : String(error) }, () => process.exit(1));
  }
});
// The shell is gone: nobody is left to serve.
process.on("disconnect", leave);
