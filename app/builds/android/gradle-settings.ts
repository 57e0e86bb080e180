/** Processor architectures for React Native apps: phones and the emulator. No phone uses 32-bit x86. */
const RN_ARCHITECTURES = "armeabi-v7a,arm64-v8a,x86_64";
const IDLE_MINUTES = 30;

type Computer = { cpus: number; memoryBytes: number };

/**
 * Gradle settings for all builds: parallel, cached, and with a third of the memory. `gradleProperties` is for the shared Gradle home. `env`
 * repeats the options, because some Gradle clients ignore that file.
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
     * JVM options for signed builds, different for each key, so that each key gets its own daemon. Some Gradle versions keep the
     * environment variables with which the daemon started, and would sign with the previous app's key. Gradle reuses a daemon only with
     * equal JVM options. HeapDumpPath has no effect here.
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
