import { DurableObject } from "cloudflare:workers";

const DRAFT_MS = 20_000;
const MOST_BLOCK = 1_800_000;

/** A document: a title and blocks of HTML, in order. Whoever writes names the revision they began with. */
export class Brimlo extends DurableObject {
  #draft = null;

  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists blocks (place integer primary key, html text not null)");
    this.sql.exec("create table if not exists about (title text not null, revision integer not null)");
    if (!this.#about()) this.sql.exec("insert into about values ('', 0)");
  }

  #about() {
    return this.sql.exec("select * from about").toArray()[0];
  }
  #blocks() {
    return this.sql.exec("select html from blocks order by place").toArray();
  }
  #keep(title, blocks) {
    const texts = blocks.map((block) => String(block?.html ?? block));
    if (texts.some((html) => html.length > MOST_BLOCK)) throw new Error("A paragraph or picture is too large. Make it smaller.");
    this.ctx.storage.transactionSync(() => {
      this.sql.exec("delete from blocks");
      for (const [place, html] of texts.entries()) this.sql.exec("insert into blocks values (?, ?)", place, html);
      this.sql.exec("update about set title = ?, revision = revision + 1", title);
    });
    return this.#about().revision;
  }

  /** The whole document, as exports read it. */
  getDocument() {
    return { title: this.#about().title || undefined, blocks: this.#blocks() };
  }
  /** Gives the document this content. Each block is one HTML element as text. */
  setDocument({ title, blocks }) {
    if (!Array.isArray(blocks)) throw new Error("setDocument needs blocks: a list of HTML elements as texts.");
    this.#keep(String(title ?? this.#about().title), blocks);
    this.#draft = null;
    return `The document has ${blocks.length} blocks now.`;
  }
  /** Shows what is being written, before it counts. */
  previewDraft({ blocks }) {
    const texts = blocks.map(String);
    // It comes late: the document holds all of it already.
    const there = this.#blocks();
    if (texts.every((html, place) => there[place]?.html.startsWith(html))) return;
    this.#draft = {
      blocks: texts.map((html) => ({ html })),
      number: (this.#draft?.number ?? 0) + 1,
      time: Date.now(),
    };
  }

  /** What the page doesn't know yet, or null. */
  look(revision, draftNumber) {
    if (this.#draft && Date.now() - this.#draft.time > DRAFT_MS) this.#draft = null;
    if (this.#draft) return this.#draft.number === draftNumber ? null : { draft: this.#draft.blocks, number: this.#draft.number };
    const about = this.#about();
    return about.revision === revision && !draftNumber ? null : { ...about, blocks: this.#blocks() };
  }
  /** Keeps what the person wrote, unless the document changed since that revision. */
  save(revision, title, blocks) {
    return this.#about().revision === revision ? this.#keep(String(title), blocks) : null;
  }
}
