/*
 * Checks AuditLog against real files in temporary folders: what a record may contain, and when the
 * file is rotated. Entries go in through `write`; results are read back through `recent` and from
 * the raw file.
 */
import { appendFileSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AuditLog, MAX_BYTES, MAX_FIELD } from "./audit-log.ts";

/**
 * The `deep` folder doesn't exist yet, so the first `write` has to create it.
 */
const newFile = () => join(mkdtempSync(join(tmpdir(), "velmo-audit-")), "deep", "remote-activity.jsonl");

test("a record names the server and the command, and holds no output and no secret", () => {
  const file = newFile();
  const log = new AuditLog(file, { now: () => new Date(0), secretsFor: () => ["correct horse"] });
  const host = { id: "1", name: "Shop", role: "dev" as const, username: "root" };
  log.write({
    kind: "exec",
    host,
    command: "API_TOKEN=hunter2hunter2 deploy",
    stdout: "hunter2",
    stderr: "hunter2",
    output: "hunter2",
  });
  // This command has 4,000 characters. It is cut to 2,000 plus the one-character "…", hence
  // `MAX_FIELD + 1` below.
  log.write({ kind: "exec", command: "a ".repeat(MAX_FIELD) });
  log.write({ kind: "exec", host, command: `sshpass -p 'correct horse' curl --token hunter2 -H "Cookie: hunter2" example.com` });
  const [first, second, third] = log.recent();
  expect(third?.command).toMatch(/^sshpass -p '\[.*example\.com$/);
  expect(first).toEqual({
    at: "1970-01-01T00:00:00.000Z",
    kind: "exec",
    host: { id: "1", name: "Shop", role: "dev" },
    command: expect.stringContaining("deploy"),
  });
  expect(readFileSync(file, "utf8")).not.toMatch(/hunter2|correct horse/);
  expect(second?.command).toHaveLength(MAX_FIELD + 1);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test("a log above the size limit is rotated, with one older file preserved", () => {
  const file = newFile();
  const log = new AuditLog(file);
  log.write({ kind: "first" });
  // Exactly `MAX_BYTES` long. The size is checked before appending and must exceed the limit, so
  // "still fits" goes into this file and "new" triggers the rename.
  writeFileSync(file, `${"x".repeat(MAX_BYTES - 1)}\n`);
  log.write({ kind: "still fits" });
  log.write({ kind: "new" });
  expect(log.recent().map(({ kind }) => kind)).toEqual(["new"]);
  expect(statSync(`${file}.1`).size).toBeGreaterThan(MAX_BYTES);
  for (const kind of ["a", "b"]) log.write({ kind });
  // The broken line is skipped without counting towards the limit, so `recent(2)` still reaches
  // back to "b".
  appendFileSync(file, '{"at":"2026-01-01T00\n');
  log.write({ kind: "c" });
  expect(log.recent(2).map(({ kind }) => kind)).toEqual(["b", "c"]);
});
