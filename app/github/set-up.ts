/*
 * Wires the GitHub sign-in to the app: it gets the command runner, an OAuth client, and a config
 * file and a token vault in the user data folder. Status changes and sign-in progress go out to
 * the studio windows on two channels. In a test build, a local server can take GitHub's place for
 * the OAuth requests, the code page and the reachability check alike.
 */
import { join } from "node:path";
import { app, safeStorage } from "electron";
import { createPasswordVault } from "../common/password-vault.ts";
import { readJson } from "../common/read-json.ts";
import type { Flavor } from "../flavor.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { createGithubOAuth, readClientId } from "./device-flow.ts";
import { runCommand } from "./gh.ts";
import { GITHUB } from "./links.ts";
import { createGithubAuth } from "./sign-in.ts";

const REACHED_WITHIN = 5_000;

/** Returns the simulated GitHub server of the tests, on this computer. Null in release builds. */
function testBase({ test }: Flavor): string | null {
  const base = test ? process.env.VELMO_TEST_GITHUB_BASE : undefined;
  return base && /^http:\/\/127\.0\.0\.1:\d{1,5}$/.test(base) ? base : null;
}

export function setUpGithub({ windows, flavor }: { windows: Pick<Windows, "notifyStudios">; flavor: Flavor }) {
  const file = (name: string) => join(app.getPath("userData"), name);
  const ownBase = testBase(flavor);
  const baseUrl = ownBase ?? `https://${GITHUB}`;
  // The slash ends the port: without it, a page on port 40001 would also match a base with port
  // 4000.
  const codePages = [`https://${GITHUB}/login/device`, ...(ownBase ? [`${ownBase}/`] : [])];
  return createGithubAuth({
    run: runCommand,
    oauth: createGithubOAuth({ baseUrl }),
    clientId: () =>
      readClientId({ env: process.env, readConfig: () => readJson(file("github-oauth.json")), fallback: GITHUB_CLIENT_ID }),
    vault: createPasswordVault({ file: file("github-token.json"), safeStorage, what: "the GitHub sign-in" }),
    openUrl(url) {
      if (codePages.some((page) => url.startsWith(page))) void openExternal(url);
    },
    // Any HTTP response counts, even an error status or a redirect, which isn't followed. A failed
    // connection or 5 seconds without a response gives false, so callers need no `catch`.
    isReachable: () =>
      fetch(baseUrl, { method: "HEAD", redirect: "manual", signal: AbortSignal.timeout(REACHED_WITHIN) }).then(
        () => true,
        () => false,
      ),
    onChange: (status) => windows.notifyStudios("github:status", status),
    onSignIn: (state) => windows.notifyStudios("github:signin", state),
  });
}
