/*
 * Shows the build cards by themselves in the page and plays the part of the build. `part.state`,
 * `part.toolchains` and `part.log` push what a build would report, and `part.asked` collects what
 * the buttons request. The steps form one story and depend on their order: a build is started,
 * followed and stopped, fails with usable files, is replaced by another build, and that one fails
 * for good. `startedAt` tells the two builds apart.
 */
import { expect, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import type { Part } from "../parts/build-cards.tsx";
import { showPart } from "../studio-part.ts";

/**
 * Defined by the page that `showPart` opens, so it is reachable only inside `page.evaluate`.
 */
declare const part: Part;

const apk = { kind: "apk", file: "/work/tides/dist/tide-clock-1.2.0.apk", bytes: 18_400_000, package: "studio.harbour.tides" };
const aab = { kind: "aab", file: "/work/tides/dist/tide-clock-1.2.0.aab", bytes: 12_000_000 };
const app = { name: "Tide clock", version: "1.2.0" };

test("a build can be followed, stopped and installed on a phone, also if it failed only in the emulator", async () => {
  const { page } = (await launchForAda()).app;
  await showPart(page, "build-cards");
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // Empties the list while reading it, so each comparison covers just the requests since the
  // previous one. Requests for targets are left out.
  const asked = () => page.evaluate(() => part.asked.splice(0).filter((request) => request !== "targets"));
  await button("Build APK").click();
  await page.getByRole("region", { name: "Building the app for Android" }).waitFor();
  expect(await button("Build APK").count()).toBe(0);

  await page.evaluate((app) => {
    // The name arrives only now, so the card's title changes from "the app" to "Tide clock".
    part.state({ status: "building", startedAt: 9, step: "Build APK and AAB with Gradle", app });
    // A share between 0 and 1, shown as 42%.
    part.toolchains(0.42);
    part.log(["one", "two", "three", "four", "five", "six"]);
  }, app);
  const running = page.getByRole("region", { name: "Building Tide clock for Android" });
  await running.getByText("Installing Android tools 42%").waitFor();
  // With six lines of output, the first stays hidden until the person opens all of it.
  expect(await running.getByText("one").count()).toBe(0);
  await running.getByRole("button", { name: "Show all output (6 lines)" }).click();
  await running.getByText("one").waitFor();
  await running.getByRole("button", { name: "Stop" }).click();
  expect(await asked()).toEqual(["status", "start android", "stop"]);

  await page.evaluate(
    ([apk, aab, app]) => {
      const error = {
        stage: "checking the results",
        category: "check",
        summary: "Tell the user.",
        forPerson: "A check failed.",
        excerpt: "",
        retryable: false,
      };
      const checks = [
        { ok: true, what: "APK signed with this app's upload key" },
        { ok: false, what: "It closed by itself on the agent phone" },
      ];
      // The same `startedAt` as before, so this is the end of the build already shown. The files
      // come with the failure, which is why they can still be downloaded and installed.
      part.state({ status: "failed", startedAt: 9, app, artifacts: [apk, aab], checks, error });
    },
    [apk, aab, app] as const,
  );
  const failed = page.getByRole("region", { name: "The Android build failed (checking the results)" });
  // The failed check is listed first, although it was reported second.
  expect(await failed.getByRole("listitem").allInnerTexts()).toEqual([
    "It closed by itself on the agent phone",
    "APK signed with this app's upload key",
  ]);
  await failed.getByRole("button", { name: "Download APK" }).click();
  await page.getByText("/home/ada/tides.apk").waitFor();
  await failed.getByRole("button", { name: "Install on phone" }).click();
  await failed.getByText("http://192.168.1.24:48213/").waitFor();
  // Concerns another file, so the card has to ignore it. The link of this APK expires only with
  // the next event.
  await page.evaluate(() => part.qrClosed({ file: "/work/other.apk", completed: true }));
  await page.evaluate((file) => part.qrClosed({ file, completed: false }), apk.file);
  await failed.getByText("The install link has expired.").waitFor();
  await failed.getByRole("button", { name: "Close" }).click();
  await failed.getByRole("button", { name: "Install on phone" }).click();
  await failed.getByText("http://192.168.1.24:48213/").waitFor();
  await failed.getByRole("button", { name: "Close" }).click();
  // Two installs were started but only one is ended. The first link had already expired when its
  // card was closed, so there was nothing left to end.
  expect(await asked()).toEqual([`save ${apk.file}`, `install ${apk.file}`, `install ${apk.file}`, "end install"]);

  // Another build has its own card, and the earlier one can't be retried.
  await page.evaluate((app) => part.state({ status: "building", startedAt: 10, app }), app);
  await running.waitFor();
  expect(await button("Try again").count()).toBe(0);
  // The output of the earlier build must not appear in the new card.
  expect(await running.getByText("six").count()).toBe(0);

  // Without toolchains for this computer, another attempt would fail too.
  await page.evaluate((app) => {
    const text = "This can’t be built on this computer.";
    const error = { stage: "toolchains", category: "toolchain", summary: text, forPerson: text, excerpt: "", retryable: false };
    // `unavailable` takes away the retry, so the phone-size view is the only button left.
    part.state({ status: "failed", startedAt: 10, app, error: { ...error, unavailable: true } });
  }, app);
  const impossible = page.getByRole("region", { name: "The Android build failed (build tools)" });
  await impossible.getByRole("button", { name: "Try it in phone size" }).click();
  expect(await impossible.getByRole("button").count()).toBe(1);
  expect((await asked()).at(-1)).toBe("phone size");
});
