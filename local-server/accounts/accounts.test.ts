/*
 * These tests run a server and talk to it over RPC connections as pages do: they sign up, then
 * check what the root object and the account object answer. Each test starts its own server, so
 * accounts, limits and e-mails don't carry over between tests. The password of a signed-up account
 * is "secret", and codes and links come from the last e-mail the server sent. Several tests depend
 * on the order in which calls are sent and on which of them are awaited. Some also look into the
 * data folder or the database.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import Database from "libsql";
import { expect, onTestFinished, test, vi } from "vitest";
import { hashOf, serve } from "../testing.ts";

// The restart forces the account and its session to be read back from disk; the token from before
// must still work.
test("after a restart, an account signs in by username in any letter case or by e-mail address", async () => {
  const server = await serve();
  const { token } = await server.signUp("Ann");
  await server.restart();

  const root = server.connect();
  expect(await (await root.authenticate(token)).whoami()).toMatchObject({
    name: "Ann",
    username: "Ann",
    email: "Ann@example.com",
  });
  // All spellings lead to one id in lower case. The last has spaces around it and capitals in the
  // domain, so trimming is covered too.
  for (const name of ["Ann", "ANN", " ann@Example.com "]) expect(await root.resolvePasswordLoginId(name)).toBe("ann");
  expect(await root.resolvePasswordLoginId("nobody")).toBeNull();
  expect(await root.login("ann", hashOf("wrong"))).toBeNull();
  expect(await root.login("ann", hashOf("secret"))).toMatch(/^[\w-]+:[\w-]{40,}$/);
  // A taken username gives null, so that the page can ask for another, while a taken e-mail
  // address is an error. Both comparisons ignore letter case.
  expect(await root.createAccount("aNN", "Other", hashOf("x"), "other@example.com")).toBeNull();
  await expect(root.createAccount("bob", "Bob", hashOf("x"), "ann@example.com")).rejects.toThrow("An account with this email");
  // Five bytes don't have the length of a password hash.
  await expect(root.createAccount("bob", "Bob", new Uint8Array(5), "bob@example.com")).rejects.toThrow("Invalid password");

  // Latin-1 turns each byte into one character, so binary files can be searched for raw bytes.
  // UTF-8 would replace invalid sequences and could hide a match.
  const kept = readdirSync(server.dataDir).map((name) => readFileSync(join(server.dataDir, name), "latin1"));
  // The part of the token after the colon and the password hash as the page sends it must not be
  // found in any file: whoever reads the data folder can't sign in with what it holds.
  for (const secret of [token.split(":")[1]!, Buffer.from(hashOf("secret")).toString("latin1")]) {
    expect(kept.some((content) => content.includes(secret))).toBe(false);
  }
});

test("signing out ends one session; changing the password ends all others", async () => {
  const server = await serve();
  const { root, token, api } = await server.signUp();
  // Two more sessions of the same account: the first is to be ended by the password change, the
  // second by signing out.
  const others = await Promise.all([root.login("ann", hashOf("secret")), root.login("ann", hashOf("secret"))]);
  const elsewhere = server.connect();
  await elsewhere.authenticate(others[0]!);
  // Registered before the change that cuts the connection, so that the event can't be missed.
  const broken = new Promise((resolve) => elsewhere.onRpcBroken(resolve));

  // Signing out disconnects other windows of the same session, not the window that signed out.
  const window = server.connect();
  await window.authenticate(others[1]!);
  const windowBroken = new Promise((resolve) => window.onRpcBroken(resolve));
  // Signs out through the root connection, while the window holds the same session on a connection
  // of its own. The root connection must stay usable, as the next lines call it again.
  await (await root.authenticate(others[1]!)).logout();
  await windowBroken;
  await expect(root.authenticate(others[1]!)).rejects.toThrow("Invalid session token");
  // A wrong old password changes nothing, and the session can try again at once.
  await expect(api.changePassword(hashOf("wrong"), hashOf("new"))).rejects.toThrow("Password is not correct.");
  await api.changePassword(hashOf("secret"), hashOf("new"));
  // The other page is disconnected, reconnects with its token, and learns that it is signed out.
  await broken;
  await expect(root.authenticate(others[0]!)).rejects.toThrow("Invalid session token");
  // The session that changed the password is the one that stays.
  expect(await (await root.authenticate(token)).whoami()).toMatchObject({ name: "Ann" });
  expect(await root.login("ann", hashOf("secret"))).toBeNull();
});

test("password guesses are throttled, and the owner can still sign in", async () => {
  const server = await serve();
  const { root, token } = await server.signUp();
  // All twenty failures are over before the clock starts, so the delay measured below comes from
  // the throttle and not from waiting behind them.
  await Promise.all(Array.from({ length: 20 }, () => root.login("ann", hashOf("wrong"))));
  const before = Date.now();
  expect(await root.login("ann", hashOf("secret"))).toMatch(/:/);
  expect(Date.now() - before).toBeGreaterThan(1_500);

  // Strangers fill the queue of attempts. A browser in which the person has signed in before isn't affected.
  const browserKey = "k".repeat(64);
  // Signing in with a token and a browser key makes this key known for the account.
  await root.authenticate(token, browserKey);
  // The attempts aren't awaited. The promise resolves as soon as one of them is refused, which
  // shows that the queue is full while the others still wait. Each uses a new connection, so the
  // limit can't be one per connection.
  await new Promise((isFull) => {
    for (let count = 0; count < 51; count++) Promise.resolve(server.connect().login("ann", hashOf("wrong"))).catch(isFull);
  });
  const owner = server.connect();
  // The right password doesn't help with an unknown browser key: the attempt is turned away before
  // it can wait. The next line differs in the key alone and succeeds.
  await expect(owner.login("ann", hashOf("secret"), "x".repeat(64))).rejects.toThrow("Too many sign-in attempts");
  expect(await owner.login("ann", hashOf("secret"), browserKey)).toMatch(/:/);
});

test("sign-in attempts under made-up names delay neither files nor the sign-in of others", async () => {
  const server = await serve();
  const { root } = await server.signUp();
  let isOver = false;
  const attempts = Array.from({ length: 300 }, (_, index) => root.login(`nobody${index}`, hashOf("wrong")));
  // Sets the flag when the last attempt has ended, whether it succeeded or failed.
  void Promise.allSettled(attempts).then(() => {
    isOver = true;
  });
  // The answer arrives after the attempts that were sent before have begun.
  await root.ping();
  // Node reads files on a small pool of threads that other work can occupy. If the attempts filled
  // it, this read would wait for them.
  await readFile(join(server.dataDir, "settings.json"));
  expect(await server.connect().login("ann", hashOf("secret"))).toMatch(/:/);
  // The proof of the test: the read and the sign-in finished while made-up attempts were still
  // pending. If all had ended by now, nothing would be shown about delays.
  expect(isOver).toBe(false);
});

test("an e-mail address is verified by code or link, once, and work is blocked until then", async () => {
  const server = await serve({ emailVerificationRequired: true });
  const { root, api } = await server.signUp();
  expect(await api.isEmailVerified()).toBe(false);
  await expect(api.newBrimlo()).rejects.toThrow("Verify your email");
  const { to, code, link } = server.lastEmail();
  expect(to).toBe("Ann@example.com");

  // Picks a code that is surely wrong, even if the real one happens to be 000000.
  expect(await root.verifyEmailOtp("ann@example.com", code === "000000" ? "000001" : "000000")).toBeNull();
  expect(await root.verifyEmail(link.searchParams.get("token")!)).toMatch(/:/);
  expect(await api.isEmailVerified()).toBe(true);
  // The link has used up the code of the same e-mail, so the right code now fails.
  expect(await root.verifyEmailOtp("ann@example.com", code)).toBeNull();
  await expect(api.resendOwnVerificationEmail()).rejects.toThrow("Email is already verified.");
});

test("ten wrong codes block all codes for an hour, also those of new e-mails, but not the links", async () => {
  const server = await serve({ emailVerificationRequired: true });
  const { root } = await server.signUp();
  for (let wrong = 0; wrong < 10; wrong++) {
    // Asks for a new e-mail after five failures. The count must go on from there, so that five
    // more make ten; if a new e-mail reset it, the block below wouldn't come.
    if (wrong === 5) await root.resendVerificationEmail("ann@example.com");
    expect(await root.verifyEmailOtp("ann@example.com", "nope")).toBeNull();
  }
  await root.resendVerificationEmail("ann@example.com");
  const { code, link } = server.lastEmail();
  // The code is the right one from the newest e-mail and is refused all the same. The other letter
  // case of the address shares the count.
  await expect(root.verifyEmailOtp("Ann@example.com", code)).rejects.toThrow("Open the link in the email");
  // Codes for a password reset fall under the same block, so it can't be avoided by switching to
  // the other kind.
  await expect(root.resetPasswordWithOtp("ann@example.com", code, "Ann", hashOf("new"))).rejects.toThrow("Too many codes");
  expect(await root.verifyEmail(link.searchParams.get("token")!)).toMatch(/:/);
});

test("a forgotten password is reset with the code or the link; a wrong username doesn't use them up", async () => {
  // The public URL differs from the address the server is reached at, so the check of the link
  // below shows which of them goes into e-mails.
  const server = await serve({ publicUrl: "http://velmo.test:8080" });
  const { token } = await server.signUp();
  const root = server.connect();
  await root.requestPasswordReset("nobody@example.com");
  // The request for an unknown address succeeded like any other, yet no e-mail was sent.
  expect(server.lastEmail().to).toBeUndefined();

  await root.requestPasswordReset("ann@example.com");
  const { code } = server.lastEmail();
  // Null for a wrong username, and the same code works on the next line with the right one.
  expect(await root.resetPasswordWithOtp("ann@example.com", code, "bob", hashOf("new"))).toBeNull();
  expect(await root.resetPasswordWithOtp("ann@example.com", code, "Ann", hashOf("new"))).toMatch(/:/);
  // A reset also ends the sessions that existed before it.
  await expect(root.authenticate(token)).rejects.toThrow("Invalid session token");

  await root.requestPasswordReset("ann@example.com");
  const { link } = server.lastEmail();
  // Besides the token, the link carries what the page needs for its form: that this is a reset,
  // and the username.
  expect(`${link.origin} ${link.searchParams.get("auth")} ${link.searchParams.get("u")}`).toBe(
    "http://velmo.test:8080 reset Ann",
  );
  expect(await root.resetPassword(link.searchParams.get("token")!, hashOf("newer"))).toMatch(/:/);
  expect(await root.login("ann", hashOf("newer"))).toMatch(/:/);
});

test("strangers who ask for resets can't make the owner's link invalid", async () => {
  const server = await serve();
  await server.signUp();
  const [root, stranger] = [server.connect(), server.connect()];
  // Eight verification e-mails use up that limit. The reset request that follows still works, so
  // the two kinds are counted apart.
  for (let count = 0; count < 8; count++) await stranger.resendVerificationEmail("ann@example.com");
  await root.requestPasswordReset("ann@example.com");
  // The first e-mail has to be read before the loop, since later ones take its place as the last.
  const [first, links] = [server.lastEmail(), new Set<string>()];
  for (let count = 0; count < 7; count++) {
    await stranger.requestPasswordReset("ann@example.com");
    links.add(server.lastEmail().link.searchParams.get("token")!);
  }
  // One request from the owner and seven from the stranger make eight, so this ninth is refused.
  // It comes from the owner's connection, which shows that the count belongs to the address and
  // not to the sender.
  await expect(root.requestPasswordReset("ann@example.com")).rejects.toThrow("Open the link in any of them");
  // The code of the first e-mail no longer works after the newer ones, but its link does.
  expect(await root.resetPasswordWithOtp("ann@example.com", first.code, "Ann", hashOf("new"))).toBeNull();
  expect(await root.resetPassword(first.link.searchParams.get("token")!, hashOf("new"))).toMatch(/:/);
  // Once one link has been used, the remaining seven are void.
  for (const link of links) expect(await root.resetPassword(link, hashOf("newer"))).toBeNull();
});

test("requests that send no email don't count, but their limit doesn't reveal that there is no account", async () => {
  const server = await serve();
  const stranger = server.connect();
  for (let count = 0; count < 8; count++) await stranger.resendVerificationEmail("bob@example.com");
  // The same limit and the same message as for an address with an account, so the answer gives
  // nothing away.
  await expect(stranger.resendVerificationEmail("bob@example.com")).rejects.toThrow("Open the link in any of them");
  await server.signUp("bob");
  // If the eight requests without an e-mail had counted for the address, the new owner would be
  // refused here.
  await server.connect().resendVerificationEmail("bob@example.com");
  expect(server.lastEmail().to).toBe("bob@example.com");
});

test("a sign-in and a password change that began with the old password fail after a reset", async () => {
  const server = await serve();
  const { api } = await server.signUp();
  const root = server.connect();
  await root.requestPasswordReset("ann@example.com");
  const token = server.lastEmail().link.searchParams.get("token")!;
  // None of the three calls is awaited when it is sent, so the sign-in and the change are under
  // way before the reset is known to be done.
  const reset = root.resetPassword(token, hashOf("new"));
  const signIn = root.login("ann", hashOf("secret"));
  // This call may be refused, so its error is swallowed. What counts is checked below: the
  // password it tried to set must not work.
  const change = Promise.resolve(api.changePassword(hashOf("secret"), hashOf("stolen"))).catch(() => {});
  expect(await reset).toMatch(/:/);
  expect(await signIn).toBeNull();
  // Without this wait, the next check could run before the change has ended and pass for the wrong
  // reason.
  await change;
  expect(await root.login("ann", hashOf("stolen"))).toBeNull();
  expect(await root.login("ann", hashOf("new"))).toMatch(/:/);
});

test("changes to settings.json apply to a running server, and an invalid file is ignored", async () => {
  const server = await serve();
  const root = server.connect();
  expect(await root.getServerConfig()).toMatchObject({ signupsEnabled: true, emailVerificationRequired: false, siteLogo: null });
  server.set({ signupsEnabled: false, passwordResetEnabled: false, banner: "Closed", plan: "pro" });
  const config = await root.getServerConfig();
  expect(config).toMatchObject({ signupsEnabled: false, banner: "Closed" });
  // The plan was set in the file as well, but it isn't among the settings that a page receives
  // before sign-in.
  expect(config).not.toHaveProperty("plan");
  await expect(root.createAccount("ann", "Ann", hashOf("x"), "a@example.com")).rejects.toThrow(
    "New signups are currently disabled",
  );
  await expect(root.requestPasswordReset("a@example.com")).rejects.toThrow("Password reset is not enabled");
});

test("OAuth sign-in works through the provider's page, also after a lost connection", async () => {
  const server = await serve();
  const root = server.connect();
  await expect(root.startGatekeeperLogin("unknown")).rejects.toThrow("doesn’t offer");
  // Asks for a claim with which another connection can fetch the result later, and for a redirect
  // to a foreign site.
  const login = await root.startGatekeeperLogin("sample", {
    reclaimable: true,
    completionRedirect: "https://elsewhere.example/",
  });
  // Starts to wait before anyone has signed in. Awaiting it here would block the test, as the form
  // is sent further down.
  const waiting = login.attempt.wait();
  const cut = server.connect();
  // Too early, the claim gives null. It isn't used up by that, since the same claim works below.
  expect(await cut.claimGatekeeperLogin(login.claim!)).toBeNull();
  expect(await (await fetch(login.url)).text()).toContain("Sign in with Sample ID");

  // Sends the provider's form as a browser would. The name contains angle brackets to check that
  // it comes back unchanged in the account.
  const page = await fetch(login.url, { method: "POST", body: new URLSearchParams({ email: "eve@example.com", name: "<Eve>" }) });
  expect(await page.text()).not.toContain("elsewhere.example");
  const token = await waiting;
  expect(await cut.claimGatekeeperLogin(login.claim!)).toBe(token);
  expect(await (await root.authenticate(token)).whoami()).toMatchObject({ name: "<Eve>", username: null });
  // After the sign-in, the login page is gone for good and can't be used a second time.
  expect((await fetch(login.url)).status).toBe(410);
});

test("files that a deletion left behind are removed at the next start, and a failed deletion deletes nothing", async () => {
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  // Puts a file on disk for this workspace, so that there is something for the deletion to leave
  // behind.
  await workspace.uploadChatAttachment({ mimeType: "", content: new Uint8Array(10) });
  const { id } = await workspace.getMetadata();
  const { orgId } = await api.createOrg("Bakers");
  const { api: bob } = await server.signUp("Bob");
  // Buys two seats, for the owner and the member invited below.
  const { url } = await api.createOrgCheckoutSession(orgId, 2);
  await fetch(url, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  const { inviteUrl } = await api.inviteToOrg(orgId, "Bob@example.com", "member");
  await bob.acceptOrgInvite(inviteUrl.split("/").at(-1)!);

  const database = new Database(join(server.dataDir, "server.db"));
  // Makes the database refuse to delete an account row, so the deletion fails partway. All that it
  // did before must then be undone: the next checks find the other person still a member and the
  // workspace still there.
  database.exec("create trigger full before delete on accounts begin select raise(abort, 'The disk is full.'); end");
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  await expect(api.deleteAccount("Ann")).rejects.toThrow("disk is full");
  expect((await bob.listOrgs()).orgs.map(({ role }) => role)).toEqual(["member"]);
  expect((await workspace.getMetadata()).id).toBe(id);
  database.exec("drop trigger full");
  database.close();

  // A folder that can't be opened stands for a server that is killed before it removes the files.
  const [folder, moved] = [join(server.dataDir, "attachments"), join(server.dataDir, "moved")];
  renameSync(folder, moved);
  // A link that points to itself: opening it fails on any path through it, while the real files
  // lie untouched under the other name.
  symlinkSync("attachments", folder);
  await api.deleteAccount("Ann");
  // The deletion succeeded although the files couldn't be removed, and the remaining member became
  // the owner of the team.
  expect((await bob.listOrgs()).orgs.map(({ role }) => role)).toEqual(["owner"]);
  // The callback puts the real folder back as part of the restart, so the server finds the
  // leftover files when it starts and can remove them.
  await server.restart(() => {
    rmSync(folder);
    renameSync(moved, folder);
    mkdirSync(join(folder, "unknown"));
  });
  // Files of unknown workspaces stay: the database may be an older backup.
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual(["unknown"]));
});

test("typing the account's name deletes it with all its data, also without a username", async () => {
  const server = await serve();
  const { api, token } = await server.signUp();
  const bob = await server.signUp("Bob");
  const workspace = await api.newBrimlo();
  const { id } = await workspace.getMetadata();
  await workspace.addCollaborator("bob", "build");
  await workspace.setTitle("Bakery");
  // The warning names people who would lose access and isn't a refusal. The title is set before
  // this call, as the text quotes it.
  expect(await api.previewDeleteAccount()).toEqual(["Bob can’t open “Bakery” any more, either."]);
  // An account with a username must be confirmed by that name; its e-mail address isn't accepted.
  await expect(api.deleteAccount("ann@example.com")).rejects.toThrow("Type Ann to confirm.");
  const elsewhere = server.connect();
  await elsewhere.authenticate(token);
  const broken = new Promise((resolve) => elsewhere.onRpcBroken(resolve));
  // Spaces and letter case don't matter. The second connection was set up before this call, so its
  // break can be observed.
  await api.deleteAccount(" ANN ");
  await broken;
  expect(await bob.root.login("ann", hashOf("secret"))).toBeNull();
  await expect(bob.api.openBrimlo(id)).rejects.toThrow("it was deleted");

  // An account made through the provider has no username, which is the case where the e-mail
  // address must be typed instead. The display name is refused.
  const { url, attempt } = await bob.root.startGatekeeperLogin("sample");
  const waiting = attempt.wait();
  await fetch(url, { method: "POST", body: new URLSearchParams({ email: "eve@example.com", name: "Eve" }) });
  const evesToken = await waiting;
  const eve = await server.connect().authenticate(evesToken);
  await expect(eve.deleteAccount("Eve")).rejects.toThrow("Type eve@example.com to confirm.");
  await eve.deleteAccount("eve@example.com");
  await expect(bob.root.authenticate(evesToken)).rejects.toThrow("Invalid session token");
});
