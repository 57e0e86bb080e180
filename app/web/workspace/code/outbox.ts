import * as Y from "yjs";
import { decodeBase64, toBase64 } from "../../foundation/base64.ts";
import { friendlyErrorMessage, isConnectionError } from "../../foundation/errors.ts";
import { localStore } from "../../foundation/storage.ts";

/** An edit to send to the server. `chatId` is null for the accepted code. */
export type PendingCodeUpdate = { update: Uint8Array; chatId: number | null };
type Send = (update: Uint8Array, chatId: number | null) => PromiseLike<unknown>;

const FIRST_PAUSE = 1_000;
const LONGEST_PAUSE = 15_000;
/** Time in ms without a response after which the connection counts as disturbed. */
const LATE_MS = 7_000;
/** Maximum size in bytes of the merged updates in one call. */
const MAX_AT_ONCE = 16 * 1024 * 1024;
/** Edits that the server hasn't accepted after this many ms are persisted, because the page may close without an event. */
const KEEP_MS = 2_000;
/** Time in ms after an accepted edit during which the server's reports on that chat may not contain it yet. */
const ECHO_MS = 10_000;

/**
 * Sends a workspace's edits to the server in order. During a lost connection, edits stay queued, even after the workspace page was left.
 * Edits that the server refuses don't block the queue. Each is retried with the next edit of the same code, which may depend on it.
 */
export class Outbox {
  #queue: PendingCodeUpdate[] = [];
  #refused = new Map<number | null, Uint8Array>();
  #taken: (PendingCodeUpdate & { at: number })[] = [];
  #send: Send | null = null;
  #running = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #pause = FIRST_PAUSE;
  #changed = () => {};
  #sent: () => unknown = () => {};
  #keep: (waiting: PendingCodeUpdate[]) => boolean;
  #keeping: ReturnType<typeof setTimeout> | undefined;
  /** The last edit failed to arrive, or its response is late. */
  connectionIssue = false;
  /** The queued edits are too large to persist, so closing the page would lose them. */
  endsWithPage = false;
  /** Error messages for refused edits, by chat id. */
  refusals: ReadonlyMap<number | null, string> = new Map();

  /** `keep` persists the queued edits, or deletes the stored ones if the list is empty. Returns false if that failed. */
  constructor(keep: (waiting: PendingCodeUpdate[]) => boolean = () => true) {
    this.#keep = keep;
  }
  /** Persists the queued edits, after `delay` ms. */
  keep(delay = 0) {
    const work = () => {
      this.#keeping = undefined;
      const endsWithPage = this.#keep(this.waiting()) === false;
      if (endsWithPage === this.endsWithPage) return;
      this.endsWithPage = endsWithPage;
      this.#changed();
    };
    if (delay) this.#keeping ??= setTimeout(work, delay);
    else work();
  }

  /**
   * Sets the function that sends edits. Null while there is no server. `changed` is called after each change of the fields above, `sent`
   * whenever the queue has become empty.
   */
  connect(send: Send | null, changed = () => {}, sent: () => unknown = () => {}) {
    this.#send = send;
    this.#changed = changed;
    this.#sent = sent;
    if (!send) clearTimeout(this.#timer);
  }
  /** The workspace is open in this page. */
  get isOpen() {
    return this.#send !== null;
  }
  get isSending() {
    return this.#queue.length > 0;
  }
  get isEmpty() {
    return !this.#queue.length && !this.#refused.size;
  }
  /** Removes edits that the server has reported from the list of accepted but unreported edits. */
  heard(said: readonly Uint8Array[]) {
    if (this.#taken.length) this.#taken = this.#taken.filter(({ update }) => !said.some((other) => isSame(other, update)));
  }
  /** Call this after a reconnect: the server then reports all edits that it has accepted. Others were discarded meanwhile. */
  forgetAccepted() {
    this.#taken = [];
  }
  /** Returns the local edits that the server's reports on this code may not contain. */
  missing(chatId: number | null): Uint8Array[] {
    const now = Date.now();
    this.#taken = this.#taken.filter(({ at }) => now - at < ECHO_MS);
    const refused = this.#refused.get(chatId);
    const own = [...this.#taken, ...this.#queue].filter((entry) => entry.chatId === chatId).map(({ update }) => update);
    return refused ? [refused, ...own] : own;
  }

  /** Returns all edits that the server hasn't accepted. */
  waiting = (): PendingCodeUpdate[] => [...[...this.#refused].map(([chatId, update]) => ({ update, chatId })), ...this.#queue];

  /** Sends refused edits again. */
  retry(chatId: number | null) {
    const refused = this.#refused.get(chatId);
    if (!refused) return;
    this.#refused.delete(chatId);
    void this.sendCodeUpdates(refused, chatId);
  }

  /** Queues `update`, if given, and sends the queue. */
  async sendCodeUpdates(update?: Uint8Array, chatId: number | null = null): Promise<void> {
    if (update) {
      this.#queue.push({ update, chatId });
      this.keep(KEEP_MS);
    }
    if (this.#running) return;
    this.#running = true;
    clearTimeout(this.#timer);
    try {
      while (this.#queue.length && this.#send) if (!(await this.#sendFirst(this.#send))) break;
    } finally {
      this.#running = false;
    }
    if (!this.isSending) this.#sent();
  }

  /** Sends the first edit merged with all following edits of the same code. Returns false on a connection error. */
  async #sendFirst(send: Send): Promise<boolean> {
    const { chatId } = this.#queue[0]!;
    const refused = this.#refused.get(chatId);
    let bytes = refused?.length ?? 0;
    const end = this.#queue.findIndex((entry, at) => {
      bytes += entry.update.length;
      return entry.chatId !== chatId || (at > 0 && bytes > MAX_AT_ONCE);
    });
    const run = end < 0 ? this.#queue.length : end;
    const updates = this.#queue.slice(0, run).map(({ update }) => update);
    if (refused) updates.unshift(refused);
    const payload = updates.length === 1 ? updates[0]! : Y.mergeUpdates(updates);
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      this.#tell(true);
    }, LATE_MS);
    try {
      await send(payload, chatId);
    } catch (error) {
      clearTimeout(timer);
      console.error("Failed to send update to server:", error);
      if (isConnectionError(error)) {
        this.#timer = setTimeout(() => void this.sendCodeUpdates(), this.#pause);
        this.#pause = Math.min(this.#pause * 2, LONGEST_PAUSE);
        this.#tell(true);
        return false;
      }
      this.#queue.splice(0, run);
      this.#refused.set(chatId, payload);
      this.#tell(false, { chatId, reason: friendlyErrorMessage(error, "The server didn’t take them.") });
      return true;
    }
    clearTimeout(timer);
    this.#queue.splice(0, run);
    this.#refused.delete(chatId);
    this.keep(KEEP_MS);
    if (chatId !== null) this.#taken.push({ update: payload, chatId, at: Date.now() });
    this.#pause = FIRST_PAUSE;
    // Edits queued meanwhile will probably be late, too.
    this.#tell(isLate && this.#queue.length > 0, { chatId });
    return true;
  }

  /** `answer` is the server's response to edits. `reason` is set if they were refused. */
  #tell(connectionIssue: boolean, answer?: { chatId: number | null; reason?: string }) {
    const before = this.refusals;
    if (answer && before.get(answer.chatId) !== answer.reason) {
      const { chatId, reason } = answer;
      const others = [...before].filter(([id]) => id !== chatId);
      this.refusals = new Map(reason === undefined ? others : [...others, [chatId, reason]]);
    }
    if (connectionIssue === this.connectionIssue && before === this.refusals) return;
    this.connectionIssue = connectionIssue;
    this.#changed();
  }
}

const isSame = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, at) => byte === b[at]);

const outboxes = new Map<string, Outbox>();
/** Each page stores its queue under its own id, and holds a lock of that name while it is open. */
const PAGE_ID = crypto.randomUUID();
const keyOf = (workspaceId: string, page: string = PAGE_ID) => `velmo:unsent-code:${workspaceId}:${page}`;
type Kept = { update: string; chatId: number | null }[];

function keep(workspaceId: string, waiting: PendingCodeUpdate[]): boolean {
  const key = keyOf(workspaceId);
  if (!waiting.length) {
    localStore.remove(key);
    return true;
  }
  const kept = JSON.stringify(waiting.map(({ update, chatId }) => ({ update: toBase64(update), chatId })) satisfies Kept);
  localStore.set(key, kept);
  return localStore.get(key) === kept;
}
const keptAt = (key: string): PendingCodeUpdate[] =>
  ((localStore.read(key) ?? []) as Kept).map(({ update, chatId }) => ({ update: decodeBase64(update), chatId }));
const keysOfOthers = (workspaceId: string) => localStore.keys(keyOf(workspaceId, "")).filter((key) => key !== keyOf(workspaceId));

/** Pages whose lock this page is waiting for. */
const awaited = new Set<string>();
/** Sends edits that other pages have stored, as soon as those pages are closed. Open pages send their own edits. */
export function adoptStoredEdits(workspaceId: string) {
  for (const key of keysOfOthers(workspaceId)) {
    if (awaited.has(key)) continue;
    awaited.add(key);
    void navigator.locks.request(key.slice(keyOf(workspaceId, "").length), () => {
      awaited.delete(key);
      const outbox = outboxes.get(workspaceId);
      if (!outbox?.isOpen) return;
      const left = keptAt(key);
      localStore.remove(key);
      for (const { update, chatId } of left) void outbox.sendCodeUpdates(update, chatId);
      outbox.keep();
    });
  }
}
if (typeof window !== "undefined") {
  void navigator.locks.request(PAGE_ID, () => new Promise<never>(() => {}));
  window.addEventListener("pagehide", () => {
    for (const outbox of outboxes.values()) outbox.keep();
  });
  window.addEventListener("storage", ({ key, newValue }) => {
    for (const id of outboxes.keys()) if (newValue && key?.startsWith(keyOf(id, ""))) adoptStoredEdits(id);
  });
}

/** Returns the outbox of a workspace. Empty outboxes are deleted. */
export function outboxOf(workspaceId: string): Outbox {
  for (const [id, outbox] of outboxes) if (outbox.isEmpty) outboxes.delete(id);
  const known = outboxes.get(workspaceId);
  if (known) return known;
  const outbox = new Outbox((waiting) => keep(workspaceId, waiting));
  outboxes.set(workspaceId, outbox);
  return outbox;
}
/** All edits of a workspace on this computer that the server hasn't accepted. */
export const unsentCode = (workspaceId: string) => [
  ...outboxOf(workspaceId).waiting(),
  ...keysOfOthers(workspaceId).flatMap(keptAt),
];
