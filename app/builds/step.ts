import { existsSync } from "node:fs";
import { chmod } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { scrubSecrets } from "../common/secret-masks.ts";
import { findProgram, invocation } from "../programs/invocation.ts";
import { startProgram } from "../programs/program.ts";
import { endGradleBuild } from "./android/gradle-daemons.ts";
import type { RecipeStep } from "./types.ts";

const TIMEOUT_MS = 15 * 60_000;
const TAIL_LINES = 200;

type Options = {
  env: NodeJS.ProcessEnv;
  /** Kills the step with all its descendants. */
  signal: AbortSignal;
  /** Called for each line, without colours and secrets. */
  onLine?: (line: string) => void;
  /** Replaced in all output. */
  secrets?: readonly string[];
};

/** `tail` contains the last lines. `failure` is also set if the step was stopped. */
export type StepResult = { tail: string[]; failure: null | { message: string; kind: "exit" | "timeout" | "missing" } };

/** Runs one build step and waits for its end. */
export async function runStep(step: RecipeStep, { signal, onLine, secrets = [], ...options }: Options): Promise<StepResult> {
  const { name, command, args, cwd, timeoutMs = TIMEOUT_MS, makeExecutable } = step;
  const tail: string[] = [];
  const failed = (message: string, kind: "exit" | "timeout" | "missing" = "exit") => ({ tail, failure: { message, kind } });
  if (signal.aborted) return failed(`${name} was stopped before it started.`);

  const env = { ...options.env, ...step.env };
  // If this fails, the step's own error says why.
  if (makeExecutable) await chmod(makeExecutable, 0o755).catch(() => {});
  if (isAbsolute(command) ? !existsSync(command) : !findProgram(command, env))
    return failed(`${command} was not found.`, "missing");

  const timeout = AbortSignal.timeout(timeoutMs);
  const over = AbortSignal.any([signal, timeout]);
  const start = invocation(command, args, { env });
  const program = startProgram(start.command, start.args, {
    dir: cwd,
    shell: start.shell,
    env,
    signal: over,
    onLine(_stream, printed) {
      const line = scrubSecrets(printed, secrets).trimEnd();
      if (!line) return;
      tail.push(line);
      if (tail.length > TAIL_LINES) tail.shift();
      onLine?.(line);
    },
  });
  const { code } = await program.exited;
  if (over.aborted) {
    await program.end();
    if (step.gradle) await endGradleBuild(cwd, env);
  }
  if (timeout.aborted) {
    return failed(`${name} took longer than ${Math.floor(timeoutMs / 60_000)} minutes and was stopped.`, "timeout");
  }
  return code === 0 ? { tail, failure: null } : failed(`${name} failed (exit ${code}).`);
}
