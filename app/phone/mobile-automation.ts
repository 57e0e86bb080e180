/** Dialogs for mobile automation in the File menu: install the runtime, set up and start the agent's phone, change the approval mode. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, MessageBoxOptions } from "electron";
import { errorText } from "../common/disk-full.ts";
import { pluralize } from "../common/pluralize.ts";
import { findJava } from "./device/java.ts";
import type { AgentPhone } from "./device/phone.ts";
import { installAndroidTools, makePhone, removeRetiredImage } from "./device/provision.ts";
import type { AgentSdk } from "./device/sdk.ts";
import { type Downloads, ensureTool, fetchMobileManifest } from "./downloads.ts";
import type { ApprovalMode } from "./policy.ts";
import type { Progress } from "./progress/progress-window.ts";
import { installRuntime, RUNTIME_SIZE } from "./runtime/install-runtime.ts";
import { inspectRuntimeHome } from "./runtime/runtime-folder.ts";
import type { PhoneSettings } from "./settings.ts";

const ANDROID_TERMS_URL = "https://developer.android.com/studio/terms";
/**
 * Checkbox label shared by the two dialogs that lead to a download from Google, so that both name
 * the same licence.
 */
const ACCEPTS = "I accept Google's Android SDK licence";
const APP_RULES_NOTE =
  "Some apps, Instagram and WhatsApp among them, do not allow automated use and can restrict accounts that use it. Only sign in to accounts you are prepared to put at that risk.";
const NEW_TOOLS = "Tasks on this computer gain five mobile tools once its coding engine restarts.";
const STARTED_LATER =
  "The agent can't use the phone yet, because the mobile runtime needed longer to start than the coding engine waits for it. Now it is ready.";
/**
 * Shown by `offerCodeRestart` when a restart has just finished and the engine still lacks the
 * phone tools, whereas the text above belongs to `runtimeStartedLate`.
 */
const TOO_LATE =
  "The agent has no mobile tools yet: the mobile runtime did not start in time. Close other programs, then restart once more.";
/** Delay in ms before a progress window closes, so that its last message can be read. */
const CLOSE_DELAY_MS = 1_200;

/**
 * Marks a check that the person stopped. A unique symbol cannot be confused with the other two
 * results of a check, null for success and a text for a failure.
 */
const STOPPED = Symbol("stopped");

type Window = BaseWindow | null;
/**
 * `response` is the index of the clicked button in the `buttons` of the dialog, so reordering the
 * buttons means changing the comparisons that follow it.
 */
type DialogChoice = { response: number; checkboxChecked: boolean };
type Collaborators = Pick<Downloads, "computer" | "fetch" | "signal"> & {
  /** The application's data folder. */
  data: string;
  appUrl: string;
  settings: PhoneSettings;
  sdk: AgentSdk;
  phone: AgentPhone;
  ask: (window: Window, options: MessageBoxOptions) => Promise<DialogChoice>;
  chooseFolder: (window: Window, options: { title: string; message: string; defaultPath?: string }) => Promise<string | null>;
  /**
   * Without `onStop`, the work cannot be stopped from its window. `underProgress` leaves it out
   * when `canStop` is false.
   */
  openProgress: (window: Window, title: string, onStop?: () => void) => Progress;
  openExternal: (url: string) => Promise<unknown>;
  /** Starts a runtime once. Resolves with the reason if it fails, or null. */
  tryRuntime: (home: string, signal: AbortSignal) => Promise<string | null>;
  /** Number of running tasks. Restarting the coding engine stops them. */
  runningTasks: () => number;
  restartEngine: (window: Window) => Promise<unknown>;
  /** Whether the coding engine runs without the phone tools. */
  lacksTools: () => boolean;
  /** Whether the coding engine may still use any connected device, because the agent's own phone was created after its start. */
  lacksPhone: () => boolean;
  /** Restores approval prompts, also for running tasks. */
  askAgain: () => void;
  /** Updates the approval mode in the menu. */
  refreshApprovalMenu: () => void;
};

const paragraphs = (...texts: string[]) => texts.join("\n\n");

/**
 * Builds the handlers behind the menu. They share `bringForward`, which is both the lock against a
 * second setup and the way to focus the running one, so one instance must serve all callers.
 */
export function createMobileAutomation(collaborators: Collaborators) {
  const { data, appUrl, settings, sdk, phone, ask, chooseFolder, openExternal, computer, signal, tryRuntime } = collaborators;
  // Folder of the runtime that Velmo downloads itself. `checkRuntime` compares against this path
  // to tell it from a folder that the person picked.
  const managedRuntimeHome = join(data, "mobile-runtime");
  /** Focuses the current dialog or progress window. Null if no setup is running. */
  let bringForward: (() => void) | null = null;

  const tell = (window: Window, type: "info" | "warning" | "error", message: string, detail: string) =>
    ask(window, { type, message, detail, buttons: ["OK"] });
  /** Resolves with the index of the clicked button. The last button cancels. */
  const choose = async (window: Window, options: MessageBoxOptions & { buttons: string[] }) =>
    (await ask(window, { type: "question", defaultId: 0, cancelId: options.buttons.length - 1, noLink: true, ...options }))
      .response;

  /** Runs an operation with a progress window. Its Stop button aborts the signal. */
  async function underProgress<T>(
    window: Window,
    title: string,
    work: (progress: Progress, signal: AbortSignal) => Promise<T>,
    { canStop = true } = {},
  ): Promise<T> {
    // Each progress window has its own controller, so its Stop button ends this operation and
    // leaves the shared `signal` untouched for later ones.
    const stop = new AbortController();
    const progress = collaborators.openProgress(window, title, canStop ? () => stop.abort() : undefined);
    // Progress windows open in the middle of a setup. The earlier function is put back afterwards,
    // so that a menu click focuses the right window again and the setup keeps its lock between two
    // steps.
    const before = bringForward;
    bringForward = progress.show;
    try {
      // The `await` matters: returning the bare promise would run `finally` at once and close the
      // window while the work is still going on. The combined signal aborts on Stop or when the
      // shared signal does.
      return await work(progress, AbortSignal.any([signal, stop.signal]));
    } finally {
      progress.close();
      bringForward = before;
    }
  }

  // Here `manifest` is a function rather than a value, so a setup can show its first step before
  // the fetch, or skip the fetch when nothing has to be downloaded.
  type Work = Omit<Downloads, "manifest"> & { manifest: () => Promise<Downloads> };
  /** Runs a setup with a progress window, and reports its failure. Resolves with whether it succeeded. */
  const withProgress = (window: Window, title: string, failure: string, work: (given: Work) => Promise<void>) =>
    underProgress(window, title, async (progress, signal) => {
      const given = { computer, fetch: collaborators.fetch, signal, progress, toolsDir: join(data, "tools") };
      const manifest = async () => ({ ...given, manifest: await fetchMobileManifest(appUrl, given) });
      try {
        await work({ ...given, manifest });
        progress.ended();
        // The work is complete by now. The pause takes no signal, so a click on Stop during it no
        // longer changes the result.
        await pause(CLOSE_DELAY_MS);
        return true;
      } catch (error) {
        // After a stop, the error is a consequence of the abort and not worth a dialog. Callers
        // get the same false as for a failure and need not report either.
        if (signal.aborted) return false;
        progress.ended();
        const reason = errorText(error);
        progress.step("That did not work.");
        progress.say(reason);
        // Awaited inside the operation, so the progress window stays open with the reason until
        // the person closes the dialog.
        await tell(window, "error", failure, reason);
        return false;
      }
    });

  /** Only one setup can run at a time, including its prompts: an answer must refer to the current state. */
  async function setUpMobileAutomation(window: Window) {
    // Checked before the lock is taken, so this dialog leaves `bringForward` untouched.
    if (computer.platform !== "darwin") {
      const detail = "The agent's phone is in beta, and so far it has only been made to work on a Mac. Windows is next.";
      return void (await tell(window, "info", "Mobile automation is on Mac for now", detail));
    }
    // A second click during a setup brings its window to the front instead of starting another
    // one.
    if (bringForward) return bringForward();
    // Set before the first `await`, so two quick clicks cannot both get past the check above. A
    // destroyed window is skipped because Electron throws when its methods are called, and without
    // a window the function does nothing.
    bringForward = () => void (window?.isDestroyed() || window?.focus());
    try {
      const home = settings.home();
      // A null home means that mobile automation is off. Both branches resolve with a folder that
      // still has to be saved, or with null when nothing is left to do. "Check my device" with a
      // working folder, for example, finishes inside `changeRuntime` and gives null, so the steps
      // below don't run twice.
      const picked = home === null ? await offerRuntime(window) : await changeRuntime(window, home);
      if (!picked) return;
      // A failed save leads to a warning but doesn't end the setup, which continues with the
      // chosen folder.
      await tellUnsaved(window, settings.writeRuntimeHome(picked));
      await reportReadiness(window);
      // Comes last and is reached even if the person declined to set up a phone, because
      // `reportReadiness` returns no verdict.
      await offerCodeRestart(window, NEW_TOOLS);
    } finally {
      // Also runs after an error or an early return. If the lock stayed set, each later click
      // would just try to focus a setup that no longer exists.
      bringForward = null;
    }
  }

  async function tellUnsaved(window: Window, isSaved: boolean) {
    if (isSaved) return;
    const detail = "It holds until you close Velmo. Free some disk space, then choose it again.";
    await tell(window, "warning", "Your choice could not be saved", detail);
  }

  /** Resolves with the runtime folder that the person has chosen, or null. */
  async function offerRuntime(window: Window): Promise<string | null> {
    const answer = await choose(window, {
      message: "Let Velmo drive an Android device (beta)",
      detail: `In tasks on this computer, Velmo can open your app on a phone or emulator, look at the screen and report what it finds. That needs a mobile runtime on this machine (${RUNTIME_SIZE}), which Velmo can download for you, and a device to drive.`,
      buttons: ["Download it", "Choose a folder I already have…", "Cancel"],
    });
    if (answer === 0) return installMobileRuntime(window);
    // Dismissing the dialog counts as its last button, here index 2, and so ends in null like
    // Cancel.
    return answer === 1 ? pickRuntime(window) : null;
  }

  // Resolves with a folder that differs from the saved one or was picked anew, for the caller to
  // save. Null means that the choice was handled here or cancelled.
  async function changeRuntime(window: Window, home: string): Promise<string | null> {
    const answer = await choose(window, {
      message: "Mobile automation",
      detail: paragraphs(
        `Code drives Android through the mobile runtime in:\n${home}`,
        "It needs a device or emulator with USB debugging on.",
      ),
      buttons: ["Check my device", "Choose another folder…", "Turn off", "Cancel"],
    });
    if (answer === 0) {
      const usable = await checkRuntime(window, home);
      // A different folder, or null after giving up, goes back to the caller. A fresh download
      // into the same managed folder gives `home` again and continues here, since the setting
      // already names it.
      if (usable !== home) return usable;
      await reportReadiness(window);
      // At most one of the two offers appears, because a single restart gives the engine both the
      // tools and the phone.
      if (collaborators.lacksPhone()) {
        await offerCodeRestart(window, "Tasks on this computer use the agent's own phone once its coding engine restarts.");
      } else if (collaborators.lacksTools()) await offerCodeRestart(window, NEW_TOOLS);
    }
    if (answer === 2) {
      await tellUnsaved(window, settings.writeRuntimeHome(null));
      // The engine read its tools when it started, so turning the setting off does not take them
      // out of its list until it restarts.
      await offerCodeRestart(window, "Mobile automation is off.");
    }
    return answer === 1 ? pickRuntime(window, home) : null;
  }

  async function pickRuntime(window: Window, defaultPath?: string): Promise<string | null> {
    const folder = await chooseFolder(window, {
      title: "Choose your mobile runtime folder",
      message: "Pick the mobile runtime folder to drive Android with.",
      ...(defaultPath && { defaultPath }),
    });
    // A cancelled picker passes its null on. A picked folder is accepted only after its runtime
    // has started.
    return folder && checkRuntime(window, folder);
  }

  /** Resolves with the folder if its runtime starts. Otherwise offers a download and resolves with the new folder, or null. */
  async function checkRuntime(window: Window, home: string): Promise<string | null> {
    // The folder is inspected first, and the runtime is started only if that succeeds. Otherwise
    // the reason from the inspection becomes the problem shown below.
    const folder = inspectRuntimeHome(home);
    const problem = folder.ok
      ? await underProgress(window, "Checking the mobile runtime", async (progress, signal) => {
          progress.step("Starting the mobile runtime…");
          progress.say("The first time, this can take a few minutes.");
          const reason = await tryRuntime(home, signal);
          // The signal is checked after the attempt, because a stopped attempt may still resolve
          // with a reason. That reason would otherwise be shown as a fault of the folder.
          return signal.aborted ? STOPPED : reason;
        })
      : folder.reason;
    if (problem === null) return home;
    if (problem === STOPPED) return null;
    const about =
      "The mobile runtime is separate open-source software, installed on this machine rather than shipped with Velmo: it needs Python, adb and a connected Android device.";
    const answer = await choose(window, {
      type: "warning",
      message: "That folder cannot drive a device",
      detail: paragraphs(problem, about),
      buttons: ["Download it", "Cancel"],
    });
    if (answer !== 0) return null;
    // For the managed folder, `installMobileRuntime` would find it on disk and offer to use the
    // very copy that has just failed, so that question is skipped.
    return home === managedRuntimeHome ? installManaged(window) : installMobileRuntime(window);
  }

  async function installMobileRuntime(window: Window): Promise<string | null> {
    if (existsSync(managedRuntimeHome)) {
      const answer = await choose(window, {
        message: "There is already a downloaded runtime",
        detail: paragraphs(managedRuntimeHome, "Replace it with a fresh copy, or use it as it is?"),
        buttons: ["Use it", "Download again", "Cancel"],
      });
      // "Use it" still goes through `checkRuntime`, so an existing copy has to start before it is
      // accepted. "Download again", index 1, falls through to the installation.
      if (answer !== 1) return answer === 0 ? checkRuntime(window, managedRuntimeHome) : null;
    }
    return installManaged(window);
  }

  async function installManaged(window: Window): Promise<string | null> {
    const failure = "The mobile runtime could not be installed";
    const done = await withProgress(window, "Setting up mobile automation", failure, async ({ manifest, progress }) => {
      progress.step("Asking Velmo where the runtime comes from…");
      await installRuntime(managedRuntimeHome, { ...(await manifest()), tryRuntime });
      progress.step("Done. The runtime is installed.");
    });
    // Null covers both a failure, which `withProgress` has already reported, and a stop.
    return done ? managedRuntimeHome : null;
  }

  /** Shows what is missing to use a phone, and offers to install or start it. */
  async function reportReadiness(window: Window) {
    const isReady = sdk.agentPhoneReady();
    // An available upgrade is offered before the device check. "upgraded" starts the new phone and
    // ends here, "cancel" ends here, and "kept" goes on with the check as if there were no
    // upgrade.
    if (isReady && sdk.agentPhoneNeedsUpgrade()) {
      const answer = await offerPhoneUpgrade(window);
      if (answer === "upgraded") await startAgentPhone(window);
      if (answer !== "kept") return;
    }
    const { devices, missing } = await phone.deviceReadiness();
    const state = missing?.say ?? `Connected: ${devices.join(", ")}`;
    const message = missing ? "One thing left" : "Ready to drive a device";
    // adb is installed but the phone isn't: its setup was interrupted.
    const brokeOff = !isReady && sdk.hasAdb();
    // A connected device alone does not end the report: an interrupted setup of the agent's phone
    // is still offered for completion.
    if (!missing && !brokeOff) return void (await tell(window, "info", message, state));
    // A ready phone gets here only if something is missing, since an interrupted setup implies
    // that it isn't ready. If its window is open all the same, it is treated as still booting, and
    // starting it again is not offered.
    if (isReady && (await phone.isOpen())) {
      const detail =
        "Android takes a minute or so to boot. If the phone stays like this, close its window, then check your device again.";
      return void (await tell(window, "info", "The agent's phone is still starting", detail));
    }
    // Setting up the phone also installs adb.
    const needed = brokeOff || (!isReady && missing?.what !== "device");
    // `needed` requires a phone that isn't ready and `canStart` one that is, so they are never
    // both true. That lets the dialog below pick its text and button by `needed` alone.
    const canStart = isReady && missing?.what !== "adb";
    if (!needed && !canStart) {
      const wayOn = "Plug in a phone with USB debugging turned on, or start your emulator.";
      return void (await tell(window, "info", message, paragraphs(state, wayOn)));
    }
    const offer = !needed
      ? "The agent's phone is set up but not running."
      : sdk.hasPhone()
        ? "The program that runs the agent's phone is missing. Velmo can install it again, and what is on the phone stays."
        : "Velmo can set up a phone for the agent on this machine, so it never touches your own.";
    const buttons = [needed ? "Set up the agent's phone" : "Start it", "Later"];
    const answer = await choose(window, { type: "info", message, detail: paragraphs(state, offer), buttons });
    // A phone that can start skips the setup. Otherwise it starts only after `provisionAgentPhone`
    // resolves with true, so a refused licence or a failed download ends here.
    if (answer === 0 && (canStart || (await provisionAgentPhone(window)))) await startAgentPhone(window);
  }

  async function provisionAgentPhone(window: Window): Promise<boolean> {
    if (sdk.agentPhoneReady()) return true;
    // Looked up before the first prompt, so that the prompt can announce the extra Java download.
    // The setup below reuses the result.
    const java = await findJava(computer.platform);
    const hasPhone = sdk.hasPhone();
    const alsoJava = java ? "" : ", and Java to run it (about 200 MB),";
    const first = await choose(window, {
      message: "Set up a phone for your agent (beta)",
      detail: paragraphs(
        `Velmo will download Google's Android SDK (about 2 GB)${alsoJava} into its own folder ${hasPhone ? "to run the agent's phone again. What is on that phone stays" : "and create one emulator, Velmo_Agent_Phone, for the agent to drive"}. Your own phone is not involved.`,
        APP_RULES_NOTE,
        "The SDK is Google's, under Google's licence, which you accept with them -- not through Velmo.",
      ),
      checkboxLabel: ACCEPTS,
      buttons: ["Read the licence", "Download and set up", "Cancel"],
      defaultId: 1,
    });
    // Opening the terms also ends this attempt, because the next line returns for any index but 1.
    // The person starts the setup again after reading.
    if (first === 0) await openExternal(ANDROID_TERMS_URL);
    if (first !== 1) return false;
    const second = await choose(window, {
      message: "Do you accept Google's Android SDK licence?",
      detail: paragraphs(ANDROID_TERMS_URL, "Velmo passes your answer to Google's installer; it does not answer for you."),
      buttons: ["I accept", "Cancel"],
    });
    const accepted = second === 0;
    if (!accepted) return false;
    const failure = "The agent's phone could not be set up";
    return withProgress(window, "Setting up the agent's phone", failure, async ({ manifest, progress, signal }) => {
      progress.step("Asking Velmo where the Android tools come from…");
      // Fetched once and used for both Java and the Android tools.
      const given = await manifest();
      // Java is downloaded only if none was found on the computer. It has to be settled before
      // `makePhone`, which is handed the result.
      const runsOn = java ?? (await ensureTool("jdk", given));
      await installAndroidTools(sdk, given);
      await makePhone(sdk, { accepted, java: runsOn, progress, signal });
      progress.step("The phone is ready.");
    });
  }

  // "cancel" also stands for a licence that wasn't ticked and for an upgrade that failed or was
  // stopped. In each case the person has already had an answer, so the caller shows nothing more.
  async function offerPhoneUpgrade(window: Window): Promise<"upgraded" | "kept" | "cancel"> {
    // Calls `ask` directly because `choose` drops the state of the checkbox. The defaults that
    // `choose` would add, such as `cancelId`, therefore have to be given here.
    const { response, checkboxChecked: accepted } = await ask(window, {
      type: "question",
      message: "Add the Play Store to the agent's phone?",
      detail: paragraphs(
        "The agent's phone was set up without Google Play, so apps like Instagram cannot be installed on it. Velmo can replace it with one that has the Play Store: a download of about 1.8 GB, and anything saved on the current phone is erased.",
        `It is Google's image, under the same Android SDK licence as before: ${ANDROID_TERMS_URL}`,
      ),
      checkboxLabel: ACCEPTS,
      buttons: ["Upgrade the phone", "Keep it as it is", "Cancel"],
      defaultId: 0,
      cancelId: 2,
      noLink: true,
    });
    if (response !== 0) return response === 1 ? "kept" : "cancel";
    // Checked before the phone is closed or anything is downloaded, so a missing tick leaves the
    // phone as it was.
    if (!accepted) {
      const detail = "Upgrading needs Google's licence accepted: tick the box, then choose Upgrade the phone.";
      await tell(window, "info", "The phone was not changed", detail);
      return "cancel";
    }
    const failure = "The agent's phone could not be upgraded";
    const done = await withProgress(window, "Upgrading the agent's phone", failure, async ({ manifest, progress, signal }) => {
      progress.step("Closing the agent's phone…");
      // The phone is closed before `makePhone` replaces it.
      await phone.stop();
      // The manifest is fetched only when no Java is found, because the right side of `??` is not
      // evaluated otherwise.
      const java = (await findJava(computer.platform)) ?? (await ensureTool("jdk", await manifest()));
      await makePhone(sdk, { accepted, java, anew: true, progress, signal });
      // Runs only after the new phone has been made. If `makePhone` throws, this step is skipped
      // and the retired image is not removed here.
      await removeRetiredImage(sdk, { java, progress, signal });
      progress.step("The phone now has the Play Store.");
    });
    return done ? "upgraded" : "cancel";
  }

  async function startAgentPhone(window: Window) {
    if (await phone.isOpen()) {
      const detail = "Give it a moment if it is still booting, then ask Velmo to use it in a task on this computer.";
      return void (await tell(window, "info", "The agent's phone is already running", detail));
    }
    try {
      await phone.start();
    } catch (error) {
      // The error ends in a dialog and isn't thrown again, so a setup that got this far still
      // reaches its offer to restart the coding engine.
      return void (await tell(window, "error", "The agent's phone would not start", (error as Error).message));
    }
    const detail = paragraphs(
      "Android takes a minute or so to boot the first time. To let the agent use your apps, open the Play Store on it, install them and sign in yourself, in the phone’s window. Then ask Velmo to use it in a task on this computer.",
      "The agent asks you before it posts, sends, deletes or buys there, unless you turn that off (File → Agent Phone Approvals).",
      APP_RULES_NOTE,
    );
    await tell(window, "info", "The agent's phone is starting", detail);
  }

  /** The coding engine reads its list of tools only at its start. */
  async function offerCodeRestart(window: Window, detail: string): Promise<void> {
    // Remembers the number shown in the prompt, to compare it with the number at the time of the
    // answer. If the prompt said 2 and 3 tasks run by then, it appears again with 3. If 1 runs,
    // the restart goes ahead, as the person agreed to stop more than that.
    const running = collaborators.runningTasks();
    const answer = await choose(window, {
      message: "Restart the coding engine now?",
      detail: running ? paragraphs(detail, `${pluralize(running, "running task")} would be stopped.`) : detail,
      buttons: ["Restart", "Later"],
    });
    if (answer !== 0) return;
    // More tasks have started: the person must confirm the new number.
    if (collaborators.runningTasks() > running) return offerCodeRestart(window, detail);
    const restart = async (progress: Progress) => {
      progress.step("Restarting the coding engine…");
      await collaborators.restartEngine(window);
    };
    // Offers no stop, because `restartEngine` takes no signal and would carry on regardless.
    await underProgress(window, "Restarting the coding engine", restart, { canStop: false });
    // The runtime can miss the start of the engine again, so the offer repeats until the tools are
    // there or the person chooses "Later". With automation turned off, missing tools are expected
    // and the offer ends.
    if (settings.home() !== null && collaborators.lacksTools()) return offerCodeRestart(window, TOO_LATE);
  }

  return {
    setUp: setUpMobileAutomation,
    /**
     * Offers to restart the coding engine. Call it when the runtime has started too late for the engine. Does nothing during a setup, which
     * offers the restart itself.
     */
    async runtimeStartedLate(window: Window) {
      // Also does nothing when automation is off, since a restart would then bring no tools.
      if (bringForward || settings.home() === null) return;
      // Takes the same lock as a setup, so a click on the menu entry focuses this window instead
      // of opening a second dialog over the offer.
      bringForward = () => void (window?.isDestroyed() || window?.focus());
      await offerCodeRestart(window, STARTED_LATER).finally(() => {
        bringForward = null;
      });
    },
    /**
     * Changes whether the agent needs approval before it posts, sends, deletes or buys. Running tasks apply the new mode at their next
     * step.
     */
    async setApprovalMode(mode: ApprovalMode, window: Window) {
      // Confirmation is needed only for a change to uninterrupted mode. Choosing it again while it
      // is active, or going back to "ask", skips the prompt and counts as answer 0.
      const turnsOff = mode === "uninterrupted" && settings.approvalMode() !== mode;
      const answer = turnsOff
        ? await choose(window, {
            type: "warning",
            message: "Turn on uninterrupted mode?",
            detail: paragraphs(
              "The agent will stop asking before it posts, sends, deletes or buys on the agent's phone, and do those things as whoever is signed in there.",
              "You can switch back from File → Agent Phone Approvals at any time. A task that is already running picks up the change at its next tap.",
            ),
            buttons: ["Turn on uninterrupted mode", "Cancel"],
            defaultId: 1,
          })
        : 0;
      // After a cancel, nothing is written and the value is true, so the warning about a failed
      // save stays away. Otherwise it is the result of the write.
      const isSaved = answer !== 0 || settings.setApprovalMode(mode);
      // Also runs if "ask" was already the mode or could not be saved, so choosing it brings the
      // prompts back in either case.
      if (answer === 0 && mode === "ask") collaborators.askAgain();
      // Runs after a cancel too, so that the menu shows the mode in force and not the one that was
      // clicked.
      collaborators.refreshApprovalMenu();
      await tellUnsaved(window, isSaved);
    },
  };
}
