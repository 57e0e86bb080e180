/** The actions whose services this version lacks. Each says so, so that nobody waits for what will not happen. */
import type { Actions } from "./actions.ts";

const missing = (what: string) => () => ({ ok: false, message: `${what} is not part of this version of Velmo yet.` }) as const;
const noGitHub = missing("GitHub");

export const missingActions = {
  "git:create-github": noGitHub,
  "git:github": noGitHub,
} satisfies Partial<Actions>;
