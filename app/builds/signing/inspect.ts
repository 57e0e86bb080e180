/** Reads the signature and the manifest of built Android files. */
import { join } from "node:path";
import { namesIn } from "../../common/file-stats.ts";
import { type RunOptions, run, ToolFailure } from "./run.ts";

type Inspecting = { env: NodeJS.ProcessEnv; signal?: AbortSignal };

/** Extracts the SHA-256 certificate fingerprint from the output of apksigner or keytool, in one format. */
export function parseCertSha256(text: string): string | null {
  const digits = /SHA-?256(?: digest)?:\s*([0-9a-f:]{64,95})/i.exec(text)?.[1]?.replaceAll(":", "").toLowerCase();
  return digits?.length === 64 ? digits : null;
}

/** Returns the paths of the newest Android build tools. Null if none are installed. */
export function buildTools(env: NodeJS.ProcessEnv, platform = process.platform) {
  const sdk = env.ANDROID_HOME || env.ANDROID_SDK_ROOT;
  if (!sdk) return null;
  const folder = join(sdk, "build-tools");
  const newest = versionsIn(folder).at(-1);
  if (!newest) return null;
  const [script, program] = platform === "win32" ? [".bat", ".exe"] : ["", ""];
  return { apksigner: join(folder, newest, `apksigner${script}`), aapt2: join(folder, newest, `aapt2${program}`) };
}

const versionsIn = (folder: string): string[] =>
  namesIn(folder)
    .filter((name) => /^\d/.test(name))
    .sort(new Intl.Collator("en", { numeric: true }).compare);

/** Parses the output of `aapt2 dump badging`. */
export function parseBadging(text: string) {
  const find = (pattern: RegExp) => pattern.exec(text)?.[1] ?? null;
  return {
    package: find(/^package: name='([^']*)'/m),
    versionCode: find(/versionCode='([^']*)'/),
    versionName: find(/versionName='([^']*)'/),
    // aapt2 doesn't escape quotes in the name. Older versions print only the `application:` line.
    label: find(/^application-label:'(.*)'\s*$/m) ?? find(/^application: label='(.*?)' icon='/m),
    minSdk: find(/^(?:minSdkVersion|sdkVersion):'(\d+)'/m),
    targetSdk: find(/^targetSdkVersion:'(\d+)'/m),
  };
}

/** Returns the signer's fingerprint, or null for an unsigned file. */
async function signerOf(tool: string, args: string[], options: RunOptions): Promise<string | null> {
  try {
    return parseCertSha256((await run(tool, args, options)).stdout);
  } catch (error) {
    if (error instanceof ToolFailure && /DOES NOT VERIFY/.test(error.output.stdout + error.output.stderr)) return null;
    throw error;
  }
}

export async function inspectApk(apk: string, using: Inspecting) {
  const tools = buildTools(using.env);
  if (!tools) throw new Error("The Android SDK build tools were not found (ANDROID_HOME is not set).");
  const [certSha256, badging] = await Promise.all([
    signerOf(tools.apksigner, ["verify", "--print-certs", apk], using),
    run(tools.aapt2, ["dump", "badging", apk], using),
  ]);
  return { certSha256, ...parseBadging(badging.stdout) };
}

export const inspectAab = async (aab: string, using: Inspecting) => ({
  certSha256: await signerOf("keytool", ["-printcert", "-jarfile", aab], using),
});
