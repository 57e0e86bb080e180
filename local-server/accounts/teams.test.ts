/*
 * Runs a real server per test and checks how teams, seats, invitations, payments and AI tokens
 * work together, through the calls a signed-in client makes. `withTeam` prepares the shared
 * starting state, `inviteTo` yields a link's token, and `press` answers the payment and billing
 * pages that the calls return. Buying therefore takes two steps: a checkout session creates the
 * page, and seats change when that page is answered. Renewals and planned reductions are worked
 * out from `Date.now()` whenever a team is read, so the later tests move the clock instead of
 * waiting.
 */
import { join } from "node:path";
import Database from "libsql";
import { expect, onTestFinished, test, vi } from "vitest";
import { startModel } from "../../tests/model-server.ts";
import { serve } from "../testing.ts";

/** Clicks a button of one of the provider's pages. */
const press = async ({ url }: { url: string }, choice = "pay") =>
  (await fetch(url, { method: "POST", body: new URLSearchParams({ choice }) })).text();

/**
 * Derived from what `signUp` resolves to, so the helpers follow changes to it without a second
 * declaration.
 */
type Person = Awaited<ReturnType<Awaited<ReturnType<typeof serve>>["signUp"]>>;

/** Ann's team with 3 paid seats, and an invitation for Bob that he hasn't accepted yet. */
async function withTeam(settings = {}) {
  const server = await serve(settings);
  const [ann, bob, eve] = [await server.signUp("Ann"), await server.signUp("Bob"), await server.signUp("Eve")];
  const { orgId } = await ann.api.createOrg("Harbour Bakery");
  // Without a plan a team has one seat, which its owner takes, so the first invitation is refused
  // until seats are paid.
  await expect(ann.api.inviteToOrg(orgId, "bob@example.com", "member")).rejects.toThrow("All seats of this team are taken.");
  await press(await ann.api.createOrgCheckoutSession(orgId, 3));
  // The capitals check that addresses are lowercased before they are stored and compared. From
  // here on 2 of the 3 seats are taken: Ann's and the invitation's.
  const token = await inviteTo(ann, orgId, "BOB@example.com", "member");
  return { server, ann, bob, eve, orgId, token };
}

/** Invites the address to the team. Returns the token of the invitation's link. */
async function inviteTo({ api }: Person, orgId: string, email: string, role: "admin" | "member") {
  // The server stores just the token's SHA-256 hash, so the link returned here is the one place to
  // get the token from.
  const { inviteUrl } = await api.inviteToOrg(orgId, email, role);
  return inviteUrl.split("/invite/")[1]!;
}

test("an invitation admits the invited person once, and doesn't change which allowance they use", async () => {
  const { server, ann, bob, eve, orgId, token } = await withTeam();
  await expect(ann.api.createOrg("  ")).rejects.toThrow("Team name is required.");
  await expect(eve.api.acceptOrgInvite(token)).rejects.toThrow("This invitation is for bob@example.com.");
  const invitation = { name: "Harbour Bakery", email: "bob@example.com", invitedBy: "Ann" };
  expect(await bob.api.describeOrgInvite(token)).toEqual(invitation);
  // Works without sign-in: most invited people have no account yet.
  expect(await server.connect().describeOrgInvite(token)).toEqual(invitation);
  expect(await server.connect().describeOrgInvite("guessed")).toBeNull();
  expect(await bob.api.acceptOrgInvite(token)).toEqual({ orgId, name: "Harbour Bakery" });
  const listed = { orgId, name: "Harbour Bakery", plan: "team", memberCount: 2, seatLimit: 3, role: "member" };
  // Joining leaves the membership inactive, so `activeOrgId` stays null until the person chooses
  // the team.
  expect(await bob.api.listOrgs()).toMatchObject({ orgs: [listed], activeOrgId: null });
  await bob.api.setActiveOrg(orgId);
  expect((await bob.api.listOrgs()).activeOrgId).toBe(orgId);
  await bob.api.setActiveOrg(null);
  expect((await bob.api.listOrgs()).activeOrgId).toBeNull();
  // Accepting keeps the row but sets `expires` to 0 and records who accepted. The token then no
  // longer admits anyone, yet the server can still tell Bob that he is in the team. Eve didn't
  // accept it, so she gets the general message.
  await expect(bob.api.describeOrgInvite(token)).rejects.toThrow("You are in the team Harbour Bakery already.");
  await expect(eve.api.acceptOrgInvite(token)).rejects.toThrow("no longer valid");
  const roleAfter = async (role: "admin" | "member") => {
    await bob.api.acceptOrgInvite(await inviteTo(ann, orgId, "bob@example.com", role));
    return (await bob.api.getOrg(orgId)).myRole;
  };
  // The elements are awaited from left to right: the first invitation promotes Bob, and the second
  // must not demote him, because accepting changes a role only where it is still "member".
  expect([await roleAfter("admin"), await roleAfter("member")]).toEqual(["admin", "admin"]);
  await expect(eve.api.setActiveOrg(orgId)).rejects.toThrow("no longer in this team");
});

test("each invitation takes a seat until it is revoked, and members can't manage the team", async () => {
  const { ann, bob, eve, orgId, token } = await withTeam();
  await bob.api.acceptOrgInvite(token);
  const first = await inviteTo(ann, orgId, "eve@example.com", "admin");
  // Replaces the first invitation to the same address. The old row is deleted before the seats are
  // counted, so this works although all 3 seats were taken: Ann, Bob and the first invitation.
  await ann.api.inviteToOrg(orgId, "eve@example.com", "admin");
  await expect(eve.api.acceptOrgInvite(first)).rejects.toThrow("no longer valid");
  await expect(ann.api.inviteToOrg(orgId, "tom@example.com", "member")).rejects.toThrow("All seats of this team are taken.");
  // Inviting a member as an admin takes no further seat.
  await ann.api.inviteToOrg(orgId, "Bob@example.com", "admin");
  // Two invitations are pending, but Bob's adds nothing to the count because he is a member: 2
  // members + 1 for Eve = 3. Accepted invitations have expired and aren't listed.
  const { invites: all, takenSeats } = await ann.api.getOrg(orgId);
  expect([all.length, takenSeats]).toEqual([2, 3]);
  // Invitations are listed in the order of their creation, so index 1 is Bob's. Revoking it frees
  // no seat, which is why 2 seats are still refused below.
  await ann.api.revokeOrgInvite(orgId, all[1]!.tokenHash);
  await expect(ann.api.createOrgCheckoutSession(orgId, 2)).rejects.toThrow("3 seats of this team are taken.");

  const { invites, myRole, canManageBilling } = await bob.api.getOrg(orgId);
  expect([myRole, canManageBilling, invites.map(({ email, role }) => `${email} ${role}`)]).toEqual([
    "member",
    false,
    ["eve@example.com admin"],
  ]);
  // Functions rather than promises, so that each call starts when its turn comes and its rejection
  // is handled at once. The pattern accepts two refusals: one for members without the needed role,
  // one for Eve, who isn't in the team.
  for (const attempt of [
    () => bob.api.revokeOrgInvite(orgId, invites[0]!.tokenHash),
    () => bob.api.removeOrgMember(orgId, "Ann"),
    () => bob.api.createOrgCheckoutSession(orgId, 9),
    () => bob.api.createOrgBillingPortalSession(orgId),
    () => bob.api.deleteOrg(orgId),
    () => eve.api.getOrg(orgId),
  ])
    await expect(attempt()).rejects.toThrow(/^(Only a team’s|You are no longer)/);

  await ann.api.revokeOrgInvite(orgId, invites[0]!.tokenHash);
  await expect(ann.api.removeOrgMember(orgId, "Ann")).rejects.toThrow("owner can’t be removed");
  await ann.api.removeOrgMember(orgId, "Bob");
  expect(await ann.api.getOrg(orgId)).toMatchObject({ members: [{ username: "Ann", role: "owner" }], invites: [] });
  const page = await ann.api.createOrgBillingPortalSession(orgId);
  // Any POST to the billing page stops the renewal, whatever `choice` says. The seats remain until
  // the end of the paid month.
  expect(await press(page)).toContain("keeps its 3 seats until");
  await ann.api.deleteOrg(orgId);
  // The page's key hasn't expired, but its team is looked up again on each request, so the
  // deletion closes it.
  expect(await press(page)).toContain("This page is closed");
});

test("removing a person ends all invitations for them and by them", async () => {
  const { server, ann, bob, eve, orgId, token } = await withTeam();
  // Four seats are needed further down: for Ann, Bob, and the pending invitations of Tom and Eve.
  await press(await ann.api.createOrgCheckoutSession(orgId, 4));
  await bob.api.acceptOrgInvite(token);
  const promotion = await inviteTo(ann, orgId, "bob@example.com", "admin");
  await ann.api.removeOrgMember(orgId, "Bob");
  await expect(bob.api.acceptOrgInvite(promotion)).rejects.toThrow("no longer valid");

  await bob.api.acceptOrgInvite(await inviteTo(ann, orgId, "bob@example.com", "admin"));
  await inviteTo(ann, orgId, "tom@example.com", "member");
  // Bob invites himself while he is an admin. If this link outlived his removal, he could return
  // with it.
  const own = await inviteTo(bob, orgId, "bob@example.com", "admin");
  const friends = await inviteTo(bob, orgId, "eve@example.com", "admin");
  await ann.api.removeOrgMember(orgId, "Bob");
  await expect(bob.api.acceptOrgInvite(own)).rejects.toThrow("no longer valid");
  await expect(eve.api.acceptOrgInvite(friends)).rejects.toThrow("no longer valid");
  expect(await server.connect().describeOrgInvite(friends)).toBeNull();
  // Tom's invitation survives because Ann sent it and it isn't for Bob. Together with Ann it makes
  // 2 taken seats.
  expect(await ann.api.getOrg(orgId)).toMatchObject({ takenSeats: 2, invites: [{ email: "tom@example.com" }] });
});

test("an account can't fill the server with teams, billing pages or accepted invitations", async () => {
  const { server, ann, bob, eve, orgId } = await withTeam();
  await Promise.all(Array.from({ length: 100 }, () => eve.api.createOrg("Eves")));
  await expect(eve.api.createOrg("Eves")).rejects.toThrow("You own 100 teams already.");
  // The order matters: the server keeps one billing page per account, so creating the second one
  // closes the first.
  const [earlier, page] = [
    await ann.api.createOrgBillingPortalSession(orgId),
    await ann.api.createOrgBillingPortalSession(orgId),
  ];
  expect(await press(earlier)).toContain("This page is closed");
  // Also shows that neither the POST to the closed page nor opening this one stops the renewal.
  expect(await (await fetch(page.url)).text()).toContain("Stop renewing");
  // Each acceptance deletes the row of the person's previous accepted invitation to this team, so
  // three rounds leave one row.
  for (const role of ["member", "admin", "admin"] as const)
    await bob.api.acceptOrgInvite(await inviteTo(ann, orgId, "bob@example.com", role));
  // Reads the table directly, because accepted invitations don't appear in the team's details.
  const database = new Database(join(server.dataDir, "server.db"));
  onTestFinished(() => void database.close());
  expect(database.prepare("select count(*) as stored from team_invitations").get()).toMatchObject({ stored: 1 });
});

test("the active team pays for model calls; after its owner's account is deleted, others own it and it doesn't renew", async () => {
  const model = await startModel();
  const { server, ann, bob, orgId, token } = await withTeam({
    hostedAiLimitsEnabled: true,
    teamSeat: { pricePaise: 100, dailyCredits: 10 },
  });
  await bob.api.acceptOrgInvite(token);
  await bob.api.setActiveOrg(orgId);
  const ask = async (path = "/api/code/v1", token = bob.token) => {
    model.say({ text: "Hello" });
    const body = JSON.stringify({ model: "velmo/pro", messages: [{ role: "user", content: "Hi" }] });
    const headers = { authorization: `Bearer ${token}` };
    const answer = await fetch(`${server.url}${path}/chat/completions`, { method: "POST", headers, body });
    return [answer.status, await answer.text()] as const;
  };
  // Null stands for the personal allowance and comes first if it has tokens left, followed by the
  // ids of paid teams with tokens.
  expect((await bob.api.listOrgs()).withTokens).toEqual([null, orgId]);
  expect((await ask())[0]).toBe(200);
  const { dailyLimit, dailyUsed } = await bob.api.getCloudflareUsage();
  // The limit is 3 seats × 10 credits = 30. The check comes before a call and the charge is added
  // without a cap, so one answer may go past the limit. The next call is the one refused.
  expect([dailyLimit, dailyUsed! >= 30]).toEqual([30, true]);
  expect((await ask())[1]).toContain("Harbour Bakery has used today’s AI tokens.");
  expect((await bob.api.listOrgs()).withTokens).toEqual([null]);
  // Calls with a personal API key aren't charged to the team.
  expect((await ask("/api/v1", (await bob.api.createApiKey("Laptop")).secret))[0]).toBe(200);
  await bob.api.setActiveOrg(null);
  expect((await ask())[0]).toBe(200);

  const page = await ann.api.createOrgBillingPortalSession(orgId);
  expect(await (await fetch(page.url)).text()).toContain("Stop renewing");
  // The heir is the first admin, or else the first other member. Bob is a plain member and
  // inherits because there is no admin.
  expect(await ann.api.previewDeleteAccount()).toEqual(["Bob becomes the owner of the team “Harbour Bakery”."]);
  await ann.api.deleteAccount("ann");
  // The plan is still "team" because ending the renewal keeps the month that is already paid.
  expect(await bob.api.getOrg(orgId)).toMatchObject({ myRole: "owner", plan: "team", members: [{ username: "Bob" }] });
  const { url } = await bob.api.createOrgBillingPortalSession(orgId);
  expect(await (await fetch(url)).text()).toContain("This plan doesn’t renew.");

  // A team whose subscription has ended isn't shown as paying.
  await bob.api.setActiveOrg(orgId);
  expect((await bob.api.listOrgs()).activeOrgId).toBe(orgId);
  // 32 days are more than any month, so the paid time is over, but fewer than 30 days have passed
  // since its end, so the usage still names the ended team. Only `Date` is faked; real timers keep
  // the network calls going.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 32 * 24 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect((await bob.api.listOrgs()).activeOrgId).toBeNull();
  expect(await bob.api.getCloudflareUsage()).toMatchObject({ monthlyUsed: expect.any(Number), endedTeam: "Harbour Bakery" });
  await expect(bob.api.setActiveOrg(orgId)).rejects.toThrow("has no AI allowance");
});

test("an answer is charged to the tokens it began with, and can't be combined with paid extras", async () => {
  const model = await startModel();
  const { server, bob, orgId, token } = await withTeam({ hostedAiLimitsEnabled: true });
  await bob.api.acceptOrgInvite(token);
  // Changes the active team as a side effect, because usage is reported for whichever tokens are
  // active.
  const used = async (team: string | null) => {
    await bob.api.setActiveOrg(team);
    const { dailyUsed, monthlyUsed } = await bob.api.getCloudflareUsage();
    return team ? dailyUsed! : monthlyUsed!;
  };
  /** Gets an answer, and switches to the other tokens while it is being written. */
  const ask = async (team: string | null, next: string | null) => {
    await bob.api.setActiveOrg(team);
    const switched = Promise.withResolvers<void>();
    model.say({ text: "Hello", until: switched.promise });
    const messages = [{ role: "user", content: "Hi" }];
    const extras = { models: ["dearer/model"], provider: { order: ["dearer"] }, plugins: [{ id: "web" }] };
    const answer = await fetch(`${server.url}/api/code/v1/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${bob.token}` },
      body: JSON.stringify({ model: "velmo/pro", stream: true, messages, ...extras }),
    });
    // Switch before releasing the answer. The other way round, the answer could be finished and
    // charged before the switch, and the test would prove nothing.
    await bob.api.setActiveOrg(next);
    switched.resolve();
    await answer.text();
  };
  await ask(null, orgId);
  // `models`, `provider` and `plugins` must not reach the model server. `stream_options` wasn't in
  // the request; the server adds it.
  expect(Object.keys(model.requests.at(-1)!.body).sort()).toEqual(["messages", "model", "stream", "stream_options"]);
  const own = await used(null);
  // The purse is chosen when the call begins and passed along to the charge, so the team active at
  // the end pays nothing. The second round checks the opposite direction.
  expect([own > 0, await used(orgId)]).toEqual([true, 0]);
  await ask(orgId, null);
  expect([await used(null), (await used(orgId)) > 0]).toEqual([own, true]);
});

test("seats are charged once, a lower number applies from the next renewal, and former members don't pay", async () => {
  const { ann, bob, orgId } = await withTeam();
  const { invites } = await ann.api.getOrg(orgId);
  await ann.api.revokeOrgInvite(orgId, invites[0]!.tokenHash);
  await expect(ann.api.createOrgCheckoutSession(orgId, 3)).rejects.toThrow("has 3 seats already");
  await bob.api.acceptOrgInvite(await inviteTo(ann, orgId, "bob@example.com", "admin"));
  const { until } = (await ann.api.getOrg(orgId)).renewal!;
  await ann.api.keepOrgSeats(orgId, 2);
  expect(await ann.api.getOrg(orgId)).toMatchObject({ seatLimit: 3, renewal: { until, next: { seats: 2, from: until } } });
  // Three seats are usable now, but invitations are measured against the planned 2, which Ann and
  // Bob fill. Otherwise the reduction would leave more people than seats.
  await expect(ann.api.inviteToOrg(orgId, "eve@example.com", "member")).rejects.toThrow("All seats of this team are taken.");
  await expect(ann.api.keepOrgSeats(orgId, 9)).rejects.toThrow("paid first");
  // Any admin can reduce the seats, but only the payer can undo that.
  await expect(bob.api.keepOrgSeats(orgId, 3)).rejects.toThrow("Ann pays for these seats. Ask Ann to keep more than 2.");
  await ann.api.keepOrgSeats(orgId, 3);
  expect((await ann.api.getOrg(orgId)).renewal!.next).toBeUndefined();
  await bob.api.keepOrgSeats(orgId, 2);
  const portal = await ann.api.createOrgBillingPortalSession(orgId);
  const referer = `${new URL(portal.url).origin}/profile`;
  const words = await (await fetch(portal.url, { headers: { referer } })).text();
  expect([words.includes("with 2 seats."), words.includes(`href="${referer}"`)]).toEqual([true, true]);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(until) + 1_000 });
  onTestFinished(() => void vi.useRealTimers());
  // No job applies the reduction: once `next_from` has passed, the lower number counts, and the
  // end of the paid month moves on by itself.
  expect(await ann.api.getOrg(orgId)).toMatchObject({ seatLimit: 2, renewal: { renews: true } });

  // Two admins have open payment pages. The second payment is refunded.
  const pages = [await bob.api.createOrgCheckoutSession(orgId, 4), await ann.api.createOrgCheckoutSession(orgId, 4)];
  const payer = async ({ api }: typeof ann) => (await api.getOrg(orgId)).renewal!.payer;
  expect([await payer(ann), await payer(bob)]).toEqual([undefined, "Ann"]);
  // Paying for more seats also takes over the monthly payment, so Bob's note says that he replaces
  // Ann, while Ann's mentions nobody.
  expect(pages.map(({ note }) => note!.split(" each month ")[1])).toEqual(["for all 4 seats, in place of Ann.", "for 4 seats."]);
  expect(await press(pages[0]!)).toContain("now has 4 seats");
  // Bob's payment changed the seat columns that Ann's order had recorded, so her order no longer
  // matches the team and is refunded.
  expect(await press(pages[1]!)).toContain("refunded");
  expect((await ann.api.getBillingStatus()).refund).toContain("changed meanwhile");
  await ann.api.removeOrgMember(orgId, "Bob");
  // Bob had become the payer, so removing him ends the renewal. The 4 seats stay until the paid
  // month is over.
  expect(await ann.api.getOrg(orgId)).toMatchObject({ seatLimit: 4, renewal: { renews: false, payerLeft: true } });

  // No warning about paying twice: one of the two payments will be refunded.
  const slow = await ann.api.createOrgCheckoutSession(orgId, 4);
  await press(slow, "transfer");
  const again = await ann.api.createOrgCheckoutSession(orgId, 4);
  expect(again.note).toMatch(/^Your last payment is still on its way\. You pay ₹1,996 for 4 seats /);
});

test("added seats cost the rest of the paid time, and the team's other seats aren't charged again", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-04-01T09:00:00Z") });
  onTestFinished(() => void vi.useRealTimers());
  const { server, ann, orgId } = await withTeam();
  /** Returns the note about the price, the provider's amount, and the date until which the seats are paid. */
  const buy = async (seats: number) => {
    // The price is read before paying, so that the page is still open, and the date afterwards, so
    // that it reflects the payment.
    const { url, note } = await ann.api.createOrgCheckoutSession(orgId, seats);
    const price = /Pay (₹[\d,]+)/.exec(await (await fetch(url)).text())?.[1];
    await press({ url });
    return [note, price, (await ann.api.getOrg(orgId)).renewal!.until.slice(0, 10)];
  };
  vi.setSystemTime("2027-04-16T09:00:00Z");
  // 15 days remain of the 30 from April 16 to May 16, so 2 seats × 0.5 months × ₹499 = ₹499.
  expect(await buy(5)).toEqual([
    "You pay ₹499 for 2 more seats until May 1, 2027. From then on you pay ₹2,495 each month for 5 seats.",
    "₹499",
    "2027-05-01",
  ]);
  // Paid a month ahead, then more seats are added: they are charged for the whole time.
  await press(await ann.api.createOrgBillingPortalSession(orgId));
  vi.setSystemTime("2027-04-17T09:00:00Z");
  expect(await buy(5)).toEqual([
    "You pay ₹2,495 for 5 seats for the month from May 1, 2027 on, and again each month until you stop renewing.",
    "₹2,495",
    "2027-06-01",
  ]);
  // From April 17 to June 1 is one month and 15 of the next 31 days. 4 seats × 1.4839 × ₹499 is
  // ₹2,961.8, rounded up to whole rupees.
  expect((await buy(9)).slice(1)).toEqual(["₹2,962", "2027-06-01"]);

  // The payment arrives after the next month has begun.
  await press(await ann.api.createOrgBillingPortalSession(orgId));
  vi.setSystemTime("2027-06-01T08:59:00Z");
  const late = await ann.api.createOrgCheckoutSession(orgId, 4);
  vi.setSystemTime("2027-06-01T09:01:00Z");
  // The plan wasn't renewing, so a late payment is accepted and its month starts at 09:01, when it
  // arrives. The former 9 seats have ended, so the 4 apply at once.
  expect(await press(late)).toContain("renews with 4 seats");
  expect(await ann.api.getOrg(orgId)).toMatchObject({
    seatLimit: 4,
    renewal: { renews: true, until: "2027-07-01T09:01:00.000Z" },
  });

  // Renewed with fewer seats: from then on, only those are paid.
  await press(await ann.api.createOrgBillingPortalSession(orgId));
  // Two seats × ₹499. The 4 present seats stay until July 1, and the 2 paid ones cover the month
  // after it.
  expect((await buy(2)).slice(1)).toEqual(["₹998", "2027-08-01"]);
  const next = async () => (await ann.api.getOrg(orgId)).renewal!.next;
  await ann.api.keepOrgSeats(orgId, 2);
  expect(await next()).toEqual({ seats: 2, from: "2027-07-01T09:01:00.000Z" });
  // Four seats are in use now, but the month from July 1 was paid for 2, so keeping 4 would give
  // two away.
  await expect(ann.api.keepOrgSeats(orgId, 4)).rejects.toThrow("have to be paid first");
  expect(await buy(3)).toEqual([
    "You pay ₹499 for 1 more seat from July 1, 2027 until August 1, 2027. From then on you pay ₹1,497 each month for 3 seats.",
    "₹499",
    "2027-08-01",
  ]);
  expect(await next()).toEqual({ seats: 3, from: "2027-07-01T09:01:00.000Z" });
  // One more seat for June (5 − 4) and two more for July (5 − 3) make 3 seat months, 3 × ₹499 =
  // ₹1,497. As 5 exceeds the present 4, the planned reduction is dropped.
  expect((await buy(5)).slice(1)).toEqual(["₹1,497", "2027-08-01"]);
  expect([await next(), (await ann.api.getOrg(orgId)).seatLimit]).toEqual([undefined, 5]);

  // New seats bring a day's tokens, so they cost a day, also one minute before the renewal. That price must not buy the next month.
  vi.setSystemTime("2027-08-01T09:00:00Z");
  // The plan renews at 09:01. One day is 1/31 of the month from August 1, so 4 seats × ₹499 / 31
  // is ₹64.4, rounded up to ₹65.
  const open = await ann.api.createOrgCheckoutSession(orgId, 9);
  expect(open.note).toContain("You pay ₹65 for 4 more seats until August 1, 2027.");
  vi.setSystemTime("2027-08-01T09:02:00Z");
  expect(await press(open)).toContain("This order is closed.");
  expect((await ann.api.getOrg(orgId)).seatLimit).toBe(5);

  // A bank transfer that arrives after the renewal doesn't buy the next month, either. The server completes it when it stops.
  vi.setSystemTime("2027-09-01T09:00:00Z");
  await press(await ann.api.createOrgCheckoutSession(orgId, 9), "transfer");
  vi.setSystemTime("2027-09-01T09:02:00Z");
  // The clock is already past the renewal at 09:01 when the transfer completes, so the order
  // counts as late and is refunded instead of adding seats.
  await server.restart();
  const again = await server.connect().authenticate(ann.token);
  expect((await again.getOrg(orgId)).seatLimit).toBe(5);
  expect((await again.getBillingStatus()).refund).toContain("renewed before your payment arrived");
});
