import { DurableObject } from "cloudflare:workers";
import { createCalls } from "../shared/calls.js";
import { merge } from "../shared/merge.js";

const DRAFT_MS = 20_000;
const MOST_BLOCK = 1_800_000;
const MOST_TEXTS = 1_000;

/**
 * A document: a title and blocks of HTML, in order. Whoever writes names the revision they began with; what others wrote since then
 * stays.
 */
export class Brimlo extends DurableObject {
  #draft = null;
  /** What an agent handed over last, taken or not. */
  #handedOver = [];
  /** The blocks as they were lately, by revision. */
  #texts = new Map();
  /** What each open page sent last, and of which revision it was made. */
  #sent = new Map();
  #calls;

  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists blocks (place integer primary key, html text not null)");
    this.sql.exec("create table if not exists about (title text not null, revision integer not null)");
    this.#calls = createCalls(ctx.storage);
    // Earlier code notes them in a table of its own, also where this code has worked before it.
    if (this.sql.exec("select 1 from sqlite_schema where name = 'pages'").toArray().length)
      this.sql.exec("insert or replace into velmo_calls select * from pages; drop table pages");
    if (!this.#about()) this.sql.exec("insert into about values ('', 0)");
    const rows = this.sql.exec("select html from blocks order by place").toArray();
    this.#texts.set(
      this.#about().revision,
      rows.map(({ html }) => html),
    );
  }

  #about() {
    return this.sql.exec("select * from about").toArray()[0];
  }
  #blocks() {
    return this.#texts.get(this.#about().revision);
  }
  /** Brings in what somebody made of the blocks in `base`, and answers the blocks that they sent. */
  #write(title, base, blocks, page, number, there = this.#blocks()) {
    const stored = this.#blocks();
    // One copy of each text is enough: a picture is large.
    const known = new Map([...base, ...there].map((html) => [html, html]));
    const sent = blocks.map((html) => known.get(html) ?? html);
    const next = merge(base, sent, there);
    if (next.some((html) => html.length > MOST_BLOCK)) throw new Error("A paragraph or picture is too large. Make it smaller.");
    this.ctx.storage.transactionSync(() => {
      for (const [place, html] of next.entries())
        if (html !== stored[place]) this.sql.exec("insert or replace into blocks values (?, ?)", place, html);
      this.sql.exec("delete from blocks where place >= ?", next.length);
      if (page) this.#calls.note(page, number);
      // A chat may go on with a copy of the document: revisions that are named by their time don't meet in both.
      this.sql.exec("update about set title = ?, revision = max(revision + 1, ?)", title, Date.now());
    });
    this.#texts.set(this.#about().revision, next);
    if (this.#texts.size > MOST_TEXTS) this.#texts.delete(this.#texts.keys().next().value);
    return sent;
  }
  #isNow(blocks) {
    const there = this.#blocks();
    return there.length === blocks.length && there.every((html, place) => html === blocks[place]);
  }

  /** The whole document, as exports read it. */
  getDocument() {
    const { title, revision } = this.#about();
    return { title: title || undefined, revision, blocks: this.#blocks().map((html) => ({ html })) };
  }
  /** Gives the document this content. Each block is one HTML element as text. */
  setDocument({ title, blocks, revision }) {
    if (!Array.isArray(blocks)) throw new Error("setDocument needs blocks: a list of HTML elements as texts.");
    const texts = blocks.map((block) => String(block?.html ?? block));
    const base = this.#blocks().length ? this.#texts.get(Number(revision ?? -1)) : [];
    this.#draft = null;
    this.#handedOver = texts;
    if (!base)
      throw new Error(
        "Nothing was changed: others may have written in this document. Read it with getDocument, and call setDocument with the revision that it gives.",
      );
    this.#write(String(title ?? this.#about().title), base, texts);
    return this.#isNow(texts)
      ? `The document has ${texts.length} blocks now. This is revision ${this.#about().revision}.`
      : "The document has your changes, and what others wrote meanwhile. Read it again before you change more.";
  }
  /** Shows what is being written, before it counts; without blocks, nobody writes any more. */
  previewDraft({ blocks }) {
    const texts = blocks.map(String);
    if (!texts.length) this.#draft = null;
    // It comes late, or says nothing new yet.
    const isIn = (there) => texts.every((html, place) => there[place]?.startsWith(html));
    if (isIn(this.#handedOver) || isIn(this.#blocks())) return;
    this.#draft = { blocks: texts, number: (this.#draft?.number ?? 0) + 1, time: Date.now() };
  }

  /** What the page doesn't know yet, or null. */
  look(revision, draftNumber) {
    if (this.#draft && Date.now() - this.#draft.time > DRAFT_MS) this.#draft = null;
    if (this.#draft) return this.#draft.number === draftNumber ? null : { draft: this.#draft.blocks, number: this.#draft.number };
    const about = this.#about();
    return about.revision === revision && !draftNumber ? null : { revision: about.revision, blocks: this.#blocks() };
  }
  /**
   * Keeps what the person made of a revision. The answer has the blocks as they are now, unless they are as sent. When the revision
   * is too old to say what the person did, `isKept` is false, and `arrived` names the page's last call that was kept.
   *
   * `read` is that revision as a browser writes it, where that differs, with the places of blocks that are the same: an agent leaves
   * out ends of a table's parts. What the person did is told from this, else everybody would have put them there. In `blocks`, too,
   * those of `read` are named by their places: pictures are large.
   */
  save({ revision, title, blocks, page, number, read }) {
    const last = this.#calls.last(page);
    // It was held up on its way, and the page has sent more since.
    if (last > number) return null;
    const sent = this.#sent.get(page);
    // The page has not heard of its last words yet: these are in the new ones, too.
    const given = this.#texts.get(revision);
    // Sent once more, it may be here already.
    if (!given) return { isKept: last === number, revision: this.#about().revision, blocks: this.#blocks(), arrived: last };
    const known = read ? read.map((part) => given[part] ?? part) : given;
    const written = blocks.map((part) => known[part] ?? part);
    const base = sent?.revision === revision ? sent.blocks : known;
    const there = revision === this.#about().revision ? known : this.#blocks();
    this.#sent.set(page, { revision, blocks: this.#write(String(title), base, written, page, number, there) });
    const now = { isKept: true, revision: this.#about().revision };
    return this.#isNow(written) ? now : { ...now, blocks: this.#blocks() };
  }
}
