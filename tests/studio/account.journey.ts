/*
 * Drives the launched application through its real pages, from sign-up to password reset, with a
 * real server behind it. Each of the two groups launches one application and keeps it for all its
 * tests, so the tests must run in order: an account that one test creates is used by the next, and
 * the page stays where the last test left it. The second group adds a separate Chromium that plays
 * the part of a browser outside the application. Where a page can't give a test what it needs,
 * helpers read the server's log, signal its process, or call its API over a WebSocket.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { newWebSocketRpcSession } from "capnweb";
import { type Browser, chromium, type Locator, type Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { WebSocket } from "ws";
import type { PublicApi } from "../../server-api/index.ts";
import { newPerson } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

// The session library reads constants from the global `WebSocket` class, which Node has only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

/**
 * The first password of accounts made by `signUp`. The reset test replaces the one of "grace", so
 * it signs in with another text.
 */
const PASSWORD = "correct horse";
/**
 * `setUpServer` writes here, whereas `lastEmail` reads from the `logs` directory beside it.
 */
const dataOf = (home: string) => join(home, "config/Velmo Test/Local Server Data");
/**
 * Leaves out the origin but keeps query and fragment, so a test can compare a whole address such
 * as "/workspace/42?chat=3#m".
 */
const pathOf = (page: Page) => page.evaluate(() => location.pathname + location.search + location.hash);
/**
 * The path is appended directly to the host, so it has to begin with a slash.
 */
const goTo = (page: Page, path: string) => page.goto(`http://velmo-app.localhost${path}`);
/**
 * Returns the button without clicking it. Without `exact`, the name would also match "Back to log
 * in", since Playwright otherwise looks for a part of the name and ignores case.
 */
const logIn = (page: Page) => page.getByRole("button", { name: "Log in", exact: true });

/** Writes the built-in server's settings, before the application starts or while it runs. */
function setUpServer(home: string, settings: object) {
  // `recursive` creates the parents before the first launch, and accepts an existing directory
  // when the settings are written again later.
  mkdirSync(dataOf(home), { recursive: true });
  // Replaces the whole file. A second call has to repeat each setting that should stay, as the
  // second group does with `emailVerificationRequired`.
  writeFileSync(join(dataOf(home), "settings.json"), JSON.stringify(settings));
}

/** The code and link of the last e-mail in the server's log. */
function lastEmail(home: string) {
  // Read again at each call, because the application appends to the log while the test runs.
  const log = readFileSync(join(home, "config/Velmo Test/logs/local-server.log"), "utf8");
  // Takes the last match and skips its first element, the full text. Without any e-mail in the
  // log, both values are undefined in spite of the types, so call this only after the page or an
  // API call shows that the e-mail was sent.
  const [, code, link] = [...log.matchAll(/^Code: (\d{6})\nLink: (\S+)/gm)].at(-1) ?? [];
  return { code: code!, link: link! };
}

/** Whether the element is visible without scrolling. */
const isInView = (element: Locator) =>
  element.evaluate((node) => {
    // The rectangle is relative to the window, so 0 is its upper edge. The element has to fit in
    // completely by height; its horizontal position isn't considered.
    const { top, bottom } = node.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  });

async function signUp(page: Page, username: string) {
  await page.getByRole("button", { name: "Create one" }).click();
  await page.getByLabel("Username").fill(username);
  await page.getByLabel("Email").fill(`${username}@example.com`);
  // `exact` is needed because "Password" is also a part of the label "Confirm Password".
  await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await page.getByLabel("Confirm Password").fill(PASSWORD);
  await page.getByRole("button", { name: "Create account" }).click();
}

/**
 * Accepts the onboarding's fields as they are. A test that wants another display name fills it in
 * before; otherwise the sidebar shows the username, as for "grace".
 */
async function finishSetup(page: Page) {
  await page.getByRole("button", { name: "Next" }).click();
  await page.getByRole("button", { name: "Let's build" }).click();
}

/** The name at the bottom of the sidebar. */
const person = (page: Page, name: string) => page.getByRole("navigation", { name: "Primary" }).getByText(name, { exact: true });

/**
 * Returns after the click, so the caller has to wait for the log-in form if the next step needs
 * it.
 */
async function signOut(page: Page) {
  await page.getByRole("button", { name: "Open profile menu" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
}

// The account "Ada L." from the first test serves all the others. The restart test assigns a new
// `app`, so each test has to read `app.page` itself instead of keeping a page from an earlier one.
describe("an account", () => {
  let app: Running;
  beforeAll(async () => {
    app = await launch();
  });
  // `app` is still undefined if the launch failed; the `?.` then keeps a second error from hiding
  // the first.
  afterAll(() => app?.stop());

  test("a new person signs up, completes the onboarding, and reaches the requested page", async () => {
    const { page } = app;
    // The address has a query and a fragment, to show that both survive the way through sign-up
    // and onboarding.
    await goTo(page, "/workspace/42?chat=3#m");
    await page.getByLabel("Username or email").waitFor();
    // While the form is shown, the address is "/", so the requested page must be remembered
    // elsewhere until line's end of the onboarding.
    expect(await pathOf(page)).toBe("/");
    await signUp(page, "Ada");
    await page.getByLabel("Display name").fill("Ada L.");
    await finishSetup(page);
    await until(async () => expect(await pathOf(page)).toBe("/workspace/42?chat=3#m"));
    await person(page, "Ada L.").waitFor();
  });

  test("stays signed in after a restart, and the page stores no token", async () => {
    // A planted value shows that the page removes a stored token. Without it, the check for null
    // would also pass if the page ignored the entry.
    await app.page.evaluate(() => localStorage.setItem("authToken", "planted"));
    await app.stop();
    // The same home directory carries the session over to the new process. Assigning to `app` lets
    // `afterAll` stop this one.
    app = await launch({ home: app.home });
    await person(app.page, "Ada L.").waitFor();
    expect(await app.page.evaluate(() => localStorage.getItem("authToken"))).toBe(null);
  });

  test("changes of theme and accent colour apply to other windows immediately", async () => {
    // A page of the same context shares its local storage with the first window, which lets a
    // change in one reach the other.
    const other = await app.page.context().newPage();
    await other.goto("http://velmo-app.localhost/");
    // Copies the data attributes into a plain object. The comparisons with `toEqual` are complete,
    // so `{ mode: "dark" }` also states that no accent is set.
    const look = () => other.evaluate(() => ({ ...document.documentElement.dataset }));
    // Both windows report a dark system. "light" can then come only from the choice in the menu.
    await app.page.emulateMedia({ colorScheme: "dark" });
    await other.emulateMedia({ colorScheme: "dark" });
    await until(async () => expect(await look()).toEqual({ mode: "dark" }));
    await app.page.getByRole("button", { name: "Open profile menu" }).click();
    await app.page.getByRole("menuitem", { name: "Theme" }).press("ArrowRight");
    await app.page.getByRole("menuitemradio", { name: "Light" }).click();
    await until(async () => expect(await look()).toEqual({ mode: "light" }));
    // Written directly instead of through the menu: browsers send the `storage` event to the other
    // windows of the origin, not to the one that writes.
    await app.page.evaluate(() => localStorage.setItem("velmo:accent-color", "#0f766e"));
    await until(async () => expect(await look()).toEqual({ mode: "light", accent: "personal" }));
    // Removes the stored choices, so that the next tests don't inherit them.
    await app.page.evaluate(() => localStorage.clear());
    await other.close();
  });

  test("a hanging server is reported within seconds; a start without the server keeps the session", async () => {
    const { page } = app;
    const account = person(page, "Ada L.");
    // The mark lives as long as the document. Finding it after the reconnection proves that the
    // page recovered without a reload.
    await page.evaluate(() => Object.assign(window, { sameWindow: true }));
    const pid = serverOf(app);
    // A stopped process keeps its connections open but answers nothing. The page therefore can't
    // rely on a closed connection and has to notice the missing answer.
    process.kill(pid, "SIGSTOP");
    const notice = page.getByText("Connection lost — reconnecting…");
    // The next request reveals that the server doesn't respond.
    await page.evaluate(() => history.pushState({}, "", "/workspace/42"));
    await notice.waitFor({ timeout: 15_000 });
    // The interface stays in place behind the notice; the person isn't sent to the log-in form.
    await account.waitFor();
    process.kill(pid, "SIGCONT");
    await notice.waitFor({ state: "hidden", timeout: 20_000 });
    expect(await page.evaluate(() => "sameWindow" in window)).toBe(true);

    // The second half covers a page that starts while the server hangs, and so has no earlier
    // state to show.
    process.kill(pid, "SIGSTOP");
    await page.reload();
    await page.getByRole("heading", { name: "Can't reach the server" }).waitFor();
    await page.getByRole("button", { name: "Try again" }).click();
    // An unreachable server says nothing about the session, so the page mustn't offer a new
    // sign-in. `count` doesn't wait; it looks at the page as it is now.
    expect(await page.getByRole("button", { name: "Sign in" }).count()).toBe(0);
    // A server that was killed is restarted.
    process.kill(pid, "SIGKILL");
    // The name appears without a new sign-in, so the session outlived the server process. `pid` is
    // out of date from here on.
    await account.waitFor();
  });

  test("a session that the server has ended is closed permanently, without a message", async () => {
    const { page } = app;
    // The token comes from the desktop bridge, because the page's local storage doesn't hold it.
    const token = await page.evaluate(() => window.velmoDesktop!.auth.get());
    // Ends the session over a separate connection, so that the application learns of it from the
    // server and not from its own sign-out.
    await endSession(app.server, token!);
    await page.reload();
    await page.getByLabel("Username or email").waitFor();
    expect(await page.getByRole("alert").count()).toBe(0);
    // The rejected token is also gone from the desktop's store, so the next start won't try it
    // again.
    expect(await page.evaluate(() => window.velmoDesktop!.auth.get())).toBe(null);
  });

  test("a rejected sign-in shows the reason and keeps the input; the username is case-insensitive", async () => {
    const { page } = app;
    // The account was created as "Ada"; the sign-in at the end of this test has to find it in
    // spite of the other case.
    await page.getByLabel("Username or email").fill("ada");
    await page.getByLabel("Password", { exact: true }).fill("wrong horse");
    await page.keyboard.press("Enter");
    await page.getByText("Invalid username, email, or password").waitFor();
    // The focus is in the password field, where the person can correct the password.
    await page.locator("input[type=password]:focus").waitFor();
    expect(await page.getByLabel("Username or email").inputValue()).toBe("ada");
    await page.getByRole("button", { name: "Create one" }).click();
    await page.getByRole("button", { name: "Log in", exact: true }).click();
    // Differs from the existing name only in case and is still refused. `signUp` clicks "Create
    // one" itself, which is why the test has gone back to the log-in form.
    await signUp(page, "ADA");
    await page.getByText("Username already exists").waitFor();
    expect(await page.getByLabel("Email").inputValue()).toBe("ADA@example.com");
    await page.getByRole("button", { name: "Log in", exact: true }).click();
    // Only the password is filled in, so the form has to have kept a username. "ada" and "ADA"
    // would both find the account.
    await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
    await logIn(page).click();
    await person(page, "Ada L.").waitFor();
  });

  test("signing out doesn't restore the open page at the next sign-in, and signs out other windows", async () => {
    const { page } = app;
    const other = await page.context().newPage();
    await other.goto("http://velmo-app.localhost/");
    await person(other, "Ada L.").waitFor();
    // Opens a page other than "/" before signing out. If it were remembered like the requested
    // page in the first test, the address after the next sign-in would be "/profile".
    await page.evaluate(() => history.pushState({}, "", "/profile"));
    await page.getByRole("heading", { name: "Settings" }).waitFor();
    await signOut(page);
    // The other window shows the form without being touched or reloaded, and below it is signed in
    // again the same way.
    await other.getByLabel("Username or email").waitFor();
    await page.getByLabel("Username or email").fill("ada");
    await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
    await logIn(page).click();
    await person(page, "Ada L.").waitFor();
    expect(await pathOf(page)).toBe("/");
    await person(other, "Ada L.").waitFor();
    await other.close();
  });
});

// `app` is the person's own application, and `browser` stands for any other device. `web` is the
// server's address under a public host name, which the tests use to tell the two kinds of host
// apart.
describe("a deployment that requires a confirmed e-mail address", () => {
  let app: Running;
  let browser: Browser;
  let web: string;
  beforeAll(async () => {
    const home = newHome();
    // Has to be written before the launch, so that the server starts with the requirement.
    setUpServer(home, { emailVerificationRequired: true });
    app = await launch({ home });
    web = app.server.replace("127.0.0.1", "velmo.test");
    // The address includes the port, which is known only after the launch. This is why the
    // settings are written a second time, while the server runs.
    setUpServer(home, { emailVerificationRequired: true, publicUrl: web });
    // The resolver rule leads "velmo.test" to this machine, so the links in e-mails work without a
    // DNS entry.
    browser = await chromium.launch({
      executablePath: "/usr/bin/chromium",
      args: ["--no-sandbox", "--host-resolver-rules=MAP velmo.test 127.0.0.1", "--disable-features=LocalNetworkAccessChecks"],
    });
  });
  afterAll(async () => {
    await browser?.close();
    await app?.stop();
  });

  test("the sign-in form links to the terms, and these to the privacy policy, each scrolled to the top", async () => {
    // Waits for the event and clicks at the same time. If the wait began after the click, the new
    // page could already have opened and the event would be missed.
    const [terms] = await Promise.all([
      app.page.context().waitForEvent("page"),
      app.page.getByRole("link", { name: "Terms", exact: true }).click(),
    ]);
    await terms.getByRole("heading", { name: "Terms of Service" }).waitFor();
    const last = terms.getByRole("heading", { name: "14. Contact" });
    // Scrolls to the end first. Otherwise the next page would be at the top in any case, and the
    // check would prove nothing.
    await terms.keyboard.press("End");
    await until(async () => expect(await isInView(last)).toBe(true));
    await terms.getByRole("link", { name: "Privacy", exact: true }).click();
    const first = terms.getByRole("heading", { name: "Privacy Policy" });
    await first.waitFor();
    await until(async () => expect([await isInView(first), await terms.title()]).toEqual([true, "Privacy Policy - Velmo"]));
    await terms.goBack();
    // Going back returns to the old scroll position, not to the top.
    await until(async () => expect(await isInView(last)).toBe(true));
    await terms.close();
  });

  test("a new account waits for its code or link; confirming in another window signs this one in", async () => {
    const { page, home } = app;
    await signUp(page, "grace");
    await page.getByRole("heading", { name: "Verify your email" }).waitFor();
    const { code, link } = lastEmail(home);
    // Always a different code of six digits: 123456 becomes 123457, 999999 wraps to 000000, and
    // the padding restores zeros that `Number` drops, as in 000041 to 000042.
    const wrong = String((Number(code) + 1) % 1_000_000).padStart(6, "0");
    // Typed as a person might copy it, with a space in front and a hyphen: " 123-457". The answer
    // has to be the one for a wrong code.
    await page.getByLabel("Verification code").fill(` ${wrong.slice(0, 3)}-${wrong.slice(3)}`);
    await page.getByRole("button", { name: "Verify email" }).click();
    await page.getByText("Invalid or expired code.").waitFor();

    const elsewhere = await browser.newPage();
    await elsewhere.goto(link);
    // A stranger may have created an account with this address.
    await elsewhere.getByText("The account “grace” was created with your email address.").waitFor();
    await elsewhere.getByRole("button", { name: "Confirm email" }).click();
    await elsewhere.getByRole("heading", { name: "Email confirmed" }).waitFor();
    // Confirming doesn't sign this browser in, and the address no longer contains the link's
    // token.
    expect([await pathOf(elsewhere), await elsewhere.evaluate(() => localStorage.getItem("authToken"))]).toEqual(["/", null]);
    await elsewhere.close();
    // The waiting window continues by itself; nobody clicks or reloads there.
    await page.getByRole("heading", { name: "Let's set you up" }).waitFor({ timeout: 7_000 });
    await finishSetup(page);
    await signOut(page);
  });

  test("a link that confirms another account's address also works in a browser with a signed-in person", async () => {
    const { home, server } = app;
    const ann = await newPerson(app, "ann");
    // Has to happen before the next account is created, because `lastEmail` would then return that
    // account's link.
    await confirmEmail(server, lastEmail(home).link);
    await newPerson(app, "hopper");
    const page = await browser.newPage();
    // Runs before the page's own scripts at each load, so the browser is signed in as ann from the
    // start and also after the reload.
    await page.addInitScript((token) => localStorage.setItem("authToken", token), ann.token);
    // The link names the public host. The test opens it on the server's direct address instead,
    // where the studio itself runs.
    await page.goto(lastEmail(home).link.replace(web, server));
    await page.getByText("The account “hopper” was created with your email address.").waitFor();
    await page.getByRole("button", { name: "Confirm email" }).click();
    await page.getByRole("heading", { name: "Email confirmed" }).waitFor();
    await page.reload();
    // After the reload the studio opens, so confirming hopper's address didn't end ann's session.
    await page.getByRole("combobox", { name: "Message" }).waitFor();
    await page.close();
  });

  test("a forgotten password is reset through the e-mailed link, which offers to revoke the API keys", async () => {
    const { page, home } = app;
    await page.getByRole("button", { name: "Forgot password?" }).click();
    await page.getByLabel("Email").fill("grace@example.com");
    await page.getByRole("button", { name: "Send reset code" }).click();
    await page.getByLabel("Reset code").waitFor();
    // Uses the first code for a reset over the API, which gives a session to create the key with.
    // The page then asks for a new code for the reset through the link.
    const key = await createApiKey(app.server, "grace", lastEmail(home).code);
    await page.getByRole("button", { name: "Resend code" }).click();
    // The new e-mail is in the log only after this message; reading earlier could return the first
    // link again.
    await page.getByText("we sent a new code").waitFor();
    const elsewhere = await browser.newPage();
    await elsewhere.goto(lastEmail(home).link);
    expect(await elsewhere.getByLabel("Username").inputValue()).toBe("grace");
    await elsewhere.getByLabel("New password").fill("battery staple");
    await elsewhere.getByLabel("Confirm password").fill("battery staple");
    await elsewhere.getByRole("button", { name: "Update password" }).click();
    await elsewhere.getByText("Your API keys still work").waitFor();
    await takeSizeScreenshots(elsewhere, "api-keys-after-reset");
    // Asks the server with the key itself: 200 while it works, 401 once it is revoked. The reset
    // alone leaves it valid.
    const statusOfKey = async () => (await fetch(`${app.server}/api/v1/models`, { headers: { "x-api-key": key } })).status;
    expect(await statusOfKey()).toBe(200);
    await elsewhere.getByRole("button", { name: "Revoke them" }).click();
    await elsewhere.getByText("Sign in to the Velmo app with your new password.").waitFor();
    expect(await statusOfKey()).toBe(401);
    await elsewhere.close();
    // This window still waits for a code, since the reset happened elsewhere; it goes back to the
    // form step by step.
    await page.getByRole("button", { name: "Use a different email" }).click();
    await page.getByRole("button", { name: "Back to log in" }).click();
    await page.getByLabel("Username or email").fill("grace@example.com");
    await page.getByLabel("Password", { exact: true }).fill("battery staple");
    await logIn(page).click();
    await person(page, "grace").waitFor();
    await signOut(page);
  });

  test("an external account signs in through the provider's page, which can be cancelled", async () => {
    const { page } = app;
    // A locator finds its element anew at each use, so it also serves for the second attempt after
    // the cancellation.
    const start = page.getByRole("button", { name: "Continue with Sample ID" });
    await start.click();
    await page.getByRole("button", { name: "Cancel" }).click();
    await page.getByText("Sign-in was cancelled.").waitFor();
    const [provider] = await Promise.all([page.waitForEvent("popup"), start.click()]);
    await provider.getByLabel("Email").fill("linus@elsewhere.example");
    await provider.getByRole("button", { name: "Continue to Velmo" }).click();
    await page.getByRole("heading", { name: "Let's set you up" }).waitFor();
  });

  test("a public web host offers only the download; a link to a page of the studio says where it opens", async () => {
    const page = await browser.newPage();
    // The number is how often the hint about the desktop app should appear. Addresses of the
    // studio have it; "/" and an unknown address below "/privacy" don't.
    for (const [path, opensInApp] of [
      ["/", 0],
      ["/workspace/1", 1],
      ["/invite/x", 1],
      ["/privacy/x", 0],
    ] as const) {
      await page.goto(web + path);
      await page.getByRole("heading", { name: "Velmo lives in its apps now" }).waitFor();
      // `count` doesn't wait, so the heading has to be there first; otherwise an expected 0 could
      // pass on an empty page.
      expect(await page.getByText("This link opens in the desktop app").count()).toBe(opensInApp);
    }
    await page.goto(`${web}/terms`);
    await page.getByRole("heading", { name: "Terms of Service" }).waitFor();
    await page.close();
  });

  test("a blocked popup is reported, and the server gets no request", async () => {
    const page = await browser.newPage();
    // Returns null as browsers do for a blocked popup. It has to be registered before the page is
    // opened, because it applies to later loads.
    await page.addInitScript(() => {
      window.open = () => null;
    });
    await page.goto(`${app.server}/login`);
    await page.getByRole("button", { name: "Continue with Sample ID" }).click();
    await page.getByText("Pop-up blocked. Please allow pop-ups and try again.").waitFor();
    await page.close();
  });
});

/** The process id of the application's built-in server. */
function serverOf(app: Running) {
  // The `=` after each column leaves out its heading, so every row is a process.
  const rows = execFileSync("ps", ["-eo", "pid=,ppid=,args="], { encoding: "utf8" }).split("\n");
  // A row splits into process id, parent id, program and first argument. The parent has to be this
  // application, so that the server of another running one isn't taken.
  const row = rows
    .map((line) => line.trim().split(/\s+/))
    .find((words) => words[1] === String(app.process.pid) && words[3]?.endsWith("run.js"));
  if (!row) throw new Error("The built-in server isn't running.");
  return Number(row[0]);
}

/** Resets the account's password with this code, and creates an API key. */
async function createApiKey(server: string, username: string, code: string): Promise<string> {
  using root = newWebSocketRpcSession<PublicApi>(`${server.replace("http", "ws")}/api`);
  const token = await root.resetPasswordWithOtp(`${username}@example.com`, code, username, new Uint8Array(32));
  // The call goes out on the result of `authenticate` without waiting for it; the library passes
  // both on together.
  return (await root.authenticate(token!).createApiKey("Laptop")).secret;
}

/**
 * Does without a browser: it takes the token from the link's query and hands it to the server.
 */
async function confirmEmail(server: string, link: string) {
  using root = newWebSocketRpcSession<PublicApi>(`${server.replace("http", "ws")}/api`);
  await root.verifyEmail(new URL(link).searchParams.get("token")!);
}

async function endSession(server: string, token: string) {
  using root = newWebSocketRpcSession<PublicApi>(`${server.replace("http", "ws")}/api`);
  await root.authenticate(token).logout();
}
