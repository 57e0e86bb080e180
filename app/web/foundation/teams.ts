import type { OrgList } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";
import { useRefetchOnFocus } from "./use-refetch-on-focus.ts";

/** The person's teams, and the team whose AI allowance they use. */
export const teams = defineQuery((api: AccountStub): PromiseLike<OrgList> => api.listOrgs(), { what: "teams" });
export function useTeams(api: AccountStub): OrgList {
  const { value, reload } = useQuery(teams, api);
  // Other members can change the team and its plan, so refresh when the window gets the focus.
  useRefetchOnFocus(reload);
  return value ?? { orgs: [], activeOrgId: null, withTokens: [] };
}

/** Uses a team's AI allowance. Null switches to the person's own. */
export async function activateTeam(api: AccountStub, orgId: string | null): Promise<void> {
  await api.setActiveOrg(orgId);
  teams.update([], (list) => ({ ...list, activeOrgId: orgId }));
}

/** Accepts a team invitation and switches to the team's allowance. Returns the team's name. */
export async function joinTeam(api: AccountStub, token: string): Promise<string> {
  const { name, orgId } = await api.acceptOrgInvite(token);
  // Ignore a failed switch: the person has joined the team and can switch in the profile menu.
  await activateTeam(api, orgId).catch((error) => console.error("Failed to use the team's allowance:", error));
  void teams.load(api, []);
  return name;
}
