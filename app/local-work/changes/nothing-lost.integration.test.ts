/*
 * Plays random histories of two tasks and a person in one folder, and fails if a text that the
 * person should still have is in neither the folder nor the trash. `live` draws its steps from a
 * seeded generator, collects in `persons` what must survive, and forgets both tasks before it
 * searches. A running number makes the written texts unique, so they are found by content wherever
 * a rename, an undo or a restore has put them.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { base, dir, everything, put, restart, text, tool, tracker, trash } from "./fixture.ts";

/** Returns a random number generator. The same seed gives the same history. */
function chanceFrom(seed: number) {
  // For seeds up to a million the product stays below 2^53, so it is exact; the first XOR then
  // cuts it to 32 bits.
  let state = seed * 2654435761;
  return (below: number) => {
    // `Math.imul` multiplies within 32 bits and `>>> 0` makes the result unsigned, so the
    // remainder below can't be negative.
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9) >>> 0;
    return ((state ^ (state >>> 13)) >>> 0) % below;
  };
}

const NAMES = ["a.txt", "b.txt", "photo.png", ".env", "lib/c.txt", "lib/d.png"];

/**
 * Simulates tasks and the person in one folder. At the end, everything that the person wrote and didn't replace themselves must be in the
 * folder or in the trash.
 */
async function live(seed: number) {
  const chance = chanceFrom(seed);
  const history: string[] = [];
  const persons = new Set<string>();
  let written = 0;
  /** Writes a unique text. Images contain binary data, so they aren't stored as text. */
  const write = (who: string, path: string) => {
    const content = `${who} ${++written} ${path};`;
    put(path, path.endsWith(".png") ? Buffer.from(`${content}\0`) : content);
    return content;
  };
  const files = () => Object.keys(everything()).filter((path) => everything()[path] !== "folder");
  // Takes out the zero byte that `write` puts behind an image's text, so that the result equals
  // the entry in `persons`.
  const contentAt = (path: string) => text(path).replace("\0", "");
  const pick = <T>(list: readonly T[]) => list[chance(list.length)]!;
  // The old text has to be read before the new one replaces it. If it was a task's, it isn't in
  // the set and the delete changes nothing.
  const ownWrite = (path: string) => {
    // The person may lose what they replace themselves.
    if (existsSync(join(dir, path))) persons.delete(contentAt(path));
    persons.add(write("mine", path));
  };
  for (const path of NAMES) ownWrite(path);

  const TASKS = ["ses_1", "ses_2"];
  const task = async () => {
    const who = pick(TASKS);
    await tracker.begin(who, dir);
    await tracker.keepFirst(who, { command: "./work.sh" });
    await tool(
      async () => {
        for (let step = 0; step < 3; step++) {
          // An empty folder falls back to the fixed names, since a remainder by zero would pick
          // nothing.
          const path = pick(files().length ? files() : NAMES);
          const action = chance(4);
          // If the path is gone, a delete or rename turns into a write. A rename keeps the last
          // three letters, so `photo.png` may become `moved 9.png` and still counts as an image.
          if (action === 0 && existsSync(join(dir, path))) rmSync(join(dir, path));
          else if (action === 1 && existsSync(join(dir, path)))
            renameSync(join(dir, path), join(dir, `moved ${++written}.${path.slice(-3)}`));
          else write("task", action === 2 ? pick(NAMES) : path);
        }
        // In about one of three runs, the person also saves a file while the command is still at
        // work.
        if (chance(3) > 0) return;
        // A version that is never scanned between two saves can't be restored.
        await tracker.refresh(who);
        ownWrite(pick(NAMES));
        await tracker.refresh(who);
      },
      { task: who, command: "./work.sh" },
    );
    await tracker.finish(who);
  };
  const saveAsPerson = async () => ownWrite(pick(NAMES));
  const one = async (who: string) => {
    const { changes } = await tracker.list(who, dir);
    // With no change listed this is null, the same value that the steps for all changes pass.
    return changes.length ? [pick(changes).path] : null;
  };
  const steps: Record<string, (who: string) => Promise<unknown>> = {
    task,
    save: saveAsPerson,
    "undo all": (who) => tracker.reject(who, dir, null),
    "undo one": async (who) => tracker.reject(who, dir, await one(who)),
    "undo one, even saved": async (who) => tracker.reject(who, dir, await one(who), true),
    "accept all": (who) => tracker.accept(who, dir, null),
    "accept one": async (who) => tracker.accept(who, dir, await one(who)),
    "take back": (who) => tracker.takeBack(who, dir),
    "bring back": (who) => tracker.restore(who, dir),
    restart: async () => restart(),
  };
  const names = Object.keys(steps);
  for (let step = 0; step < 14; step++) {
    // Steps 0, 3, 6, 9 and 12 are tasks in any case, so the decisions between them have something
    // to decide on.
    const name = step % 3 === 0 ? "task" : pick(names);
    const who = pick(TASKS);
    history.push(`${who} ${name}`);
    await steps[name]!(who);
  }
  restart();
  // Once the tasks are forgotten, the folder and the trash are the places where a text may still
  // be, so the search comes after this.
  for (const who of TASKS) await tracker.forget(who);
  const trashed = readdirSync(trash, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const left = [
    ...trashed.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8")),
    ...Object.values(everything()),
  ];
  // Looks within the contents instead of comparing them whole, because an image has a zero byte
  // behind its text.
  const lost = [...persons].filter((content) => !left.some((one) => one.includes(content)));
  return { lost, history };
}

/** Each of these histories once lost something. `VELMO_HISTORIES=200` runs 200 random ones instead. */
const SEEDS = [48752, 4, 5, 8, 13, 17, 21, 53, 922];
const others = Number(process.env.VELMO_HISTORIES ?? 0);
test.each(others ? Array.from({ length: others }, () => Math.floor(Math.random() * 1e6)) : SEEDS)(
  "no order of decisions loses anything of the person's: history %i",
  async (seed) => {
    const { lost, history } = await live(seed);
    // The steps show up only when something is lost. `base` equals itself and is there to name the
    // folder in a failure's output.
    expect({ lost, history: lost.length ? history : [], base }).toEqual({ lost: [], history: [], base });
  },
);
