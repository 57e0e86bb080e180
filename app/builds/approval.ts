/** What the person reads before an Android build: the whole plan, since it runs the project's scripts and signs in their name. */
import { basename } from "node:path";
import { SAID_NO_TO } from "../bridge/refusals.ts";
import type { QuestionOptions } from "../questions/question-relay.ts";
import { androidRecipe } from "./android/recipe.ts";
import { appIdentity, quoted } from "./identity.ts";
import { detectBuildTargets } from "./targets.ts";
import type { AndroidFormat, AppIdentity, BuildRequest } from "./types.ts";

export type BuildPlan = { app: AppIdentity; label: string; formats: AndroidFormat[]; folder: string; steps: string[] };

/** The button that lets it build. */
export const APPROVE = 0;
export const NOT_APPROVED_TEXT = `${SAID_NO_TO.build}, so nothing was built. Do not start it again on your own. Ask the user whether they want a build at all, and what to change (APK or AAB only, another version, a fix first); build again only when they ask.`;

const PHRASES: Readonly<Record<AndroidFormat, string>> = {
  apk: "an APK (to install on a phone)",
  aab: "an AAB (for Google Play)",
};

/** Null for a folder that is no Android project. Only reads. */
export function androidBuildPlan(dir: string, { formats: asked = [], clean = false }: BuildRequest): BuildPlan | null {
  const target = detectBuildTargets(dir).find(({ id }) => id === "android");
  if (!target) return null;
  const both: AndroidFormat[] = ["apk", "aab"];
  const formats = asked.length ? both.filter((format) => asked.includes(format)) : both;
  return {
    app: appIdentity(dir),
    label: target.label,
    formats,
    folder: basename(dir),
    steps: [
      "Check there is enough free disk space",
      `Make sure the build tools are installed (${target.toolchains.join(", ")}); you are asked before anything is downloaded`,
      ...androidRecipe(dir, target, { formats, clean }).steps.map(({ name }) => name),
      "Sign with this project’s own upload key (.velmo/keys, made once and kept out of Git)",
      "Check the result: who signed it, the package name and the version",
      `Copy the ${formats.map((format) => format.toUpperCase()).join(" and ")} to dist/`,
    ],
  };
}

export function approvalQuestion({ app, label, formats, folder, steps }: BuildPlan): QuestionOptions {
  const numbered = steps.map((step, index) => `${index + 1}. ${step}`);
  return {
    type: "question",
    buttons: ["Build", "Don’t build"],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
    message: `Build ${quoted(app.name)} ${app.version} as ${formats.map((format) => PHRASES[format]).join(" and ")}?`,
    detail: [
      `Velmo Code wants to build the app. Project: ${label}, in the folder ${folder}.`,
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
        ["How long", "Several minutes. A first build downloads a lot."],
        ["To change the plan", "Choose Don’t build and say what to change."],
      ],
    },
  };
}
