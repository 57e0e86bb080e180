/** What the person has written on a page, and no site has taken yet, goes only with their yes. */
import { setTimeout as pause } from "node:timers/promises";
import type { QuestionView } from "../../bridge/records.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { guardOf } from "../leaving.ts";
import { describeLost, PAGE_ASKS } from "../lost-words.ts";
import { type PageConnection, TAKEN_OVER } from "../page-connection.ts";
import { sentBy } from "../sent-words.ts";
import { withoutTyped } from "../typed-secrets.ts";
import { isShown, letWordsGo, plainWords, unsentOf, type Written, writtenIn } from "../typed-words.ts";
import { type ChosenTab, isStillThere } from "./chosen-tab.ts";
import { pageContent } from "./page-content.ts";
import { protectedFieldReason } from "./protected-fields.ts";
import { siteOf } from "./site-policy.ts";

const KEPT =
  "The user wants to keep what they have written on this page, and it stays as it is. Do not try it again unless they ask; you may open a tab of your own with tabs_create.";
const CHANGED = "The page has changed while the user was asked, and nothing was done. Look at it again first.";
export const LEAVE = "leave the page on";
/** How long after a press its page may lead away, or take something away. */
const LEADS_ON_MS = 1_000;
const MOST_TOLD = 2_000;
/** So many letters of what was written say whether it is still there. */
const BEGINNING = 30;

type Tab = Pick<ChosenTab, "page" | "tabs" | "id" | "visit">;
/** Asks the person before what cannot be taken back. */
export type Confirm = (words: { message: string; detail: string; view?: QuestionView }) => Promise<{ ok: boolean }>;

/** What the person has let go of for what the agent does now, by the time when they changed it last. */
const agreed = new WeakMap<ChosenTab["page"], number[]>();
/** A yes is good for one deed: what is still there after it is theirs as before. */
export const endDeed = (page: ChosenTab["page"]) => agreed.delete(page);

const notAgreed = (page: ChosenTab["page"], written: readonly Written[]) =>
  written.filter(({ at }) => !agreed.get(page)?.includes(at));
const unsentIn = async ({ page }: Tab) => notAgreed(page, unsentOf(page, (await writtenIn(page)) ?? []));

const agreeTo = (page: ChosenTab["page"], written: readonly Written[]) =>
  agreed.set(page, [...(agreed.get(page) ?? []), ...written.map(({ at }) => at)]);

/** The person agrees to send a letter: what the page makes of it is no question any more. */
export async function letGo(tab: Tab, letter: string) {
  const sent = (await unsentIn(tab)).filter(({ words }) => plainWords(words) === plainWords(letter));
  letWordsGo(tab.page, sent);
}

/** For a page that wants its person to be asked, and doesn't say what they would lose. */
const askToLeave = ({ page }: Tab) => ({
  message: `Let Velmo Code ${LEAVE} ${siteOf(page.getURL()) ?? "this address"}?`,
  detail: PAGE_ASKS,
});

/** Calls side by side ask about one tab in turn: the answer to the first may be good for all. */
const inQueue = createKeyedQueue();

const ask = (confirm: Confirm, tab: Tab, deed: string, look: () => Promise<Written[]>): Promise<boolean> =>
  inQueue(tab.id, async () => {
    const { page, tabs, id } = tab;
    for (let isAsked = false; ; isAsked = true) {
      const lost = await look();
      if (!tabs.mayAct(id)) throw new Error(TAKEN_OVER);
      if (!lost.length) return isAsked;
      const { ok } = await confirm({
        message: `Let Velmo Code ${deed} ${siteOf(page.getURL()) ?? "this address"}?`,
        detail: `${describeLost(lost)}\n\nChoose Allow only if you don’t need it, or know that the page keeps it.`,
      });
      if (!ok) throw new Error(KEPT);
      if (!tabs.mayAct(id)) throw new Error(TAKEN_OVER);
      if (!isStillThere(tab)) throw new Error(CHANGED);
      // What they wrote while they were asked is a question of its own.
      agreeTo(page, lost);
    }
  });

/**
 * Lets a deed happen, as in "reload the page on", where the person loses nothing by it, or agrees; fails with a sentence for the
 * agent otherwise. Gives whether they were asked: the page had time to change. `isMeant` says what it may take away.
 */
export const askBeforeLosing = (confirm: Confirm, tab: Tab, deed: string, isMeant: (one: Written) => boolean = () => true) =>
  ask(confirm, tab, deed, async () => (await unsentIn(tab)).filter(isMeant));

/** A letter may hold the one that it answers. */
const told = ({ tabs, id }: Tab, words: string) => pageContent(tabs.state(id) ?? { url: "", title: "" }, words);

/** What a press took away within the page, for the agent to tell of. */
async function tellGone(tab: Tab, before: readonly Written[]): Promise<string> {
  const isSecret = (one: Written) =>
    protectedFieldReason({ ...one, type: "", autocomplete: "", inputmode: "", maxlength: "", inCodeRow: false }) !== null;
  // What is on its way needs no second one.
  const sent = sentBy(tab.page).map((one) => ({ ...one, status: one.status ?? 200 }));
  const gone: string[] = [];
  for (const one of notAgreed(tab.page, unsentOf(tab.page, before, sent))) {
    // Pages draw their fields anew, and show what was sent.
    if (isSecret(one) || (await isShown(tab.page, one.words.slice(0, BEGINNING)))) continue;
    gone.push(withoutTyped(one.words).slice(0, MOST_TOLD));
  }
  if (!gone.length) return "";
  return ` What the user had written is no longer on the page. If it was neither sent nor kept there, tell them:\n${told(tab, gone.join("\n\n"))}\n`;
}

/** Does something that may lead a page away, which waits for the person's word to the agent if they would lose something. */
export async function whileAsking(confirm: Confirm, tab: Tab, work: () => Promise<unknown>) {
  const { page } = tab;
  let refusal: unknown = null;
  async function mayLose(lost: () => Written[]): Promise<boolean> {
    const look = async () => (refusal ? Promise.reject(refusal) : notAgreed(page, lost()));
    try {
      if (lost().length) await ask(confirm, tab, LEAVE, look);
      else if (!(await confirm(askToLeave(tab))).ok) throw new Error(KEPT);
      return true;
    } catch (error) {
      refusal = error;
      return false;
    }
  }
  const guard = guardOf(page);
  await (guard ? guard.during(mayLose, work) : work());
  if (refusal) throw refusal;
}

/** One after the other: each press answers for what it leads to. */
const inTurn = createKeyedQueue();

/**
 * Presses something, and nobody can know what the page makes of it: its way to another page waits for the person if they would
 * lose something. Gives what is to be said of words that went within the page.
 */
export const pressWithoutLosing = (confirm: Confirm, tab: Tab & { connection: PageConnection }, press: () => Promise<unknown>) =>
  inTurn(tab.id, async () => {
    const before = await unsentIn(tab);
    await whileAsking(confirm, tab, () => press().then(() => pause(before.length ? LEADS_ON_MS : 0)));
    return before.length && tab.connection.dialog() === null ? tellGone(tab, before) : "";
  });
