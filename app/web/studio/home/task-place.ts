import { isMacDesktop } from "../../foundation/desktop.ts";
import { defineSetting, oneOf } from "../../foundation/setting.ts";
import type { StudioKind } from "./kinds.ts";

/** Where a task runs. On this computer `dir` is its folder; without one a new folder is made when the task is sent. */
export type TaskPlace = { kind: "cloud" } | { kind: "local"; dir?: string };
export const CLOUD: TaskPlace = { kind: "cloud" };
export const NEW_FOLDER: TaskPlace = { kind: "local" };

const lastPlace = defineSetting("velmo:task-place-kind", oneOf("cloud", "local"));

/** These are made with the cloud's own editors. */
const CLOUD_ONLY_FORMATS: ReadonlySet<string> = new Set([
  "format.slides",
  "format.document",
  "format.spreadsheet",
  "format.diagram",
  "format.design",
  "format.building",
]);
export const isCloudOnlyFormat = (formatId: string | undefined) => formatId !== undefined && CLOUD_ONLY_FORMATS.has(formatId);

/** The automations page begins its requests so; only the cloud keeps a schedule while this computer sleeps. */
export const AUTOMATION_PROMPT_PREFIX = "Set this up as a scheduled automation with Scheduled Tasks, not as an app: ";
export const isAutomationPrompt = (text: string | undefined) =>
  text?.trimStart().startsWith(AUTOMATION_PROMPT_PREFIX.trimEnd()) ?? false;

/** "This Mac" or "This PC"; "this Mac" or "this PC" inside a sentence. */
export const thisComputer = () => (isMacDesktop() ? "This Mac" : "This PC");
export const thisComputerInside = () => (isMacDesktop() ? "this Mac" : "this PC");

/** Where the person's last task ran, as far as it can run there. Which folder it was is not brought back. */
export function initialTaskPlace(formatId: string | undefined, hasLocalBridge: boolean): TaskPlace {
  if (!hasLocalBridge || isCloudOnlyFormat(formatId)) return CLOUD;
  return lastPlace.get() === "local" ? NEW_FOLDER : CLOUD;
}
export const rememberTaskPlace = ({ kind }: TaskPlace) => lastPlace.set(kind);

/** Only a computer of the person's makes an app that Android installs. */
export const needsApkNote = (kind: Pick<StudioKind, "id"> | undefined, place: TaskPlace) =>
  kind?.id === "mobile-app" && place.kind === "cloud";
