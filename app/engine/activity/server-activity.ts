/** Activity entries for the agent's work on the person's servers, as the server tools report it. */

import { isTestCommand } from "../../common/test-command.ts";
import type { Feed } from "./feed.ts";
import { bounded, firstText } from "./fields.ts";
import { createLineMasker } from "./line-masker.ts";
import type { TurnEntries } from "./turns.ts";

type Host = { id: string; name: string };
type Collaborators = { feed: Feed; turns: TurnEntries; now: () => number; sessionForRemote: () => string | null };
const LOST = "The connection was lost; it may still be running on the server.";
const STOPPED = "Stopped; it may still be running on the server.";
/**
 * Every field is optional: calling `end` without arguments leaves the code null, which is shown as
 * failed.
 */
type Ending = {
  /** Exit code. Only 0 counts as completed; null if a signal ended the command, or if its end is unknown. */
  code?: number | null;
  signal?: string | null;
  timedOut?: boolean;
  stopped?: boolean;
  lost?: boolean;
  error?: unknown;
};

export function createServerWork({ feed, turns, now, sessionForRemote }: Collaborators) {
  // The task is looked up at each call, because the one that server tools work for can change
  // between reports.
  const entryOwner = () => ({ sessionId: sessionForRemote(), directory: null, source: "ssh" });
  const nameOf = (host: Host) => bounded(host.name, 80);

  return {
    /** Shows an attempt to connect, in place of the server's previous one. */
    connection({ host, ok, detail }: { host: Host; ok: boolean; detail?: string }) {
      const status = ok ? "connected" : "failed";
      feed.entry({
        kind: "connection",
        id: `ssh:${host.id}`,
        ...entryOwner(),
        target: "ssh",
        name: nameOf(host),
        detail: bounded(detail, 300),
        status,
      });
    },

    file(report: {
      host: Host;
      op: "read" | "create" | "edit" | "delete";
      path: string;
      ok: boolean;
      error?: string | null;
      additions?: number;
      deletions?: number;
    }) {
      const { host, op, path, ok, error, additions, deletions } = report;
      // Looked up once, so that the entry and the counter below go to the same task.
      const owner = entryOwner();
      feed.entry({
        kind: "file",
        id: feed.newId("sshfile"),
        ...owner,
        host: nameOf(host),
        op,
        path: bounded(path, 1000),
        additions,
        deletions,
        ...(ok ? { status: "done" } : { status: "failed", error: bounded(error, 500) }),
      });
      // Creating, editing and deleting all count as a changed file.
      turns.count(owner.sessionId, op === "read" ? "filesRead" : "filesChanged");
    },

    /**
     * Shows a command on a server. The caller passes its output to `chunk` and its result to `end`. `mask` hides the server's secrets in
     * everything that is shown.
     */
    exec(report: { host: Host; command: string; cwd?: string | null; timeoutMs?: number; mask?: (text: string) => string }) {
      const { host, command, cwd, timeoutMs = 120_000, mask = (text: string) => text } = report;
      const startedAt = now();
      // The whole command is masked before it is limited to 2,000 characters. The other way round,
      // a secret cut at the limit might no longer be recognized by `mask`.
      const shown = bounded(mask(command), 2000);
      // Both the running and the final entry are built from this object. They share one id, so the
      // second updates the first, and the command stays with the task that started it even if
      // another is busy when it ends.
      const entry = {
        kind: "command",
        id: feed.newId("sshexec"),
        ...entryOwner(),
        host: nameOf(host),
        command: shown,
        label: firstText(cwd) ? `in ${bounded(cwd, 200)}` : "",
        test: isTestCommand(shown),
        streams: "separate",
        startedAt,
        timeoutBudgetMs: timeoutMs,
      } as const;
      // Each stream has its own masker, since chunks of both can arrive interleaved and unfinished
      // text of one must not be joined with the other's.
      const maskers = { stdout: createLineMasker(mask), stderr: createLineMasker(mask) };
      // Both streams share this counter, which retains their relative order: stdout 1, stderr 2,
      // stdout 3. Empty text uses no number.
      let seq = 0;
      const send = (stream: keyof typeof maskers, text: string) => {
        if (text) feed.chunk({ id: entry.id, seq: ++seq, stream, text });
      };
      // Must come before any chunk, because the store ignores output whose entry it doesn't have.
      feed.entry({ ...entry, status: "running", exit: null, durationMs: null });

      return {
        chunk(stream: string, chunk: Uint8Array | string) {
          // Chunks with any other stream name are dropped.
          if (stream === "stdout" || stream === "stderr") send(stream, maskers[stream].push(chunk));
        },
        end({ code = null, signal = null, timedOut = false, stopped = false, lost = false, error }: Ending = {}) {
          // Takes precedence over the exit code: a command with `stopped` and code 0 is shown as
          // stopped. If the connection was lost as well, `STOPPED` is the message.
          const interrupted = stopped ? STOPPED : lost ? LOST : null;
          // Releases what the maskers still hold, such as a last line without a line break, before
          // the entry is closed.
          send("stdout", maskers.stdout.flush());
          send("stderr", maskers.stderr.flush());
          // Without an interruption, code 0 and no error gives completed; code 0 with an error,
          // code 2 or a null code gives failed.
          feed.entry({
            ...entry,
            status: interrupted ? "stopped" : code === 0 && !error ? "completed" : "failed",
            exit: code,
            signal,
            timedOut,
            durationMs: Math.max(0, now() - startedAt),
            error: interrupted ?? (error ? bounded(mask(String(error)), 500) : undefined),
          });
          // Counted at the end whatever the outcome, so a command that is still running isn't in
          // the summary yet.
          turns.count(entry.sessionId, "commands");
        },
      };
    },
  };
}
