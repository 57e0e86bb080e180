// @ts-check
/**
 * `node packaging/minimum.mjs 1.2.0 "Message for people"`: creates the file with the minimum version that the server supports. Fails unless
 * every platform has a release that is new enough, because people would be locked out otherwise.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { build } from "vite";
import { root } from "../scripts/build.mjs";

async function tool(/** @type {string} */ mode) {
  await build({ configFile: join(root, "vite.config.ts"), mode });
  return import(pathToFileURL(join(root, `dist/.tools/${mode}.js`)).href);
}

/** Returns the latest released version of a platform, or null if it has no release. */
async function liveVersion(/** @type {string} */ address) {
  const response = await fetch(address, { cache: "no-store", signal: AbortSignal.timeout(10_000) }).catch(() => null);
  if (response?.status === 404) return null;
  const version = response?.ok && /^version: *(\S+)/m.exec(await response.text())?.[1];
  if (!version) throw new Error(`${address} could not be read.`);
  return version;
}

const { PRODUCTION_SERVER } = await tool("flavor");
const { checkMinimumAgainstFeeds } = await tool("update-policy");
const { values, positionals } = parseArgs({
  options: { server: { type: "string", default: PRODUCTION_SERVER } },
  allowPositionals: true,
});
const [minimumVersion = "", message] = positionals;
try {
  const { ok, reason } = checkMinimumAgainstFeeds(minimumVersion, {
    macOS: await liveVersion(`${values.server}/downloads/latest-mac.yml`),
    Windows: await liveVersion(`${values.server}/downloads/latest.yml`),
  });
  if (!ok) throw new Error(reason);
  const file = "dist/package/desktop-policy.json";
  mkdirSync(join(root, "dist/package"), { recursive: true });
  writeFileSync(join(root, file), JSON.stringify({ minimumVersion, message }, null, 2));
  console.log(
    `Upload ${file} to ${values.server}/downloads: from then on, no application older than ${minimumVersion} is let in.`,
  );
} catch (error) {
  console.error(`No file was made: ${error instanceof Error ? error.message : error}`);
  process.exitCode = 1;
}
