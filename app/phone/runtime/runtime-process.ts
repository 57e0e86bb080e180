/**
 * The mobile runtime as it runs. The shell lends its tools to the engine, which by itself would start a runtime for each folder
 * that a task works in, and hand it the keys to all of its other tools.
 */
import { createInterface } from "node:readline";
import { envForPrograms } from "../../common/child-environment.ts";
import { isRecord } from "../../common/is-record.ts";
import { redact } from "../../common/redact.ts";
import { killTree } from "../../programs/kill-tree.ts";
import { startProcess } from "../../programs/program.ts";
import { currentSignal } from "../../tools/call-context.ts";
import type { ToolArguments, ToolDescriptor, ToolResult } from "../../tools/tool-server.ts";
import type { RuntimeCommand } from "./runtime-command.ts";

/** An interpreter's start and a look at the devices: while one hangs at its start, every message to the agent waits. */
export const STARTS_WITHIN = 30_000;
/** A runtime that was never started before compiles itself first. */
export const FIRST_START_WITHIN = 300_000;

type Message = { id?: unknown; method?: unknown; result?: unknown; error?: { message?: unknown } };

/** Starts it, until it has listed its tools. Fails with the reason, for the person. */
export async function startRuntime(
  { command, cwd, environment }: RuntimeCommand,
  { within, signal }: { within: number; signal?: AbortSignal },
) {
  const [python = "", ...args] = command;
  const env = { ...envForPrograms(), ...environment };
  const { child, run } = startProcess(python, args, { dir: cwd, env, input: null });
  const { stdin, stdout, stderr } = child;
  const answers = new Map<unknown, (message: Message) => void>();
  let asked = 0;
  let lastWords = "";
  const end = () => killTree([run], { graceMs: 0 });

  const ended = new Promise<never>((_, reject) => {
    const failed = (why: string) => reject(new Error(`The mobile runtime does not run: ${why}`));
    child.once("error", ({ message }) => failed(message));
    child.once("close", () => failed(lastWords || "it closed at once."));
  });
  ended.catch(() => {});
  createInterface({ input: stderr! }).on("line", (line) => {
    lastWords = redact(line.trim()).slice(0, 500) || lastWords;
  });
  createInterface({ input: stdout! }).on("line", (line) => {
    const message = parse(line);
    if (message && !message.method) answers.get(message.id)?.(message);
  });
  stdin!.on("error", () => {});
  const tell = (message: object) => void stdin!.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);

  async function ask(method: string, params: object, stopped?: AbortSignal): Promise<unknown> {
    const id = ++asked;
    const answer = new Promise<Message>((resolve) => answers.set(id, resolve));
    const stop = () => tell({ method: "notifications/cancelled", params: { requestId: id } });
    stopped?.addEventListener("abort", stop, { once: true });
    tell({ id, method, params });
    try {
      const { result, error } = await Promise.race([answer, ended]);
      if (error) throw new Error(String(error.message));
      return result;
    } finally {
      answers.delete(id);
      stopped?.removeEventListener("abort", stop);
    }
  }

  async function greet(): Promise<ToolDescriptor[]> {
    const clientInfo = { name: "velmo", version: "1" };
    await ask("initialize", { protocolVersion: "2025-06-18", capabilities: {}, clientInfo });
    tell({ method: "notifications/initialized" });
    const { tools } = (await ask("tools/list", {})) as { tools: ToolDescriptor[] };
    // Of what else it tells of them, the engine would hold it to the form of its answers.
    return tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
  }

  const late = AbortSignal.timeout(within);
  const given = AbortSignal.any([late, ...(signal ? [signal] : [])]);
  const givenUp = new Promise<never>((_, reject) => {
    const why = () => reject(new Error(`The mobile runtime did not start within ${within / 1_000} seconds.`));
    given.addEventListener("abort", why, { once: true });
  });
  try {
    const tools = await Promise.race([greet(), givenUp]);
    return {
      tools,
      /** Calls one of its tools. Where the engine's own call is stopped, the runtime hears of it. */
      call: async (name: string, args: ToolArguments) =>
        (await ask("tools/call", { name, arguments: args }, currentSignal())) as ToolResult,
      isRunning: () => child.exitCode === null && child.signalCode === null,
      /** Ends it with everything that it started. */
      close: async () => void (await end()),
    };
  } catch (error) {
    void end();
    throw error;
  }
}

function parse(line: string): Message | null {
  try {
    const message: unknown = JSON.parse(line);
    return isRecord(message) ? message : null;
  } catch {
    // Some library of it prints there.
    return null;
  }
}
