import { delimiter, dirname, isAbsolute, join } from "node:path";
import { run } from "../../builds/signing/run.ts";
import { envForPrograms } from "../../common/child-environment.ts";

const ON_A_MAC = [
  "/opt/homebrew/opt/openjdk/bin/java",
  "/usr/local/opt/openjdk/bin/java",
  "/Applications/Android Studio.app/Contents/jbr/Contents/Home/bin/java",
];

/** Minimum Java version for Google's Android tools. */
const MIN_JAVA_VERSION = 17;
const isNewEnough = (said: string) => Number(/version "(?:1\.)?(\d+)/.exec(said)?.[1] ?? MIN_JAVA_VERSION) >= MIN_JAVA_VERSION;

/** Finds a suitable Java. Tests each candidate, because macOS has a stub in PATH that only says that Java is missing. */
export async function findJava(platform: NodeJS.Platform): Promise<string | null> {
  const env = envForPrograms();
  const places = platform === "darwin" ? ON_A_MAC : ["/usr/lib/jvm/default-java/bin/java"];
  for (const java of [...(env.JAVA_HOME ? [join(env.JAVA_HOME, "bin/java")] : []), ...places, "java"]) {
    const works = await run(java, ["-version"], { env, timeoutMs: 15_000 }).then(
      ({ stdout, stderr }) => isNewEnough(stderr + stdout),
      () => false,
    );
    if (works) return java;
  }
  return null;
}

/** Environment variables that make the SDK's tools use this Java. */
export function javaEnvironment(java: string): NodeJS.ProcessEnv {
  // Found in PATH. `JAVA_HOME` must be removed, because it points to a Java that doesn't work.
  if (!isAbsolute(java)) return { JAVA_HOME: undefined };
  const bin = dirname(java);
  return { JAVA_HOME: dirname(bin), PATH: [bin, envForPrograms().PATH].filter(Boolean).join(delimiter) };
}
