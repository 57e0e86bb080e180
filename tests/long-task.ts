import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import type { EngineMessage, EngineSession } from "../app/web/engine/engine-records.ts";
import { type Running, until } from "./launch.ts";
import type { ModelServer } from "./model-server.ts";
import { enginesOf } from "./running-engine.ts";

declare const velmoDesktop: VelmoDesktop;

/** Repeats a turn, in the engine's storage format. */
function lengthen(session: EngineSession, turn: EngineMessage[], parts: number) {
  const id = "ses_00000000benchbenchbenchbe";
  const count = Math.ceil(parts / turn.flatMap(({ parts }) => parts).length);
  let made = 0;
  const next = (kind: string) => `${kind}_0000${String(++made).padStart(8, "0")}benchbenchbenc`;
  const messages = Array.from({ length: count }, (_, number) => {
    const time = { created: number, completed: number };
    const ids = new Map(turn.map(({ info }) => [info.id, next("msg")]));
    return turn.map(({ info, parts }) => {
      const messageID = ids.get(info.id)!;
      const parentID = ids.get((info as { parentID?: string }).parentID ?? "");
      return {
        info: { ...info, time, id: messageID, sessionID: id, ...(parentID && { parentID }) },
        parts: parts.map((part) => ({ ...part, id: next("prt"), messageID, sessionID: id })),
      };
    });
  }).flat();
  return { info: { ...session, id, title: "Long" }, messages };
}

/** Creates two tasks in one folder: one with a single turn that writes and reads a file, and one with this many message parts. */
export async function makeLongTask({ page, home }: Running, model: ModelServer, parts: number) {
  await page.evaluate(() => velmoDesktop.local.start());
  const folder = (await page.evaluate(() => velmoDesktop.local.newTaskFolder("Bench")))!;
  const call = async <Answer>(method: string, path: string, body?: unknown) =>
    (
      await page.evaluate(
        ([method, path, directory, body]) => velmoDesktop.local.call(method as string, path as string, { directory }, body),
        [method, path, folder, body],
      )
    ).data as Answer;
  const say = (id: string, text: string) => call("POST", `/session/${id}/prompt_async`, { parts: [{ type: "text", text }] });
  const idle = (id: string) =>
    until(async () => expect(await call<object>("GET", "/session/status")).not.toHaveProperty(id), 60_000);

  const file = join(folder, "a.ts");
  model.say(
    { calls: [{ name: "write", args: { filePath: file, content: "export {};\n" } }] },
    { text: "It is **written**.", calls: [{ name: "read", args: { filePath: file } }] },
    { text: "And read: `export {}`." },
  );
  const session = await call<EngineSession>("POST", "/session", {});
  await say(session.id, "Write a file.");
  const messages = () => call<EngineMessage[]>("GET", `/session/${session.id}/message`);
  await until(async () => expect(JSON.stringify(await messages())).toContain("And read"), 60_000);
  await idle(session.id);
  const long = lengthen(session, await messages(), parts);
  const saved = join(home, "long.json");
  writeFileSync(saved, JSON.stringify(long));
  // The engine's data folder is set in its environment.
  const engine = readFileSync(`/proc/${enginesOf(home)[0]}/environ`, "utf8").split("\0");
  const store = engine.find((line) => line.startsWith("XDG_DATA_HOME="))!.slice("XDG_DATA_HOME=".length);
  const env = { ...process.env, HOME: home, XDG_DATA_HOME: store, OPENCODE_DISABLE_MODELS_FETCH: "1" };
  execFileSync(join(import.meta.dirname, "../bin/opencode"), ["import", saved], { cwd: folder, env });
  return { folder, long: long.info.id, short: session.id, say, idle };
}
