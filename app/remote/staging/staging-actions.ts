/** The staging buttons of the Preview: stage, deploy, undo deploy, stop staging. */
import type { BaseWindow } from "electron";
import type { DeployAction, LiveSiteAction, QuestionView, RemotePreviewState, Result } from "../../bridge/records.ts";
import { pluralize } from "../../common/pluralize.ts";
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import type { AuditLog } from "../audit-log.ts";
import type { HostStore } from "../hosts.ts";
import type { ServerRecord } from "../server-profile.ts";
import { deployView, inLine, takenMark } from "./deploy-view.ts";
import type { StagedChanges, Staging } from "./staging.ts";
import type { Staged } from "./staging-store.ts";
import { samePageAt, showsCopy } from "./staging-url.ts";

/**
 * Limit for the lines of the deploy prompt. The line that gives the total comes on top of it.
 */
const MAX_LISTED = 40;
/**
 * Used twice by `formatFileNames`: longer lists are grouped by folder, and at most this many names
 * or groups are written out.
 */
const MAX_STAYING = 10;

type Collaborators = {
  store: Pick<HostStore, "get">;
  staging: Staging;
  audit: Pick<AuditLog, "write">;
  askOneAtATime: (options: QuestionOptions) => Promise<QuestionAnswer>;
  /** The live pages shown in the Preview. */
  pages: {
    state: (window: BaseWindow) => RemotePreviewState | null;
    /**
     * `tunnel` is null for a page of the live site and holds the remote port when the copy is
     * shown. `url` may be empty if no address of the live site is known. `error` tells why the
     * copy isn't shown.
     */
    open: (host: ServerRecord, url: string, tunnel: RemotePreviewState["tunnel"], error?: string) => Result;
    showing: (hostId: string) => Pick<RemotePreviewState, "url" | "tunnel"> | null;
    filesChanged: (host: ServerRecord) => unknown;
    stagingChanged: (hostId: string) => void;
  };
};

/** Formats file names for a prompt. Long lists are grouped by folder, so that a page isn't hidden between cache files. */
function formatFileNames(paths: readonly string[]): string {
  // A `Map` keeps the order of insertion, so groups appear in the order of their first file.
  const folders = new Map<string, string[]>();
  for (const path of paths) {
    // The key is the path without its file name, cut to two levels: `data/cache/1/4.html` gives
    // `data/cache`. Short lists and files at the top level get an empty key, which means "not
    // grouped".
    const folder = paths.length > MAX_STAYING ? path.split("/").slice(0, -1).slice(0, 2).join("/") : "";
    const inside = folders.get(folder) ?? [];
    inside.push(path);
    folders.set(folder, inside);
  }
  // A folder with a single file shows the full path, which says more than "(1 file)". `files`
  // remembers how many files an entry stands for.
  const groups = [...folders].flatMap(([folder, inside]) =>
    folder && inside.length > 1
      ? [{ words: `${inLine(folder)} (${pluralize(inside.length, "file")})`, files: inside.length }]
      : inside.map((path) => ({ words: inLine(path), files: 1 })),
  );
  // Adds up files, not entries: if two groups of two files each don't fit, the text ends with "4
  // more".
  const more = groups.slice(MAX_STAYING).reduce((sum, { files }) => sum + files, 0);
  return [...groups.slice(0, MAX_STAYING).map(({ words }) => words), ...(more ? [`${more} more`] : [])].join(", ");
}

/** The agent knows how (see `howToBring`): copy the live version, then repeat the change. */
const whatStays = ({ left, kept }: Pick<StagedChanges, "left" | "kept">) =>
  [
    `Changed on the live site as well, so left as they are there: ${formatFileNames(left)}.`,
    kept.length && `Deleted in the copy, but kept on the live site, since those may need them: ${formatFileNames(kept)}.`,
    "To change them all the same, ask Velmo to make its changes there again.",
  ]
    .filter(Boolean)
    .join("\n");

/**
 * Both the button and the sentence in `undoPromptText` that quotes it use this constant, so the
 * two can't drift apart.
 */
const UNDO_ALL = "Undo all of it";
const MAY_NEED_IT = "What goes live may not work without what stays behind.";
const WAITS = "Visitors see the site as it was before. What you took back waits in the copy: have Velmo repair it, or remove it.";
const STILL_WORKING =
  "Velmo is still working on this site, so its changes may be half done. Cancel, and deploy when it has finished, or put live what is there now.";

/** Warnings about files that the web server may be unable to read after a deploy, or after its undo. */
const closedOf = ({ closed, lost }: Pick<StagedChanges, "closed" | "lost">): string[] => [
  ...(closed.length
    ? [
        `New, and closed to everybody but your account on the server, so the web server may be unable to read them: ${formatFileNames(closed)}.\nThat is right for files with passwords or keys. If the site needs them, have Velmo open them first.`,
      ]
    : []),
  ...(lost.length
    ? [
        `Deleted, and the web server may be unable to read them even after “Undo deploy”, since your account cannot open them to it again: ${formatFileNames(lost)}.`,
      ]
    : []),
];

/**
 * Text of the deploy prompt. Only the beginning is visible at first, so the files follow directly after a short mention of what isn't
 * deployed.
 */
export function deployPromptText(changes: StagedChanges, liveDir: string): string {
  const { files, deleted, left, kept, closed, lost, stats } = changes;
  // Returns the mark behind a file name, such as `(+3 −1)`. Without stats for a path there is no
  // mark. Permissions are tested first, since such an entry has no line counts to show.
  const whatIsDone = (path: string) => {
    const stat = stats[path];
    if (!stat) return "";
    if ("permissions" in stat) return `  (permissions ${stat.permissions})`;
    return `  ${"new" in stat ? "(new)" : `(+${stat.added} −${stat.removed})`}`;
  };
  // Deletions come first, so the cut at `MAX_LISTED` hits changed files before it hides a
  // deletion.
  const lines = [
    ...deleted.map((path) => `${inLine(path)}  (deleted)${takenMark(changes, path)}`),
    ...files.map((path) => `${inLine(path)}${whatIsDone(path)}${takenMark(changes, path)}`),
  ];
  const more = lines.length > MAX_LISTED ? [`… and more (${lines.length} files)`] : [];
  // May be 0. The conditions below then yield 0 instead of a text, and `filter(Boolean)` removes
  // it, so no stray "0" gets into the prompt.
  const stay = left.length + kept.length;
  return [
    [
      deleted.length && `${pluralize(deleted.length, "file")} will be deleted.`,
      stay && `${pluralize(stay, "change")} ${stay === 1 ? "stays" : "stay"} behind (see below).`,
      closed.length && `${pluralize(closed.length, "new file")} may not work on the live site (see below).`,
    ]
      .filter(Boolean)
      .join("\n"),
    [...lines.slice(0, MAX_LISTED), ...more].join("\n"),
    stay && `${MAY_NEED_IT}\n${whatStays({ left, kept })}`,
    ...closedOf({ closed, lost }),
    `All of this is in ${liveDir}. The live versions are saved on the server first, and “Undo deploy” puts them back.`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** Separates changes made only by the copy's own pages (`tried`), unless there are no others. */
export function splitChanges(listed: StagedChanges): { changes: StagedChanges; tried: string[] } {
  const written = new Set(listed.written);
  // Keeps the names that the copy's pages did not write.
  const meant = (names: readonly string[]) => names.filter((name) => !written.has(name));
  const [files, deleted, left] = [meant(listed.files), meant(listed.deleted), meant(listed.left)];
  // `left` isn't asked here, since those files don't go live anyway. If nothing but the pages' own
  // changes could be deployed, they stay in `changes` and `tried` is empty. So `changes` has no
  // files and deletions only if `listed` has none either; `deploy` relies on that for "Nothing to
  // deploy".
  if (!files.length && !deleted.length) return { changes: { ...listed, left }, tried: [] };
  // These lists feed warnings, so they must shrink together with the files. Otherwise the prompt
  // would warn about files that it doesn't deploy.
  const [kept, closed, lost] = [meant(listed.kept), meant(listed.closed), meant(listed.lost)];
  // Holds just what would have gone live, because `deploy` passes it on as the names to leave out.
  // With `index.php` and `orders.csv` changed, and `orders/1.json` deleted, where the pages wrote
  // the last two, `tried` is `orders.csv` and `orders/1.json`.
  const tried = [...listed.files, ...listed.deleted].filter((name) => written.has(name));
  return { changes: { ...listed, files, deleted, left, kept, closed, lost }, tried };
}

/** Describes changes made by the copy's own pages, and whether they are part of the deploy (`changes`). Null if there are none. */
export function writtenByPages(changes: StagedChanges, listed: StagedChanges): string | null {
  // `changes` must come from `splitChanges(listed)`. Then each written name ends up in exactly one
  // of `goes`, `stays` and `own`: going live, known as a change but staying, or in no list of
  // changes.
  const going = new Set([...changes.files, ...changes.deleted]);
  const known = new Set([...listed.files, ...listed.deleted, ...listed.left, ...listed.kept]);
  const goes = listed.written.filter((name) => going.has(name));
  const stays = listed.written.filter((name) => known.has(name) && !going.has(name));
  const own = listed.written.filter((name) => !known.has(name));
  // Files that stay behind and are new, so the live site has no version of them. The empty object
  // is needed because `in` throws on undefined, and not every name has stats.
  const lacking = stays.filter((name) => "new" in (listed.stats[name] ?? {}));
  const by = "Changed while the copy’s own pages were tried, such as orders or visits";
  const words = [
    goes.length && `${by}, and would go live: ${formatFileNames(goes)}.`,
    stays.length && `${by}, so left out: ${formatFileNames(stays)}.`,
    lacking.length &&
      `The live site has no ${formatFileNames(lacking)} yet. If its pages need that, ask Velmo to clear it of what was tried, and deploy again.`,
    own.length && `The live site keeps its own data, whatever was changed in the copy’s: ${formatFileNames(own)}.`,
  ];
  // Null rather than an empty string: `deploy` picks its warnings by `typeof`, and an empty string
  // would get through as a blank warning.
  return words.filter(Boolean).join("\n") || null;
}

/** Shows a message to the person, without waiting until it is closed. */
export const createNote =
  (askOneAtATime: Collaborators["askOneAtATime"]) =>
  (message: string, detail = "", type: "info" | "warning" = "info", view?: QuestionView) => {
    // Not awaited, so an action can end while its message is still open. A rejection therefore has
    // no caller to reach and is handled here.
    const said = askOneAtATime({
      type,
      buttons: ["OK"],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
      message,
      detail,
      ...(view && { view }),
    });
    said.catch((error) => console.error("[velmo] staging:", error));
  };

/** Reports files that the copy's pages had written and that were replaced by live versions. Shows where they were moved, and logs it. */
export const createReplacedNews =
  (audit: Pick<AuditLog, "write">, stagingNote: ReturnType<typeof createNote>) =>
  (host: ServerRecord, files: readonly string[], folder: string) => {
    // The log gets the same shortened list as the message, so beyond the limit it holds a count
    // instead of names. The folder, which is logged too, is where to look for the files.
    const names = formatFileNames(files);
    audit.write({ kind: "replaced", host, file: names, cwd: folder });
    stagingNote(
      `The staging copy of ${host.name} took over newer files of the live site`,
      `What the copy’s own pages had written in ${names} is kept on the server, in ${folder}.`,
    );
  };

/** Describes what stopping staging would lose or leave undeployed. Empty if nothing. */
export function stopPromptText({ lastDeploy }: Pick<Staged, "lastDeploy">, changes: Result<StagedChanges> | null): string {
  // `changes` is null if nobody looked, and not ok if looking failed. Both give empty lists here,
  // so `waiting` is 0; the failure gets a paragraph of its own below instead of passing for
  // "nothing to lose".
  const { files = [], deleted = [], left = [], kept = [] } = changes?.ok ? changes : {};
  const waiting = files.length + deleted.length + left.length + kept.length;
  return [
    waiting > 0 &&
      `${pluralize(waiting, "changed file")} in the staging copy ${waiting === 1 ? "is" : "are"} not live. The copy stays on the server, and staging goes on with it when you start it again.`,
    changes?.ok === false && `Whether everything in the staging copy is live could not be found out. ${changes.error}`,
    lastDeploy &&
      `“Undo deploy” ends with it. The live versions it would put back stay in ${lastDeploy.backup}.tar on the server.`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** Text of the prompt for undoing a deploy. */
export const undoPromptText = (since: Result<{ files: string[]; entries: string[]; left: string[] }>, liveDir: string): string =>
  [
    !since.ok && `Whether its files were changed on the live site since then could not be found out. ${since.error}`,
    since.ok &&
      since.files.length > 0 &&
      `Changed on the live site since then, and taken back as well: ${formatFileNames(since.files)}.\nWhat these hold now is saved on the server first, and waits in the copy unless Velmo has worked on them there.`,
    since.ok &&
      since.entries.length > 0 &&
      `Changed on the live site since then, maybe by visitors, and left as they are there: ${formatFileNames(since.entries)}.\n“${UNDO_ALL}” takes them back as well. What they hold now is saved on the server first.`,
    since.ok &&
      since.left.length > 0 &&
      `Written by the live site since then, and left as they are there: ${formatFileNames(since.left)}.`,
    `The live files it replaced are put back, and the files it added are removed. All of this is in ${liveDir}.`,
  ]
    .filter(Boolean)
    .join("\n\n");

/**
 * Builds the actions around one shared `busy` map. The returned functions that start an action go
 * through `press`, which holds the server's entry until the action settles. The actions themselves
 * don't check it.
 */
export function createStagingActions({ store, staging, audit, askOneAtATime, pages }: Collaborators) {
  /** Running action per server. */
  const busy = new Map<string, LiveSiteAction>();
  const note = createNote(askOneAtATime);
  const warn = (message: string, detail: string) => note(message, detail, "warning");
  /** Shows a prompt and returns the index of the chosen answer. "Cancel" is the last one. */
  async function choose(answers: readonly string[], message: string, detail: string, view?: QuestionView): Promise<number> {
    // "Cancel" gets the index `answers.length`, and is both the default and the cancel answer.
    // Callers must treat that index as "do nothing": `confirm` compares with 0, `deploy` finds no
    // entry in `ways`, and `undoDeploy` checks the range.
    const buttons = [...answers, "Cancel"];
    const question = { type: "warning" as const, buttons, defaultId: answers.length, cancelId: answers.length, noLink: true };
    return (await askOneAtATime({ ...question, message, detail, ...(view && { view }) })).response;
  }
  const confirm = async (yes: string, ...question: [message: string, detail: string]) => (await choose([yes], ...question)) === 0;
  // `more` is spread last, so a caller can replace the defaults, as `unstage` does with
  // `decision`.
  const record = (host: ServerRecord, kind: string, more: object) =>
    audit.write({ kind, host, decision: "allowed", decidedBy: "user", ...more });

  async function stage(host: ServerRecord, { url, tunnel }: RemotePreviewState) {
    // Finds the address of the live site, not of the page shown. With a tunnel, the Preview
    // already shows a copy, whose address would be the wrong one, so the last known one is used.
    // Otherwise path and query are cut off, leaving the origin with a slash.
    const siteUrl = tunnel || !URL.canParse(url) ? (staging.last(host.id)?.siteUrl ?? null) : `${new URL(url).origin}/`;
    // `always` is for a copy that the person asked for. `deploy` looks at it before it ends
    // staging for lack of changes.
    const started = await staging.start(host, { siteUrl, always: true });
    if (!started.ok) return warn("Staging could not start", started.error);
    // This `closed` is not the list of that name in `StagedChanges`. It is set if the account may
    // not write in the live folder, and then adds the hint about its group.
    const { liveDir, kept, wordpress, closed, previewError } = started;
    record(host, "staging", { cwd: liveDir });
    // Staging can be on although the copy can't be shown. The live page opens then, together with
    // the reason.
    if (started.url === null) pages.open(host, siteUrl ?? "", null, previewError);
    else pages.open(host, started.url, { remotePort: started.remotePort });
    const where = previewError === undefined ? "shown in the Preview" : `not shown in the Preview (${previewError})`;
    const earlier = kept ? " (your earlier staged changes were kept)" : "";
    const noDeploy =
      "\n\nYour account may not write in that folder, so nothing can be deployed yet: give the account the folder’s group, and that group the right to write there.";
    const shared =
      "\n\nWordPress: the copy shares the live database, so anything saved in its admin (posts, settings) changes the live site. A fully separate copy would need a second database on your host.";
    return note(
      `Staging is on for ${host.name}`,
      `Velmo now edits a copy of ${liveDir}${earlier}, ${where}. The live site is unchanged until you deploy.${closed ? noDeploy : ""}${wordpress ? shared : ""}`,
    );
  }

  /** Ends staging if all changes are live, and shows the live page instead of the copy. */
  async function endIfDone(host: ServerRecord): Promise<void> {
    // Read before the call, so that the copy's addresses are still at hand after staging has
    // ended.
    const copy = staging.get(host.id);
    const done = await staging.endIfDone(host);
    // `later` is a promise here: the check is repeated once it resolves. It isn't awaited, so the
    // button's action can finish first, which is why it needs its own `catch`.
    if (done.ok && done.later) {
      done.later.then(() => endIfDone(host)).catch((error) => console.error("[velmo] staging:", error));
      return;
    }
    const shown = pages.showing(host.id);
    // Switches the page only if the Preview is showing this copy. If the person has moved on to
    // the live site, or closed it, nothing is opened.
    if (!done.ok || !done.ended || !copy?.siteUrl || !shown || !showsCopy(copy, shown)) return;
    pages.open(host, samePageAt(copy.siteUrl, shown.url), null);
  }

  async function deploy(host: ServerRecord) {
    const listed = await staging.changed(host);
    if (!listed.ok) return warn("Nothing could be deployed", listed.error);
    const { changes, tried } = splitChanges(listed);
    const { files, deleted, left, kept } = changes;
    // The copy may have no entry by now. The empty folder name keeps the texts below working.
    const place = staging.get(host.id) ?? { liveDir: "", siteUrl: null };
    const total = files.length + deleted.length;
    const byPages = writtenByPages(changes, listed);
    if (!total) {
      // A copy that the person created stays until something of it was deployed.
      if (!staging.last(host.id)?.always) await endIfDone(host);
      const none = "No file in the staging copy has changed since it was made, or since the last deploy.";
      // If neither text applies, the join gives an empty string, and `||` falls back to the plain
      // sentence.
      return note("Nothing to deploy", [left.length && whatStays(changes), byPages].filter(Boolean).join("\n\n") || none);
    }
    // Deleted files are not asked for. A failure doesn't stop the deploy: the view then gets no
    // lines.
    const read = await staging.lines(host, files);
    const working = (listed.working || staging.isWorkedOn(host.id)) && STILL_WORKING;
    const stay = left.length + kept.length > 0 && `${MAY_NEED_IT}\n${whatStays(changes)}`;
    // Files whose deploy was undone before. Warn about them, so that they don't go live again by accident.
    const again = [...files, ...deleted].filter((name) => changes.taken.includes(name));
    // Stays 0 if nothing was taken back before, or if everything was, so a second answer appears
    // only when it differs from the first. With 5 changes, 2 of them taken back, it is "Deploy the
    // other 3 files".
    const others = again.length ? total - again.length : 0;
    const back =
      again.length > 0 && `You took this back from the live site before, and it would go live again: ${formatFileNames(again)}.`;
    // `working`, `back` and `stay` can be false and `byPages` null, so the test for strings drops
    // what doesn't apply.
    const warnings = [working, back, byPages, stay, ...closedOf(changes)].filter((warning) => typeof warning === "string");
    const view = deployView(changes, { place, lines: read.ok ? read.lines : new Map(), warnings });
    // The same warnings as plain text. What stays behind and what is closed are missing here
    // because `deployPromptText` adds them itself.
    const detail = [working, back, byPages, deployPromptText(changes, place.liveDir)].filter(Boolean).join("\n\n");
    // The first way deploys what was announced, without the pages' own changes. Answers and `ways`
    // share their order, since the chosen index is used to look up the way.
    const ways = [{ answer: `Deploy ${pluralize(total, "file")}`, leftOut: tried }];
    if (others) {
      const answer = others === 1 ? "Deploy the other file" : `Deploy the other ${others} files`;
      ways.push({ answer, leftOut: [...again, ...tried] });
    }
    // Leaves out nothing, so files that were taken back before go live as well.
    if (tried.length) ways.push({ answer: "Deploy left-out files, too", leftOut: [] });
    const answers = ways.map(({ answer }) => answer);
    // The index of "Cancel" is one past the end, which gives undefined and ends the action here.
    const way = ways[await choose(answers, `Put these changes live on ${host.name}?`, detail, view)];
    if (!way) return;
    const { leftOut } = way;
    // Passes the full `listed`, not `changes`: what to omit is told by `leftOut` alone, whose
    // names come from `listed`.
    const done = await staging.deploy(host, listed, leftOut);
    const made = done.ok ? done.files.length + done.deleted.length : 0;
    // Logged before the check, so a failed deploy leaves a record too, with 0 files and the error.
    record(host, "deploy", { files: made, ...(!done.ok && { error: done.error }) });
    if (!done.ok) return warn("The deploy did not finish", done.error);
    await endIfDone(host);
    // The Preview may show the live site, whose server may still have the old pages in its cache.
    pages.filesChanged(host);
    const saved = `The replaced live versions are saved in ${done.backup}.tar on the server; “Undo deploy” puts them back.`;
    // In this result, `later` is a list of names, unlike the promise in `endIfDone`.
    const later = done.later.length
      ? `Written in the copy since the changes were listed, so not live yet: ${formatFileNames(done.later)}.`
      : "";
    // Joins what was known before the prompt with what the deploy itself left or kept, so the
    // message covers both.
    const staying = { left: [...left, ...done.left], kept: [...kept, ...done.kept] };
    const waits = leftOut.length > 0 && `Left out, so not live: ${formatFileNames(leftOut)}.`;
    const notLive = staying.left.length > 0 && `Not everything is live. ${whatStays(staying)}`;
    // `later` may be an empty string, so testing for strings isn't enough. An empty `rest` also
    // means that the view has nothing to point out.
    const rest = [waits, later, notLive].filter((text) => typeof text === "string" && text !== "");
    return note(
      `${pluralize(made, "change")} ${made === 1 ? "is" : "are"} live on ${host.name}`,
      [saved, ...rest].join("\n\n"),
      "info",
      {
        about: "deploy",
        agreed: rest.length ? [{ kind: "words", text: rest.join("\n\n") }] : [],
        wayBack: { undo: "“Undo deploy” puts the old files back." },
        details: [["Saved on the server", `${done.backup}.tar`]],
      },
    );
  }

  async function undoDeploy(host: ServerRecord) {
    // A failure doesn't end the undo. The prompt says that later changes could not be found out,
    // and the person decides.
    const since = await staging.changedSince(host);
    // Uses `last` because it can still return an entry whose staging has ended, as `unstage` shows
    // with `ended`.
    const detail = undoPromptText(since, staging.last(host.id)?.lastDeploy?.site.liveDir ?? "");
    // By default, keep data that visitors have added since, such as orders.
    const answers = since.ok && since.entries.length ? ["Undo deploy", UNDO_ALL] : ["Undo deploy"];
    const answer = await choose(answers, `Undo the last deploy on ${host.name}?`, detail);
    // "Cancel" is 1 or 2, depending on whether the second answer is offered, so the length is
    // compared instead of a fixed number.
    if (answer < 0 || answer >= answers.length) return;
    // Sparing unless the person chose the second answer, which takes back the entries listed in
    // the prompt as well.
    const undone = await staging.undoDeploy(host, { sparing: answer === 0 });
    record(host, "deploy-undo", undone.ok ? {} : { error: undone.error });
    if (!undone.ok) return warn("It could not be undone", undone.error);
    pages.filesChanged(host);
    const saved = `What was live until now is saved in ${undone.saved} on the server.`;
    const left = `Left as they are there, since the live site wrote in them or they protect what it wrote: ${formatFileNames(undone.left)}.`;
    const words = [WAITS, undone.left.length && left].filter(Boolean).join("\n\n");
    return note("The last deploy was undone", `${words}\n\n${saved}`, "info", {
      about: "deploy",
      agreed: [{ kind: "words", text: words }],
      details: [["Saved on the server", undone.saved]],
    });
  }

  async function unstage(host: ServerRecord) {
    // Kept for after the stop, when its `siteUrl` is needed to show the live page.
    const entry = staging.last(host.id);
    // An entry that has ended isn't asked for changes, so its prompt can only be about losing
    // "Undo deploy". An empty text means nothing is lost, and staging stops without a question.
    const ending = entry ? stopPromptText(entry, entry.ended ? null : await staging.changed(host)) : "";
    if (ending && !(await confirm("Stop staging", `Stop staging on ${host.name}?`, ending))) return;
    const stopped = await staging.stop(host);
    if (!stopped.ok) return warn("Staging could not be stopped", stopped.error);
    record(host, "staging", { decision: "stopped" });
    if (entry?.siteUrl) pages.open(host, entry.siteUrl, null);
  }

  /** Retries showing the copy, at the same page. */
  async function showAgain(host: ServerRecord, { url }: RemotePreviewState, window: BaseWindow) {
    const copy = await staging.resume(host, { asked: true });
    // Must be read after the wait, to compare the page shown now with the one the action started
    // from.
    const now = pages.state(window);
    // Race condition: the person has opened another page or closed the Preview since.
    if (now?.hostId !== host.id || now.url !== url) return;
    // An empty address stays empty. If the old page can't be parsed, the site's own address is
    // opened instead of the same page.
    const samePage = (site: string) => (site && URL.canParse(url) ? samePageAt(site, url) : site);
    if (copy.ok) pages.open(host, samePage(copy.url), { remotePort: copy.remotePort });
    else pages.open(host, samePage(staging.get(host.id)?.siteUrl ?? ""), null, copy.error);
  }

  // `satisfies` makes a missing deploy action a type error, while the functions keep their own
  // types for the calls below.
  const deploys = { deploy, "undo-deploy": undoDeploy } satisfies Record<DeployAction, unknown>;
  const actions = new Map<LiveSiteAction, (host: ServerRecord, site: RemotePreviewState, window: BaseWindow) => Promise<unknown>>(
    [
      ["stage", stage],
      ["deploy", deploys.deploy],
      ["undo-deploy", deploys["undo-deploy"]],
      ["unstage", unstage],
      ["hard-reload", showAgain],
    ],
  );

  /** Runs a button's action. While an action runs on a server, further clicks are ignored. */
  async function press(hostId: unknown, action: LiveSiteAction, work: (host: ServerRecord) => unknown): Promise<void> {
    const host = store.get(hostId);
    // No `await` stands between this check and `busy.set`, so two quick clicks can't both get past
    // it. Other servers are not held up.
    if (!host || busy.has(host.id)) return;
    busy.set(host.id, action);
    // Comes after `busy.set`, so whoever reacts by calling `busyWith` already sees the running
    // action. The same order holds at the end: first delete, then tell.
    pages.stagingChanged(host.id);
    try {
      await work(host);
    } catch (error) {
      console.error("[velmo] staging:", error);
    } finally {
      // In `finally`, because an entry that remained after an error would block this server's
      // buttons until the program restarts.
      busy.delete(host.id);
      pages.stagingChanged(host.id);
    }
  }
  return {
    async stagingAction(window: BaseWindow, action: LiveSiteAction): Promise<void> {
      // Taken once, before the action runs. `showAgain` depends on this older state to notice that
      // the page has changed since. Without a page in the Preview, the click does nothing.
      const site = pages.state(window);
      if (site) await press(site.hostId, action, (host) => actions.get(action)?.(host, site, window));
    },
    /** Runs a deploy action for a server whose page isn't shown. */
    deployAction: (hostId: unknown, action: DeployAction) => press(hostId, action, deploys[action]),
    busyWith: (hostId: string) => busy.get(hostId) ?? null,
  };
}
