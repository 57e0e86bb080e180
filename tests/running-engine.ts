/** Direct access to the coding engine of a running application. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import type { RunningEngine } from "../app/engine/engine.ts";
import { type Running, until } from "./launch.ts";

/** Process ids of engines whose environment contains this folder: those of one run of the application. */
export const enginesOf = (home: string) => processesOf(home, /opencode\0serve\0/);

export function processesOf(home: string, command: RegExp): number[] {
  return readdirSync("/proc").flatMap((name) => {
    try {
      if (!/^\d+$/.test(name) || !readFileSync(`/proc/${name}/environ`, "utf8").includes(home)) return [];
      return command.test(readFileSync(`/proc/${name}/cmdline`, "utf8")) ? [Number(name)] : [];
    } catch {
      return [];
    }
  });
}

/** Reads and answers the application's questions without the studio's cards. */
type Person = { questions: () => Promise<Question[]>; allow: (id: string) => Promise<unknown> };
type Question = { id: string; sessionID: string; permission: string; metadata?: { command?: string } };
type Way = Pick<RunningEngine, "origin" | "headers"> & { person?: Person };
declare const velmoDesktop: VelmoDesktop;

/** The URL and credentials of the application's engine, which must be running. */
export function engineOf({ home, page }: Running): Way {
  const { port } = JSON.parse(readFileSync(join(home, "config/Velmo Test/code-server.json"), "utf8"));
  const environment = readFileSync(`/proc/${enginesOf(home)[0]}/environ`, "utf8");
  const password = environment.match(/OPENCODE_SERVER_PASSWORD=(\w+)/)?.[1];
  return {
    origin: `http://127.0.0.1:${port}`,
    headers: { Authorization: `Basic ${btoa(`opencode:${password}`)}` },
    person: {
      async questions() {
        const answer = await page.evaluate(() => velmoDesktop.local.call("GET", "/permission"));
        return answer.ok ? (answer.data as Question[]) : [];
      },
      allow: (id) =>
        page.evaluate((id) => velmoDesktop.local.call("POST", `/permission/${id}/reply`, undefined, { reply: "once" }), id),
    },
  };
}

/** Opens a task in the engine, as the studio does. */
export async function openTask(engine: Way, folder: string) {
  const call = async (method: string, path: string, body?: unknown) => {
    const answer = await fetch(`${engine.origin}${path}?directory=${encodeURIComponent(folder)}`, {
      method,
      headers: { ...engine.headers, "content-type": "application/json" },
      body: body ? JSON.stringify(body) : null,
    });
    expect(answer.ok, `${method} ${path}: ${answer.status}`).toBe(true);
    return answer.status === 204 ? null : answer.json();
  };
  const { id } = (await call("POST", "/session", {})) as { id: string };
  const asked = engine.person?.questions ?? (() => call("GET", "/permission") as Promise<Question[]>);
  const questions = async () => (await asked()).filter(({ sessionID }) => sessionID === id);
  return {
    id,
    call,
    questions,
    say: (text: string) => call("POST", `/session/${id}/prompt_async`, { parts: [{ type: "text", text }] }),
    stop: () => call("POST", `/session/${id}/abort`),
    /** Allows the application's next question, and returns the question. */
    async allow() {
      const question = await until(async () => {
        const [first] = await questions();
        expect(first).toBeDefined();
        return first!;
      }, 60_000);
      await engine.person?.allow(question.id);
      return question.permission;
    },
  };
}
