import { existsSync } from "node:fs";
import { chmod } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { scrubSecrets } from "../common/secret-masks.ts";
import { findProgram, invocation } from "../programs/invocation.ts";
import { startProgram } from "../programs/program.ts";
import { endGradleBuild } from "./android/gradle-daemons.ts";
import type { RecipeStep } from "./types.ts";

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
export type StepResult = { tail: string[]; failure: null | { message: string; kind: "exit" | "missing" } };

/** Runs one build step and waits for its end. There is no timeout: on a slow line or computer, each try would fail. */
export async function runStep(step: RecipeStep, { signal, onLine, secrets = [], ...options }: Options): Promise<StepResult> {
  const { name, command, args, cwd, makeExecutable } = step;
  const tail: string[] = [];
  const failed = (message: string, kind: "exit" | "missing" = "exit") => ({ tail, failure: { message, kind } });
  if (signal.aborted) return failed(`${name} was stopped before it started.`);

  const env = { ...options.env, ...step.env };
  // If this fails, the step's own error says why.
  if (makeExecutable) await chmod(makeExecutable, 0o755).catch(() => {});
  if (isAbsolute(command) ? !existsSync(command) : !findProgram(command, env))
    return failed(`${command} was not found.`, "missing");

  const start = invocation(command, args, { env });
  const program = startProgram(start.command, start.args, {
    dir: cwd,
    shell: start.shell,
    env,
    signal,
    onLine(_stream, printed) {
      const line = scrubSecrets(printed, secrets).trimEnd();
      if (!line) return;
      tail.push(line);
      if (tail.length > TAIL_LINES) tail.shift();
      onLine?.(line);
    },
  });
  const { code } = await program.exited;
  if (signal.aborted) {
    await program.end();
    if (step.gradle) await endGradleBuild(cwd, env);
  }
  return code === 0 ? { tail, failure: null } : failed(`${name} failed (exit ${code}).`);
}
