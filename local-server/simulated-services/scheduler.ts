/*
 * Starts chats at set times, and lets agents manage the tasks behind them through abilities and
 * people through a page. Both sides work on the rows of `recurring_tasks`, where `next` says when
 * a task is due. After `start`, a timer looks for due rows, and `run` moves `next` on, starts the
 * chat and then notes `last`. The same timer announces the current time as an event, for
 * subscriptions that have hours of their own. Open pages learn of changes through listeners kept
 * by account.
 */
import { randomUUID } from "node:crypto";
import type { RpcStub } from "capnweb";
import { formatList } from "../../app/common/format-list.ts";
import type { GatekeeperApp, GatekeeperFrame } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PageTarget } from "../page-target.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import { framePage } from "./frame-page.ts";
import PAGE from "./scheduler.html?raw";
import {
  type Ability,
  type Caller,
  type Happening,
  type Input,
  type OutsideEvent,
  type OutsideService,
  text,
} from "./service.ts";

/**
 * `days` is a JSON array of weekday numbers, `paused` is 0 or 1, and `next` and `last` are in
 * milliseconds since 1970. `last` stays null until the task's first chat has started.
 */
type Row = {
  id: string;
  account_id: string;
  workspace_id: string;
  model_id: string;
  title: string;
  prompt: string;
  days: string;
  time: string;
  paused: number;
  next: number;
  last: number | null;
};
/**
 * Carries no data: a page that is called must fetch the list again to see what changed.
 */
type Change = () => void;
type Collaborators = {
  store: Store;
  happened: (event: Happening) => void;
  /** Starts a chat with the message and lets the model answer it. */
  startChat: (caller: Pick<Caller, "accountId" | "workspaceId">, message: string, modelId: string) => Promise<number>;
  /** Adds a chat with this title to the workspace, to say that a person's task was stopped. */
  tellEnd: (caller: Pick<Caller, "accountId" | "workspaceId">, title: string, task: string) => void;
};

/**
 * Used as the app's id, as the `vendor_id` that `isAdded` looks for among the connections, and as
 * the sender of the time event, so these agree.
 */
const ID = "scheduler";
/**
 * A name's position is the number that `Date.getDay()` gives, with Sunday as 0. Rows store these
 * numbers, so another order would move existing tasks to other weekdays.
 */
const DAYS = ["sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"];
/**
 * In milliseconds. A task can begin about this much later than its time.
 */
const LOOK_EVERY = 15_000;
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" fill="none" stroke="#6c4bc4" stroke-width="1.5" stroke-linecap="round"><circle cx="8" cy="8" r="5.5"/><path d="M8 5v3l2 1.5"/></svg>`;
const APP: GatekeeperApp = {
  id: ID,
  title: "Scheduled Tasks",
  icon: { url: `data:image/svg+xml,${encodeURIComponent(ICON)}` },
};

/** The next time after `from` at "HH:MM" local time, on one of the given weekdays. An empty list means every day. */
export function nextRun(days: readonly number[], time: string, from: number): number {
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  const day = new Date(from);
  // Eight days are tried, not seven. On a Wednesday at 10:00, a task for Wednesdays at 09:00 fails
  // today because the time has passed, and the next match is `ahead` = 7.
  for (let ahead = 0; ahead <= 7; ahead++) {
    // Built from calendar parts instead of adding 24 hours, so the time on the clock stays the
    // same when daylight saving time begins or ends. A day past the month's end rolls into the
    // next month.
    const at = new Date(day.getFullYear(), day.getMonth(), day.getDate() + ahead, hour, minute);
    // The time must be later than `from`, not equal to it: a task that runs exactly at its time
    // gets its next date, not the same one again.
    if (at.getTime() > from && (!days.length || days.includes(at.getDay()))) return at.getTime();
  }
  // Reached only if daylight saving time skips that hour.
  return from + 24 * 60 * 60_000;
}

/** Scheduled tasks that start chats. Runs missed while the server was off are caught up once. */
export function createScheduler({ store, startChat, tellEnd, happened }: Collaborators) {
  store.define(`create table if not exists recurring_tasks (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    workspace_id text not null references workspaces(id) on delete cascade,
    model_id text not null,
    title text not null,
    prompt text not null,
    days text not null,
    time text not null,
    paused integer not null default 0,
    next integer not null,
    last integer
  )`);
  // Migration: in older versions, tasks belonged to the connection and were deleted with it.
  if (store.get("select 1 from sqlite_master where name = 'scheduled_tasks'")) {
    // The columns are named because the copy must not depend on their order in the two tables.
    // Dropping the old table afterwards makes the condition above false at the next start, so the
    // rows are copied only once.
    const columns = "id, account_id, workspace_id, model_id, title, prompt, days, time, paused, next, last";
    store.together(() => {
      store.run(`insert into recurring_tasks (${columns}) select ${columns} from scheduled_tasks`);
      store.define("drop table scheduled_tasks");
    });
  }
  // The topic is the account's id, so a change is told only to pages of the person who owns the
  // task.
  const audiences = new ListenersByTopic<RpcStub<Change>>();
  const changed = (accountId: string) => audiences.of(accountId).tell((listener) => releaseCall(listener()));
  const rowsOf = (accountId: string) =>
    store.all<Row>("select * from recurring_tasks where account_id = ? order by paused, next", accountId);
  const rowsHere = (accountId: string, { workspaceId }: Caller) =>
    rowsOf(accountId).filter((row) => row.workspace_id === workspaceId);
  const daysOf = (row: Row): number[] => JSON.parse(row.days);
  const describe = (row: Row) => ({
    id: row.id,
    title: row.title,
    prompt: row.prompt,
    when: whenInWords(daysOf(row), row.time),
    workspaceId: row.workspace_id,
    paused: row.paused === 1,
    next: new Date(row.next),
    ...(row.last && { last: new Date(row.last) }),
  });

  // Looks only among the account's own rows. Another person's task therefore gives the same error
  // as one that doesn't exist.
  function own(accountId: string, id: unknown): Row {
    const row = rowsOf(accountId).find((item) => item.id === id);
    if (!row) throw new PublicError("This task doesn’t exist any more.");
    return row;
  }
  async function run(row: Row) {
    const now = Date.now();
    // Counted from now, not from the old `next`, which is why missed runs are caught up only once.
    // If a daily task for 09:00 was missed on three days and the server starts at 10:00, it runs
    // once and is next due tomorrow at 09:00.
    const next = nextRun(daysOf(row), row.time, now);
    // Must be written before the wait for the chat: otherwise the timer could find the row still
    // due and start a second chat. If the chat is then refused, this run isn't tried again.
    store.run("update recurring_tasks set next = ? where id = ?", next, row.id);
    changed(row.account_id);
    await startChat({ accountId: row.account_id, workspaceId: row.workspace_id }, row.prompt, row.model_id);
    // Set `last` only after the chat has started: a rejected task didn't run.
    store.run("update recurring_tasks set last = ? where id = ?", now, row.id);
    changed(row.account_id);
  }
  function remove(accountId: string, id: unknown) {
    // `own` throws before anything is deleted if the task isn't the account's.
    store.run("delete from recurring_tasks where id = ?", own(accountId, id).id);
    changed(accountId);
  }

  const WHEN = {
    time: text("The hour as HH:MM, on this computer’s clock."),
    days: text("Days in English, parted by commas, such as “monday, thursday”. Leave it out for every day."),
  };
  const abilities: Record<string, Ability> = {
    listTasks: {
      description: "Names the person’s scheduled tasks in this workspace.",
      parameters: {},
      reads: true,
      // Only the caller's own tasks in this workspace. Other people's tasks and workspaces are private.
      run: ({ caller }) => rowsHere(caller.accountId, caller).map(describe),
    },
    schedule: {
      description:
        "Has an agent do recurring work. Each time, a new chat of this workspace begins with the prompt, and its agent knows nothing else of this conversation.",
      parameters: {
        title: text("Two to five words."),
        prompt: text("The whole wish, with everything that the agent needs to know."),
        ...WHEN,
      },
      required: ["title", "prompt", "time"],
      kind: "Schedule a task",
      // Uses `checked` just as `run` does, so the person approves the title, prompt and days in
      // the form in which they are stored, and wrong input already fails here.
      changes(input) {
        const { title, prompt, days, time } = checked(input);
        return { title: `Schedule “${title}”`, description: `${whenInWords(days, time)}:\n\n${prompt}` };
      },
      // The task belongs to the person who approves it: its agent works in this person's name and at their cost.
      run({ caller, approvedBy }, input) {
        const { title, prompt, days, time } = checked(input);
        // The approver needs the connection, not only the caller: the timer skips tasks whose
        // owner lacks it.
        if (!isAdded(approvedBy))
          throw new PublicError("The task will be yours, because you approve it. Add Scheduled Tasks under Connectors first.");
        // `paused` and `last` are left to the table, so a new task is active and has no last run.
        // The chats will use the model that made this call.
        store.insert("recurring_tasks", {
          id: randomUUID(),
          account_id: approvedBy,
          workspace_id: caller.workspaceId,
          model_id: caller.author.id,
          title,
          prompt,
          days: JSON.stringify(days),
          time,
          next: nextRun(days, time, Date.now()),
        });
        changed(approvedBy);
        return `It is scheduled: ${whenInWords(days, time)}. It runs while Velmo is open, or as soon as it is opened again.`;
      },
    },
    removeTask: {
      description: "Ends a scheduled task.",
      parameters: { id: text("As `listTasks` gives it.") },
      required: ["id"],
      kind: "End a scheduled task",
      changes({ id }) {
        const row = store.get<Row>("select * from recurring_tasks where id = ?", String(id));
        return row
          ? { title: `End the scheduled task “${row.title}”`, description: whenInWords(daysOf(row), row.time) }
          : { title: "End a scheduled task" };
      },
      run({ caller, approvedBy }, { id }) {
        if (!rowsHere(caller.accountId, caller).some((row) => row.id === id))
          throw new PublicError("This task doesn’t exist any more.");
        // The caller's ownership was checked above, but another person may have approved the call.
        // Both must be the same, as only the owner can end a task.
        if (approvedBy !== caller.accountId) throw new PublicError("Only the person whose task it is can end it.");
        remove(caller.accountId, id);
        return "It won’t run again.";
      },
    },
  };

  const events: Record<string, OutsideEvent> = {
    time: {
      description: "It is that hour. The method gets { time }, a date.",
      parameters: WHEN,
      required: ["time"],
      title(input) {
        const { days, time } = whenOf(input);
        return whenInWords(days, time);
      },
    },
  };
  function tellTime() {
    const now = Date.now();
    // Each subscription brings its own input and the time it was last considered. With “09:00” for
    // every day, `last` at 08:59:50 and now 09:00:05, the next run after `last` is 09:00:00, which
    // has been reached, so the event concerns it. The URL plays no part.
    const concerns = (_url: string, { input, last }: { input: Input; last: number }) => {
      const { days, time } = whenOf(input);
      return nextRun(days, time, last) <= now;
    };
    happened({ vendorId: ID, event: "time", concerns, data: { time: new Date(now) } });
  }

  /** The methods of the page of scheduled tasks. */
  class SchedulerUi extends PageTarget {
    #session: Session;
    constructor(session: Session) {
      super();
      this.#session = session;
    }
    /**
     * Each method of the page gets the account through here, so the session and the connection are
     * checked at every call. A page that stays open after either has ended can do nothing more.
     */
    get #person() {
      if (this.#session.signal.aborted) throw new PublicError("Invalid session token");
      if (!isAdded(this.#session.accountId))
        throw new PublicError("Scheduled Tasks are disconnected. Add them under Connectors.");
      return this.#session.accountId;
    }
    list() {
      return rowsOf(this.#person).map(describe);
    }
    /** Calls the listener after every change. */
    follow(listener: RpcStub<Change>) {
      return audiences.of(this.#person).add(listener, this.#session.signal, () => {});
    }
    setPaused(id: string, paused: boolean) {
      const row = own(this.#person, id);
      // Also counted anew when a task resumes, so times that passed during the pause aren't caught
      // up. A daily task for 09:00 that resumes on Thursday at 10:00 is next due on Friday.
      const next = nextRun(daysOf(row), row.time, Date.now());
      store.run("update recurring_tasks set paused = ?, next = ? where id = ?", paused ? 1 : 0, next, row.id);
      changed(row.account_id);
    }
    remove(id: string) {
      // Calls the function of `createScheduler`, not this method, which would need `this`.
      remove(this.#person, id);
    }
    async runNow(id: string) {
      // Works for a paused task too, which stays paused. The regular run isn't lost: after a run
      // by hand at 08:00, a daily task for 09:00 is still due at 09:00 today.
      await run(own(this.#person, id));
    }
  }

  const isAdded = (accountId: string) =>
    store.get("select id from connections where account_id = ? and vendor_id = ?", accountId, ID) !== undefined;
  let timer: NodeJS.Timeout | undefined;
  return {
    service: { abilities: () => abilities, events: () => events } satisfies OutsideService,
    apps: (accountId: string): GatekeeperApp[] => (isAdded(accountId) ? [APP] : []),
    /** The page of scheduled tasks. Null if the person hasn't added the service. */
    app(session: Session, appId: unknown): GatekeeperFrame | null {
      // The connection is checked here as well as in `#person`, so that without it no page is
      // built at all.
      if (appId !== ID || !isAdded(session.accountId)) return null;
      return { ui: new SchedulerUi(session), iframeHtml: framePage(PAGE) };
    },
    start() {
      const look = () => {
        tellTime();
        for (const row of store.all<Row>("select * from recurring_tasks where paused = 0 and next <= ?", Date.now())) {
          // While the scheduler is disconnected, tasks are skipped and not caught up later.
          if (!isAdded(row.account_id)) {
            const next = nextRun(daysOf(row), row.time, Date.now());
            store.run("update recurring_tasks set next = ? where id = ?", next, row.id);
            continue;
          }
          // Not awaited, so a chat that is slow to start doesn't hold up the other tasks. The
          // `catch` keeps one failure from becoming an unhandled rejection.
          run(row).catch((error) => console.error("a scheduled task did not begin:", error));
        }
      };
      // The first look comes at once, so overdue tasks don't wait for the first interval.
      look();
      // With `unref`, this timer alone doesn't keep the process running.
      timer = setInterval(look, LOOK_EVERY).unref();
    },
    stop: () => clearInterval(timer),
    /** Pauses tasks of people who may no longer build in the task's workspace, and tells the workspace. */
    review(mayBuild: Workspaces["invitesToBuild"]) {
      // Reads only active tasks, so a task that is already paused isn't reported to the workspace
      // a second time.
      for (const row of store.all<Row>("select * from recurring_tasks where paused = 0")) {
        if (mayBuild(row.account_id, row.workspace_id)) continue;
        store.run("update recurring_tasks set paused = 1 where id = ?", row.id);
        changed(row.account_id);
        const caller = { accountId: row.account_id, workspaceId: row.workspace_id };
        tellEnd(caller, row.title, `${whenInWords(daysOf(row), row.time)}: ${row.prompt}`);
      }
    },
  };
}

/**
 * Trims before cutting, so spaces around a title don't use up its 100 characters, and a title or
 * prompt of spaces alone counts as missing.
 */
function checked(input: Record<string, unknown>) {
  const title = String(input.title ?? "")
    .trim()
    .slice(0, 100);
  const prompt = String(input.prompt ?? "")
    .trim()
    .slice(0, 20_000);
  if (!title || !prompt) throw new PublicError("A scheduled task needs a title and a prompt.");
  return { title, prompt, ...whenOf(input) };
}

function whenOf(input: Input) {
  // Without a match, the empty array leaves both parts undefined. “9:05” passes, “9:5” fails
  // because minutes need two digits, and “24:00” fails because the last hour is 23.
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(String(input.time ?? "").trim()) ?? [];
  if (!hour || !minute || Number(hour) > 23 || Number(minute) > 59)
    throw new PublicError("Give the time as HH:MM, such as 09:00.");
  const names = String(input.days ?? "")
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean);
  // An unknown word gives -1 and is refused below, so “monday and thursday” fails because of
  // “and”. Missing or blank input gives an empty list, which means every day.
  const days = names.map((name) => DAYS.indexOf(name));
  if (days.includes(-1)) throw new PublicError("Write the days in English, such as “monday, thursday”.");
  // “Thursday, monday, thursday” becomes [1, 4], and “9:05” becomes “09:05”. The default sort
  // compares as text, which is right here because each number has one digit.
  return { time: `${hour.padStart(2, "0")}:${minute}`, days: [...new Set(days)].sort() };
}

/**
 * Expects what `whenOf` returns: numbers from 0 to 6. An empty list with “07:30” gives “Every day
 * at 07:30”.
 */
function whenInWords(days: readonly number[], time: string): string {
  const names = days.map((day) => DAYS[day]![0]!.toUpperCase() + DAYS[day]!.slice(1));
  return `${names.length ? `Every ${formatList(names)}` : "Every day"} at ${time}`;
}
