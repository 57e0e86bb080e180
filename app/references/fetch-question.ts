/*
 * Builds the question that must be approved before a repository is fetched, and the text the agent
 * gets after a refusal. The caller compares the answer's button index with FETCH_APPROVED.
 */
import type { QuestionOptions } from "../questions/question-relay.ts";
import { type Reference, referenceName } from "./reference.ts";

/** Index of the "Fetch" button. */
export const FETCH_APPROVED = 0;
export const FETCH_NOT_APPROVED_TEXT =
  "The user did not approve fetching this repository, so it was not added. Do not try to fetch it another way. Ask the user whether they want it as a reference (or another repository or branch), and go on without it if not.";

/**
 * The order of `buttons` is tied to FETCH_APPROVED: "Fetch" must stay at index 0. Default and
 * cancel both point to index 1, the refusal.
 */
export const fetchQuestion = (reference: Reference, folder: string): QuestionOptions => ({
  type: "question",
  buttons: ["Fetch", "Don’t fetch"],
  defaultId: 1,
  cancelId: 1,
  noLink: true,
  message: `Fetch ${referenceName(reference)} from GitHub as a reference?`,
  detail: [
    `Velmo Code wants to read this repository while it works on ${folder}.`,
    "",
    "Velmo fetches its latest commit into its own cache, outside your project. The agent can read and search it, but not change it, and nothing in it runs.",
    "A private repository is fetched with your GitHub sign-in.",
  ].join("\n"),
  view: { about: "tools" },
});
