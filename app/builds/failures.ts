/*
 * Turns the output of a failed build step into a category with a summary for the agent, and
 * decides whether the step runs again by itself. The output is first stripped of misleading lines,
 * then tested against an ordered list of rules, and goes to the project's general classifier if
 * none fits. The category found there drives everything after it: retryPlan, the default messages
 * for the person and the advice for the agent look it up by name. A category renamed in the rules
 * must therefore be renamed in those lists, too.
 */
import { basename } from "node:path";
import { stripAnsi } from "../common/redact.ts";
import { classifyFailure } from "../local-work/project/failures.ts";
import type { RecipeStep } from "./types.ts";

/**
 * `retryable` marks failures that aren't the code's fault, which is wider than what retryPlan
 * repeats by itself: a network failure has the flag but gets no automatic retry. The category is a
 * plain string because the general classifier adds names that no rule here has, such as
 * "missing-module".
 */
type BuildFailureClass = { category: string; summary: string; retryable?: true; forPerson?: string };

/** Gradle prints this list of variable names after a daemon crash. Removed, because it would match the rule for missing variables. */
const NAMES_OF_VARIABLES = /^.*Configuring env variables.*$/gm;
/** Kotlin continues without its daemon after these messages, so the failure has another cause. */
const WITHOUT_DAEMON = /^.*(?:kotlin daemon|Daemon compilation failed|fallback strategy).*$/gim;

/**
 * A function gets the match of the rule's `signs`: index 0 is the whole match and the groups start
 * at 1, which is why the functions below skip the first element.
 */
type RuleText = string | ((found: RegExpExecArray) => string);
/**
 * `signs` must not have the g flag. With it, test() would remember its position, and the exec()
 * that follows on the same text would start after the match and could return null.
 */
type Rule = Omit<BuildFailureClass, "summary" | "forPerson"> & { signs: RegExp; summary: RuleText; forPerson?: RuleText };

/** The first matching rule wins. Infrastructure errors come before code errors, which they often cause. */
const RULES: Rule[] = [
  {
    category: "disk",
    signs: /No space left on device|ENOSPC|There is not enough space on the disk|disk (?:is )?full/i,
    summary: "The disk is full. The user must free some space before building again; this is not a code bug.",
  },
  {
    category: "toolchain",
    signs: /SDK location not found|ANDROID_HOME|ANDROID_SDK_ROOT.*not set/i,
    summary: "Gradle could not find the Android SDK. Ensure the android-sdk toolchain and build again.",
  },
  {
    category: "toolchain",
    signs: /Unsupported class file major version|requires Java \d|JAVA_HOME is not set|No Java runtime present/i,
    summary: "The build needs a different Java than the one it found.",
  },
  {
    category: "build",
    signs: /Capacitor CLI requires NodeJS\D*(\d+)/,
    // `\D*` skips the ">=" before the number, and the group takes only the major version:
    // "requires NodeJS >=24.0.0" gives 24.
    summary: ([, version]) =>
      `The project's version of Capacitor needs Node.js ${version}, and this build's Node.js is older. Use an earlier major version of all @capacitor packages and build again.`,
    forPerson:
      "The app’s version of Capacitor needs a newer Node.js than Velmo has. Ask the agent to use an earlier version of Capacitor, then try again.",
  },
  {
    category: "toolchain",
    signs: /No export template found|export templates? (?:are )?(?:missing|not found)/i,
    summary: "Godot's export templates are missing.",
  },
  {
    category: "build",
    // The reason is on the next line.
    signs: /Cannot export project with preset "([^"]*)" due to configuration errors:\s*(\S.*)/,
    // `\s*` crosses the line break after the colon, so the reason is the first line with text on
    // it. `\S` requires at least one character, so `reason` is set whenever the rule matches.
    summary: ([, preset, reason]) =>
      `Godot refused the ${preset} export: ${reason!.trim()} Change that in project.godot or export_presets.cfg and build again.`,
  },
  {
    category: "memory",
    signs:
      /java\.lang\.OutOfMemoryError|Java heap space|GC overhead limit exceeded|OutOfMemoryError: Metaspace|Could not reserve enough space for (?:the )?object heap|There is insufficient memory for the Java Runtime|The paging file is too small|Not enough memory to run compilation/i,
    summary: "The build ran out of memory (Gradle or Kotlin). This is not a code bug.",
    retryable: true,
  },
  {
    category: "daemon",
    signs:
      /Gradle build daemon (?:disappeared unexpectedly|has been stopped)|Could not connect to the Gradle daemon|Could not receive a message from the daemon|Daemon (?:vm )?(?:was |has been )?(?:killed|crashed|stopped)|Could not connect to kotlin daemon|Kotlin daemon (?:has )?(?:terminated|crashed)/i,
    summary: "A Gradle or Kotlin background process stopped in the middle of the build. This is not a code bug.",
    retryable: true,
  },
  {
    category: "locked",
    signs:
      /Timeout waiting to lock|is currently in use by another Gradle instance|being used by another process|\bEBUSY\b|resource busy or locked|Unable to delete (?:directory|file)|Could not (?:delete|move) (?:file|path)|\bEPERM: operation not permitted, (?:unlink|rename|rmdir)/i,
    summary:
      "A file the build needs was locked by another process (another build, the live preview or antivirus). This is not a code bug.",
    retryable: true,
  },
  {
    category: "build",
    signs:
      /\[android\.dangerous\]|withAndroid\w*Mod|Crc error|Could not find MIME for Buffer|PluginError|ConfigError|Failed to resolve plugin/i,
    summary:
      "expo prebuild could not use the project's app.json or an image it names. Fix app.json and the files in assets/ (see the output).",
  },
  {
    category: "path",
    signs:
      /Filename longer than 260 characters|ENAMETOOLONG|The filename or extension is too long|path (?:is )?too long|exceeds the maximum path length|object file directory .{0,40} has \d+ characters/i,
    summary:
      "A file path in the build is longer than Windows allows (260 characters). This is not a code bug: move the project to a short folder (for example C:\\apps\\<name>) and build again.",
  },
  {
    category: "network",
    signs: /getaddrinfo (?:ENOTFOUND|EAI_AGAIN) ([\w.-]+)/,
    // The host ends at the first character that is not a letter, digit, underscore, dot or hyphen.
    // This rule has to stay before the general network rule, which would match some of the same
    // outputs without naming the server.
    summary: ([, host]) => `The build needs a download from ${host}, which can't be reached.`,
    forPerson: ([, host]) =>
      `The build needs a download from ${host}, which can’t be reached. Check the internet connection, then try again.`,
    retryable: true,
  },
  {
    category: "network",
    // "Could not resolve" and "Could not get" alone also appear for wrong names in the project.
    signs:
      /Could not (?:download|get resource|(?:GET|HEAD) ')|Connection (?:reset|refused|timed out)|Read timed out|UnknownHostException/i,
    summary: "A download the build needs failed (no internet, or a package server did not answer).",
    retryable: true,
  },
  {
    category: "build",
    signs: /\bERESOLVE\b|Could not resolve dependency:|No matching version found|\bE404\b|Could not find [\w.-]+:[\w.-]+:/i,
    summary: "The project names packages that don't exist or don't go together.",
  },
  {
    category: "build",
    signs:
      /Execution failed for task|Compilation failed|error: cannot find symbol|e: file:|FAILURE: Build failed|Parse Error|SCRIPT ERROR|error TS\d/i,
    summary: "The code failed to compile.",
  },
];

/** Classifies a failed build step by its output. */
export function classifyBuildFailure(output: string): BuildFailureClass {
  // Colour codes go first, since they can split a phrase that a rule looks for, as in a red
  // "Execution failed" followed by a plain " for task". The list of variable names goes next: its
  // ANDROID_HOME would match the toolchain rule, which stands before the daemon rule.
  const text = stripAnsi(output).replace(NAMES_OF_VARIABLES, "");
  const withoutWarnings = /Using fallback strategy/i.test(text) ? text.replace(WITHOUT_DAEMON, "") : text;
  // Only the daemon rule sees the shortened text. The other rules get the full one, so a sign that
  // shares a line with a daemon message still counts.
  const rule = RULES.find(({ category, signs }) => signs.test(category === "daemon" ? withoutWarnings : text));
  if (!rule) {
    // Only these two fields are passed on, so a failure classified here carries neither
    // `retryable` nor a message of its own for the person.
    const { category, summary } = classifyFailure(text);
    return { category, summary };
  }
  // Takes the pattern and the unresolved texts out; `failure` keeps the category and, where the
  // rule has it, `retryable`.
  const { signs, summary, forPerson, ...failure } = rule;
  // Can't be null, even for the daemon rule that was tested on the shortened text: its pattern
  // matches within one line, and each line left there is also in `text`.
  const found = signs.exec(text)!;
  const textOf = (text: RuleText) => (typeof text === "string" ? text : text(found));
  // Without a text for the person the key is absent, not undefined.
  return { ...failure, summary: textOf(summary), ...(forPerson && { forPerson: textOf(forPerson) }) };
}

/** Categories worth an automatic retry: a new daemon starts, or another program releases the lock. */
const RETRIED = ["memory", "daemon", "locked"];
/** Delays before the second and the third attempt. */
const RETRY_DELAYS_MS = [5_000, 15_000];
/**
 * One first attempt plus one for each delay, now 3. Another delay in the list adds an attempt here
 * and in retryPlan together.
 */
export const MAX_STEP_ATTEMPTS = RETRY_DELAYS_MS.length + 1;

/** Returns how to retry the step after failed attempt number `attempt`, or null for no retry. */
export function retryPlan({ category }: BuildFailureClass, attempt: number, step: RecipeStep) {
  // `attempt` counts from 1: 1 gives 5 seconds, 2 gives 15 seconds, and 3 runs past the end of the
  // list, which means no retry.
  const delayMs = RETRY_DELAYS_MS[attempt - 1];
  if (delayMs === undefined || !RETRIED.includes(category)) return null;
  // Only for Gradle itself: Flutter doesn't accept Gradle's options.
  if (!step.gradle || !/^gradlew?(?:\.bat)?$/i.test(basename(step.command))) return { delayMs, step };
  // Run Gradle without a daemon. The shared daemons keep running: they may be working on other builds.
  const wanted = ["--no-daemon", ...(category === "memory" ? ["--max-workers=2"] : [])];
  // Compares only the part before "=", so a step that already has `--max-workers=8` keeps its own
  // value. On the second retry the step has the options from the first, and nothing is added.
  const missing = wanted.filter((option) => !step.args.some((arg) => arg.startsWith(option.split("=")[0]!)));
  // Builds a new step and a new args array, so the caller's step stays as it was. After a memory
  // error, `assembleRelease` becomes `assembleRelease --no-daemon --max-workers=2`; after a daemon
  // error only `--no-daemon` is added.
  return { delayMs, step: { ...step, args: [...step.args, ...missing] } };
}

const REPAIR = "Ask the agent to repair it, then try again.";
const LACKS_TOOL = "A tool that this build needs is missing, or is another version. Ask the agent to set it up, then try again.";

/** Default messages for the person, by failure category. */
export const PERSON_MESSAGES: Readonly<Record<string, string>> = {
  disk: "The disk is full. Free some space, then try again.",
  toolchain: LACKS_TOOL,
  "missing-tool": LACKS_TOOL,
  memory: "This computer ran out of memory. Close other large programs, then try again.",
  daemon: "A program that the build runs stopped unexpectedly. Try again.",
  locked: "Another program holds a file that the build needs. Close what works on this project, then try again.",
  path: "The project lies too deep in folders for Windows. Move it to a short folder, such as C:\\apps, then try again.",
  network: "A download that the build needs failed. Check the internet connection, then try again.",
  permission: "The build may not read or write one of its files. Check who may change the project’s folder, then try again.",
  timeout: "A step took too long, so it was stopped. Try again: what is done already goes faster.",
  "missing-module": `The project lacks something that its code uses. ${REPAIR}`,
  build: `There is a mistake in the project. ${REPAIR}`,
  check: "The files were made, but not all is right with them: see what was found.",
  "not-buildable": "Nothing in this folder can be built this way yet. Ask the agent to prepare it, then try again.",
};

/**
 * Has an entry for each category that a rule above marks retryable. Other categories get the
 * general sentence from retryableAdvice.
 */
const RETRYABLE_ADVICE: Readonly<Record<string, string>> = {
  network: "This is a network failure: build again when the connection is back; it is not a code bug.",
  memory: "The build ran out of memory: close other heavy programs, then build again; it is not a code bug.",
  daemon: "A Gradle or Kotlin background process stopped during the build: build again; it is not a code bug.",
  locked:
    "Another program held a file the build needs (another build, the live preview or antivirus): build again once it is done; it is not a code bug.",
};

/** Advice for the agent after a retryable failure. */
export const retryableAdvice = (category: string) => RETRYABLE_ADVICE[category] ?? "This is not a code bug: build again.";
