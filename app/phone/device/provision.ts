/** Creates the agent's phone: Google's Android tools, the system image and the virtual device. */
import { existsSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { AGENT_AVD_NAME } from "../../builds/android/agent-phone.ts";
import { unpack } from "../../builds/toolchains/unpack.ts";
import { isFile } from "../../common/file-stats.ts";
import { androidTools, type Downloads, downloadTo } from "../downloads.ts";
import { runStep } from "../setup-step.ts";
import { javaEnvironment } from "./java.ts";
import type { AgentSdk } from "./sdk.ts";

type Making = Pick<Downloads, "progress" | "signal"> & {
  java: string;
  /** The person accepted Google's licence. `sdkmanager` gets this answer. */
  accepted: boolean;
};

export async function installAndroidTools(sdk: AgentSdk, given: Downloads) {
  const { manifest, computer, progress, signal } = given;
  const source = androidTools(manifest, computer);
  if (!source) throw new Error("Velmo did not return an Android tools address it could use.");
  progress.step("Downloading the Android tools (~150 MB)…");
  const unpacked = join(sdk.root, "cmdline-tools-staging");
  try {
    await downloadTo(sdk.toolsZip, source, "Android tools", given);
    progress.step("Unpacking them…");
    await rm(unpacked, { recursive: true, force: true });
    await unpack(sdk.toolsZip, unpacked, { format: "zip", layout: {}, signal });
    const tools = join(unpacked, "cmdline-tools");
    if (!existsSync(tools)) throw new Error("The Android tools unpacked without a cmdline-tools folder.");
    // `sdkmanager` must be in `cmdline-tools/latest`.
    const latest = dirname(dirname(sdk.sdkmanager));
    await rm(latest, { recursive: true, force: true });
    await mkdir(dirname(latest), { recursive: true });
    await rename(existsSync(join(tools, "latest")) ? join(tools, "latest") : tools, latest);
  } finally {
    await Promise.all([unpacked, sdk.toolsZip].map((left) => rm(left, { recursive: true, force: true })));
  }
  if (!isFile(sdk.sdkmanager)) throw new Error("The Android tools unpacked without an sdkmanager.");
}

/** Installs the emulator and creates the phone if it's missing. `anew` recreates the phone and deletes all data on it. */
export async function makePhone(sdk: AgentSdk, { accepted, java, anew = false, ...options }: Making & { anew?: boolean }) {
  if (accepted !== true) throw new Error("Google's Android SDK licence has not been accepted.");
  const common = { dir: sdk.root, env: { ...sdk.env, ...javaEnvironment(java) } };
  await mkdir(sdk.avds, { recursive: true });
  const stays = sdk.hasPhone() && !anew;
  const image = stays && sdk.agentPhoneNeedsUpgrade() ? sdk.retiredImage : sdk.image;
  const install = {
    ...common,
    name: "Install the Android tools",
    command: sdk.sdkmanager,
    args: [`--sdk_root=${sdk.root}`, "platform-tools", "emulator", image],
    input: "y\n".repeat(20),
  };
  const create = {
    ...common,
    name: "Create the phone",
    command: sdk.avdmanager,
    args: ["create", "avd", "--name", AGENT_AVD_NAME, "--package", sdk.image, "--force"],
    // Answer "no" to the prompt for a custom hardware profile.
    input: "no\n",
  };
  await runStep(install, options);
  if (stays) return;
  // Marker file: the previous phone is lost from here on, and the new one is incomplete until the last step.
  await writeFile(sdk.unfinished, "");
  await runStep(create, options);
  sdk.applyPhoneSettings();
  await rm(sdk.unfinished);
}

/** Deletes the old system image (about 4 GB). A failure is only logged, because the phone works anyway. */
export async function removeRetiredImage(sdk: AgentSdk, { java, progress, signal }: Omit<Making, "accepted">) {
  const step = {
    name: "Remove the old phone image",
    command: sdk.sdkmanager,
    args: [`--sdk_root=${sdk.root}`, "--uninstall", sdk.retiredImage],
    dir: sdk.root,
    env: { ...sdk.env, ...javaEnvironment(java) },
  };
  const quiet = { step: progress.step, say() {} };
  await runStep(step, { progress: quiet, signal }).catch(({ message }) =>
    progress.say(`Could not remove the old image: ${message.slice(0, 160)}`),
  );
}
