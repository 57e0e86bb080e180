/** Loopback HTTP server through which the engine's `bash` tool runs commands. */

import { randomBytes } from "node:crypto";
import { bearerMatches, keepAlive, listenOnLoopback, readBody, sendJson } from "../../common/loopback-server.ts";
import { type CommandRequest, type Commands, refusal } from "./commands.ts";

const MAX = 2_000_000;

export async function startCommandServer(commands: Pick<Commands, "run">) {
  const key = randomBytes(24).toString("hex");
  const running = new Map<string, AbortController>();
  const server = await listenOnLoopback(async (request, response) => {
    if (request.method !== "POST" || !bearerMatches(request, key)) return sendJson(response, 401, { error: "unauthorized" });
    const asked = parse((await readBody(request, MAX))?.toString("utf8"));
    if (!asked) return sendJson(response, 400, { error: "not a command" });
    const name = JSON.stringify([asked.session, asked.call]);
    if (asked.stop) {
      running.get(name)?.abort();
      return sendJson(response, 200, {});
    }
    const stop = new AbortController();
    running.set(name, stop);
    // Stop the command when the engine disconnects: nobody would read the result.
    response.once("close", () => stop.abort());
    keepAlive(response);
    const result = await commands.run(asked, stop.signal).catch((error: Error) => refusal(error.message, 127));
    running.delete(name);
    sendJson(response, 200, result);
  });
  return { url: server.url, key, close: server.close };
}

function parse(text = ""): (CommandRequest & { stop: boolean }) | null {
  try {
    const { session, call, command, cwd, timeout, stop } = JSON.parse(text);
    if (![session, call, command, cwd].every((value) => typeof value === "string")) return null;
    return { session, call, command, cwd, timeout: typeof timeout === "number" ? timeout : undefined, stop: stop === true };
  } catch {
    return null;
  }
}
