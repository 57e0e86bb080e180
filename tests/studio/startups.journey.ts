/*
 * Follows one startup founder from sign-up through application and review to a working API key, in
 * one window with one server. The tests build on each other and must run in order: `meera` is
 * assigned in the second test, and the application that it leaves pending is the one reviewed in
 * the third. A second connection for the founder and one for the admin change or read data behind
 * the page's back. `line` holds, drops or fails the page's own requests, and `model` supplies the
 * replies to calls made with the API key.
 */
import { execFile } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { RpcStub } from "capnweb";
import type { Page } from "playwright-core";
import { beforeAll, expect, test, vi } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { AdminApi, StartupApplication } from "../../server-api/index.ts";
import { connectAs, newPerson } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { startModelServer } from "../model-server.ts";
import { slowConnection } from "../slow-connection.ts";

vi.setConfig({ testTimeout: 90_000 });
const PASSWORD = "correct horse";
/**
 * The keys double as the ids of the form's controls, as in `#apply-industry`. Tests send copies
 * with one or two answers changed, so each expected difference is measured against this object.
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

declare const velmoDesktop: VelmoDesktop;
/**
 * Created before the launch, so that the server's settings can be in place when it starts.
 */
const home = newHome();
/**
 * Replaces all settings at once. The directories are created if needed, as the first call comes
 * before the app has ever run in this home.
 */
function setUpServer(settings: object) {
  const data = join(home, "config/Velmo Test/Local Server Data");
  mkdirSync(data, { recursive: true });
  writeFileSync(join(data, "settings.json"), JSON.stringify(settings));
}

let app: Running;
let page: Page;
let model: Awaited<ReturnType<typeof startModelServer>>;
let line: Awaited<ReturnType<typeof slowConnection>>;
let boss: Awaited<ReturnType<typeof newPerson>>;
/**
 * Stays unassigned until the second test has read the token of the founder who signed up through
 * the page.
 */
let meera: typeof boss;
let admin: RpcStub<AdminApi>;
beforeAll(async () => {
  // Has to come before `launch`, and the model server too, because its address is passed in the
  // environment of the app.
  setUpServer({ emailVerificationRequired: true });
  model = await startModelServer();
  app = await launch({ home, env: { VELMO_TEST_MODEL_URL: model.url } });
  page = app.page;
  // This name is used again in the first test as a username that is already taken.
  boss = await newPerson(app, "testadmin");
  admin = (await boss.account.getAdminApi()) as unknown as RpcStub<AdminApi>;
  // Comes before the first navigation, so the page's connection is under control from its start.
  line = await slowConnection(page);
});

const goTo = (path: string) => page.goto(`http://velmo-app.localhost${path}`);
const button = (name: string) => page.getByRole("button", { name, exact: true });
const path = () => page.evaluate(() => location.pathname + location.search);
/** The last code that the server sent to this e-mail address, from its log. */
function codeFor(address: string): string {
  // Read anew on each call, since the log grows while the tests run.
  const log = readFileSync(join(home, "config/Velmo Test/logs/local-server.log"), "utf8");
  // The address and the six digits stand on neighbouring lines. The last match counts, because one
  // address receives several codes. Without a match the result is an empty string.
  return [...log.matchAll(/e-mail to (\S+):.*\nCode: (\d{6})/g)].findLast(([, to]) => to === address)?.[2] ?? "";
}

test("a founder signs up, confirms their e-mail address, and resets the password", async () => {
  await goTo("/startups/dashboard");
  // Nobody is signed in, so the dashboard leads to the sign-in page.
  await until(async () => expect(await path()).toBe("/startups/signin"));
  await page.getByRole("link", { name: "Create account" }).click();
  await page.getByLabel("Email").fill("meera@kettle.example");
  await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await page.getByLabel("Confirm password").fill(PASSWORD);
  await page.getByLabel("Username").fill("testadmin");
  await button("Create account").click();
  await page.getByText("Username already exists").waitFor();
  // Only the name is entered again: the form must have kept the other answers after the refusal.
  await page.getByLabel("Username").fill("meera");
  await button("Create account").click();

  await page.getByText("We also sent a link to confirm your email.").waitFor();
  // The name is carried over from the sign-up, so only the password is typed.
  expect(await page.getByLabel("Username or email").inputValue()).toBe("meera");
  await page.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await button("Sign in").click();
  await page.getByLabel("Verification code").fill("000000");
  await button("Verify email").click();
  await page.getByText("Invalid or expired code.").waitFor();
  // The wrong code above must not use up the real one.
  await page.getByLabel("Verification code").fill(codeFor("meera@kettle.example"));
  await button("Verify email").click();
  await page.getByText("Welcome, meera").waitFor();

  await button("Your account").click();
  await page.getByRole("menuitem", { name: "Log out" }).click();
  await page.getByLabel("Username or email").fill("meera@kettle.example");
  await button("Forgot password?").click();
  await button("Send reset code").click();
  await page.getByLabel("New password", { exact: true }).fill("another horse");
  await page.getByLabel("Confirm new password").fill("another horse");
  await page.getByLabel("Reset code").fill("000000");
  await button("Reset password and sign in").click();
  await page.getByText("That code is wrong or has expired.").waitFor();
  // By now the log holds two codes for this address, the one for verification and the one for the
  // reset. `codeFor` picks the later one.
  await page.getByLabel("Reset code").fill(codeFor("meera@kettle.example"));
  await button("Reset password and sign in").click();
  await page.getByText("Welcome, meera").waitFor();
});

test("an application names missing answers, survives a reload and a lost connection, and drops cancelled changes", async () => {
  await page.getByRole("link", { name: "Start application" }).click();
  await button("Submit application").waitFor();
  // Submitting also works while the connection is lost.
  const comeBack = ["ping", "authenticate"].map(line.hold);
  line.drop();
  await page.getByText("Connection lost").waitFor();
  await button("Submit application").click();
  await page.getByText("Some answers need attention. They are marked below.").waitFor();
  // The first control with a problem receives the focus.
  await page.locator("#apply-founderName:focus").waitFor();
  expect(await page.getByText("Required", { exact: true }).count()).toBe(9);
  for (const letGo of comeBack) letGo();

  // The two lists are opened and chosen from, and show labels that differ from the stored values:
  // "2-5" appears with a longer dash. The terms are left out here and ticked after the reload.
  for (const [name, answer] of Object.entries(KETTLE)) {
    const control = page.locator(`#apply-${name}`);
    if (name === "stage" || name === "teamSize") {
      await control.click();
      await page.getByRole("option", { name: name === "stage" ? "Pre-seed" : "2–5" }).click();
    } else if (name !== "acceptedTerms") await control.fill(String(answer));
  }
  // A new window has no session storage.
  await page.evaluate(() => sessionStorage.clear());
  // Set before the reload, so that the first request for the account fails and "Try again"
  // succeeds.
  line.failOnce("whoami");
  await page.reload();
  await page.getByText("Could not load your account.").waitFor();
  await button("Try again").click();
  // The answers come back although the session storage was cleared, so the draft must be kept
  // elsewhere.
  await until(async () => expect(await page.locator("#apply-problem").inputValue()).toBe(KETTLE.problem));
  expect(await page.locator("#apply-stage").textContent()).toBe("Pre-seed");
  await page.locator("#apply-acceptedTerms").check();
  const more = page.locator("#apply-additionalInfo");
  // One character more than the 2000 that are allowed.
  await more.fill("a".repeat(2_001));
  await button("Submit application").click();
  await page.getByText("At most 2000 characters").waitFor();
  await more.fill("");
  // Keeps the outcome from the page while the server already stores the application. The count of
  // 1 proves that it arrived; only then is the connection dropped, and the page has to find out
  // that the submission succeeded.
  const letGo = line.hold("submitStartupRegistration");
  await button("Submit application").click();
  await until(async () => expect((await admin.listStartupRegistrations()).pendingCount).toBe(1));
  line.drop();
  letGo();
  await page.getByText("Application submitted successfully").waitFor();
  expect(await page.locator(".startups").evaluate((frame) => frame.scrollTop)).toBe(0);
  const [sent] = (await admin.listStartupRegistrations()).registrations;
  // Equal times show that the record hasn't been changed since it was first submitted, in spite of
  // the lost connection.
  expect(sent).toMatchObject({ ...KETTLE, email: "meera@kettle.example", updatedAt: sent!.submittedAt });

  await page.getByRole("link", { name: "Edit application" }).click();
  await page.locator("#apply-industry").fill("Rockets");
  await page.getByRole("link", { name: "Cancel" }).click();
  await page.getByRole("link", { name: "Edit application" }).click();
  const industry = page.locator("#apply-industry");
  // Cancelling discarded "Rockets", so the form shows the saved answer again.
  await until(async () => expect(await industry.inputValue()).toBe(KETTLE.industry));

  const token = await page.evaluate(() => velmoDesktop.auth.get());
  // A connection of its own for the same account, which acts like a second device.
  meera = { token: token!, ...(await connectAs(app, token!)) };
  await industry.fill("Rockets");
  // The saved answers change while the page holds an unsaved one. Saving must then stop with a
  // message, or it would silently overwrite "Food courts".
  await meera.account.submitStartupRegistration({ ...KETTLE, industry: "Food courts" });
  await button("Save changes").click();
  await page.getByText("This application was saved somewhere else").waitFor();
  await page.reload();
  // The reload brings back the draft, not the newer saved answer, which has to be asked for.
  await until(async () => expect(await industry.inputValue()).toBe("Rockets"));
  await button("Show the saved answers").click();
  expect(await industry.inputValue()).toBe("Food courts");

  // The draft survives newer answers from the server, and a cancelled change of those.
  await meera.account.submitStartupRegistration({ ...KETTLE, industry: "Canteens" });
  await page.reload();
  // The saved answers have changed again, so these are shown first and the older draft is only
  // offered.
  await until(async () => expect(await industry.inputValue()).toBe("Canteens"));
  await industry.fill("Canteens and trains");
  await page.getByRole("link", { name: "Cancel" }).click();
  await page.getByRole("link", { name: "Edit application" }).click();
  await button("Show my draft").click();
  // The draft is still "Rockets": the cancelled "Canteens and trains" didn't replace it.
  expect(await industry.inputValue()).toBe("Rockets");
  await button("Show the saved answers").click();
  expect(await industry.inputValue()).toBe("Canteens");
  await button("Save changes").click();
  await page.getByText("Changes saved successfully").waitFor();
});

/** Signs in another account in this window. */
async function become(token: string, address: string) {
  // The token is passed as an argument because the callback runs in the page and can't see
  // variables of the test. Loading the address afterwards makes the page start with the new
  // account.
  await page.evaluate((token) => velmoDesktop.auth.set(token), token);
  await goTo(address);
}

test("a reviewer decides about the current answers, and the founder reads the reason", async () => {
  // With these settings, Ravi's e-mail address needs no confirmation.
  setUpServer({});
  const ravi = await newPerson(app, "ravi");
  // The second pending application, which together with the first makes the "Pending (2)" below.
  await ravi.account.submitStartupRegistration({ ...KETTLE, companyName: "Dune", website: "dune.example" });
  await become(ravi.token, "/desk/registration");
  await page.getByText("Only Velmo admins can review startup registrations.").waitFor();

  await become(boss.token, "/");
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByText("Registrations", { exact: true }).click();
  await page.getByRole("tab", { name: "Pending (2)" }).waitFor();
  await button("View Kettle").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Reject" }).click();
  await page.getByLabel("Rejection reason").fill("We have no use for food courts.");
  // Changes the application while the reviewer is writing the reason, so the decision concerns
  // answers that are no longer current.
  await meera.account.submitStartupRegistration({ ...KETTLE, industry: "Vending machines", contact: "98765 43210" });
  await button("Yes, Reject").click();
  await dialog.getByText("The founder changed this application after you read it.").waitFor();
  // Only what differs from the version already read is marked: the added contact, and the
  // industry, which was "Canteens".
  expect(await dialog.locator("mark").allTextContents()).toEqual(["98765 43210", "Vending machines"]);
  await dialog.getByRole("button", { name: "Reject" }).click();
  // The reason survives the interruption and needn't be typed again.
  expect(await page.getByLabel("Rejection reason").inputValue()).toBe("We have no use for food courts.");
  await button("No, Cancel").click();

  // Neither resending the e-mail nor reloading the list lets the reviewer decide about answers that they haven't seen.
  await meera.account.submitStartupRegistration({ ...KETTLE, industry: "Vending machines" });
  // Moves the top of the dialog out of view. The comparison of positions below then shows that the
  // dialog has scrolled back to its notice about the changes.
  await dialog.getByText("Founder email").scrollIntoViewIfNeeded();
  await button("Resend email").click();
  await until(async () => expect(await dialog.locator("mark").allTextContents()).toEqual(["Removed: 98765 43210"]));
  const [top, said] = [await dialog.boundingBox(), await dialog.getByText("What is new is marked").boundingBox()];
  expect(said!.y).toBeGreaterThan(top!.y);
  await dialog.getByText("Close", { exact: true }).click();
  // Starts from the original answers, so the industry returns to "Food delivery" along with the
  // new name. Both are marked when the reviewer tries to accept.
  await meera.account.submitStartupRegistration({ ...KETTLE, companyName: "Kettle & Co" });
  await button("Refresh").click();
  await button("Accept Kettle & Co").click();
  await button("Yes, Accept").click();
  await until(async () => expect(await dialog.locator("mark").allTextContents()).toEqual(["Kettle & Co", KETTLE.industry]));
  // The first attempt only displayed the new answers. Now that they have been shown, the same
  // decision goes through.
  await dialog.getByRole("button", { name: "Accept" }).click();
  await button("Yes, Accept").click();
  await page.getByText("Kettle & Co was accepted. The founder can now open their dashboard.").waitFor();

  await button("Reject Dune").click();
  // A rejection needs a reason, as the founder gets to read it.
  expect(await button("Yes, Reject").isDisabled()).toBe(true);
  await page.getByLabel("Rejection reason").fill("We can’t support mining yet.");
  await button("Yes, Reject").click();
  await page.getByText("No pending applications.").waitFor();
  await page.getByRole("tab", { name: "All" }).click();
  await page.getByLabel("Search registrations").fill("dune");
  await page.getByRole("row", { name: /Dune .*Rejected/ }).waitFor();
  expect(await button("Accept Dune").isDisabled()).toBe(true);
  await become(ravi.token, "/startups/apply");
  await page.getByText("We can’t support mining yet.").waitFor();
});

test("an accepted founder's API key is shown once, works in the sample, and is replaced by the next one", async () => {
  await become(meera.token, "/startups/dashboard?tab=api");
  await button("Generate API key").click();
  const secret = (await page.getByText(/^velmo-live-/).textContent())!;
  // Leaving the tab and returning must not lose the key before the founder has confirmed that it
  // is saved.
  await page.getByRole("link", { name: "Program", exact: true }).click();
  await page.getByRole("link", { name: "API", exact: true }).click();
  await page.getByText(secret).waitFor();
  const sample = async (language: string) => {
    await page.getByRole("tab", { name: language }).click();
    return (await page.getByRole("tabpanel", { name: language }).textContent())!;
  };
  // The samples read the key from this variable, so they can be run exactly as they are displayed.
  const env = { ...process.env, VELMO_API_KEY: secret };
  // Rejects if the program ends with an error code, so a broken sample fails the test.
  const run = async (program: string, ...args: string[]) => (await promisify(execFile)(program, args, { env })).stdout;
  const curl = await sample("curl");
  // Two replies in order: the first is for curl, the second for the JavaScript sample.
  model.say({ text: "Good morning" }, { text: "Good evening" });
  expect(await run("sh", "-c", curl)).toContain("Good morning");
  expect(await run(process.execPath, "-e", await sample("JavaScript"))).toContain("Good evening");
  await button("I've saved my key").click();
  // After the confirmation only the last four characters remain visible.
  const masked = page.getByText(`••••${secret.slice(-4)}`);
  await masked.waitFor();
  expect(await page.getByText(secret).count()).toBe(0);
  await page.getByRole("link", { name: "Overview", exact: true }).click();
  await page.getByText("You're in").waitFor();
  await masked.waitFor();
  await page.getByRole("link", { name: "API", exact: true }).click();

  // The new key is created, but the response is lost.
  const before = (await meera.account.getStartupApiAccess()).key!.createdAt;
  // Holds the answer until the server has made the new key, then drops the connection. The key
  // exists, but the page can't show it.
  const letGo = line.hold("generateStartupApiKey");
  await button("Regenerate").click();
  await button("Yes, regenerate").click();
  await until(async () => expect((await meera.account.getStartupApiAccess()).key!.createdAt).toBeGreaterThan(before));
  line.drop();
  letGo();
  await page.getByText("A new key was made, but the connection dropped before it could be shown.").waitFor();
  // `run` still passes the first key, which stopped working although its successor was never
  // displayed.
  expect(await run("sh", "-c", curl)).toContain("Invalid API key.");
});

test("the API guide's links into the studio open in the studio's window, where the founder is signed in", async () => {
  await become(meera.token, "/startups/dashboard");
  // Starts listening before the click, since the event could otherwise pass unnoticed. It is
  // awaited only afterwards.
  const opened = app.browser.contexts()[0]!.waitForEvent("page");
  await page.getByRole("link", { name: "Read the API docs" }).click();
  const guide = await opened;
  await guide.getByRole("link", { name: "API tab" }).first().click();
  // `path` reads the studio's window, not the guide's. The link has to change that window, while
  // the guide stays at its own address.
  await until(async () => expect(await path()).toBe("/startups/dashboard?tab=api"));
  await button("Regenerate").waitFor();
  expect(new URL(guide.url()).pathname).toBe("/startups/api-docs");
});
