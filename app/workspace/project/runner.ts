import type { EventEmitter } from "node:events";
import type {
  DetectedProject,
  LogStream,
  PageCheck,
  RunnerLogEntry,
  RunnerSnapshot,
  RunnerState,
} from "../../bridge/runner-records.ts";

export type RunnerEvents = {
  state: [RunnerSnapshot];
  log: [stream: LogStream, line: string];
  /** A dev server process was started; it is noted so that a crash cannot leave it holding its port. */
  spawned: [{ pid: number; port: number; dir: string }];
  /** That dev server and everything it started have ended. */
  exited: [pid: number];
  /** Files of a watched static or Expo project changed. */
  "files-changed": [];
};

export type RunnerOptions = {
  /** Opens the page unseen and judges it. Without one a page that answers counts as running. */
  verify?: (url: string) => Promise<PageCheck>;
  env?: NodeJS.ProcessEnv;
  startTimeoutMs?: number;
  installTimeoutMs?: number;
  verifyTimeoutMs?: number;
};

export type ExecResult = {
  /** -1 when the program could not be started or was ended. */
  code: number;
  /** Both streams in the order they arrived. */
  output: string;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  cancelled: boolean;
};

/** Runs the project of one folder, made as `new ProjectRunner(dir, options)`. Every operation answers with a state; none throws. */
export interface ProjectRunner extends EventEmitter<RunnerEvents> {
  readonly dir: string;
  readonly state: RunnerState;
  readonly logs: RunnerLogEntry[];
  /** Whether a dev server or the built-in server is up. */
  readonly live: boolean;
  start(options?: { forceInstall?: boolean; offline?: boolean }): Promise<RunnerSnapshot>;
  stop(): Promise<RunnerSnapshot>;
  /** Asks the running page again and checks it again. */
  reverify(): Promise<RunnerSnapshot>;
  snapshot(): RunnerSnapshot;
  cancelInstall(reason?: string): boolean;
  /** A project file was edited during the run. */
  noteEdit(): void;
  needsRestartForEdits(): boolean;
  /** Nothing when it succeeded or is no longer wanted, else the failed snapshot. */
  install(project: DetectedProject, options?: { gen?: number }): Promise<RunnerSnapshot | undefined>;
  exec(
    bin: string,
    args: string[],
    options?: { timeoutMs?: number; env?: NodeJS.ProcessEnv; signal?: AbortSignal },
  ): Promise<ExecResult>;
}
