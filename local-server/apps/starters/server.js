import { DurableObject } from "cloudflare:workers";
import { fields } from "./about.js";
import { createCalls } from "./calls.js";

/** A list of entries. Their fields are defined in about.js. */
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec(
      "create table if not exists entries (id integer primary key autoincrement, ticked integer not null default 0, held text not null)",
    );
    this.calls = createCalls(ctx.storage);
  }

  list() {
    const rows = this.sql.exec("select * from entries order by ticked, id desc").toArray();
    return rows.map(({ id, ticked, held }) => ({ id, ticked: ticked === 1, ...JSON.parse(held) }));
  }
  /** Adds an entry. An entry with a key is added only once, even if it has been removed since. */
  add(values) {
    const key = String(values?.key ?? "");
    if (key && this.calls.last(key)) return this.list();
    const held = {};
    for (const { name, label, type, optional } of fields) {
      const text = String(values?.[name] ?? "").trim();
      if (!text && !optional) throw new Error(`Fill in “${label}” first.`);
      if (type === "number" && text && !Number.isFinite(Number(text))) throw new Error(`“${label}” must be a number.`);
      held[name] = type === "number" && text ? Number(text) : text.slice(0, 500);
    }
    this.sql.exec("insert into entries (held) values (?)", JSON.stringify(held));
    if (key) this.calls.note(key, 1);
    return this.list();
  }
  tick(id, ticked) {
    this.sql.exec("update entries set ticked = ? where id = ?", ticked ? 1 : 0, id);
    return this.list();
  }
  remove(id) {
    this.sql.exec("delete from entries where id = ?", id);
    return this.list();
  }
  /** Restores a removed entry at its old position. */
  restore({ id, ticked, ...held }) {
    this.sql.exec("insert or ignore into entries values (?, ?, ?)", id, ticked ? 1 : 0, JSON.stringify(held));
    return this.list();
  }
}
