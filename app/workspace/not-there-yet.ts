/** The actions whose services this version lacks. Each says so, so that nobody waits for what will not happen. */
import type { ActionHandler, Actions } from "./actions.ts";

const missing =
  (what: string): ActionHandler =>
  () => ({ ok: false, message: `${what} is not part of this version of Velmo yet.` });

const GIT = ["init", "commit", "branches", "branch-create", "switch", "remote", "create-github", "push", "pull", "github"];

export const missingActions: Actions = {
  "git:refresh": () => null,
  ...Object.fromEntries(GIT.map((name) => [`git:${name}`, missing("Git")])),
  "site:build": missing("Publishing a folder"),
  "site:read": missing("Publishing a folder"),
};
