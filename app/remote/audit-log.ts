import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { isRecord } from "../common/is-record.ts";
import { redact } from "../common/redact.ts";
import { maskSecretValues, scrubSecrets } from "../common/secret-masks.ts";
import type { ServerRecord } from "./server-profile.ts";

export const MAX_BYTES = 5 * 1_024 * 1_024;
export const MAX_FIELD = 2_000;

export type AuditEntry = { kind: string; host?: Pick<ServerRecord, "id" | "name" | "role"> } & Record<string, unknown>;

type Options = { now?: () => Date; secretsFor?: (id: string) => string[] };

/** Masks secrets in a text and truncates it to `MAX_FIELD` characters. */
function readable(value: unknown, passwords: string[]): unknown {
  if (typeof value !== "string") return value;
  const text = maskSecretValues(redact(scrubSecrets(value, passwords)), "command");
  return text.length > MAX_FIELD ? `${text.slice(0, MAX_FIELD)}…` : text;
}

/**
 * Audit log of the application's actions on the person's servers: JSON lines, rotated at `MAX_BYTES` with one older file (`.1`). Command
 * output is never logged.
 */
export class AuditLog {
  #file: string;
  #now: () => Date;
  #secretsFor: (id: string) => string[];

  /** `secretsFor`: returns the passwords in use for a server, which are masked. */
  constructor(file: string, { now = () => new Date(), secretsFor = () => [] }: Options = {}) {
    this.#file = file;
    this.#now = now;
    this.#secretsFor = secretsFor;
  }

  /** Never throws: a failed log write must not interrupt the logged action. */
  write({ stdout: _out, stderr: _err, output: _all, ...entry }: AuditEntry) {
    const { host, command, reason } = entry;
    const passwords = host ? this.#secretsFor(host.id) : [];
    const record = {
      at: this.#now().toISOString(),
      ...entry,
      ...("command" in entry && { command: readable(command, passwords) }),
      ...("reason" in entry && { reason: readable(reason, passwords) }),
      ...(host && { host: { id: host.id, name: host.name, role: host.role } }),
    };
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      this.#moveAside();
      appendFileSync(this.#file, `${JSON.stringify(record)}\n`, { mode: 0o600 });
    } catch (error) {
      console.error("[velmo] could not write the remote activity log:", (error as Error).message);
    }
  }

  /** Returns the latest records, newest last. Lines left incomplete by a crash are skipped. */
  recent(limit = 200): Record<string, unknown>[] {
    let text: string;
    try {
      text = readFileSync(this.#file, "utf8");
    } catch {
      return [];
    }
    const records: Record<string, unknown>[] = [];
    for (const line of text.split("\n").reverse()) {
      if (records.length === limit) break;
      try {
        const record: unknown = JSON.parse(line);
        if (isRecord(record)) records.unshift(record);
      } catch {
        // Incomplete line.
      }
    }
    return records;
  }

  #moveAside() {
    try {
      if (statSync(this.#file).size > MAX_BYTES) renameSync(this.#file, `${this.#file}.1`);
    } catch {
      // No file yet, or it can't be renamed: then it continues to grow.
    }
  }
}
