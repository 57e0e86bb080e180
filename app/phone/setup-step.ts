/** A setup step: an external program whose output is shown to the person. */
import { envForPrograms } from "../common/child-environment.ts";
import { startProgram } from "../programs/program.ts";
import type { Progress } from "./progress/progress-window.ts";

export type Step = {
  name: string;
  detail?: string;
  command: string;
  args: string[];
  dir: string;
  env?: NodeJS.ProcessEnv;
  input?: string;
};
type Options = { progress: Pick<Progress, "say" | "step">; signal: AbortSignal };

const LONGEST_LINE = 160;
const LAST_WORDS = 3;

/**
 * Runs a step until its program exits or the signal is aborted. Rejects with the last lines that the program printed, preferably from
 * stderr.
 */
export async function runStep(step: Step, { progress, signal }: Options) {
  const { name, detail, command, args, dir, env, input } = step;
  progress.step(`${name}${detail ? ` (${detail})` : ""}…`);
  progress.say(`--- ${name}`);
  const last: Record<"stdout" | "stderr", string[]> = { stdout: [], stderr: [] };
  const program = startProgram(command, args, {
    dir,
    env: { ...envForPrograms(), ...env },
    ...(input !== undefined && { input }),
    signal,
    onLine(stream, printed) {
      // A progress bar redraws its line after "\r": use only the last version.
      const line = printed.trimEnd().split("\r").at(-1)!;
      if (!line.trim()) return;
      last[stream] = [...last[stream], line.trim()].slice(-LAST_WORDS);
      progress.say(line.slice(0, LONGEST_LINE));
    },
  });
  const { code } = await program.exited;
  signal.throwIfAborted();
  if (code === 0) return;
  const words = last.stderr.length ? last.stderr : last.stdout;
  throw new Error(words.join(" ") || `${name} failed (${program.text().trim() || `code ${code}`})`);
}
