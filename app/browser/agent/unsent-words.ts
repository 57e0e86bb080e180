/** Asks the person before the agent leads a page away, or empties it, in which they have entered something. */
import { setTimeout as pause } from "node:timers/promises";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { type Sent, sentBy } from "../sent-words.ts";
import { type Entered, enteredIn, type Press } from "../typed-words.ts";
import { type ChosenTab, isStillThere, TAKEN_OVER } from "./chosen-tab.ts";
import { clean, quote } from "./page-content.ts";
import { asQuoted } from "./risk.ts";
import { siteOf } from "./site-policy.ts";

const KEPT =
  "The user wants to keep what they have entered on this page. Do not try it again unless they ask; you may open a tab of your own with tabs_create.";
const CHANGED = "The page has changed while the user was asked, and nothing was done. Look at it again first.";
/** How long after a press a page may send what was entered. */
const SENT_MS = 5_000;
const SHOWN = 5;

const ownerOf = (url: string) => siteOf(url)?.split(".").slice(-2).join(".");

const isTaken = ({ status }: Sent) => status !== null && status > 0 && status < 400;
const carry = (sent: readonly Sent[], { news }: Entered) =>
  news.length > 0 && news.every((word) => sent.findLast(({ text }) => text.includes(word)) !== undefined);

/**
 * Whether what was entered is where it belongs: a site has taken every word of it, or something of the same form that was sent
 * with a press. What has no words, and what is packed, can't be found in a request: then the site's own answers to the press count.
 */
function isSent(entered: Entered, all: readonly Entered[], site: string, sent: readonly Sent[]): boolean {
  const taken = sent.filter(isTaken);
  if (
    carry(
      taken.filter(({ at, isGiven }) => isGiven && at >= entered.since),
      entered,
    )
  )
    return true;
  return entered.pressed.some((pressed) => {
    const isThen = ({ at }: Sent) => at >= pressed && at <= pressed + SENT_MS;
    const then = taken.filter(isThen);
    if (all.some((other) => other.form === entered.form && carry(then, other))) return true;
    const own = sent.filter(
      (one) =>
        isThen(one) &&
        one.status !== null &&
        (one.isGiven || entered.kind === "choice") &&
        // Many pages tell others of every press.
        ownerOf(one.url) === ownerOf(site),
    );
    const telling = entered.news.length ? own.filter(({ isReadable }) => !isReadable) : own;
    return telling.length > 0 && telling.every(isTaken);
  });
}

const short = (said: string) => {
  const line = asQuoted(clean(said));
  return line.length > 60 ? `${line.slice(0, 60)}…` : line;
};

function describe({ kind, name, words }: Entered): string {
  if (kind === "drawing") return "your drawing";
  const called = short(name) || (kind === "choice" ? "a choice" : "a field without a name");
  return words ? `${called}: “${short(words)}”` : called;
}

/** Calls side by side ask about one tab in turn: the answer to the first may be good for all. */
const inQueue = createKeyedQueue();

type Asked = {
  confirm: (words: { message: string; detail: string }) => Promise<{ ok: boolean }>;
  tab: Pick<ChosenTab, "page" | "tabs" | "id" | "visit">;
  /** What the agent wants to do to the site, as in "reload the page on". */
  deed: string;
  press: Press | null;
};

/** What the person has let go of for what the agent does now, by the time when they changed it last. */
const agreed = new WeakMap<ChosenTab["page"], number[]>();
/** A yes is good for one deed: what is still there after it is theirs as before. */
export const endDeed = (page: ChosenTab["page"]) => agreed.delete(page);

async function unsentIn({ page }: Asked["tab"], press: Press | null): Promise<Entered[]> {
  const entered = await enteredIn(page, press);
  const given = agreed.get(page) ?? [];
  return entered.filter((one) => !given.includes(one.at) && !isSent(one, entered, page.getURL(), sentBy(page)));
}

async function ask({ confirm, tab, deed, press }: Asked): Promise<boolean> {
  const { page, tabs, id } = tab;
  for (let isAsked = false; ; isAsked = true) {
    const lost = await unsentIn(tab, press);
    if (tabs.isPaused(id)) throw new Error(TAKEN_OVER);
    if (!lost.length) return isAsked;
    const more = lost.length > SHOWN ? [`and ${lost.length - SHOWN} more`] : [];
    const list = [...lost.slice(0, SHOWN).map(describe), ...more].map((line) => `• ${line}`).join("\n");
    const { ok } = await confirm({
      message: `Let Velmo Code ${deed} ${siteOf(page.getURL()) ?? "this address"}?`,
      detail: `What you entered there may be lost:\n${list}\n\nChoose Allow only if you don’t need it, or know that the page keeps it.`,
    });
    if (!ok) throw new Error(KEPT);
    if (!isStillThere(tab)) throw new Error(CHANGED);
    // What they entered while they were asked is a question of its own.
    agreed.set(page, [...(agreed.get(page) ?? []), ...lost.map(({ at }) => at)]);
  }
}

/**
 * Lets a deed happen where the person loses nothing by it, or agrees; fails with a sentence for the agent otherwise. Gives
 * whether they were asked: the page had time to change.
 */
export const askBeforeLosing = (confirm: Asked["confirm"], tab: Asked["tab"], deed: string, press: Press | null = null) =>
  inQueue(tab.id, () => ask({ confirm, tab, deed, press }));

/** What the field with the focus holds of the person's own, for the agent; null for nothing that isn't sent yet. */
export async function ownWords(tab: Asked["tab"], press: Press): Promise<string | null> {
  const [own] = await unsentIn(tab, press);
  if (!own) return null;
  return `The field also holds what the user wrote there themselves${own.words ? `: ${quote(own.words)}` : ""}. Ask them before you send it.`;
}

/** How soon a choice leads on, where it does. */
const LEADS_ON_MS = 600;

/** Makes a choice, which some pages take as a wish to go elsewhere: the way there waits for the person if they would lose something. */
export async function chooseWithoutLosing(confirm: Asked["confirm"], tab: Asked["tab"], choose: () => Promise<unknown>) {
  const { page } = tab;
  if (!(await unsentIn(tab, null)).length) return void (await choose());
  let wanted = "";
  const hold = (event: { url: string; isMainFrame?: boolean; defaultPrevented?: boolean; preventDefault: () => void }) => {
    if (event.isMainFrame === false || event.defaultPrevented) return;
    event.preventDefault();
    wanted = event.url;
  };
  page.on("will-navigate", hold);
  try {
    await choose();
    for (const end = Date.now() + LEADS_ON_MS; !wanted && Date.now() < end; ) await pause(50);
  } finally {
    page.off("will-navigate", hold);
  }
  if (!wanted) return;
  await askBeforeLosing(confirm, tab, "leave the page on");
  // A failure shows itself in the tab.
  void page.loadURL(wanted).catch(() => {});
}
