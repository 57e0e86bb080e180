/**
 * Finds timeouts that end work: with `VELMO_EARLY_TIMERS=1`, all timers of 2 s or more in the shell, the built-in server and the studio fire
 * ten times sooner. Each journey that then fails shows such a timeout, or a notice that is meant to disappear.
 */
function fireTimersEarly() {
  type Timer = (work: never, ms?: number, ...more: never[]) => unknown;
  const early =
    (timer: Timer): Timer =>
    (work, ms = 0, ...more) =>
      timer(work, ms >= 2_000 ? ms / 10 : ms, ...more);
  const builtIn = globalThis.process?.getBuiltinModule;
  if (builtIn) {
    const isOwn = /main\.host\.js$|local-server\S*run\.js$/.test(process.argv[1] ?? "");
    if (!isOwn) return;
    const timers = builtIn("timers/promises") as unknown as { setTimeout: (ms?: number, ...more: never[]) => unknown };
    const { setTimeout: pause } = timers;
    timers.setTimeout = (ms = 0, ...more) => pause(ms >= 2_000 ? ms / 10 : ms, ...more);
    builtIn("module").syncBuiltinESMExports();
  }
  const { timeout } = AbortSignal;
  AbortSignal.timeout = (ms) => timeout.call(AbortSignal, ms >= 2_000 ? ms / 10 : ms);
  Object.assign(globalThis, {
    setTimeout: early(globalThis.setTimeout as unknown as Timer),
    setInterval: early(globalThis.setInterval as unknown as Timer),
  });
}

/** Script for Node and for pages. Undefined unless the timers should fire early. */
export const EARLY_TIMERS = process.env.VELMO_EARLY_TIMERS ? `(${fireTimersEarly})();\n` : undefined;
