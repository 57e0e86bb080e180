import { execFile } from "node:child_process";
import { invocation } from "../../programs/invocation.ts";

export type RunOptions = {
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  /** Kills the tool. The call then rejects with the signal's reason. */
  signal?: AbortSignal | undefined;
  /** Kills the tool after this time. Only for tools that wait for another device or program, which may never respond. */
  timeoutMs?: number;
  encoding?: BufferEncoding;
};
export type Output = { stdout: string; stderr: string };
export type Run = (program: string, args: string[], options?: RunOptions) => Promise<Output>;

const MAX_OUTPUT = 16 * 1024 * 1024;

/** The tool ran and exited with an error. `output` contains the reason. */
export class ToolFailure extends Error {
  readonly output: Output;
  /** Exit code. Null if the tool was killed, for example after a timeout. */
  readonly code: number | null;

  constructor(message: string, output: Output, code: number | null) {
    super(message);
    this.output = output;
    this.code = code;
  }
}

/** The tool isn't installed. */
export class MissingTool extends Error {}

/** On a Mac without Java, the tools of Java exist but only print this message. */
const NO_JAVA = /Unable to locate a Java Runtime/;

const lastLines = (text: string) => text.trim().split(/\r?\n/).slice(-3).join(" ").trim();

/** Runs a command line tool and returns its output. */
export const run: Run = (program, args, { env = process.env, cwd, signal, timeoutMs, encoding = "utf8" } = {}) => {
  // Without a UTF-8 locale, Java can't open paths with non-ASCII characters.
  const place = process.platform === "linux" ? { ...env, LC_ALL: "C.UTF-8" } : env;
  const { command, args: words, shell } = invocation(program, args, { env: place });
  return new Promise((resolve, reject) => {
    execFile(
      command,
      words,
      { env: place, cwd, shell, encoding, signal, timeout: timeoutMs, maxBuffer: MAX_OUTPUT, windowsHide: true },
      (error, stdout, stderr) => {
        if (!error) return resolve({ stdout, stderr });
        if (signal?.aborted) return reject(signal.reason);
        if (error.code === "ENOENT" || NO_JAVA.test(stderr)) return reject(new MissingTool(`${program} was not found.`));
        const code = typeof error.code === "number" ? error.code : null;
        const message = lastLines(stderr) || lastLines(stdout) || error.message;
        reject(new ToolFailure(message, { stdout, stderr }, code));
      },
    );
  });
};
