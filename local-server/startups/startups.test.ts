/*
 * Tests the startup programme through a running server, from the founder's application over the
 * administrator's decision to calls with the API key. Each test starts its own server with begin,
 * which also signs up the administrator; founders then act through their own connections. The
 * steps within a test build on each other, because versions, decisions and counted calls carry
 * over from one step to the next.
 */
import type { RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
import type { AdminApi, StartupApplication } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { serve } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

/**
 * A valid application without the optional fields. Tests vary single fields of it, so it must stay
 * valid as it is.
 */
const KETTLE: StartupApplication = {
  founderName: "Meera Nair",
  founderRole: "CEO",
  companyName: "Kettle",
  description: "Chai for offices",
  industry: "Food delivery",
  stage: "pre-seed",
  country: "India, Bengaluru",
  teamSize: "2-5",
  foundedYear: 2025,
  businessModel: "A share of each order",
  problem: "Nobody leaves their desk",
  plannedUse: "Orders by voice",
  acceptedTerms: true,
};

async function begin(settings: object = {}) {
  const server = await serve(settings);
  const boss = await server.signUp("testadmin");
  return { server, admin: (await boss.api.getAdminApi()) as unknown as RpcStub<AdminApi> };
}

test("an application can be changed until it is decided, and the founder reads the reason", async () => {
  const { server, admin } = await begin();
  const { api } = await server.signUp("Meera");
  await expect(api.submitStartupRegistration({ ...KETTLE, website: "javascript:alert(1)" })).rejects.toThrow(
    "Invalid application (website): Enter a valid website address",
  );
  await api.submitStartupRegistration(KETTLE);
  // Idempotent: a page sends the application again if it got no response.
  await api.submitStartupRegistration(KETTLE);
  const first = (await api.getStartupRegistration())!;
  expect(first).toMatchObject({ ...KETTLE, status: "pending", username: "Meera", email: "Meera@example.com" });
  // Still equal, because sending the same application again must not make a new version of it.
  expect(first.updatedAt).toBe(first.submittedAt);
  // Makes a new version, so first.updatedAt is out of date from here on.
  await api.submitStartupRegistration({ ...KETTLE, industry: "Food" });
  await expect(api.getStartupApiAccess()).rejects.toThrow("accepted");

  // The pending count covers all applications, also when the list is filtered by another status.
  expect(await admin.listStartupRegistrations("approved")).toEqual({ registrations: [], pendingCount: 1 });
  await expect(admin.rejectStartupRegistration("Meera", "  ")).rejects.toThrow("Give the founder a reason.");
  // The administrator read the version before the change of industry, so the approval must fail
  // and leave the application pending.
  await expect(admin.approveStartupRegistration("Meera", first.updatedAt)).rejects.toThrow("changed this application");
  const { updatedAt } = (await api.getStartupRegistration())!;
  await admin.rejectStartupRegistration("Meera", " Too early. ", updatedAt);
  // Without a version to compare, the earlier decision alone must prevent a second one.
  await expect(admin.approveStartupRegistration("Meera")).rejects.toThrow("already been rejected by testadmin");
  // KETTLE has the old industry and so differs from what is stored. The identical application
  // would pass as a retry, without an error.
  await expect(api.submitStartupRegistration(KETTLE)).rejects.toThrow("This application has already been rejected");
  expect(await api.getStartupRegistration()).toMatchObject({
    status: "rejected",
    industry: "Food",
    rejectionReason: "Too early.",
    reviewedBy: "testadmin",
  });
  expect(server.lastEmail().to).toBe("Meera@example.com");
});

test("an unverified e-mail address can't apply, if verification is required", async () => {
  const { server } = await begin({ emailVerificationRequired: true });
  const { api, root } = await server.signUp("Meera");
  await expect(api.submitStartupRegistration(KETTLE)).rejects.toThrow("Verify your email");
  await root.verifyEmailOtp("meera@example.com", server.lastEmail().code);
  await api.submitStartupRegistration(KETTLE);
});

test("a founder without a username can be approved, and only the newest key works, up to its token limit", async () => {
  const model = await startModel();
  // With a limit of one token, the first answer uses up the month, so the next call fails for
  // tokens before the rate limit of 4 is reached.
  const { server, admin } = await begin({ startupPlan: { name: "Startup", requestsPerMinute: 4, monthlyTokens: 1 } });
  const root = server.connect();
  const { url, claim } = await root.startGatekeeperLogin("sample", { reclaimable: true });
  await fetch(url, { method: "POST", body: new URLSearchParams({ email: "meera@kettle.example", name: "Meera" }) });
  const api = await root.authenticate((await root.claimGatekeeperLogin(claim!))!);
  await api.submitStartupRegistration(KETTLE);
  const [waiting] = (await admin.listStartupRegistrations("pending")).registrations;
  expect(waiting!.email).toBe("meera@kettle.example");
  // Without a username, the list gives the account id in its place, and the decision must accept
  // that id, too.
  await admin.approveStartupRegistration(waiting!.username);

  const old = await api.generateStartupApiKey();
  const { secret, access } = await api.generateStartupApiKey();
  expect(access.key!.maskedKey).toBe(`••••••••••••${secret.slice(-4)}`);
  const ask = async (key: string) => {
    const headers = { authorization: `Bearer ${key}`, "content-type": "application/json" };
    const body = JSON.stringify({ model: "velmo", messages: [{ role: "user", content: "Hello" }] });
    const response = await fetch(`${access.baseUrl}/chat/completions`, { method: "POST", headers, body });
    return { status: response.status, text: await response.text() };
  };
  expect(await ask(old.secret)).toMatchObject({ status: 401 });
  model.say({ text: "Good morning" });
  expect((await ask(secret)).text).toContain("Good morning");
  expect((await api.getStartupApiAccess()).key!.lastUsedAt).toBeGreaterThan(0);
  expect(await ask(secret)).toMatchObject({ status: 402 });
  // The answered call, the one refused with 402 and these two make four within the minute. The
  // next gets 429 instead of 402, because the rate is checked before the tokens.
  await Promise.all([ask(secret), ask(secret)]);
  expect(await ask(secret)).toMatchObject({ status: 429 });
});
