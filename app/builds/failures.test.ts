/*
 * Feeds sample outputs of failed builds to classifyBuildFailure and checks the category, then
 * follows one Gradle step through retryPlan from the first failed attempt to the last. Several
 * samples carry signs of two categories at once, so they hold the order of the rules in place as
 * well as the patterns. Moving a rule can break a row whose own pattern nobody touched.
 */
import { expect, test } from "vitest";
import { classifyBuildFailure, retryPlan } from "./failures.ts";

test.each([
  // Infrastructure errors take precedence over the errors that follow from them.
  ["e: file:///A.kt\nException: java.lang.OutOfMemoryError: Metaspace\nExecution failed for task ':app:compile'", "memory"],
  ["> Could not resolve all files\n> Filename longer than 260 characters", "path"],
  ["\u001b[31mExecution failed\u001b[0m for task ':app:dex'.\n> java.io.IOException: No space left on device", "disk"],
  // Gradle prints variable names after a daemon crash. They don't mean that a variable is missing.
  ["Gradle build daemon disappeared unexpectedly\n[INFO] Configuring env variables: [PATH, ANDROID_HOME]", "daemon"],
  ["SDK location not found. Define it with an ANDROID_HOME variable", "toolchain"],
  // Kotlin continued without its daemon. The actual cause is the compile error.
  ["Could not connect to kotlin daemon. Using fallback strategy.\ne: file:///A.kt:1:1 Expecting an element", "build"],
  ["\u001b[31m[fatal]\u001b[39m The Capacitor CLI requires NodeJS >=24.0.0\n Please install the latest LTS version.", "build"],
  ['Exception in thread "main" java.net.UnknownHostException: services.gradle.org', "network"],
  // Gradle prints this line for a misspelt task too.
  ["Could not determine the dependencies of task ':app:assemble'.\n> Task 'x' not found\nFAILURE: Build failed", "build"],
  ["> Could not resolve com.example:notes:1.0.\n  > Could not GET 'https://dl.example/notes.pom'.", "network"],
  // Not a network failure: the agent can fix these.
  ["FAILURE: Build failed\n> Could not resolve all files\n  > Could not find com.example:notes:99.", "build"],
  ["FAILURE: Build failed\n> Could not get unknown property 'nme' for project ':app'.", "build"],
  ['npm error Could not resolve dependency:\nnpm error peer react@"^19.2.3" from react-native@0.85.0', "build"],
  ['error during build:\nCould not resolve "./Tide" from "src/main.js"', "missing-module"],
  ["npm error code ENOTFOUND\nrequest to https://registry.example failed", "network"],
])("classifies %j as %s", (output, category) => expect(classifyBuildFailure(output)).toMatchObject({ category }));

// The doubled space and "failedTask=build" after the host check that only the host is captured.
// The curly apostrophe in the pattern matches the text for the person; the summary for the agent
// has a straight one.
test("names the server of a failed download", () => {
  const { forPerson } = classifyBuildFailure("⨯ getaddrinfo ENOTFOUND github.com  failedTask=build");
  expect(forPerson).toMatch(/a download from github\.com, which can’t be reached/);
});

test("retries a step twice after an out-of-memory error, with fewer workers", () => {
  const memory = classifyBuildFailure("Java heap space");
  const gradle = { name: "Build", command: "/app/gradlew", args: ["assembleRelease"], cwd: "/app", gradle: true } as const;
  // `as const` makes args a readonly tuple, so the spread passes a mutable copy.
  const second = retryPlan(memory, 1, { ...gradle, args: [...gradle.args] })!;
  expect(second).toMatchObject({ delayMs: 5_000, step: { args: ["assembleRelease", "--no-daemon", "--max-workers=2"] } });
  // The step of the first retry goes in again, as in a real second retry. toEqual fails if an
  // option is appended twice.
  expect(retryPlan(memory, 2, second.step)).toEqual({ ...second, delayMs: 15_000 });
  expect(retryPlan(memory, 3, second.step)).toBeNull();
  // Still marked `gradle: true`, but its command isn't Gradle itself. toBe demands the very same
  // step object, not an equal copy.
  const flutter = { ...gradle, command: "flutter", args: ["build", "apk"] };
  expect(retryPlan(memory, 1, flutter)?.step).toBe(flutter);
});
