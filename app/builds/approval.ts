/**
 * The build plan for the approval prompt. A build runs the project's scripts and may sign with the person's key, so the person must see
 * every step.
 */
import { basename } from "node:path";
import type { Fact } from "../bridge/records.ts";
import { SAID_NO_TO } from "../bridge/tool-call-errors.ts";
import type { QuestionOptions } from "../questions/question-relay.ts";
import { appIdentity, quoted } from "./identity.ts";
import { KINDS } from "./kinds.ts";
import { detectBuildTargets } from "./targets.ts";
import type { AppIdentity, BuildRequest } from "./types.ts";

export type BuildPlan = { app: AppIdentity; label: string; what: string; folder: string; steps: string[] };

/** Index of the "Build" button. */
export const APPROVE = 0;
export const NOT_APPROVED_TEXT = `${SAID_NO_TO.build}, so nothing was built. Do not start it again on your own. Ask the user whether they want a build at all, and what to change (APK or AAB only, another version, a fix first); build again only when they ask.`;

/** Returns the plan, or null if the folder can't be built as requested. Doesn't change any file. */
export function buildPlan(dir: string, request: BuildRequest): BuildPlan | null {
  const { kind = "android" } = request;
  const target = detectBuildTargets(dir).find(({ id }) => id === kind);
  if (!target) return null;
  const { what, steps } = KINDS[kind].plan(dir, target, request);
  return {
    app: appIdentity(dir),
    label: target.label,
    what,
    folder: basename(dir),
    steps: [
      "Check there is enough free disk space",
      `Make sure the build tools are installed (${target.toolchains.join(", ")}); you are asked before anything is downloaded`,
      ...steps,
    ],
  };
}

/** `auto`: an automatic build after a task, not requested by the agent. */
export function approvalQuestion(
  { app, label, what, folder, steps }: BuildPlan,
  { auto = false }: { auto?: boolean } = {},
): QuestionOptions {
  const why = auto ? "The Mobile app task finished and automatic builds are on." : "Velmo Code wants to build the app.";
  const numbered = steps.map((step, index) => `${index + 1}. ${step}`);
  return {
    type: "question",
    buttons: ["Build", "Don’t build"],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
    message: `Build ${quoted(app.name)} ${app.version} as ${what}?`,
    detail: [
      `${why} Project: ${label}, in the folder ${folder}.`,
      "",
      "The plan:",
      ...numbered,
      "",
      "This can take several minutes (a first build downloads a lot). Nothing is built unless you choose Build. To change the plan, choose Don’t build and say what to change.",
    ].join("\n"),
    view: {
      about: "build",
      where: `${label}, in the folder ${folder}`,
      agreed: [{ kind: "words", text: numbered.join("\n") }],
      wayBack: { undo: "Nothing is published: the files stay in dist/ until you delete them." },
      details: [
        ...(auto ? [["Why you are asked", why] satisfies Fact] : []),
        ["How long", "Several minutes. A first build downloads a lot."],
        ["To change the plan", "Choose Don’t build and say what to change."],
      ],
    },
  };
}
