/**
 * The files of one message box, from the moment they are chosen until the message is sent. Where the message goes decides what
 * may come along and what becomes of a file: that is the tray's destination.
 */
import type { AttachmentReference } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import { errorMessageOr } from "../foundation/errors.ts";

/**
 * What a message takes along of a file: where it was uploaded to, the file itself as a part of the message, or one that goes into
 * the new task's folder.
 */
export type Carried = { reference: AttachmentReference } | { part: LocalMessagePart } | { forFolder: File };

export type Attachment = {
  id: string;
  /** For a file of a folder, its path from the folder's name on. */
  name: string;
  size: number;
  mimeType: string;
  source: File;
  folder?: { id: string; name: string; sourceKey: string };
  previewUrl?: string;
  state: "preparing" | "ready" | "error";
  /** Why it can't come along: a sentence for the person. */
  error?: string;
  carried?: Carried;
};
export type NewAttachment = Pick<Attachment, "name" | "mimeType" | "source" | "folder" | "previewUrl">;

/** What a file has become. `discard` takes it back from where it went. */
export type Ready = { carried: Carried; size?: number; previewUrl?: string; discard?: () => unknown };

export type Destination = {
  /** How many files a message can take, where that is all that counts. */
  most?: number;
  /** Takes files that were picked, pasted or dropped one by one: adds what can come along, and says what can't. */
  take: (files: readonly File[], tray: Intake) => unknown;
  /** The same for what a chosen folder holds. */
  takeFolder: (files: readonly File[], tray: Intake) => void;
  /** Why a file can't come along beside those that will; it stays in the tray and says so. */
  refuses?: (file: NewAttachment, others: readonly Attachment[]) => string | null;
  /** Makes a file ready to go, for as long as it `isWanted` there. Fails with a sentence for the person. */
  carry: (file: Attachment, others: readonly Attachment[], isWanted: () => boolean) => Promise<Ready>;
  /** How the tray speaks of its files. */
  words: { working: string; done: string; failure: (name: string, reason: string) => string };
};

/** The tray, as a destination fills it. */
export type Intake = {
  files: () => readonly Attachment[];
  add: (files: readonly NewAttachment[]) => void;
  /** Files that have no place in the tray before this settles: until then no message goes without them. */
  wait: <Result>(work: Promise<Result>) => Promise<Result>;
  isClosed: () => boolean;
};

/** A folder's files go a few at a time; whoever picks single files sees each begin at once. */
const FOLDER_WORKERS = 4;

/** What a list of attachments means for sending. */
export function summarizeAttachments(attachments: readonly Attachment[]) {
  return {
    preparing: attachments.some(({ state }) => state === "preparing"),
    ready: attachments.filter(({ state }) => state === "ready").length,
    failed: attachments
      .filter(({ state }) => state === "error")
      .map(({ name, error }) => ({ name, reason: error ?? "Upload failed" })),
  };
}

export function createAttachmentTray(destination: Destination) {
  let to = destination;
  let attachments: readonly Attachment[] = [];
  let closed = false;
  let waiting = 0;
  const { subscribe, tell } = createListeners();
  const takeBack = new Map<string, () => unknown>();
  /** Files of a message that is on its way: they are no longer this box's to take back. */
  const leaving = new Set<string>();
  const queue: string[] = [];
  let workers = 0;

  function change(next: readonly Attachment[]) {
    attachments = next;
    tell();
  }
  const find = (id: string) => (closed ? undefined : attachments.find((item) => item.id === id));
  const update = (id: string, fields: Partial<Attachment>) =>
    change(attachments.map((item) => (item.id === id ? { ...item, ...fields } : item)));
  /** What counts beside a file: one that failed goes nowhere. */
  const others = (id: string) => attachments.filter((item) => item.id !== id && item.state !== "error");

  async function discard(work: (() => unknown) | undefined) {
    try {
      await work?.();
    } catch {
      // A file that nobody sends is the server's to clear away in the end.
    }
  }
  function release({ id, previewUrl }: Attachment) {
    if (previewUrl) URL.revokeObjectURL(previewUrl);
    void discard(takeBack.get(id));
    takeBack.delete(id);
  }

  async function carry(id: string) {
    const goingTo = to;
    const item = find(id);
    if (!item) return;
    // It may be removed, or on its way elsewhere, meanwhile.
    const isWanted = () => find(id) !== undefined && to === goingTo;
    try {
      const { carried, discard: takeThisBack, ...more } = await goingTo.carry(item, others(id), isWanted);
      if (!isWanted()) return void discard(takeThisBack);
      if (takeThisBack) takeBack.set(id, takeThisBack);
      update(id, { ...more, carried, state: "ready" });
    } catch (error) {
      if (isWanted()) update(id, { state: "error", error: errorMessageOr(error, "Upload failed") });
    }
  }
  function workThroughFolders() {
    while (workers < FOLDER_WORKERS && queue.length && !closed) {
      workers++;
      void carry(queue.shift() as string).finally(() => {
        workers--;
        workThroughFolders();
      });
    }
  }
  /** Begins with files that are in the tray, each judged beside those before it. */
  function begin(ids: readonly string[]) {
    for (const id of ids) {
      const item = find(id);
      if (!item) continue;
      const error = to.refuses?.(item, others(id)) ?? undefined;
      update(id, { state: error ? "error" : "preparing", error, carried: undefined });
      if (error) continue;
      if (item.folder) queue.push(id);
      else void carry(id);
    }
    workThroughFolders();
  }

  const intake: Intake = {
    files: () => attachments,
    isClosed: () => closed,
    add(files) {
      const added = files.map(
        (file): Attachment => ({ ...file, id: crypto.randomUUID(), size: file.source.size, state: "error" }),
      );
      change([...attachments, ...added]);
      begin(added.map(({ id }) => id));
    },
    async wait(work) {
      waiting++;
      change([...attachments]);
      try {
        return await work;
      } finally {
        waiting--;
        if (!closed) change([...attachments]);
      }
    },
  };

  return {
    get: () => attachments,
    /** Whether a message would go without a file that was just added. */
    isWorking: () => waiting > 0 || summarizeAttachments(attachments).preparing,
    subscribe,
    /** Takes files; those that came in a folder know their way there, and come in as that folder. */
    async addFiles(files: readonly File[]) {
      const folderOf = (file: File) => file.webkitRelativePath?.split("/")[0];
      for (const folder of new Set(files.map(folderOf))) {
        const inside = files.filter((file) => folderOf(file) === folder);
        if (folder) to.takeFolder(inside, intake);
        else await to.take(inside, intake);
      }
    },
    addFolder: (files: readonly File[]) => to.takeFolder(files, intake),
    retry: (ids: readonly string[]) =>
      begin(attachments.filter(({ id, state }) => ids.includes(id) && state === "error").map(({ id }) => id)),
    remove(ids: readonly string[]) {
      const gone = attachments.filter(({ id }) => ids.includes(id));
      change(attachments.filter(({ id }) => !ids.includes(id)));
      gone.forEach(release);
    },

    /** The message goes elsewhere from now on, and its files with it. */
    sendTo(next: Destination) {
      if (next === to) return;
      to = next;
      for (const { id } of attachments) {
        void discard(takeBack.get(id));
        takeBack.delete(id);
      }
      // They go through the same checks as new files, which count only those that were taken.
      attachments = attachments.map((item) => ({ ...item, state: "error" }));
      begin(attachments.map(({ id }) => id));
    },

    /**
     * The files go with a message from now on, whatever becomes of this box: the page may close it before the message is
     * answered. Call one of the two when it is.
     */
    beginSending() {
      const sending = attachments;
      for (const { id } of sending) leaving.add(id);
      return {
        carried: sending.flatMap(({ state, carried }) => (state === "ready" && carried ? [carried] : [])),
        failed: summarizeAttachments(sending).failed,
        sent() {
          for (const { id, previewUrl } of sending) {
            if (previewUrl) URL.revokeObjectURL(previewUrl);
            takeBack.delete(id);
            leaving.delete(id);
          }
          change(attachments.filter((item) => !sending.some(({ id }) => id === item.id)));
        },
        notSent() {
          for (const item of sending) {
            leaving.delete(item.id);
            if (closed) release(item);
          }
        },
      };
    },

    open() {
      closed = false;
    },
    /** The box is gone, and its files with it, but for those that a message carries. */
    close() {
      closed = true;
      for (const item of attachments) if (!leaving.has(item.id)) release(item);
    },
  };
}

export type AttachmentTray = ReturnType<typeof createAttachmentTray>;
