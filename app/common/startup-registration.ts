/** Validation rules for applications to the startup programme. Used by the form and the server. */
import type { StartupApplication } from "../../server-api/startups.ts";

export const STARTUP_STAGES = ["idea", "pre-seed", "seed", "series-a", "series-b-plus", "bootstrapped"] as const;
export const STARTUP_TEAM_SIZES = ["1", "2-5", "6-10", "11-25", "26-50", "51+"] as const;

export const STARTUP_SHORT_FIELD_MAX_LENGTH = 120;
export const STARTUP_LONG_FIELD_MAX_LENGTH = 2000;
export const STARTUP_REJECTION_REASON_MAX_LENGTH = 1000;
const WEBSITE_MAX_LENGTH = 240;

/** Prefix of all API keys for startups. */
export const STARTUP_KEY_PREFIX = "velmo-live-";

const SHORT = STARTUP_SHORT_FIELD_MAX_LENGTH;
const LONG = STARTUP_LONG_FIELD_MAX_LENGTH;
const TEXTS = {
  founderName: { most: SHORT, required: true },
  founderRole: { most: SHORT, required: true },
  companyName: { most: SHORT, required: true },
  industry: { most: SHORT, required: true },
  country: { most: SHORT, required: true },
  description: { most: LONG, required: true },
  businessModel: { most: LONG, required: true },
  problem: { most: LONG, required: true },
  plannedUse: { most: LONG, required: true },
  contact: { most: SHORT, required: false },
  additionalInfo: { most: LONG, required: false },
} as const;

export type StartupProblems = { [Field in keyof StartupApplication]?: string };

/** Returns an error message for each invalid field. */
export function validateStartupRegistration(application: StartupApplication, now = new Date()): StartupProblems {
  const problems: StartupProblems = {};
  for (const [name, { most, required }] of Object.entries(TEXTS) as [keyof typeof TEXTS, { most: number; required: boolean }][]) {
    const { length } = (application[name] ?? "").trim();
    if (required && !length) problems[name] = "Required";
    else if (length > most) problems[name] = `At most ${most} characters`;
  }
  const website = (application.website ?? "").trim();
  if (website && !normalizeStartupWebsite(website)) problems.website = "Enter a valid website address";
  if (!STARTUP_STAGES.some((stage) => stage === application.stage)) problems.stage = "Choose a stage";
  if (!STARTUP_TEAM_SIZES.some((size) => size === application.teamSize)) problems.teamSize = "Choose a team size";
  const { foundedYear } = application;
  const thisYear = now.getUTCFullYear();
  if (!Number.isInteger(foundedYear)) problems.foundedYear = "Enter the year the company was founded";
  else if (foundedYear < 1900 || foundedYear > thisYear) problems.foundedYear = `Enter a year from 1900 to ${thisYear}`;
  if (application.acceptedTerms !== true) problems.acceptedTerms = "Accept the terms to apply";
  return problems;
}

/** Returns the normalized website URL, or null if it's invalid. Only use the returned value in links: it prevents `javascript:` URLs. */
export function normalizeStartupWebsite(text: string): string | null {
  const address = /^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`;
  if (address.length > WEBSITE_MAX_LENGTH || !URL.canParse(address)) return null;
  const url = new URL(address);
  return /^https?:$/.test(url.protocol) && url.hostname.includes(".") ? url.href : null;
}
