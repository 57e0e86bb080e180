import type { RpcStub } from "capnweb";
import type { Brimlo, BrimloConnection } from "../../../../server-api/index.ts";
import { extractDocumentBlocks } from "./document-blocks.ts";

const DRAFT_PREVIEW_INTERVAL_MS = 250;

export type DocumentPreviewTarget = { key: string; brimlo: RpcStub<Brimlo>; chatId: number | null };
type Connection = Promise<RpcStub<BrimloConnection>>;

/** Live preview of a document that an agent is writing. Sends one call at a time, with only the latest blocks. */
export class DocumentPreview {
  #key: string | null = null;
  #connection: Connection | null = null;
  #pending: string[] | null = null;
  #sending = false;
  #finished = false;

  /** `code` is the incomplete code of the agent's tool call. Null when the call has ended. */
  follow(code: string | null, target: DocumentPreviewTarget | null) {
    if (code === null) {
      this.#finished = true;
      // Ends the preview: the app now shows the saved document, also if the tool call failed.
      if (this.#connection) this.#pending = [];
      void this.#pump();
      return;
    }
    const blocks = target && extractDocumentBlocks(code);
    if (!target || !blocks?.length) return;
    if (this.#key !== target.key) this.reset();
    this.#key = target.key;
    this.#connection ??= target.brimlo.connectToBrimlo(target.chatId) as unknown as Connection;
    this.#finished = false;
    this.#pending = blocks;
    void this.#pump();
  }

  async #pump() {
    const connection = this.#connection;
    if (this.#sending || !connection) return;
    const blocks = this.#pending;
    if (!blocks) {
      if (this.#finished) this.reset();
      return;
    }
    this.#pending = null;
    this.#sending = true;
    try {
      await (await connection).previewDraft?.({ blocks });
    } catch {
      // The preview is optional, because the finished document follows.
    }
    setTimeout(() => {
      this.#sending = false;
      void this.#pump();
    }, DRAFT_PREVIEW_INTERVAL_MS);
  }

  /** Called when another app or none is shown. */
  reset() {
    this.#connection?.then(
      (connection) => connection[Symbol.dispose](),
      () => {},
    );
    this.#connection = null;
    this.#key = null;
    this.#pending = null;
  }
}
