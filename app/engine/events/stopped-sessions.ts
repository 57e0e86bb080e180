/** Which tasks the person stopped. The engine reports a stopped turn like a finished one: by going idle. */

export const isAbortError = (error: unknown) => /abort/i.test(String((error as { name?: unknown } | null)?.name ?? ""));

/** The session that a studio call stops, or null. */
export function abortedSessionOf(method: string, path: string): string | null {
  return (method.toUpperCase() === "POST" && /^\/session\/(ses[\w-]+)\/abort$/.exec(path)?.[1]) || null;
}

/** A task is stopped from the moment the person asks until they start a new turn in it. */
export function createStopTracker() {
  const stopped = new Set<string>();
  const statuses = new Map<string, string>();

  return {
    request(sessionId: unknown) {
      if (typeof sessionId === "string" && sessionId) stopped.add(sessionId);
    },
    /** Takes each engine event before anybody acts on it. */
    note(type: unknown, properties: { sessionID?: unknown; status?: { type?: unknown }; error?: unknown } = {}) {
      const { sessionID: id } = properties;
      if (typeof id !== "string") return;
      if (type === "session.status") {
        const status = String(properties.status?.type ?? "");
        // Busy after a retry is the same turn still: only one that begins after a pause is new.
        if (status === "busy" && (statuses.get(id) ?? "idle") === "idle") stopped.delete(id);
        statuses.set(id, status);
      } else if (type === "session.idle") {
        statuses.set(id, "idle");
      } else if (type === "session.error" && isAbortError(properties.error)) {
        stopped.add(id);
      } else if (type === "session.deleted") {
        stopped.delete(id);
        statuses.delete(id);
      }
    },
    isStopped: (sessionId: string | null | undefined) => Boolean(sessionId && stopped.has(sessionId)),
  };
}

/** Ties work to the tool call that began it: when the call is stopped first, `stop` ends the work. Gives `pending` back. */
export function stopWithCall<Value>(
  signal: AbortSignal | null | undefined,
  pending: Promise<Value>,
  stop: () => unknown,
  { ownsWork = true } = {},
): Promise<Value> {
  if (!signal || !ownsWork) return pending;
  // The work may have ended by itself meanwhile.
  const end = () =>
    void Promise.resolve()
      .then(stop)
      .catch(() => {});
  if (signal.aborted) {
    end();
    return pending;
  }
  signal.addEventListener("abort", end, { once: true });
  const settled = () => signal.removeEventListener("abort", end);
  pending.then(settled, settled);
  return pending;
}
