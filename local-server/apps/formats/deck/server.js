import { DurableObject } from "cloudflare:workers";
import { createRecords } from "../shared/records.js";

/** A deck of slides. Its records are "theme", "slide/ID" and "block/SLIDE/ID". `place` sorts the slides, and the blocks of a slide. */
export class Brimlo extends DurableObject {
  #records;

  constructor(ctx, env) {
    super(ctx, env);
    this.#records = createRecords(ctx.storage, { "slide/1": { place: 1 } });
  }

  /** The changes since a revision, or null. */
  look(revision) {
    return this.#records.since(revision);
  }
  /** Stores a page's changes. Returns the same as `look`. */
  save(sent) {
    return this.#records.save(sent);
  }
  /** Like `save`, for older pages that don't number their calls. */
  change(records, revision, before) {
    return this.#records.save({ revision, changes: [{ number: 1, records, before }] });
  }

  #inOrder(start) {
    return Object.entries(this.#records.all(start))
      .map(([name, { place, ...record }]) => ({ id: name.slice(start.length), place, record }))
      .sort((one, other) => one.place - other.place);
  }
  /** The whole deck, for exports and agents. */
  getDeck() {
    const slides = this.#inOrder("slide/").map(({ id, record }) => ({
      id,
      ...record,
      blocks: this.#inOrder(`block/${id}/`).map(({ record }) => record),
    }));
    return { revision: this.#records.latest(), theme: this.#records.all("theme").theme, slides };
  }
  /**
   * Writes slides. A slide with an `id` replaces the existing one, others are added at the end. Throws if other people have changed a slide
   * after `revision`.
   */
  writeSlides({ theme, slides = [], revision = 0 }) {
    if (
      !Array.isArray(slides) ||
      slides.some(({ blocks }) => !Array.isArray(blocks) || blocks.some((block) => typeof block?.type !== "string"))
    )
      throw new Error("writeSlides needs slides, each with a list of blocks that have a type.");
    const there = this.#inOrder("slide/");
    const isUntouched = there.length === 1 && !Object.keys(this.#records.all("block/")).length;
    const changed = theme ? { theme } : {};
    // Replace the empty slide of a new deck.
    if (isUntouched && slides.length) changed[`slide/${there[0].id}`] = null;
    let last = there.at(-1)?.place ?? 0;
    for (const { id, blocks, ...slide } of slides) {
      const known = there.find((one) => one.id === id);
      if (id && !known) throw new Error(`There is no slide “${id}”. Leave the id out for a new one.`);
      if (known && [`slide/${id}`, `block/${id}/`].some((start) => this.#records.isChanged(start, revision)))
        throw new Error("Others changed that slide meanwhile. Read it again with getDeck, and give its revision along.");
      const name = known?.id ?? crypto.randomUUID();
      changed[`slide/${name}`] = { ...slide, place: known?.place ?? ++last };
      for (const old of Object.keys(this.#records.all(`block/${name}/`))) changed[old] = null;
      for (const [at, block] of blocks.entries()) changed[`block/${name}/${crypto.randomUUID()}`] = { ...block, place: at + 1 };
    }
    this.#records.change(changed);
    return `The deck has ${this.#inOrder("slide/").length} slides now.`;
  }
  removeSlide(id) {
    if (!this.#records.all(`slide/${id}`)[`slide/${id}`]) throw new Error(`There is no slide “${id}”.`);
    const blocks = Object.keys(this.#records.all(`block/${id}/`));
    this.#records.change(Object.fromEntries([`slide/${id}`, ...blocks].map((name) => [name, null])));
    return "The slide is gone.";
  }
}
