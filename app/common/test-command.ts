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

export const isTestCommand = (command: unknown): boolean => typeof command === "string" && TEST_COMMAND.test(command);
