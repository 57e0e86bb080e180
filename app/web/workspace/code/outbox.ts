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
const MOST_AT_ONCE = 16 * 1024 * 1024;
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
  get isConnected() {
    return this.#send !== null && !this.connectionIssue;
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
      return entry.chatId !== chatId || (at > 0 && bytes > MOST_AT_ONCE);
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
const keyOf = (workspaceId: string) => `velmo:unsent-code:${workspaceId}`;
/** This page among those that keep something. */
const PAGE = crypto.randomUUID();
type Left = Record<string, { update: string; chatId: number | null }[]>;

const leftFor = (workspaceId: string) => (localStore.read(keyOf(workspaceId)) ?? {}) as Left;
function leave(workspaceId: string, waiting: PendingCodeUpdate[]): boolean {
  const { [PAGE]: before, ...left } = leftFor(workspaceId);
  if (!before && !waiting.length) return true;
  if (waiting.length) left[PAGE] = waiting.map(({ update, chatId }) => ({ update: toBase64(update), chatId }));
  const kept = JSON.stringify(left);
  if (kept === "{}") localStore.remove(keyOf(workspaceId));
  else localStore.set(keyOf(workspaceId), kept);
  return kept === "{}" || localStore.get(keyOf(workspaceId)) === kept;
}
/** Sends what other pages keep. One that still lives may send it, too: the same edit twice is one. */
function takeOver(workspaceId: string, outbox: Outbox) {
  const { [PAGE]: _own, ...left } = leftFor(workspaceId);
  if (!Object.keys(left).length) return;
  localStore.remove(keyOf(workspaceId));
  for (const { update, chatId } of Object.values(left).flat()) void outbox.sendCodeUpdates(fromBase64(update), chatId);
  outbox.keep();
}
if (typeof window !== "undefined") {
  window.addEventListener("pagehide", () => {
    for (const outbox of outboxes.values()) outbox.keep();
  });
  // Another window can't send, and may be closed before it can.
  window.addEventListener("storage", ({ key }) => {
    for (const [id, outbox] of outboxes) if (key === keyOf(id) && outbox.isConnected) takeOver(id, outbox);
  });
}

/** The one outbox of a workspace, for as long as anything is in it. */
export function outboxOf(workspaceId: string): Outbox {
  for (const [id, outbox] of outboxes) if (outbox.isEmpty) outboxes.delete(id);
  const known = outboxes.get(workspaceId);
  if (known) return known;
  const outbox = new Outbox((waiting) => leave(workspaceId, waiting));
  outboxes.set(workspaceId, outbox);
  takeOver(workspaceId, outbox);
  return outbox;
}
