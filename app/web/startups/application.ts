/** Form values, sections and the persisted draft of an application. */

import type { StartupApplication, StartupRegistration } from "../../../server-api/index.ts";
import type { StartupProblems } from "../../common/startup-registration.ts";
import { authErrorMessage } from "../account/sign-in.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { localStore } from "../foundation/storage.ts";

type Field = keyof StartupApplication;
export type ApplicationFormValues = { [Name in Exclude<Field, "acceptedTerms">]-?: string } & { acceptedTerms: boolean };

export const EMPTY_APPLICATION_FORM: ApplicationFormValues = {
  founderName: "",
  founderRole: "",
  contact: "",
  companyName: "",
  website: "",
  description: "",
  industry: "",
  stage: "",
  country: "",
  teamSize: "",
  foundedYear: "",
  businessModel: "",
  problem: "",
  plannedUse: "",
  additionalInfo: "",
  acceptedTerms: false,
};

/** Reads the form's fields from any record, and ignores values of other types. */
function pick(from: Record<string, unknown>): ApplicationFormValues {
  const found = Object.entries(EMPTY_APPLICATION_FORM).map(([name, none]) => {
    const value = from[name];
    return [name, typeof value === typeof none ? value : typeof value === "number" ? String(value) : none];
  });
  return Object.fromEntries(found);
}
const toApplicationFormValues = (registration: StartupRegistration | null): ApplicationFormValues =>
  registration ? pick(registration) : EMPTY_APPLICATION_FORM;
export const toStartupApplication = (values: ApplicationFormValues): StartupApplication => ({
  ...values,
  foundedYear: values.foundedYear.trim() ? Number(values.foundedYear) : Number.NaN,
});

export const APPLY_SECTIONS = [
  {
    id: "founder",
    title: "Founder details",
    blurb: "Who’s applying.",
    keys: ["founderName", "founderRole", "contact"],
    optional: ["contact"],
  },
  {
    id: "startup",
    title: "Startup details",
    blurb: "The company you’re building.",
    keys: ["companyName", "website", "industry", "country", "stage", "teamSize", "foundedYear", "description", "businessModel"],
    optional: ["website"],
  },
  {
    id: "product",
    title: "Product and AI usage",
    blurb: "What you’ll build with Velmo.",
    keys: ["problem", "plannedUse", "additionalInfo"],
    optional: ["additionalInfo"],
  },
  {
    id: "declarations",
    title: "Declarations",
    blurb: "One last thing before you submit.",
    keys: ["acceptedTerms"],
    optional: [],
  },
] as const satisfies { id: string; title: string; blurb: string; keys: Field[]; optional: Field[] }[];
export type ApplySection = (typeof APPLY_SECTIONS)[number];

/** How many questions of a section have a valid answer. */
export function progressOf(
  { keys, optional }: { keys: readonly Field[]; optional: readonly Field[] },
  problems: StartupProblems,
) {
  const required = keys.filter((key) => !optional.includes(key));
  return {
    filled: required.filter((key) => !problems[key]).length,
    required: required.length,
    done: keys.every((key) => !problems[key]),
  };
}
/** The first field on the page with a problem. */
export const firstProblem = (problems: StartupProblems): Field | undefined =>
  APPLY_SECTIONS.flatMap(({ keys }): readonly Field[] => keys).find((key) => problems[key]);

/** Unsent changes. Each text stays with the version that it changes, so a newer version from the server can't overwrite it. */
export type ApplyDraft = {
  /** The edited form values by `updatedAt` of the application that they change; 0 for a first application. */
  typed: { readonly [version: number]: ApplicationFormValues };
  /** The newest version that the form knows. */
  newest: number;
  /** The version on screen. */
  shown: number;
};

/** Whether the server already has these values, as after a submission whose response was lost. */
export const isStored = (values: ApplicationFormValues, stored: StartupRegistration | null) =>
  JSON.stringify(values) === JSON.stringify(toApplicationFormValues(stored));

/** Merges the stored draft with the server's application. A newer version from the server is shown first. */
export function mergeWithStored(draft: ApplyDraft | null, stored: StartupRegistration | null): ApplyDraft {
  const newest = stored?.updatedAt ?? 0;
  if (draft && newest <= draft.newest) return draft;
  const typed = Object.entries(draft?.typed ?? {}).filter(([, values]) => !isStored(values, stored));
  return { typed: Object.fromEntries(typed), newest, shown: newest };
}
export const shownValues = ({ typed, shown }: ApplyDraft, stored: StartupRegistration | null) =>
  typed[shown] ?? toApplicationFormValues(stored);
export const withShownValues = (draft: ApplyDraft, values: ApplicationFormValues): ApplyDraft => ({
  ...draft,
  typed: { ...draft.typed, [draft.shown]: values },
});

/** The versions that the person can switch between: the newest, then edited older ones. */
export function versionsOf({ typed, newest }: ApplyDraft): number[] {
  const older = Object.keys(typed).map(Number);
  return [newest, ...older.filter((version) => version < newest).sort((a, b) => b - a)];
}

/** Discards changes to the newest version if it is on screen. Edited older versions stay. */
export function discardShownChanges({ typed, newest, shown }: ApplyDraft): ApplyDraft {
  const { [newest]: changed, ...older } = typed;
  return { typed: shown === newest ? older : typed, newest, shown: newest };
}

/** Each account on this computer has its own draft. */
const draftKey = (account: string) => `velmo.startupApplyDraft:${account}`;
export function readApplyDraft(account: string): ApplyDraft | null {
  const kept = localStore.read(draftKey(account)) as { [Name in keyof ApplyDraft]?: unknown } | null;
  if (!kept?.typed) return null;
  const typed = Object.entries(kept.typed).map(([version, values]) => [version, pick(values)]);
  return { typed: Object.fromEntries(typed), newest: Number(kept.newest) || 0, shown: Number(kept.shown) || 0 };
}
export function writeApplyDraft(account: string, draft: ApplyDraft | null): void {
  if (draft) localStore.set(draftKey(account), JSON.stringify(draft));
  else localStore.remove(draftKey(account));
}

/** A message for the founder about why the application was rejected by the server. */
export function submitErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message.trim() : "";
  const [, detail] = /^Invalid application \(\w+\): (.+)$/.exec(message) ?? [];
  if (detail) return `Please check your answers: ${detail}`;
  if (/^(Add an email address|This application has already been)/.test(message) && message.length < 180) return message;
  if (isConnectionError(error))
    return "The connection to Velmo dropped. Your answers are still here: press Submit application again.";
  return authErrorMessage(error, "Could not submit your application. Your answers are still here: try again in a moment.");
}
