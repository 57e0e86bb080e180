/*
 * Runs the setup of mobile automation from the first dialog to the files on disk. Dialogs,
 * progress windows and the network are simulated, while folders, archives and child processes are
 * real. Shell scripts play uv, adb, the emulator and the SDK tools, and marker files such as
 * `slow`, `broken` or `crashes` steer them. A test queues button labels, runs a setup, then
 * compares the recorded events and the remaining files. The tests share one temporary folder as
 * home and its `bin` on the PATH, so a program that one test puts there stays for the next unless
 * it's removed.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { tarOf, zipOf } from "../../tests/toolchain-lab.ts";
import { findProgram } from "../programs/invocation.ts";
import { createAgentPhone } from "./device/phone.ts";
import { agentSdk } from "./device/sdk.ts";
import { createMobileAutomation } from "./mobile-automation.ts";
import { restoreRuntime } from "./runtime/install-runtime.ts";
import { inspectRuntimeHome } from "./runtime/runtime-folder.ts";
import { phoneSettings } from "./settings.ts";

/**
 * The apostrophe and the space make a path fail wherever it reaches a shell without correct
 * quoting.
 */
const folder = mkdtempSync(join(tmpdir(), "velmo-mobile's own "));
/**
 * A copy, because `process.env` itself is changed below.
 */
const before = { ...process.env };
beforeAll(() => {
  // Isolates the test from an installed adb and from the real home folder.
  mkdirSync(join(folder, "bin"));
  // 127 is the status of a shell that can't find a command, so adb seems to be absent although the
  // file exists.
  writeFileSync(join(folder, "bin/adb"), "#!/bin/bash\nexit 127\n", { mode: 0o755 });
  process.env.PATH = [join(folder, "bin"), before.PATH].join(delimiter);
  process.env.HOME = folder;
  // The uv script refuses `pip` with status 3 unless VIRTUAL_ENV is the `.venv` of its current
  // folder. A setup that passes this inherited value on therefore fails.
  process.env.VIRTUAL_ENV = join(folder, "their own");
});
afterAll(() => {
  process.env = before;
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Plays uv in the current folder. A file `slow` makes it hang after it has created `started`, and
 * `broken` makes it fail with an error of several lines. The last `true` is needed because a test
 * that doesn't match would otherwise leave status 1.
 */
const PERSONS_UV = `#!/bin/bash
echo "uv $*" >&2
[ -e slow ] && { touch started; exec sleep 60; }
[ -e broken ] && { printf 'Resolving\\n\\nNo solution found\\nfor python 3.12\\n' >&2; exit 2; }
[ "$1" = venv ] && mkdir -p .venv/bin && touch .venv/bin/python
[ "$1" = pip ] && [ "$VIRTUAL_ENV" != "$PWD/.venv" ] && { echo "Not here" >&2; exit 3; }
true
`;
/**
 * The same script for the downloaded uv. It also demands that uv uses its own managed Python and
 * that the parent of its cache folder exists. The first line of the embedded script is a plain
 * comment here.
 */
const UV = `#!/bin/bash
[[ "$UV_PYTHON_PREFERENCE" == only-managed && -d "$(dirname "$UV_CACHE_DIR")" ]] || exit 1
${PERSONS_UV}`;
/**
 * Started normally, it writes its arguments to `started`, which the adb script takes as the sign
 * of a running emulator. With `crashes` present it kills itself before that.
 */
const EMULATOR = `#!/bin/bash
[ "$1" = -list-avds ] && { ls "$ANDROID_AVD_HOME" | sed 's/.avd$//'; exit; }
[ -e "$ANDROID_HOME/crashes" ] && kill -SEGV $$
echo "$*" > "$ANDROID_HOME/started"
`;
/**
 * Ignores its arguments and lists the person's phone R58M first. The agent's emulator is added
 * once `started` exists.
 */
const ADB = `#!/bin/bash
printf 'List of devices attached\\nR58M\\tdevice\\n'
[ -e "$ANDROID_HOME/started" ] && printf 'emulator-5584\\tdevice\\n'
true
`;
/**
 * Needs a working Java from JAVA_HOME or the PATH, and a `y` on its input as acceptance of the
 * licence. It then writes the emulator and adb scripts into the SDK folder. Their text stands
 * between single quotes, so each quote in it is written as `'\''`. The last line leaves out the
 * first argument.
 */
const SDKMANAGER = `#!/bin/bash
"$JAVA_HOME/bin/java" -version 2>/dev/null || java -version 2>/dev/null || exit 1
read -r answer && [ "$answer" = y ] || { echo "Licence not accepted"; exit 1; }
cd "$ANDROID_HOME" && mkdir -p emulator platform-tools
printf '%s' '${EMULATOR.replaceAll("'", "'\\''")}' > emulator/emulator
printf '%s' '${ADB.replaceAll("'", "'\\''")}' > platform-tools/adb
chmod +x emulator/emulator platform-tools/adb
echo "Installed \${*:2}"
`;
/**
 * Creates the phone's folder before it checks for `broken`, so a failure leaves a folder without
 * settings. Without ANDROID_USER_HOME it writes to the home folder, where a test looks for
 * `.android`. The settings contain a duplicate key, spaces around `=`, Windows line ends and a
 * blank line on purpose.
 */
const AVDMANAGER = `#!/bin/bash
phone="\${ANDROID_USER_HOME:-$HOME/.android}/avd/Velmo_Agent_Phone.avd"
mkdir -p "$phone"; [ -e "$ANDROID_HOME/broken" ] && { echo "No space left on device" >&2; exit 1; }
printf 'hw.keyboard = no\\r\\ntag.id=google_apis_playstore\\r\\nhw.keyboard=no\\r\\n\\r\\n' > "$phone/config.ini"
`;

/** A `tar` that fails because the disk is full. */
const FULL_DISK = `#!/bin/bash
mkdir "$4/uv-1"; echo half > "$4/uv-1/uv"
echo "tar: uv: Wrote only 5 of 10240 bytes" >&2; exit 2
`;

const COMMIT = "0123456789abcdef".repeat(3).slice(0, 40);
const RUNTIME = `https://codeload.github.com/velmo/runtime/tar.gz/${COMMIT}`;
const UV_URL = "https://github.com/tools/uv.tar.gz";
const ANDROID = "https://dl.google.com/android/repository/tools.zip";
const sha256 = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

/** A simulated Mac. `answers` are the labels of the buttons that the person clicks, in order. */
function mac({
  answers = [] as (string | Promise<string>)[],
  platform = "darwin" as NodeJS.Platform,
  data = mkdtempSync(join(folder, "data ")),
} = {}) {
  const uv = tarOf({ "uv-1/uv": UV }, join(folder, "packing"));
  // Answers by URL. A test can replace an entry: bytes are served as they are, a string that
  // starts with `http` becomes a redirect, and an unknown URL gives 404.
  const files: Record<string, Uint8Array | string> = {
    [RUNTIME]: tarOf({ "runtime-1/mcp_server.py": "" }, join(folder, "packing")),
    [UV_URL]: uv,
    [ANDROID]: zipOf({ "cmdline-tools/bin/sdkmanager": SDKMANAGER, "cmdline-tools/bin/avdmanager": AVDMANAGER }),
  };
  const manifest = {
    archive: RUNTIME,
    tools: { uv: { mac_arm64: { url: UV_URL, sha256: sha256(uv), bin: "uv-1/uv" } } },
    androidTools: { mac: ANDROID },
  };
  /** Dialogs, progress steps and downloads, in order. */
  const events: string[] = [];
  // Details of dialogs and lines of progress output, apart from the titles and steps in `events`.
  const said: string[] = [];
  /** Clicks Stop in the current progress window. Undefined if it has no such button. */
  let stop: (() => void) | undefined;
  const sdk = agentSdk(data, "arm64");
  const settings = phoneSettings(join(data, "mobile-runtime.json"));
  const spies = {
    show: vi.fn(),
    restartEngine: vi.fn(async () => {}),
    lacksTools: vi.fn(() => false),
    lacksPhone: vi.fn(() => false),
    runningTasks: vi.fn(() => 0),
    askAgain: vi.fn(),
    refreshApprovalMenu: vi.fn(),
    isOpen: vi.fn(async () => false),
    tryRuntime: vi.fn(async (home: string, _signal: AbortSignal) => {
      // Checks the folder instead of starting a server. Null means that the runtime works.
      const checked = inspectRuntimeHome(home);
      return checked.ok ? null : checked.reason;
    }),
  };
  const automation = createMobileAutomation({
    ...spies,
    data,
    appUrl: "https://velmo.example",
    settings,
    sdk,
    phone: { ...createAgentPhone(sdk), isOpen: spies.isOpen },
    computer: { platform, arch: "arm64" },
    signal: new AbortController().signal,
    async fetch(url) {
      events.push(`fetched ${url}`);
      const file = String(url).endsWith(".json") ? JSON.stringify(manifest) : files[String(url)];
      if (typeof file === "string" && file.startsWith("http")) return Response.redirect(file);
      return new Response(file as string | undefined, { status: file === undefined ? 404 : 200 });
    },
    async ask(_window, { message, detail, buttons = [] }) {
      events.push(`${message}`);
      said.push(`${detail}`);
      // A dialog with one button takes nothing from `answers`.
      if (buttons.length === 1) return { response: 0, checkboxChecked: false };
      // A queued promise keeps the dialog open until the test resolves it. If the queue is empty,
      // `nothing` isn't among the buttons and the check below fails.
      const answer = (await answers.shift()) ?? "nothing";
      expect(buttons).toContain(answer);
      return { response: buttons.indexOf(answer), checkboxChecked: true };
    },
    chooseFolder: async () => data,
    openProgress: (_window, title, onStop) => {
      stop = onStop;
      events.push(title);
      const say = (line: string) => void said.push(line);
      return { say, step: (line) => void events.push(line), show: spies.show, ended() {}, close() {} };
    },
    openExternal: async () => {},
  });
  // `stop` is wrapped in a function because no progress window is open yet; the call reads the
  // callback of the latest one.
  return { ...spies, stop: () => stop!(), data, automation, answers, events, said, manifest, files, sdk, settings };
}

test("sets up the runtime and the agent's phone, and downloads nothing from Google before its licence is accepted", async () => {
  const offer = ["Download it", "Set up the agent's phone", "Download and set up"];
  const { automation, answers, events, said, data, sdk, settings, restartEngine, lacksPhone } = mac({
    answers: [...offer, "Cancel", "Later"],
  });
  await automation.setUp(null);
  // The full list shows that refusing the licence leads to no request for the Android tools.
  expect(events).toEqual([
    "Let Velmo drive an Android device (beta)",
    "Setting up mobile automation",
    "Asking Velmo where the runtime comes from…",
    "fetched https://velmo.example/downloads/mobile-runtime.json",
    "Downloading uv…",
    `fetched ${UV_URL}`,
    "Downloading the mobile runtime…",
    `fetched ${RUNTIME}`,
    "Unpack the mobile runtime…",
    "Set up Python 3.12…",
    "Install its dependencies…",
    "Start it for the first time…",
    "Done. The runtime is installed.",
    "One thing left",
    "Set up a phone for your agent (beta)",
    "Do you accept Google's Android SDK licence?",
    "Restart the coding engine now?",
  ]);
  expect(settings.home()).toBe(join(data, "mobile-runtime"));

  // Emptied in place, because the simulated computer keeps adding to this same array.
  events.length = 0;
  answers.push("Check my device", ...offer.slice(1), "I accept", "Restart");
  lacksPhone.mockReturnValue(true);
  await automation.setUp(null);
  expect(events.slice(5)).toEqual([
    "Do you accept Google's Android SDK licence?",
    "Setting up the agent's phone",
    "Asking Velmo where the Android tools come from…",
    "fetched https://velmo.example/downloads/mobile-runtime.json",
    "Downloading the Android tools (~150 MB)…",
    `fetched ${ANDROID}`,
    "Unpacking them…",
    "Install the Android tools…",
    "Create the phone…",
    "The phone is ready.",
    "The agent's phone is starting",
    "Restart the coding engine now?",
    "Restarting the coding engine",
    "Restarting the coding engine…",
  ]);
  expect(said).toContain("Installed platform-tools emulator system-images;android-35;google_apis_playstore;arm64-v8a");
  expect(restartEngine).toHaveBeenCalledOnce();
  // The avdmanager script would have created this folder if the SDK's variables hadn't reached it.
  expect(existsSync(join(folder, ".android"))).toBe(false);
  const config = readFileSync(join(sdk.avds, "Velmo_Agent_Phone.avd/config.ini"), "utf8");
  // The first `hw.keyboard = no` becomes `yes`, and its key is then used up, so the duplicate
  // keeps `no`. The blank lines at the end are dropped, line ends become plain, and settings that
  // were absent follow, starting with `PlayStore.enabled`.
  expect(config).toMatch(/^hw\.keyboard=yes\ntag\.id=google_apis_playstore\nhw\.keyboard=no\nPlayStore\.enabled=true\n/);

  // The person's own phone is connected too, but must not be used.
  await vi.waitFor(() => expect(readFileSync(join(sdk.root, "started"), "utf8")).toMatch(/^-avd Velmo_Agent_Phone -port 5584 /));
  answers.push("Check my device", "Later");
  await automation.setUp(null);
  // The adb script lists R58M first, yet the agent's emulator is chosen.
  expect([events.at(-2), said.at(-2)]).toEqual(["Ready to drive a device", "Connected: emulator-5584"]);
  // The running coding engine uses any phone until it restarts.
  expect(said.at(-1)).toMatch(/use the agent's own phone once/);
});

test("rejects wrong downloads, and preserves a working runtime if a new one fails", async () => {
  const { automation, answers, events, said, data, manifest, files, settings } = mac({ answers: ["Download it"] });
  const failure = () => [events.at(-2), events.at(-1), said.at(-1)];
  const message = "The mobile runtime could not be installed";
  const { uv } = manifest.tools;
  const { sha256 } = uv.mac_arm64;
  // Has the right form, so it passes the manifest check and fails when the downloaded file is
  // compared.
  uv.mac_arm64.sha256 = "0".repeat(64);
  await automation.setUp(null);
  const mismatch = "The uv download did not match its checksum, so it was not used.";
  expect(failure()).toEqual(["That did not work.", message, mismatch]);
  expect(readdirSync(join(data, "tools"))).toEqual([]);
  expect(settings.home()).toBeNull();

  uv.mac_arm64.sha256 = sha256;
  // Makes the simulated server redirect to HTTP. The target must not be requested, as the filter
  // on `fetched http:` shows.
  files[UV_URL] = "http://github.com/uv.tar.gz";
  answers.push("Download it");
  await automation.setUp(null);
  expect(failure()[2]).toMatch(/without encryption/);
  expect(events.filter((event) => event.startsWith("fetched http:"))).toEqual([]);

  const home = join(data, "mobile-runtime");
  mkdirSync(join(home, ".venv/bin"), { recursive: true });
  // `mine` identifies the old folder: it's still there if the runtime was kept, and gone once it
  // was replaced.
  for (const name of [".venv/bin/python", "mcp_server.py", "mine"]) writeFileSync(join(home, name), "");
  files[UV_URL] = tarOf({ "uv-1/uv": UV }, join(folder, "packing"));
  uv.mac_arm64.sha256 = createHash("sha256").update(files[UV_URL]).digest("hex");
  files[RUNTIME] = tarOf({ "runtime-1/broken": "" }, join(folder, "packing"));
  answers.push("Download it", "Download again");
  await automation.setUp(null);
  // The last three lines of the script's error that have text, joined into one line.
  expect(failure()).toEqual(["That did not work.", message, "Resolving No solution found for python 3.12"]);
  expect(readdirSync(home).sort()).toEqual([".venv", "mcp_server.py", "mine"]);
  // Neither a temporary folder nor a settings file is left beside the runtime.
  expect(readdirSync(data).filter((name) => name.startsWith("mobile-runtime"))).toEqual(["mobile-runtime"]);

  // A runtime that doesn't start isn't accepted, and the dialog offers to download it again.
  files[RUNTIME] = tarOf({ "runtime-1/mcp_server.py": "" }, join(folder, "packing"));
  rmSync(join(home, "mcp_server.py"));
  answers.push("Download it", "Use it", "Cancel");
  await automation.setUp(null);
  expect([events.at(-1), said.at(-1)]).toEqual([
    "That folder cannot drive a device",
    expect.stringMatching(/^mobile-runtime does not look like a mobile runtime folder: no mcp_server in it\./),
  ]);
  expect(settings.home()).toBeNull();
  settings.writeRuntimeHome(home);
  answers.push("Check my device", "Download it", "Later", "Later");
  await automation.setUp(null);
  expect(readdirSync(home).sort()).toEqual([".venv", "mcp_server.py"]);
});

test("an interrupted setup leaves no files and doesn't count as installed", async () => {
  const { automation, answers, events, said, data, sdk, settings } = mac({ answers: ["Download it"] });
  // Comes before the real `tar` on the PATH. It leaves half a file behind, which the setup has to
  // remove.
  writeFileSync(join(folder, "bin/tar"), FULL_DISK, { mode: 0o755 });
  await automation.setUp(null);
  expect(said.at(-1)).toBe("The disk is full. Free some space, then try again.");
  expect([readdirSync(data), readdirSync(join(data, "tools"))]).toEqual([["tools"], []]);

  // State after an interruption while unpacking.
  rmSync(join(folder, "bin/tar"));
  // Recreates a half-unpacked folder, an incomplete new runtime and the previous one set aside.
  // The list of `data` below must contain no `.unpacked` or `.before`.
  mkdirSync(join(data, "mobile-runtime.unpacked/runtime-0"), { recursive: true });
  mkdirSync(join(data, "mobile-runtime/.venv"), { recursive: true });
  mkdirSync(join(data, "mobile-runtime.before"));
  await restoreRuntime(join(data, "mobile-runtime"));
  mkdirSync(sdk.root);
  // Makes the avdmanager script fail after it has created the phone's folder.
  writeFileSync(join(sdk.root, "broken"), "");
  const make = ["Set up the agent's phone", "Download and set up", "I accept"];
  answers.push("Download it", ...make, "Later");
  await automation.setUp(null);
  expect(settings.home()).toBe(join(data, "mobile-runtime"));
  expect(readdirSync(data).sort()).toEqual(["android-sdk", "mobile-runtime", "mobile-runtime.json", "tools"]);

  // The phone's folder exists, but the phone is incomplete.
  expect(events.slice(-2)).toEqual(["The agent's phone could not be set up", "Restart the coding engine now?"]);
  rmSync(join(sdk.root, "broken"));
  writeFileSync(join(sdk.root, "crashes"), "");
  // The phone is offered again although its folder exists, because `hasPhone` is false while the
  // marker file `phone-unfinished` remains. This time creation succeeds and the emulator crashes.
  answers.push("Check my device", ...make);
  await automation.setUp(null);
  expect(events.slice(-2)).toEqual(["The phone is ready.", "The agent's phone would not start"]);
});

test("clones the pinned version with git if the server provides no archive", async () => {
  const git = (...args: string[]) => execFileSync("git", ["-C", join(folder, "source"), ...args], { encoding: "utf8" }).trim();
  mkdirSync(join(folder, "source"));
  git("init", "-q");
  for (const name of ["mcp_server.py", "later"]) {
    writeFileSync(join(folder, "source", name), "");
    git("add", ".");
    git("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-qm", name);
  }
  const { automation, answers, data, manifest, settings } = mac({ answers: ["Download it"] });
  const url = "https://example.com/runtime.git";
  // The extra digit makes 41, so the archive URL is refused and the repository is used. HEAD~1 is
  // the first of the two commits.
  Object.assign(manifest, { archive: `${RUNTIME}0`, url, ref: git("rev-parse", "HEAD~1") });
  // Redirects git from the URL to the local test repository.
  const instead = `-c url.'${pathToFileURL(join(folder, "source")).href.replaceAll("'", "%27")}'.insteadOf=${url}`;
  // The wrapper runs git if the setup has restricted it to https, and then allows `file` for the
  // local repository. The real git is looked up with the earlier environment, so the wrapper can't
  // find itself. The apostrophe in the folder's name is encoded, because the URL stands between
  // single quotes.
  writeFileSync(
    join(folder, "bin/git"),
    `#!/bin/bash\n[ "$GIT_ALLOW_PROTOCOL" = https ] && GIT_ALLOW_PROTOCOL=file exec ${findProgram("git", before)} ${instead} "$@"`,
    { mode: 0o755 },
  );
  writeFileSync(join(folder, "bin/uv"), PERSONS_UV, { mode: 0o755 });
  answers.push("Later", "Later");
  await automation.setUp(null);
  expect(settings.home()).toBe(join(data, "mobile-runtime"));
  // `later` is absent, so the pinned commit was checked out and not the newest one.
  expect(readdirSync(join(data, "mobile-runtime")).sort()).toEqual([".git", ".venv", "mcp_server.py"]);
});

test("Stop ends a setup without an error, and preserves the previous runtime", async () => {
  const { automation, answers, events, data, files, settings, stop, tryRuntime } = mac({ answers: ["Download it"] });
  const home = join(data, "mobile-runtime");
  mkdirSync(home);
  writeFileSync(join(home, "mine"), "");
  answers.push("Download again");
  files[RUNTIME] = tarOf({ "runtime-1/slow": "" }, join(folder, "packing"));
  const setup = automation.setUp(null);
  // `started` appears under the final name, so the new runtime is already in place while uv runs.
  // The old one must be brought back after Stop.
  await vi.waitFor(() => expect(readdirSync(home)).toContain("started"), 20_000);
  stop();
  await setup;
  expect(events.at(-1)).toBe("Set up Python 3.12…");
  expect([readdirSync(home), settings.home()]).toEqual([["mine"], null]);

  // The first start of a runtime can be stopped, too.
  files[RUNTIME] = tarOf({ "runtime-1/mcp_server.py": "" }, join(folder, "packing"));
  // Stop is clicked during the check, and the signal must be aborted at once. The returned reason
  // must not appear as an error: the last event is still the step.
  tryRuntime.mockImplementationOnce(async (_home, signal) => {
    stop();
    return signal.aborted ? "It was ended." : null;
  });
  answers.push("Download it", "Download again");
  await automation.setUp(null);
  expect([events.at(-1), readdirSync(home)]).toEqual(["Start it for the first time…", ["mine"]]);
});

test("runs one setup at a time, and preserves an existing phone", async () => {
  const { automation, events, show, answers, sdk, isOpen, said } = mac({ answers: ["Download it"] });
  const first = automation.setUp(null);
  await vi.waitFor(() => expect(events).toContain("Setting up mobile automation"));
  // The second call returns while the first still runs, and just shows the open window again.
  await automation.setUp(null);
  expect(show).toHaveBeenCalledOnce();

  let accept = (_answer: string) => {};
  // Holds the licence dialog open until `accept` is called. The promise's function runs
  // immediately, so `accept` is already replaced by then.
  answers.push("Set up the agent's phone", "Download and set up", new Promise((resolve) => (accept = resolve)), "Later");
  await vi.waitFor(() => expect(events.at(-1)).toBe("Do you accept Google's Android SDK licence?"), 20_000);
  const second = automation.setUp(null);
  accept("I accept");
  await first;
  const mine = join(sdk.avds, "Velmo_Agent_Phone.avd/mine");
  writeFileSync(mine, "");
  answers.push("I accept", "Later");
  await second;
  const made = () => events.filter((event) => /^(Setting up|Create the phone)/.test(event)).length;
  // The three events are the runtime's window, the phone's window and one creation. The second
  // setup therefore created nothing, and `mine` survived.
  expect([made(), existsSync(mine)]).toEqual([3, true]);

  // Only the emulator program is missing.
  rmSync(sdk.emulator);
  // Also clears answers that earlier dialogs left in the queue.
  answers.splice(0, 9, "Check my device", "Set up the agent's phone", "Download and set up", "I accept", "Later");
  await automation.setUp(null);
  // The fourth event is the phone's window. Another creation would make five.
  expect([made(), existsSync(mine), existsSync(sdk.emulator)]).toEqual([4, true, true]);

  // The phone is still booting.
  rmSync(join(sdk.root, "started"));
  // Without `started`, adb no longer lists the emulator, although its process counts as open.
  isOpen.mockResolvedValue(true);
  answers.splice(0, 2, "Check my device");
  await automation.setUp(null);
  expect([events.at(-1), said.at(-1)]).toEqual(["The agent's phone is still starting", expect.stringMatching(/takes a minute/)]);
});

test("the restart prompt shows the running tasks, and appears again if tasks were added or the tools are missing", async () => {
  const { automation, answers, said, settings, runningTasks, restartEngine, lacksTools } = mac();
  settings.writeRuntimeHome("/somewhere");
  // The first dialog names 1 task. The count then rises to 2, so the question is asked again;
  // after that it stays at 2 and the restart goes ahead.
  runningTasks.mockReturnValueOnce(1).mockReturnValueOnce(2).mockReturnValue(2);
  answers.push("Turn off", "Restart", "Restart");
  await automation.setUp(null);
  expect(said.slice(1)).toEqual([
    "Mobile automation is off.\n\n1 running task would be stopped.",
    "Mobile automation is off.\n\n2 running tasks would be stopped.",
  ]);
  expect(restartEngine).toHaveBeenCalledOnce();
  runningTasks.mockReturnValue(0);
  lacksTools.mockReturnValue(true);
  answers.push("Download it", "Later", "Restart", "Later");
  await automation.setUp(null);
  expect(said.at(-1)).toMatch(/did not start in time/);

  // The engine started without the phone tools, because the runtime was too slow for it.
  answers.push("Restart");
  lacksTools.mockReturnValue(false);
  await automation.runtimeStartedLate(null);
  // The three restarts follow turning off, the new download and the late start.
  expect([said.at(-1), restartEngine.mock.calls.length]).toEqual([expect.stringMatching(/Now it is ready/), 3]);
});

test("replaces a phone without the Play Store after confirmation", async () => {
  const { automation, answers, events, data, sdk, settings } = mac();
  const home = join(data, "runtime");
  // The settings have no `tag.id`, so the kind comes from the folder before the last:
  // `system-images/android-35/google_apis/arm64-v8a/` gives `google_apis`. This differs from the
  // Play Store image, so an upgrade is offered.
  const files = {
    [join(home, ".venv/bin/python")]: "",
    [join(home, "mcp_server.py")]: "",
    [join(sdk.avds, "Velmo_Agent_Phone.avd/config.ini")]: "image.sysdir.1=system-images/android-35/google_apis/arm64-v8a/\n",
    [sdk.adb]: ADB,
    [sdk.emulator]: EMULATOR,
    [sdk.sdkmanager]: SDKMANAGER,
    [sdk.avdmanager]: AVDMANAGER,
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text, { mode: 0o755 });
  }
  settings.writeRuntimeHome(home);
  // The first setup uses three answers and the second uses the other two.
  answers.push("Check my device", "Keep it as it is", "Later", "Check my device", "Upgrade the phone");
  await automation.setUp(null);
  expect(events.slice(-2)).toEqual(["Add the Play Store to the agent's phone?", "One thing left"]);
  await automation.setUp(null);
  expect(events.slice(-2)).toEqual(["The phone now has the Play Store.", "The agent's phone is starting"]);
  expect(sdk.agentPhoneNeedsUpgrade()).toBe(false);
});

test("changes to uninterrupted mode only after confirmation", async () => {
  const { automation, answers, events, settings, data, askAgain, refreshApprovalMenu } = mac({ answers: ["Cancel"] });
  await automation.setApprovalMode("uninterrupted", null);
  expect([settings.approvalMode(), existsSync(join(data, "mobile-runtime.json"))]).toEqual(["ask", false]);
  expect(refreshApprovalMenu).toHaveBeenCalledOnce();
  settings.writeRuntimeHome("/somewhere");
  answers.push("Turn on uninterrupted mode");
  await automation.setApprovalMode("uninterrupted", null);
  settings.writeRuntimeHome(null);
  // Clearing the runtime's folder must not reset the approval mode, which is kept in the same
  // settings.
  expect([settings.home(), settings.approvalMode()]).toEqual([null, "uninterrupted"]);
  await automation.setApprovalMode("ask", null);
  // The two events are the confirmations. Going back to `ask` needs none.
  expect([settings.approvalMode(), askAgain.mock.calls.length, events.length]).toEqual(["ask", 1, 2]);

  // On a full disk, the choice applies until Velmo quits, and the person is told.
  answers.push("Turn on uninterrupted mode");
  await automation.setApprovalMode("uninterrupted", null);
  // A folder at the path of the temporary file makes the write fail, as a full disk would.
  mkdirSync(join(data, `mobile-runtime.json.${process.pid}.tmp`));
  await automation.setApprovalMode("ask", null);
  expect([settings.approvalMode(), askAgain.mock.calls.length, events.at(-1)]).toEqual([
    "ask",
    2,
    "Your choice could not be saved",
  ]);
  // A new reader sees the file, which still has the earlier choice.
  expect(phoneSettings(join(data, "mobile-runtime.json")).approvalMode()).toBe("uninterrupted");
});
