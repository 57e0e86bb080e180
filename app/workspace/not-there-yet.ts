/** The actions whose services this version lacks. Each says so, so that nobody waits for what will not happen. */
import type { Actions } from "./actions.ts";

const missing = (what: string) => () => ({ ok: false, message: `${what} is not part of this version of Velmo yet.` }) as const;
const noGit = missing("Git");

export const missingActions = {
  "git:refresh": () => null,
  "git:init": noGit,
  "git:commit": noGit,
  "git:branches": noGit,
  "git:branch-create": noGit,
  "git:switch": noGit,
  "git:remote": noGit,
  "git:create-github": noGit,
  "git:push": noGit,
  "git:pull": noGit,
  "git:github": noGit,
} satisfies Partial<Actions>;
