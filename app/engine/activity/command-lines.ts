/** What a command line tells about itself: whether it runs tests, and how long it may run. */
import { type Fields, numberOf } from "./fields.ts";

const TEST_FORMS = [
  /(?:npm|pnpm|yarn|bun)\s+(?:run\s+)?(?:test|e2e|vitest|jest)/,
  /npx\s+(?:vitest|jest|mocha|playwright)/,
  /vitest|jest|mocha|pytest|py\.test|phpunit|rspec/,
  /python3?\s+-m\s+(?:pytest|unittest)/,
  /node(?:\s+--[\w=.-]+)*\s+--test/,
  /(?:cargo|go|dotnet|composer|make|playwright)\s+test/,
  /(?:mvn|gradle|gradlew)(?:\s+\S+)*\s+test/,
];
const TEST_COMMAND = new RegExp(`(?:^|[\\s;&|(])(?:${TEST_FORMS.map(({ source }) => source).join("|")})\\b`, "i");

/** Whether a command line runs a test suite. */
export const isTestCommand = (command: unknown): boolean => typeof command === "string" && TEST_COMMAND.test(command);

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
