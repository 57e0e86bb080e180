/*
 * Keeps the tasks of a simulated tracker in one table of the store and offers them through
 * abilities that list, add and finish tasks. Each call brings a place, and its connection ID and
 * URL together select the rows, so two accounts that open the same project have separate lists.
 * The projects are a fixed list in code, used for choices and titles. The table stores just a
 * project's path, so a new project needs no row of its own.
 */
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import { type Ability, type OutsideService, partsOf, text } from "./service.ts";

const PROJECTS = [
  { path: "harbour/projects/website", title: "Website" },
  { path: "harbour/projects/new-shop", title: "New shop" },
];
const HOST = "https://tracker.example";
const projectOf = (url: string) => partsOf(url).slice(0, 3).join("/");

/** A simulated task tracker. Each project has a list of tasks. */
export function createTracker(store: Store): OutsideService {
  store.define(`create table if not exists tracker_tasks (
    id integer primary key,
    connection_id text not null references connections(id) on delete cascade,
    project text not null,
    title text not null,
    done integer not null default 0
  )`);
  const abilities: Record<string, Ability> = {
    listTasks: {
      reads: true,
      description: "Names the project’s tasks and whether they are done.",
      parameters: {},
      run({ connectionId, url }) {
        const rows = store.all<{ id: number; title: string; done: number }>(
          "select id, title, done from tracker_tasks where connection_id = ? and project = ? order by id",
          connectionId,
          projectOf(url),
        );
        // The table stores 0 or 1, and callers get a boolean.
        return rows.map(({ done, ...task }) => ({ ...task, done: done === 1 }));
      },
    },
    addTask: {
      description: "Adds a task.",
      parameters: { title: text("What is to be done.") },
      required: ["title"],
      kind: "Add a task",
      changes: ({ title }) => ({ title: `Add the task “${String(title)}”` }),
      run({ connectionId, url }, { title }) {
        // Trims before it cuts, so leading spaces don't use up the 500 characters, and a title of
        // spaces alone is refused below.
        const name = String(title).trim().slice(0, 500);
        if (!name) throw new PublicError("A task needs a title.");
        store.run(
          "insert into tracker_tasks (connection_id, project, title) values (?, ?, ?)",
          connectionId,
          projectOf(url),
          name,
        );
        return "The task is on the list.";
      },
    },
    finishTask: {
      description: "Marks a task as done.",
      parameters: { id: { type: "number", description: "As `listTasks` gives it." } },
      required: ["id"],
      kind: "Mark a task as done",
      changes: ({ id }) => ({ title: `Mark task ${Number(id)} as done` }),
      run({ connectionId, url }, { id }) {
        // The ID alone isn't enough: a task of another account or project matches no row and
        // counts as missing. A task that is already done still matches, so finishing it twice
        // succeeds.
        const changed = store.run(
          "update tracker_tasks set done = 1 where connection_id = ? and project = ? and id = ?",
          connectionId,
          projectOf(url),
          Number(id),
        );
        if (!changed) throw new PublicError("There is no such task in this project.");
        return "The task is done.";
      },
    },
  };
  return {
    abilities: () => abilities,
    choices: () => PROJECTS.map(({ path, title }) => ({ url: `${HOST}/${path}`, title, note: path.split("/")[0] })),
    titleOf: (_connectionId, url) => PROJECTS.find(({ path }) => path === projectOf(url))?.title,
  };
}
