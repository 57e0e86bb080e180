/** How long a command may run. */
import { type Fields, numberOf } from "./fields.ts";

/** A positive number, also one that came as text. */
const positive = (value: unknown): number | undefined => {
  const number = numberOf(typeof value === "string" && value.trim() ? Number(value) : value);
  return number !== undefined && number > 0 ? number : undefined;
};

/** How long the engine's own shell tool lets a command run, in ms. */
export const ENGINE_BASH_DEFAULT_TIMEOUT_MS = positive(process.env.OPENCODE_EXPERIMENTAL_BASH_DEFAULT_TIMEOUT_MS) ?? 120_000;

/** The time in ms after which a tool call is stopped; undefined when that is not known. */
export function toolTimeoutBudget(tool: string, input: Fields): number | undefined {
  const seconds = positive(input.timeout_seconds) ?? positive(input.timeoutSeconds);
  return (
    positive(input.timeout) ??
    (seconds === undefined ? undefined : seconds * 1000) ??
    (tool === "bash" ? ENGINE_BASH_DEFAULT_TIMEOUT_MS : undefined)
  );
}
