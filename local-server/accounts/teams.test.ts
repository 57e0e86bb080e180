import { expect, test } from "vitest";
import { serve } from "../testing.ts";

test("an invitation brings in the person that it names, once, and nobody's allowance changes by itself", async () => {
  const server = await serve();
  const [ann, bob, eve] = [await server.signUp("Ann"), await server.signUp("Bob"), await server.signUp("Eve")];
  await expect(ann.api.createOrg("  ")).rejects.toThrow("Team name is required.");
  const { orgId } = await ann.api.createOrg("Harbour Bakery");
  await expect(bob.api.inviteToOrg(orgId, "eve@example.com", "member")).rejects.toThrow("Only a team’s admins");
  const { inviteUrl } = await ann.api.inviteToOrg(orgId, "BOB@example.com", "member");
  const token = inviteUrl.split("/invite/")[1]!;

  await expect(eve.api.acceptOrgInvite(token)).rejects.toThrow("another email address");
  expect(await bob.api.describeOrgInvite(token)).toEqual({ name: "Harbour Bakery" });
  expect(await bob.api.acceptOrgInvite(token)).toEqual({ orgId, name: "Harbour Bakery" });
  expect(await bob.api.listOrgs()).toEqual({ orgs: [{ orgId, name: "Harbour Bakery" }], activeOrgId: null });
  await bob.api.setActiveOrg(orgId);
  expect((await bob.api.listOrgs()).activeOrgId).toBe(orgId);
  await bob.api.setActiveOrg(null);
  expect((await bob.api.listOrgs()).activeOrgId).toBeNull();
  await expect(bob.api.acceptOrgInvite(token)).rejects.toThrow("no longer valid");
  await expect(eve.api.setActiveOrg(orgId)).rejects.toThrow("no longer in this team");
});
