/*
 * Builds a temporary home folder with real key files, an SSH config and a bindings file, then
 * checks which keys each server is offered. Ownership comes from three sources: the server record
 * claims velmo_a, a binding velmo_b and the config velmo_c. VELMO_z has no owner, so each lookup
 * must return it as unclaimed.
 */
import { mkdirSync, mkdtempSync, statSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import type { ServerRecord } from "../server-profile.ts";
import { configKeyOwners, KeyBindings, savedKeyFiles, savedKeysFor } from "./saved-keys.ts";

test("a saved key is offered only to its own server, or to all if it belongs to none", () => {
  const home = mkdtempSync(join(tmpdir(), "velmo-home-"));
  const file = (name: string) => join(home, ".ssh", name);
  mkdirSync(file("velmo_folder"), { recursive: true });
  // Modification times follow the array order, from 1,000 seconds upwards, so VELMO_z is the
  // oldest and must be listed first. The 100 bytes pass the minimum size of 80.
  for (const [index, name] of ["VELMO_z", "velmo_a", "velmo_b", "velmo_c", "velmo_a.pub", "id_rsa"].entries()) {
    writeFileSync(file(name), "k".repeat(100));
    utimesSync(file(name), 1_000 + index, 1_000 + index);
  }
  // One byte is too small for a key, and the link below has no target, which must be skipped
  // without an error.
  writeFileSync(file("velmo_small"), "k");
  symlinkSync(file("gone"), file("velmo_broken"));
  writeFileSync(
    file("config"),
    "Host c\n User ada\n HostName C.example.com.\n IdentityFile ~/.ssh/velmo_c\nHost *\n IdentityFile ~/.ssh/velmo_z",
  );
  const files = savedKeyFiles(home);
  expect(files.map((path) => basename(path))).toEqual(["VELMO_z", "velmo_a", "velmo_b", "velmo_c"]);

  const a = { username: "ada", host: "a.example.com", port: 22, auth: { type: "key", keyPath: file("velmo_a") } } as ServerRecord;
  const bindings = new KeyBindings(join(home, "bindings.json"));
  bindings.record(file("velmo_b"), { username: "ada", host: "B.example.com.", port: 0 });
  const written = statSync(join(home, "bindings.json")).ino;
  // Neither this call nor the next may write: the first gives the same normalised address, the
  // second a file name without the velmo_ prefix.
  bindings.record(file("velmo_b"), { username: "ADA", host: "b.example.com" });
  bindings.record(file("id_rsa"), a);
  expect(statSync(join(home, "bindings.json")).ino).toBe(written);

  const keysOf = (host: string) => {
    const known = { files, hosts: [a], bindings: bindings.list(), configOwners: configKeyOwners(home) };
    const { matched, unclaimed } = savedKeysFor({ username: "ada", host, port: 22 }, known);
    return [matched, unclaimed].map((paths) => paths.map((path) => basename(path)));
  };
  expect(keysOf("a.example.com")).toEqual([["velmo_a"], ["VELMO_z"]]);
  expect(keysOf("b.example.com")).toEqual([["velmo_b"], ["VELMO_z"]]);
  expect(keysOf("c.example.com")).toEqual([["velmo_c"], ["VELMO_z"]]);
  expect(keysOf("new.example.com")).toEqual([[], ["VELMO_z"]]);
});
