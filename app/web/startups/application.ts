/** An application while it is being written: what the form holds, its sections, and the draft that survives a reload. */

import type { StartupApplication, StartupRegistration } from "../../../server-api/index.ts";
import type { StartupProblems } from "../../common/startup-registration.ts";
import { authErrorMessage } from "../account/sign-in.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { tabStore } from "../foundation/storage.ts";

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

/** The values under the names of the form, whatever else is there. */
function pick(from: Record<string, unknown>): ApplicationFormValues {
  const found = Object.entries(EMPTY_APPLICATION_FORM).map(([name, none]) => {
    const value = from[name];
    return [name, typeof value === typeof none ? value : typeof value === "number" ? String(value) : none];
  });
  return Object.fromEntries(found);
}
const toApplicationFormValues = (registration: StartupRegistration): ApplicationFormValues => pick(registration);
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

/** How much of a section is answered well. */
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
/** The answer that comes first on the page among those that can't stay so. */
export const firstProblem = (problems: StartupProblems): Field | undefined =>
  APPLY_SECTIONS.flatMap(({ keys }): readonly Field[] => keys).find((key) => problems[key]);

/** What somebody types and hasn't sent. */
export type ApplyDraft = {
  /** `updatedAt` of the application that it changes; 0 for a first one. */
  began: number;
  values: ApplicationFormValues;
  /** What was typed before the application became another one elsewhere. It waits here until one of the two is sent. */
  older?: ApplicationFormValues;
  showsOlder?: boolean;
};
export const shownValues = ({ values, older, showsOlder }: ApplyDraft) => (showsOlder && older) || values;
export const withShownValues = (draft: ApplyDraft, shown: ApplicationFormValues): ApplyDraft =>
  draft.showsOlder ? { ...draft, older: shown } : { ...draft, values: shown };

/** The draft beside the application as it is stored now. Where that is newer, its answers come first, and the draft's are kept. */
export function besideStored(draft: ApplyDraft | null, stored: StartupRegistration | null): ApplyDraft {
  const began = stored?.updatedAt ?? 0;
  if (draft && began <= draft.began) return draft;
  const values = stored ? toApplicationFormValues(stored) : EMPTY_APPLICATION_FORM;
  const older = draft && shownValues(draft);
  return { began, values, ...(older && JSON.stringify(older) !== JSON.stringify(values) && { older }) };
}

const DRAFT = "velmo.startupApplyDraft";
/** The window outlasts a sign-out, so another account's draft counts for nothing. */
export function readApplyDraft(account: string): ApplyDraft | null {
  const kept = tabStore.read(DRAFT) as { [Name in keyof ApplyDraft | "account"]?: unknown } | null;
  if (kept?.account !== account || !kept.values) return null;
  const { began, values, older, showsOlder } = kept;
  return {
    began: Number(began) || 0,
    values: pick(values as Record<string, unknown>),
    ...(older ? { older: pick(older as Record<string, unknown>), showsOlder: showsOlder === true } : {}),
  };
}
export function writeApplyDraft(account: string, draft: ApplyDraft | null): void {
  if (draft) tabStore.set(DRAFT, JSON.stringify({ account, ...draft }));
  else tabStore.remove(DRAFT);
}

/** Why the application wasn't taken, for its founder. */
export function submitErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message.trim() : "";
  const [, detail] = /^Invalid application \(\w+\): (.+)$/.exec(message) ?? [];
  if (detail) return `Please check your answers: ${detail}`;
  if (/^(Add an email address|This application has already been)/.test(message) && message.length < 180) return message;
  if (isConnectionError(error))
    return "The connection to Velmo dropped. Your answers are still here: press Submit application again.";
  return authErrorMessage(error, "Could not submit your application. Your answers are still here: try again in a moment.");
}
