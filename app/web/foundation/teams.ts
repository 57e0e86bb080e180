import type { OrgList } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";
import { useRefetchOnFocus } from "./use-refetch-on-focus.ts";

/** The person's teams, and the one whose AI allowance they use. */
export const teams = defineQuery((api: AccountStub): PromiseLike<OrgList> => api.listOrgs(), { what: "teams" });
export function useTeams(api: AccountStub): OrgList {
  const { value, reload } = useQuery(teams, api);
  // Others decide who is in a team, and what it pays for.
  useRefetchOnFocus(reload);
  return value ?? { orgs: [], activeOrgId: null, withTokens: [] };
}

/** Uses a team's AI allowance from now on, or the person's own with null. */
export async function activateTeam(api: AccountStub, orgId: string | null): Promise<void> {
  await api.setActiveOrg(orgId);
  teams.update([], (list) => ({ ...list, activeOrgId: orgId }));
}

/** Joins the team of an invitation, and uses its allowance. Answers the team's name. */
export async function joinTeam(api: AccountStub, token: string): Promise<string> {
  const { name, orgId } = await api.acceptOrgInvite(token);
  // The person is in the team either way, and can switch from the profile menu.
  await activateTeam(api, orgId).catch((error) => console.error("Failed to use the team's allowance:", error));
  void teams.load(api, []);
  return name;
}
