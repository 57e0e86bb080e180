/*
 * Checks which build a `flavor.json` describes and which server that build connects to. Each case
 * writes the file to a fresh temporary folder, reads it back as a flavour and passes that to
 * `desktopServer`. Invalid content has to fall back to the released application, never to a
 * half-configured separate build.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { desktopServer, devOverride, PRODUCTION_SERVER, readFlavor } from "./flavor.ts";

/**
 * With `undefined` no file is written, which covers the case that reading fails.
 */
const flavorOf = (file: unknown) => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-flavor-"));
  if (file !== undefined) writeFileSync(join(folder, "flavor.json"), JSON.stringify(file));
  return readFlavor(folder);
};

// A missing port means the default 47390, but a port that is present and invalid, even null,
// rejects the whole file. 1023 and 1024 lie on either side of the lower bound. A preview ignores
// its `appUrl`.
test.each([
  [undefined, "Velmo", PRODUCTION_SERVER],
  [{ name: "test" }, "Velmo Test", "http://127.0.0.1:47390"],
  [{ name: "test", port: 1024 }, "Velmo Test", "http://127.0.0.1:1024"],
  [{ name: "test", port: 1023 }, "Velmo", PRODUCTION_SERVER],
  [{ name: "test", port: "47390" }, "Velmo", PRODUCTION_SERVER],
  [{ name: "test", port: null }, "Velmo", PRODUCTION_SERVER],
  [{ name: "staging", appUrl: " https://staging.example/ " }, "Velmo Staging", "https://staging.example"],
  [{ name: "staging", appUrl: "https://staging.example/path" }, "Velmo", PRODUCTION_SERVER],
  [{ name: "staging", appUrl: PRODUCTION_SERVER.toUpperCase() }, "Velmo", PRODUCTION_SERVER],
  [{ name: "Staging", appUrl: "https://staging.example" }, "Velmo", PRODUCTION_SERVER],
  [{ name: "preview", appUrl: "https://other.example" }, "Velmo Preview", PRODUCTION_SERVER],
])("%j is %s with the server %s", (file, name, server) => {
  const flavor = flavorOf(file);
  expect([flavor.name, desktopServer(undefined, flavor)]).toEqual([name, server]);
});

test("an override changes the server only in builds that allow it", () => {
  const other = "https://other.example/";
  expect(desktopServer(other, flavorOf(undefined))).toBe("https://other.example");
  expect(desktopServer(other, flavorOf({ name: "test" }))).toBe("http://127.0.0.1:47390");
  // A staging build accepts another server as override, but drops the production address and falls
  // back to its own `appUrl`.
  const staging = flavorOf({ name: "staging", appUrl: "https://staging.example" });
  expect(desktopServer(PRODUCTION_SERVER, staging)).toBe("https://staging.example");
  expect(desktopServer(other, staging)).toBe("https://other.example");

  const env = { VELMO_DESKTOP_URL: other, HOME: "/home/me", VELMO_OPENCODE_BIN: "" };
  expect(devOverride(env, "VELMO_DESKTOP_URL", false)).toBe(other);
  expect(devOverride(env, "VELMO_DESKTOP_URL", true)).toBeUndefined();
  expect(devOverride(env, "HOME", false)).toBeUndefined();
  expect(devOverride(env, "VELMO_OPENCODE_BIN", false)).toBeUndefined();
});
