import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { redact } from "../common/redact.ts";
import type { ServerRecord } from "./server-profile.ts";

export const MAX_BYTES = 5 * 1_024 * 1_024;
export const MAX_FIELD = 2_000;

export type AuditEntry = { kind: string; host?: Pick<ServerRecord, "id" | "name" | "role"> } & Record<string, unknown>;

/** A text without its secrets, and no longer than a record can bear. */
function readable(value: unknown): unknown {
  if (typeof value !== "string") return value;
  const text = redact(value);
  return text.length > MAX_FIELD ? `${text.slice(0, MAX_FIELD)}…` : text;
}

/**
 * The history of what the application did on the person's servers, one JSON line for each action, with one older generation
 * beside it. What a command printed never enters it.
 */
export class AuditLog {
  #file: string;
  #now: () => Date;

  constructor(file: string, now = () => new Date()) {
    this.#file = file;
    this.#now = now;
  }

  /** Never fails: the action that is recorded goes on. */
  write({ stdout: _out, stderr: _err, output: _all, ...entry }: AuditEntry) {
    const { host, command, reason } = entry;
    const record = {
      at: this.#now().toISOString(),
      ...entry,
      ...("command" in entry && { command: readable(command) }),
      ...("reason" in entry && { reason: readable(reason) }),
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

  /** The latest records, newest last; none when one of them cannot be read. */
  recent(limit = 200): Record<string, unknown>[] {
    try {
      const lines = readFileSync(this.#file, "utf8").trim().split("\n").filter(Boolean);
      return lines.slice(-limit).map((line) => JSON.parse(line));
    } catch {
      return [];
    }
  }

  #moveAside() {
    try {
      if (statSync(this.#file).size > MAX_BYTES) renameSync(this.#file, `${this.#file}.1`);
    } catch {
      // There is no file yet, or it cannot be moved: it grows on.
    }
  }
}
