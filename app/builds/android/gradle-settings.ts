/** Phones, and the emulator; nobody has a phone with 32-bit x86. */
const RN_ARCHITECTURES = "armeabi-v7a,arm64-v8a,x86_64";
const IDLE_MINUTES = 30;

type Computer = { cpus: number; memoryBytes: number };

/**
 * How Gradle builds every project: as fast as this computer allows, with a third of its memory. `gradleProperties` is for the home
 * that all builds share, `env` for those that use it, since some Gradle clients don't pass on what they are told.
 */
export function gradleSettings({ cpus, memoryBytes, gradleHome }: Computer & { gradleHome: string | null }) {
  const third = ((memoryBytes / 1e9) * 1024) / 3;
  const heap = Math.round(Math.min(4096, Math.max(1536, third)) / 256) * 256;
  const options = Object.entries({
    "org.gradle.caching": true,
    "org.gradle.parallel": true,
    "org.gradle.daemon": true,
    "org.gradle.daemon.idletimeout": IDLE_MINUTES * 60_000,
    "org.gradle.workers.max": Math.min(8, Math.max(1, cpus)),
  }).map(([name, value]) => `${name}=${value}`);
  const memory = `org.gradle.jvmargs=-Xmx${heap}m -XX:MaxMetaspaceSize=512m -Dfile.encoding=UTF-8`;
  return {
    /**
     * For what is signed. Some versions of Gradle keep the variables that their background process began with, and would sign an app
     * with the key of the one before: so each key has a process of its own. Gradle tells them apart by their Java options, of which
     * the last one does nothing here.
     */
    ownProcess: (signer: string) => `"-D${memory} -XX:HeapDumpPath=${signer.slice(0, 8)}"`,
    gradleProperties: ["# Written by Velmo for its builds (GRADLE_USER_HOME). Safe to delete.", ...options, memory, ""].join(
      "\n",
    ),
    env: {
      GRADLE_OPTS: options.map((option) => `-D${option}`).join(" "),
      ORG_GRADLE_PROJECT_reactNativeArchitectures: RN_ARCHITECTURES,
      ...(gradleHome ? { GRADLE_USER_HOME: gradleHome } : {}),
    },
  };
}
