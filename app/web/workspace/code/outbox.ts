import * as Y from "yjs";
import { fromBase64, toBase64 } from "../../foundation/base64.ts";
import { friendlyErrorMessage, isConnectionError } from "../../foundation/errors.ts";
import { localStore } from "../../foundation/storage.ts";

/** An edit on its way to the server: of the accepted code, or of that chat's. */
export type PendingCodeUpdate = { update: Uint8Array; chatId: number | null };
type Send = (update: Uint8Array, chatId: number | null) => PromiseLike<unknown>;

const FIRST_PAUSE = 1_000;
const LONGEST_PAUSE = 15_000;
/** A server that says nothing for so long about an edit may have gone without a word. */
const LATE_MS = 7_000;
/** One call takes no more than this, however much waits. */
const MAX_AT_ONCE = 16 * 1024 * 1024;
/** What the server hasn't taken after so long is kept beyond the page, which may end without a word. */
const KEEP_MS = 2_000;
/** For how long after the server took an edit of a chat its reports on that chat may still lack the edit. */
const ECHO_MS = 10_000;

/**
 * Brings a workspace's edits to the server, in the order they were made. What a lost connection holds back stays, also when the
 * workspace's page is left, and goes out with the next connection. What the server refuses is set aside, so that it stops
 * nothing else, and goes along with the next edit of the same code, which may stand on it.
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
  /** The last edit did not get through, or is long under way. */
  connectionIssue = false;
  /** What waits is too much to be kept beyond this page. */
  endsWithPage = false;
  /** Why the server refused edits that nothing has replaced since. */
  refusals: ReadonlyMap<number | null, string> = new Map();

  /** `keep` stores what the server hasn't taken, for the time after this page; nothing, once it has. It answers false where it can't. */
  constructor(keep: (waiting: PendingCodeUpdate[]) => boolean = () => true) {
    this.#keep = keep;
  }
  /** Keeps what waits now, or in a moment. */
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
   * Sends over this from now on; null while there is no server. `changed` hears of every change of the fields above, `sent` each
   * time that nothing is on its way any more.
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
  /** The server has said these edits of chats: they are missing nowhere any more. */
  heard(said: readonly Uint8Array[]) {
    if (this.#taken.length) this.#taken = this.#taken.filter(({ update }) => !said.some((other) => isSame(other, update)));
  }
  /** The edits of this code that what the server says of it may lack. */
  missing(chatId: number | null): Uint8Array[] {
    const now = Date.now();
    this.#taken = this.#taken.filter(({ at }) => now - at < ECHO_MS);
    const refused = this.#refused.get(chatId);
    const own = [...this.#taken, ...this.#queue].filter((entry) => entry.chatId === chatId).map(({ update }) => update);
    return refused ? [refused, ...own] : own;
  }

  /** Everything that the server hasn't taken, to go on with in another page. */
  waiting = (): PendingCodeUpdate[] => [...[...this.#refused].map(([chatId, update]) => ({ update, chatId })), ...this.#queue];

  /** Tries what was refused once more. */
  retry(chatId: number | null) {
    const refused = this.#refused.get(chatId);
    if (!refused) return;
    this.#refused.delete(chatId);
    void this.sendCodeUpdates(refused, chatId);
  }

  /** Queues the edit, if there is one, and sends all that waits. */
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

  /** Sends what stands first, with all that follows for the same code; false when the connection is at fault. */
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
    // What was written meanwhile will take as long.
    this.#tell(isLate && this.#queue.length > 0, { chatId });
    return true;
  }

  /** `answer` is what the server said of edits, with the reason when it refused them. */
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
/** Each page keeps what waits under a name of its own, and holds a lock of that name for as long as it lives. */
const PAGE = crypto.randomUUID();
const keyOf = (workspaceId: string, page: string = PAGE) => `velmo:unsent-code:${workspaceId}:${page}`;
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
  ((localStore.read(key) ?? []) as Kept).map(({ update, chatId }) => ({ update: fromBase64(update), chatId }));
const keysOfOthers = (workspaceId: string) => localStore.keys(keyOf(workspaceId, "")).filter((key) => key !== keyOf(workspaceId));

/** Whose end this page waits for. */
const awaited = new Set<string>();
/** Sends what other pages keep of an open workspace, each one's as soon as that page is gone: until then it does so itself. */
export function takeOver(workspaceId: string) {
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
  void navigator.locks.request(PAGE, () => new Promise<never>(() => {}));
  window.addEventListener("pagehide", () => {
    for (const outbox of outboxes.values()) outbox.keep();
  });
  window.addEventListener("storage", ({ key, newValue }) => {
    for (const id of outboxes.keys()) if (newValue && key?.startsWith(keyOf(id, ""))) takeOver(id);
  });
}

/** The one outbox of a workspace, for as long as anything is in it. */
export function outboxOf(workspaceId: string): Outbox {
  for (const [id, outbox] of outboxes) if (outbox.isEmpty) outboxes.delete(id);
  const known = outboxes.get(workspaceId);
  if (known) return known;
  const outbox = new Outbox((waiting) => keep(workspaceId, waiting));
  outboxes.set(workspaceId, outbox);
  return outbox;
}
/** Every edit of a workspace that was made on this computer and that the server hasn't taken. */
export const unsentCode = (workspaceId: string) => [
  ...outboxOf(workspaceId).waiting(),
  ...keysOfOthers(workspaceId).flatMap(keptAt),
];
