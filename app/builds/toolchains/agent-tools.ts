/**
 * Installs toolchains (Java, Android SDK, Node.js …) for builds and previews after the person's approval. All callers use `ensure`: prompts
 * and downloads are queued, and simultaneous requests for the same toolchain share one installation.
 */
import type { Fact, ToolchainProgress } from "../../bridge/records.ts";
import { SAID_NO_TO } from "../../bridge/tool-call-errors.ts";
import { errorText } from "../../common/disk-full.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import { currentSignal } from "../../tools/call-context.ts";
import type { ToolArguments, ToolDescriptor, ToolResult } from "../../tools/tool-server.ts";
import type { Catalog } from "./catalog.ts";
import { consentDecision, consentFile, recordAnswer } from "./consent.ts";
import { applyToolchains, createToolchains, humanSize, type InstallPlan } from "./installer.ts";

/**
 * Offers two agent tools, one that lists toolchains and one that makes sure they are installed. A
 * request is first answered from an install plan without waiting, if nothing is missing or the
 * installation is impossible. Otherwise it takes a turn in a single queue, is planned again, is
 * checked against the stored answers, may prompt, and only then downloads. Expected outcomes such
 * as a refusal, a stop or a failed download come back as results with one text for the agent and
 * often another for the person. The collaborators passed in supply the catalog, prompts, clock and
 * progress display, and one installer is shared by all calls.
 */
export const TOOLS: readonly ToolDescriptor[] = [
  {
    name: "list",
    title: "Toolchains on this computer",
    description:
      "What Velmo can install on this computer for builds -- Java, the Android SDK, Gradle, Node.js, Godot, Flutter -- with versions, sizes and which are installed. Use before ensure when unsure of a name.",
    inputSchema: { type: "object", properties: {}, additionalProperties: false },
    annotations: { readOnlyHint: true },
  },
  {
    name: "ensure",
    title: "Install the toolchains a task needs",
    description:
      "Make sure the named toolchains (and what they depend on) are installed, asking the user first. Installed ones return at once with how to use them; missing ones show the user a dialog with your reason, sizes and licences, then download, verify and install them into Velmo's own folder (minutes for large ones). Their commands are on PATH as soon as this returns. If the user declines, do not install them any other way.",
    inputSchema: {
      type: "object",
      properties: {
        toolchains: {
          type: "array",
          items: { type: "string" },
          minItems: 1,
          description: 'Names from list, e.g. ["android-sdk", "gradle"] or ["godot"].',
        },
        reason: {
          type: "string",
          description:
            'One sentence the user sees, in their terms: what you will build with it, e.g. "To build your budget app as an Android APK.".',
        },
      },
      required: ["toolchains", "reason"],
      additionalProperties: false,
    },
    annotations: { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
  },
];

export type EnsureOptions = {
  /** Reason shown in the prompt. */
  reason: string;
  /** False if the person must not be prompted now. */
  interactive?: boolean;
  /** Prompt even if the person declined recently. */
  askAgain?: boolean;
  /** Cancels the wait, the prompt and the download. */
  signal?: AbortSignal | undefined;
  /** Task for which the prompt is shown, if the call doesn't come from a tool call of that task. */
  task?: string;
};
/**
 * Outcome of a call. The optional flags accompany isError: true, so a caller can tell a refusal,
 * an unavailable toolchain and a failed download apart without parsing the text.
 */
export type Ensured = {
  isError: boolean;
  /** Result for the agent. */
  text: string;
  /** The person declined. */
  declined?: true;
  /** A toolchain doesn't exist for this computer. */
  unavailable?: true;
  /** The person approved, but the installation failed: the reason, for the person. */
  problem?: string;
  /** Reason of a failure, and what the person can do about it. */
  forPerson?: string;
};

type Collaborators = {
  /** Installation folder. */
  root: string;
  catalog: () => Promise<Catalog>;
  ask: (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;
  openExternal: (url: string) => Promise<unknown>;
  onInstalled: (names: string[]) => void;
  onProgress: (progress: ToolchainProgress) => void;
  log: (line: string) => void;
  /**
   * Clock for the age of a refusal and the time stored with an answer. Defaults to Date.now.
   */
  now?: () => number;
};

/**
 * Positions in the prompt's buttons array, compared with the response. Reordering the buttons
 * without changing these would turn one answer into another.
 */
const [INSTALL, CANCEL, READ] = [0, 1, 2];
/**
 * Gives the UTC date as YYYY-MM-DD, the first ten characters of the ISO string.
 */
const day = (date: Date) => date.toISOString().slice(0, 10);
const success = (text: string): Ensured => ({ isError: false, text });
/**
 * Without a text for the person, the forPerson key is left out entirely, because spreading
 * undefined adds nothing.
 */
const failure = (text: string, forPerson?: string): Ensured => ({ isError: true, text, ...(forPerson && { forPerson }) });
const declined = (text: string, named: string): Ensured => ({
  ...failure(
    `${text} Do not install them another way; offer what you can do without them.`,
    `This needs tools that you chose not to install: ${named}. Try again, and Velmo asks once more.`,
  ),
  declined: true,
});
/**
 * Platforms without an entry, such as Linux, get the package manager advice where this table is
 * read.
 */
const SYSTEM_TOOLS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Open Terminal and run xcode-select --install",
  win32: "Get the installer from https://git-scm.com/downloads",
};
const STOPPED = "Stopped: nothing more is installed for this call.";

export function createToolchainTools(collaborators: Collaborators) {
  const { root, catalog, ask, openExternal, onInstalled, onProgress, log, now = Date.now } = collaborators;
  const inQueue = createKeyedQueue();
  // Holds the promise, not the finished installer, so calls that arrive while the catalog is still
  // loading share that one load.
  let made: Promise<ReturnType<typeof createToolchains>> | null = null;
  const installer = () => {
    made ??= catalog().then((manifest) => createToolchains({ root, manifest }));
    return made;
  };

  async function ensure(toolchains: unknown, options: EnsureOptions): Promise<Ensured> {
    // The length check is needed because every() is true for an empty list. The names come
    // straight from tool arguments, so nothing about their type is assumed.
    const isList = Array.isArray(toolchains) && toolchains.length && toolchains.every((name) => typeof name === "string");
    if (!isList) return failure("toolchains must be a list of names from velmo_toolchains_list.");
    // Callers that pass no signal, such as the tool call below, get the one of the current call.
    // The resolved signal is handed on to the installation explicitly.
    const { signal = currentSignal() } = options;
    // Return immediately if everything is installed, without waiting in the queue.
    const ready = await resultWithoutInstall(toolchains);
    // This can also be an error, such as an unavailable toolchain or too little disk space, which
    // needs no turn in the queue either.
    if (ready) return ready;
    // All installations use the same key, so they run one after another. The plan is checked again
    // once the turn comes, because an earlier turn may have installed the same toolchains; the
    // second request then gets "Already installed" instead of another prompt.
    const turn = inQueue("install", async () =>
      signal?.aborted
        ? failure(STOPPED)
        : ((await resultWithoutInstall(toolchains)) ?? installAsked(toolchains, { ...options, signal })),
    );
    if (!signal) return turn;
    let stop = () => {};
    const stopped = new Promise<Ensured>((resolve) => {
      stop = () => resolve(failure(STOPPED));
      // A signal that was aborted earlier doesn't fire the event again, so its state must be
      // checked here too.
      if (signal.aborted) stop();
      signal.addEventListener("abort", stop, { once: true });
    });
    // The race ends only the caller's wait. The queued turn stays in the queue and checks the
    // signal itself when it starts. Removing the listener keeps a long-lived signal from
    // collecting one per call.
    return Promise.race([turn, stopped]).finally(() => signal.removeEventListener("abort", stop));
  }

  /** Returns a result if there is nothing to install or the installation is impossible. Otherwise null. */
  async function resultWithoutInstall(names: string[]): Promise<Ensured | null> {
    const tools = await installer();
    let plan: InstallPlan;
    try {
      plan = await tools.plan(names);
    } catch (error) {
      // An error while planning becomes a result for the agent, with no text for the person.
      return failure((error as Error).message);
    }
    const { unavailable, order, missingSystem, enoughSpace, neededBytes, freeBytes } = plan;
    if (unavailable.length) {
      const text = `Not available on this computer (${plan.platform}): ${unavailable.join(", ")}. Tell the user what cannot be built here.`;
      const forPerson = `This can’t be built on this computer: there is no ${unavailable.join(" and no ")} for it. If it runs in the Preview, you can publish it as a website.`;
      return { ...failure(text, forPerson), unavailable: true };
    }
    // An empty order means nothing is left to install. This comes before the checks for system
    // tools and disk space, so toolchains already installed stay usable on a full disk.
    if (!order.length) {
      applyToolchains(root);
      return success(`Already installed.\n${tools.usage(names)}`);
    }
    if (missingSystem.length) {
      return failure(
        `${missingSystem.join(" and ")} must be on this computer first, and Velmo does not install system tools. Tell the user how: on a Mac, "xcode-select --install" in Terminal; on Windows, the installer from https://git-scm.com/downloads; on Linux, their package manager.`,
        `${missingSystem.join(" and ")} must be on this computer first. ${SYSTEM_TOOLS[process.platform] ?? "Install it with your package manager"}, then try again.`,
      );
    }
    if (!enoughSpace) {
      return failure(
        `Not enough disk space: these need about ${humanSize(neededBytes)} free while installing, and ${humanSize(freeBytes)} is free. Tell the user.`,
        `The tools for this need about ${humanSize(neededBytes)} of free disk space, and ${humanSize(freeBytes)} is free. Free some space, then try again.`,
      );
    }
    return null;
  }

  async function installAsked(names: string[], options: EnsureOptions): Promise<Ensured> {
    const { interactive = true, askAgain = false, signal } = options;
    const tools = await installer();
    // Consent, labels, progress and the final notification all use this plan, made within the
    // queue turn.
    const plan = await tools.plan(names);
    const labels = plan.rows.map(({ label }) => label);
    const named = labels.join(", ");
    const file = consentFile(root);
    // With no stored answers, both tables start empty, so nothing counts as accepted or declined.
    const memory = file.load() ?? { accepted: {}, declined: {} };
    const decision = consentDecision(plan, memory, { now: now(), interactive, askAgain });
    if (decision.kind === "not-asked") {
      return failure(
        `${named} ${labels.length === 1 ? "is" : "are"} not installed yet. Installing needs the user's yes, which Velmo asks when a task starts, never in the middle of a build. Ask the user to set up the build tools, then build again.`,
        `Tools for this aren’t installed yet: ${named}. Try again, and Velmo asks whether to install them.`,
      );
    }
    // The refusal stands for seven days: one given on the 1st is quoted as lasting until the 8th.
    // With askAgain the decision is to prompt instead.
    if (decision.kind === "declined") {
      return declined(
        `${SAID_NO_TO.tools} ${named} (on ${day(decision.at)}). Velmo will not ask again before ${day(decision.until)} unless the user sets them up themselves.`,
        named,
      );
    }
    if (decision.kind === "ask") {
      const yes = await askToInstall(plan, options);
      // Must come before the answer is recorded. A cancelled prompt also returns false, and
      // storing that as a refusal would suppress prompts for a week.
      if (signal?.aborted) return failure(STOPPED);
      // Don't install if the approval can't be stored: the same prompt would appear again each time.
      if (!file.save(recordAnswer(memory, plan, yes, now())) && yes) {
        return failure(
          "The user's answer could not be saved, so nothing was installed: the disk may be full. Tell the user.",
          "Your answer could not be saved, so nothing was installed. The disk may be full: free some space, then try again.",
        );
      }
      // A refusal ends the call even if it could not be saved; only an approval depends on the
      // save.
      if (!yes) {
        return declined(`${SAID_NO_TO.tools} them.`, named);
      }
    } else {
      log(`[toolchains] installing ${named} without asking: the user accepted them and their licences before`);
    }

    // Latest byte count of each toolchain. Reports replace the earlier value rather than add to
    // it, and the sum gives the overall progress.
    const done = new Map<string, number>();
    const report = (toolchain: string | null) => {
      const bytes = [...done.values()].reduce((sum, part) => sum + part, 0);
      // 50 MB of 200 MB gives 0.25. The limits keep the bar visibly started and short of full
      // until the end is reported, and "|| 1" avoids dividing by zero when the plan has no bytes
      // to download.
      const fraction = Math.min(0.99, Math.max(0.01, bytes / (plan.totalBytes || 1)));
      onProgress({ active: true, fraction, toolchain, labels });
    };
    report(null);
    try {
      await tools.install(names, {
        licencesAccepted: true,
        signal,
        onProgress({ toolchain, bytes }) {
          done.set(toolchain, bytes);
          report(toolchain);
        },
        onLine: (line) => log(`[toolchains] ${line}`),
      });
    } catch (error) {
      const problem = errorText(error);
      // Cancelling makes the installation throw as well, so the signal decides whether this is a
      // stop or a real failure.
      return signal?.aborted
        ? failure(STOPPED)
        : { ...failure(`Installing failed: ${problem}`, `${named} could not be installed. ${problem}`), problem };
    } finally {
      // Runs after success, failure and cancellation alike, so the progress display doesn't stay
      // active.
      onProgress({ active: false, fraction: 1, toolchain: null, labels });
    }
    // Passes on what the plan had to install, which can differ from the names requested.
    onInstalled(plan.order);
    return success(`Installed ${named}.\n${tools.usage(names)}`);
  }

  /** Prompts the person. Returns true if they clicked Install and accepted all licences. */
  async function askToInstall(plan: InstallPlan, { reason, signal, task }: EnsureOptions): Promise<boolean> {
    const { rows, mustAccept, licences, totalBytes } = plan;
    // The reason is written by the agent, so it is cut to 300 characters. If only whitespace
    // remains, both the detail text and the view leave it out.
    const why = reason.trim().slice(0, 300);
    const facts = rows.map(({ label, size, licence }) => ({
      label,
      about: `${humanSize(size)} — ${licence?.name ?? "licence not stated"}`,
    }));
    const whole = humanSize(totalBytes);
    const question: QuestionOptions = {
      ...(task && { task }),
      type: "question",
      message: rows.length === 1 ? `Install ${rows[0]!.label}?` : `Install ${rows.length} tools for Velmo Code?`,
      detail: [
        ...(why ? [why, ""] : []),
        ...facts.map(({ label, about }) => `• ${label} — ${about}`),
        "",
        `About ${whole}, installed in Velmo's own folder (${root}), so nothing else on this computer is changed or upgraded. Deleting that folder removes it all.`,
      ].join("\n"),
      buttons: ["Install", "Cancel", "Read the licences"],
      defaultId: INSTALL,
      cancelId: CANCEL,
      noLink: true,
      ...(mustAccept.length && { checkboxLabel: `I accept the ${mustAccept.map(({ name }) => name).join(" and ")}` }),
      view: {
        about: "tools",
        agreed: [
          {
            kind: "facts",
            facts: [...(why ? [["What for", why] as Fact] : []), ...facts.map(({ label, about }): Fact => [label, about])],
          },
        ],
        wayBack: { undo: `About ${whole} in a folder of Velmo’s own. Nothing else on this computer changes.` },
        details: [["Folder", `${root}. Deleting it removes it all.`]],
      },
    };
    // Reading the licences, or clicking Install without the required tick, leads back to the same
    // prompt. Only an approval, another button or an abort ends the loop.
    for (;;) {
      const { response, checkboxChecked } = await ask(question, signal);
      if (signal?.aborted) return false;
      if (response === INSTALL) {
        // Without licences that need acceptance the prompt has no checkbox, so Install alone is
        // enough.
        if (checkboxChecked || !mustAccept.length) return true;
        await ask(
          {
            type: "warning",
            message: "Tick the box to accept the licence",
            detail: "The Android SDK cannot be installed without accepting Google's licence for it.",
            buttons: ["OK"],
          },
          signal,
        );
      } else if (response === READ) {
        for (const { url } of licences) await openExternal(url);
      } else {
        return false;
      }
    }
  }

  // Doesn't use the queue, so it can answer while an installation is running.
  async function list(): Promise<Ensured> {
    const lines = (await installer()).status().map((one) => {
      const name = `${one.label}${one.available ? "" : " (not available on this computer)"}`;
      // The size appears only for toolchains that are available here but not installed.
      const state = one.installed
        ? `installed (${one.installedVersion})`
        : `not installed${one.available ? `, ${humanSize(one.size)}` : ""}`;
      const needs = one.requires.length ? ` Needs ${one.requires.join(", ")}.` : "";
      return `- ${one.name}: ${name} -- ${state}. Provides ${one.commands.join(", ") || "nothing on PATH"}: ${one.provides}${needs}`;
    });
    return success(lines.join("\n"));
  }

  return {
    ensure,
    // Any name other than "list" is treated as ensure. A missing reason becomes an empty string,
    // and the list of names is validated there.
    call: (tool: string, args: ToolArguments): Promise<ToolResult> =>
      tool === "list" ? list() : ensure(args.toolchains, { reason: String(args.reason ?? "") }),
  };
}
