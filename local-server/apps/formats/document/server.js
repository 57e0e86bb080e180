import { DurableObject } from "cloudflare:workers";
import { createCalls } from "../shared/calls.js";
import { merge } from "../shared/merge.js";

const DRAFT_MS = 20_000;
const MOST_BLOCK = 1_800_000;
const MOST_TEXTS = 1_000;

/**
 * A document: a title and an ordered list of HTML blocks. Writers name the revision that they started from, and changes by other people
 * since then are merged.
 */
export class Brimlo extends DurableObject {
  #draft = null;
  /** The last text that an agent submitted, whether it was accepted or not. */
  #handedOver = [];
  /** The blocks of recent revisions, for merging. */
  #texts = new Map();
  /** The blocks that each open page sent last, with their base revision. */
  #sent = new Map();
  #calls;

  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists blocks (place integer primary key, html text not null)");
    this.sql.exec("create table if not exists about (title text not null, revision integer not null)");
    this.#calls = createCalls(ctx.storage);
    // Migration: older code stored the calls in a table `pages`. Checked at every start, because an older version may have run in between.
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
  /** Merges a change of the blocks in `base`. Returns the blocks that were sent. */
  #write(title, base, blocks, page, number, there = this.#blocks()) {
    const stored = this.#blocks();
    // Reuse equal strings to save memory, because blocks with images are large.
    const known = new Map([...base, ...there].map((html) => [html, html]));
    const sent = blocks.map((html) => known.get(html) ?? html);
    const next = merge(base, sent, there);
    if (next.some((html) => html.length > MOST_BLOCK)) throw new Error("A paragraph or picture is too large. Make it smaller.");
    this.ctx.storage.transactionSync(() => {
      for (const [place, html] of next.entries())
        if (html !== stored[place]) this.sql.exec("insert or replace into blocks values (?, ?)", place, html);
      this.sql.exec("delete from blocks where place >= ?", next.length);
      if (page) this.#calls.note(page, number);
      // Revisions are timestamps, so that they stay unique if a chat continues with a copy of the document.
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

  /** The whole document, for exports and agents. */
  getDocument() {
    const { title, revision } = this.#about();
    return { title: title || undefined, revision, blocks: this.#blocks().map((html) => ({ html })) };
  }
  /** Replaces the document's content. Each block is an HTML element as a string. */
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
  /** Shows an agent's text while it is being written. An empty list ends the preview. */
  previewDraft({ blocks }) {
    const texts = blocks.map(String);
    if (!texts.length) this.#draft = null;
    // Ignore a late preview: its text is already in the document.
    const isIn = (there) => texts.every((html, place) => there[place]?.startsWith(html));
    if (isIn(this.#handedOver) || isIn(this.#blocks())) return;
    this.#draft = { blocks: texts, number: (this.#draft?.number ?? 0) + 1, time: Date.now() };
  }

  /** The changes since a revision, or null. */
  look(revision, draftNumber) {
    if (this.#draft && Date.now() - this.#draft.time > DRAFT_MS) this.#draft = null;
    if (this.#draft) return this.#draft.number === draftNumber ? null : { draft: this.#draft.blocks, number: this.#draft.number };
    const about = this.#about();
    return about.revision === revision && !draftNumber ? null : { revision: about.revision, blocks: this.#blocks() };
  }
  /**
   * Stores a page's changes to a revision. The response contains the current blocks, unless they are as sent. If the revision is too old
   * for merging, `isKept` is false, and `arrived` is the number of the page's last stored call.
   *
   * `read` is the revision's blocks as the browser serialized them, where that differs: browsers complete missing tags, for example in
   * tables written by agents. The person's changes are computed from `read`. Otherwise these completions would count as changes by
   * everyone. Unchanged blocks in `read` and `blocks` are sent as indexes, because blocks with images are large.
   */
  save({ revision, title, blocks, page, number, read }) {
    const last = this.#calls.last(page);
    // A delayed call: the page has sent newer ones since.
    if (last > number) return null;
    // The page hasn't received the document yet, so all its text is new. Store it now: the page may already be closed, and can't retry.
    const isNew = revision < 0 && !last;
    const sent = this.#sent.get(page);
    // If the page hasn't received the response to its last call, its new blocks include that call's changes (see `base`).
    const given = isNew ? [] : this.#texts.get(revision);
    // A repeated call may already be stored.
    if (!given) return { isKept: last === number, revision: this.#about().revision, blocks: this.#blocks(), arrived: last };
    const known = read ? read.map((part) => given[part] ?? part) : given;
    const written = blocks.map((part) => known[part] ?? part);
    const base = sent?.revision === revision ? sent.blocks : known;
    const there = revision === this.#about().revision ? known : this.#blocks();
    const name = String((isNew && this.#about().title) || title);
    this.#sent.set(page, { revision, blocks: this.#write(name, base, written, page, number, there) });
    const now = { isKept: true, revision: this.#about().revision };
    return this.#isNow(written) ? now : { ...now, blocks: this.#blocks() };
  }
}
