import { isMacDesktop } from "../../foundation/desktop.ts";
import { defineSetting, oneOf } from "../../foundation/setting.ts";
import type { StudioKind } from "./kinds.ts";

/** Where a task runs. `dir` is its folder on this computer. Without `dir`, a new folder is created when the task is sent. */
export type TaskPlace = { kind: "cloud" } | { kind: "local"; dir?: string };
export const CLOUD: TaskPlace = { kind: "cloud" };
export const NEW_FOLDER: TaskPlace = { kind: "local" };

const lastPlace = defineSetting("velmo:task-place-kind", oneOf("cloud", "local"));

/** Output formats that need the cloud's editors. */
const CLOUD_ONLY_FORMATS: ReadonlySet<string> = new Set([
  "format.slides",
  "format.document",
  "format.spreadsheet",
  "format.diagram",
  "format.design",
  "format.building",
]);
export const isCloudOnlyFormat = (formatId: string | undefined) => formatId !== undefined && CLOUD_ONLY_FORMATS.has(formatId);

/** Prefix of prompts from the automations page. Such tasks run in the cloud, because this computer may be asleep at the scheduled time. */
export const AUTOMATION_PROMPT_PREFIX = "Set this up as a scheduled automation with Scheduled Tasks, not as an app: ";
export const isAutomationPrompt = (text: string | undefined) =>
  text?.trimStart().startsWith(AUTOMATION_PROMPT_PREFIX.trimEnd()) ?? false;

/** "This Mac" or "This PC" at the start of a sentence, and in lower case within a sentence. */
export const thisComputer = () => (isMacDesktop() ? "This Mac" : "This PC");
export const thisComputerInside = () => (isMacDesktop() ? "this Mac" : "this PC");

/** Returns where the last task ran, if the new task can run there, too. The folder isn't restored. */
export function initialTaskPlace(formatId: string | undefined, hasLocalBridge: boolean): TaskPlace {
  if (!hasLocalBridge || isCloudOnlyFormat(formatId)) return CLOUD;
  return lastPlace.get() === "local" ? NEW_FOLDER : CLOUD;
}
export const rememberTaskPlace = ({ kind }: TaskPlace) => lastPlace.set(kind);

/** Android packages can only be built on the person's computer. */
export const needsApkNote = (kind: Pick<StudioKind, "id"> | undefined, place: TaskPlace) =>
  kind?.id === "mobile-app" && place.kind === "cloud";
