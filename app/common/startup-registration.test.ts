import { expect, test } from "vitest";
import type { StartupApplication } from "../../server-api/startups.ts";
import { normalizeStartupWebsite, validateStartupRegistration } from "./startup-registration.ts";

const GOOD: StartupApplication = {
  founderName: "Meera Nair",
  founderRole: "CEO",
  companyName: "Kettle",
  description: "Chai for offices",
  industry: "Food delivery",
  stage: "pre-seed",
  country: "India, Bengaluru",
  teamSize: "2-5",
  foundedYear: 2026,
  businessModel: "A share of each order",
  problem: "Nobody leaves their desk",
  plannedUse: "Orders by voice",
  acceptedTerms: true,
};

test.each<[string, Partial<StartupApplication>, object]>([
  ["a whole application", {}, {}],
  ["spaces alone", { founderName: "   " }, { founderName: "Required" }],
  ["maximum length without surrounding spaces", { industry: ` ${"x".repeat(120)} `, problem: "x".repeat(2000) }, {}],
  [
    "one character more",
    { industry: "x".repeat(121), contact: "x".repeat(121), problem: "x".repeat(2001) },
    { industry: "At most 120 characters", contact: "At most 120 characters", problem: "At most 2000 characters" },
  ],
  ["a label in place of its id", { stage: "Seed", teamSize: "2–5" }, { stage: "Choose a stage", teamSize: "Choose a team size" }],
  ["next year", { foundedYear: 2027 }, { foundedYear: "Enter a year from 1900 to 2026" }],
  ["half a year", { foundedYear: 2020.5 }, { foundedYear: "Enter the year the company was founded" }],
  ["no consent", { acceptedTerms: false }, { acceptedTerms: "Accept the terms to apply" }],
  ["a javascript: URL as website", { website: "javascript:alert(1)//a.b" }, { website: "Enter a valid website address" }],
])("%s", (_, change, problems) => {
  // Local time may already be in 2027. The validation uses UTC.
  const now = new Date("2026-12-31T23:30:00Z");
  expect(validateStartupRegistration({ ...GOOD, ...change }, now)).toEqual(problems);
});

test.each([
  ["acme.com", "https://acme.com/"],
  ["http://acme.com/a b", "http://acme.com/a%20b"],
  ["localhost", null],
  ["ftp://acme.com", null],
  [`a.${"b".repeat(230)}`, `https://a.${"b".repeat(230)}/`],
  [`a.${"b".repeat(231)}`, null],
])("normalizes %s to %s", (typed, address) => expect(normalizeStartupWebsite(typed)).toBe(address));
