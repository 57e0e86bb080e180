/** Carries out what the agent does on a page: with real clicks and keys, never blindly, and never past the person. */
import { setTimeout as pause } from "node:timers/promises";
import { containsHidden } from "../../common/secret-masks.ts";
import { callStopped } from "../../tools/call-context.ts";
import type { ToolArguments, ToolResult } from "../../tools/tool-server.ts";
import { connectTo, type PageConnection } from "../page-connection.ts";
import { asAgent, leaveCaret, typingRests } from "../presses.ts";
import { answersForm } from "../sent-forms.ts";
import { announceAgent, type Written } from "../typed-words.ts";
import { refusalOf } from "./admission.ts";
import { type ChosenTab, failure, isStillThere, numberFrom, TAKEN_OVER, waitForLoad } from "./chosen-tab.ts";
import { changesText, choosesIn, type Key, parseKey, usesClipboard } from "./keys.ts";
import { on, type PageElement } from "./on-element.ts";
import { withOthersShut } from "./other-frames.ts";
import type { Seen } from "./outline.ts";
import { clean, describeTab, pageContent, quote } from "./page-content.ts";
import {
  type ElementInfo,
  type Focus,
  findElement,
  focusedElement,
  infoOf,
  isFrameAt,
  NO_WORDS,
  openFrames,
  type Point,
  pointOf,
  pressedAt,
  redrawn,
  type Words,
  wordsOf,
  writtenAt,
} from "./page-element.ts";
import { addressOf, framesOf, type PageFrame, readIn } from "./page-frames.ts";
import { agentsFocus, hasPlace, type PersonsCaret, takeCaret } from "./persons-caret.ts";
import { protectedFieldReason } from "./protected-fields.ts";
import { isSaid } from "./read-page.ts";
import { asQuoted, describeRisk, isForMessages, NO_NAME, type Risk, riskOf } from "./risk.ts";
import type { SiteConsent } from "./site-consent.ts";
import { siteOf } from "./site-policy.ts";
import { holdsTyped } from "./typed-result.ts";
import { askBeforeLosing, endDeed, letGo, ownWords, pressWithoutLosing } from "./unsent-words.ts";

/**
 * Counted in UTF-16 units: a text of 5000 passes and one of 5001 is turned down before the page is
 * touched.
 */
const MAX_TYPED = 5000;
const SETTLE_MS = 5_000;
/** Fields that show a picker in place of a caret. */
const SET_BY_VALUE = /^(?:date|time|datetime-local|month|week|color|range)$/;
/** What moves the caret away from where the person has it. */
const TAKES_FOCUS = new Set(["click", "type", "key"]);
const IN_SECRET =
  "The user is filling in a password, code or card field on this page. Try again once they have finished, or ask them.";
const IN_FRAME =
  "A page within the page lies at that place, and nothing was clicked. Read the page again and use a ref in that frame, or close what covers the element.";
const SENDS_AGAIN =
  "Not reloaded: this page answers a form that was sent, and loading it again would send the form again. Use navigate to open an address afresh, or ask the user to press Reload if the form is to be sent once more.";
const CHANGED = "The page has changed since you read it. Call read_page or find again for fresh refs.";

/**
 * Begins the question that askBeforeLosing puts to the person, like the other phrases given to it,
 * so it ends in "on" as they do.
 */
const REPLACE = "replace what you wrote on";
/** Whether something was written in the field of a frame that has the focus. */
const writtenIn =
  ({ frame }: PageElement) =>
  ({ frames, isFocused }: Written) =>
    isFocused && frames[0] === frame.id;

type Collaborators = {
  access: SiteConsent["access"];
  permit: SiteConsent["permitAgentSite"];
  /** Asks the person about an action that cannot be taken back. */
  confirm: (words: { message: string; detail: string }) => Promise<{ ok: boolean }>;
};
/**
 * What one action works with. `frames` is the list taken when the action began, with the main
 * frame first, and `caret` is null for actions that aren't in TAKES_FOCUS.
 */
type Acting = ChosenTab & {
  connection: PageConnection;
  frames: PageFrame[];
  seen: (ref: unknown) => Seen;
  caret: PersonsCaret | null;
};

/** What the agent last did with the caret of a page, and in which document. */
const lastActs = new WeakMap<ChosenTab["page"], { name: string; visit: number }>();

/**
 * Ends an action from any depth. `act` turns it into a failed result with this message, while
 * other errors are thrown on unless the page has gone. `type` catches it too around its Enter
 * step, to add that the text is already in the field.
 */
class Refused extends Error {}
/**
 * The return type `never` lets it stand in an expression, as in `?? refuse(CHANGED)`, and tells
 * the type checker that nothing after it runs.
 */
const refuse = (text: string): never => {
  throw new Refused(text);
};

export function createActing({ access, permit, confirm }: Collaborators) {
  const siteName = (tab: Acting) => siteOf(tab.tabs.state(tab.id)?.url ?? "") ?? "this page";

  // Looks the ref up anew on each call, so a caller that asks again after a pause gets the element
  // as it is then, not one kept from before.
  async function elementOf(tab: Acting, ref: unknown): Promise<PageElement> {
    return findElement(tab.connection, tab.seen(ref), tab.frames);
  }

  /** At any moment of an action the person may take the tab over, or the page go to one that the agent has not seen. */
  function refuseIfLost(tab: Acting) {
    if (tab.tabs.isPaused(tab.id)) refuse(TAKEN_OVER);
    if (!isStillThere(tab)) refuse(CHANGED);
  }

  /** Asks the person where the words call for it. The page may be another one when they answer, or theirs. */
  async function askIfRisky(tab: Acting, risk: Risk | null, element?: PageElement) {
    if (!risk) return;
    const { id, tabs } = tab;
    // Kept from before the question, to be compared with the address when the answer comes.
    const url = tabs.state(id)?.url;
    // Just these two categories may send off what was written, so for the others the field isn't
    // read and the question shows no text.
    const sends = risk.category === "publish or send" || risk.category === "unknown";
    const written = sends && element ? clean(await writtenAt(tab.connection, element)) : "";
    const { ok } = await confirm(describeRisk(risk, siteName(tab), written));
    if (!ok) {
      refuse(
        `The user did not allow ${risk.key ? `pressing ${risk.key}` : "clicking"} “${risk.name}”. Do not try it again unless they ask; tell them what you were about to do.`,
      );
    }
    // The answer may take any length of time. Consent was given for one page, so a takeover,
    // another document or merely another address makes it void, and `letGo` comes after these
    // checks so that nothing is released for a page that was left.
    refuseIfLost(tab);
    if (tabs.state(id)?.url !== url) refuse(CHANGED);
    if (written) await letGo(tab, written);
  }

  /** Sends input that may make the page act. A dialog of the page keeps the answer back, and the input has arrived all the same. */
  async function send(tab: Acting, input: () => Promise<unknown>): Promise<void> {
    let isOver = false;
    // A failed input ends the wait just like one that arrived: the error is swallowed here, and
    // callers go by what the page shows afterwards.
    const sent = asAgent(tab.page, input)
      .catch(() => {})
      .finally(() => {
        isOver = true;
      });
    // Looks for a dialog every 50 ms while the input is unanswered. Without this, a click that
    // opens an alert would wait until the person closes it, and the agent couldn't be told about
    // the dialog.
    while (!isOver && tab.connection.dialog() === null) await Promise.race([sent, pause(50)]);
  }
  const mouse = ({ connection }: Acting, type: "mouseMoved" | "mousePressed" | "mouseReleased", at: Point, more = {}) =>
    connection.send("Input.dispatchMouseEvent", { type, ...at, ...more });

  /** Many sites draw the next page themselves after a press on a link: the person is asked before. Gives whether they were. */
  async function askIfLeading(tab: Acting, { frame }: PageElement, { words, leadsTo }: Words): Promise<boolean> {
    // Finds the frame whose page a link would replace. For a link in frame B inside main page A,
    // `_self` gives B while `_parent` and `_top` give A; in A itself `_parent` falls back to A.
    // Any other target gives undefined, and nobody is asked. Words count as lost if that frame is
    // anywhere in their `frames`, not just in first place as in `writtenIn`.
    const left = { _self: frame, _parent: frame.parent ?? frame, _top: tab.frames[0]! }[leadsTo];
    const name = asQuoted(clean(words)).slice(0, 60);
    const deed = `click ${name ? `“${name}”` : "something without a name"} on`;
    return left !== undefined && askBeforeLosing(confirm, tab, deed, ({ frames }) => frames.includes(left.id));
  }

  async function pressKey(tab: Acting, { key, code, vk, text: produced, modifiers }: Key) {
    refuseIfLost(tab);
    // In the DevTools protocol 2 is Ctrl and 4 is Meta. With either one the key is a shortcut and
    // must not insert its character, so it goes out as `rawKeyDown`. Shift is 8, and 8 & 6 is 0,
    // so a capital letter keeps its text; Ctrl+Shift is 10, and 10 & 6 is 2, so it has none.
    const text = modifiers & (2 | 4) ? undefined : produced;
    await announceAgent(tab.page);
    const about = { key, code, windowsVirtualKeyCode: vk, modifiers };
    await send(tab, () =>
      tab.connection.send("Input.dispatchKeyEvent", { type: text ? "keyDown" : "rawKeyDown", text, ...about }),
    );
    // Sent even if the key going down has opened a dialog, so that the key isn't left held.
    await send(tab, () => tab.connection.send("Input.dispatchKeyEvent", { type: "keyUp", ...about }));
  }

  /** Where the page is after an action, with what waits for the person there and what it opened. */
  async function report(
    tab: Acting,
    done: string,
    before = new Set<string>(),
    windows = tab.tabs.windows(),
  ): Promise<ToolResult> {
    const { tabs, id, connection, page } = tab;
    // Comes before the wait for loading, which may last seconds, so that the person has their
    // caret back meanwhile.
    await tab.caret?.giveBack();
    if (connection.dialog() === null) await waitForLoad(page, SETTLE_MS);
    // Read again, because a dialog may have come up while the page was loading.
    const dialog = connection.dialog();
    // An empty `before` means that the caller took no note of the tabs. Without the size check
    // each open tab would then count as new, the present one included.
    const opened = tabs.list().find((other) => before.size && !before.has(other.id));
    const parts = [
      done,
      dialog !== null &&
        `The page shows a dialog of its own that waits for the user: ${quote(dialog)}. Do not repeat the action.`,
      opened && `It opened tab ${opened.id}.`,
      tabs.windows() > windows && "It opened a window in front of Velmo that only the user can use. Ask them to go on there.",
      `Page now: ${describeTab(tabs.state(id))}`,
    ];
    return { text: parts.filter(Boolean).join(" ") };
  }

  /** A page in a frame that the agent may not look into yet is asked about, and never pressed. */
  async function askAboutFrame(tab: Acting, element: PageElement): Promise<ToolResult> {
    // Finds the frame through the element that holds it: its backend id must be the frame's
    // `owner`, and the frame's parent must be the one that the element is in. The frames are
    // listed afresh, since `tab.frames` may lack the very one that is asked about.
    const { node } = await tab.connection.send("DOM.describeNode", { objectId: element.objectId }, element.frame.session);
    const frame = (await framesOf(tab.connection)).find(
      ({ owner, parent }) => owner === node.backendNodeId && parent?.id === element.frame.id,
    );
    if (!frame) return failure("That frame shows no page now. Read the page again.");
    // A frame from the list of this action needs no new permission. Either way the result is a
    // failure, because the refs that the agent holds don't reach into the frame until it reads
    // again.
    const known = tab.frames.some(({ id }) => id === frame.id);
    const answer = known ? { ok: true as const } : await permit(addressOf(frame));
    if (!answer.ok) return failure(answer.reason);
    return failure(
      "That is a page within the page, and nothing was clicked. You may read it: call read_page again and use the refs in it.",
    );
  }

  /** The first press of a double click may have brought up something else at its place. */
  async function mayPressAgain(tab: Acting, element: PageElement, inside: Point): Promise<boolean> {
    // Gives the page time to react to the first press before the place is looked at again.
    await pause(60);
    if (tab.connection.dialog() !== null || !isStillThere(tab)) return false;
    const now = await pressedAt(tab.connection, element, inside);
    if (!now || (await isFrameAt(tab.connection, element, inside))) return false;
    refuseIfLost(tab);
    // The words at the place are judged anew. If the first press turned "Edit" into "Delete" and
    // `riskOf` flags that, the second press is left out rather than asked about. Text fields pass,
    // as they do in `click`.
    return now.isEditable || !riskOf(now.words, now);
  }

  // Each round finds the element, moves the pointer there, judges what lies under it and then
  // presses. Whenever the person had to be asked, the round starts over, so that the press falls
  // on something looked at after the answer. After four rounds without a press the agent is told
  // to read the page again.
  async function click(tab: Acting, { ref, double }: ToolArguments): Promise<ToolResult> {
    // Noted before anything is touched, so that `report` can tell which tabs and windows the click
    // opened.
    const before = new Set(tab.tabs.list().map(({ id }) => id));
    const windows = tab.tabs.windows();
    // The words that the person has agreed to. With a button "Pay 10", round one asks and stores
    // them, and round two finds the same words and goes on. If the button now reads "Pay 20", the
    // words differ and they are asked again.
    let agreed: string | null = null;
    for (let tries = 0; tries < 4; tries++) {
      const wanted = await elementOf(tab, ref);
      const info = await infoOf(tab.connection, wanted);
      if (info.isFrame) return askAboutFrame(tab, wanted);
      const { inside, at } = await pointOf(tab.connection, wanted);
      // What appears only under the pointer is judged too.
      await mouse(tab, "mouseMoved", at);
      await pause(60);
      // Moving the pointer there may have made the page draw the element anew, so the one found
      // before the move can't be relied on.
      const element = (await redrawn(tab.connection, wanted, inside, tab.seen(ref))) ?? refuse(CHANGED);
      const pressed = await pressedAt(tab.connection, element, inside);
      refuseIfLost(tab);
      // Nothing fitting lies at that point now, so the next round works out the place again.
      if (!pressed) continue;
      if (await isFrameAt(tab.connection, element, inside)) {
        return failure(IN_FRAME);
      }
      if (pressed.isDisabled)
        return failure("That element is disabled now, and nothing was clicked. The page may want something else first.");
      const risk = pressed.isEditable ? null : riskOf(pressed.words, pressed);
      if (risk && agreed !== pressed.words) {
        await askIfRisky(tab, risk, pressed.element);
        agreed = pressed.words;
        // The page had time to change: it is looked at anew.
        continue;
      }
      if (await askIfLeading(tab, pressed.element, pressed)) continue;
      // The steps since the last check have waited on the page and perhaps on the person, who may
      // have taken the tab over by now.
      refuseIfLost(tab);
      // Needed only while the person's caret is set aside: the button is kept from drawing the
      // focus to itself.
      if (tab.caret && pressed.isButton) await on(tab.connection, pressed.element, "holdFocus");
      // `buttons` tells which buttons are down during the event. The release leaves it out,
      // because none is held by then.
      const button = { button: "left", buttons: 1 };
      const press = async (clickCount: number) => {
        await send(tab, () => mouse(tab, "mousePressed", at, { ...button, clickCount }));
        await send(tab, () => mouse(tab, "mouseReleased", at, { button: "left", clickCount }));
      };
      let isTwice = false;
      let isElsewhere = false;
      const act = async () => {
        // Gives true if the press would have landed in another frame, which becomes IN_FRAME
        // below. The check for a takeover is repeated inside, directly before the press, because
        // shutting the other frames takes time as well.
        isElsewhere = await withOthersShut(tab.connection, element.frame, async () => {
          refuseIfLost(tab);
          await press(1);
          // What the person agreed to happens once. An element that is gone can't be looked at.
          isTwice = double === true && agreed === null && (await mayPressAgain(tab, element, inside).catch(() => false));
          // The count of 2 is what makes the browser fire a double click rather than two single
          // ones.
          if (isTwice) await press(2);
        });
      };
      const lost = await pressWithoutLosing(confirm, tab, act);
      if (isElsewhere) return failure(IN_FRAME);
      const text = clean(pressed.words).slice(0, 60);
      // Left empty if the person had agreed, since then the second press was held back for that
      // reason and not because the page had changed.
      const why = agreed === null ? ": the first click changed what lies there" : "";
      const once = double === true && !isTwice ? ` once only${why}` : "";
      // A shop may take its time to answer, and would be paid again.
      const patience = agreed === null ? "" : " The user agreed to this once: see what comes of it before you do it again.";
      return report(tab, `Clicked ${ref}${text ? ` (${JSON.stringify(text)})` : ""}${once}.${patience}${lost}`, before, windows);
    }
    return failure(CHANGED);
  }

  /** What Enter would do in a field, as far as its surroundings tell. */
  function riskOfEnter({ info, words }: { info: ElementInfo; words: Words }): Risk | null {
    // Outside a text field Enter works like a press on the element, so its own words are judged.
    if (!info.editable) return riskOf(words.words, words);
    // The field has a submit button, and Enter is judged as a press on it.
    if (info.submit !== null) return riskOf(info.submit, { ...info, isButton: true });
    // Without a submit button, a one-line field is harmless unless its label is one for messages.
    // A field of many lines counts as sending whatever its label says, because Enter sends in many
    // chat boxes.
    if (!info.manyLines && !isForMessages(info.label)) return null;
    return { category: "publish or send", key: "Enter in", name: clean(info.label) || NO_NAME };
  }

  /** Gives what else is to be said of it. */
  async function enterInto(
    tab: Acting,
    element: PageElement,
    { type }: ElementInfo,
    text: string,
    clear: boolean,
    isPlaced: boolean,
  ): Promise<string> {
    const { connection } = tab;
    // These fields take a whole value at once, so caret, marking and insertion are passed over,
    // and `set` tells whether the value was accepted. A range has no sample to offer, so its
    // refusal goes without one.
    if (SET_BY_VALUE.test(type)) {
      if (await on<boolean>(connection, element, "set", text)) return "";
      const form = {
        date: "2026-12-31",
        time: "13:45",
        "datetime-local": "2026-12-31T13:45",
        month: "2026-12",
        week: "2026-W53",
        color: "#1e90ff",
      }[type];
      refuse(`The field did not take that value.${form ? ` Write it as ${form}.` : ""}`);
    }
    const before = await on<string>(connection, element, "value");
    // A caret that the agent placed earlier stays where it is. Otherwise `mark` prepares the
    // field, for replacing if `clear` is true, and if it reports that it couldn't, the End key is
    // pressed instead.
    if (!isPlaced && !(await on<boolean>(connection, element, "mark", clear))) {
      await pressKey(tab, parseKey("End") as Key);
    }
    refuseIfLost(tab);
    // It may have become another kind of field with the focus.
    const reason = protectedFieldReason(await infoOf(connection, element));
    // Checked a second time after the one in `type`, because a page can change a field once it
    // gets the focus. This has to stay ahead of the insertion.
    if (reason) refuse(reason);
    // The page may have given the focus to another one, or to a page within it.
    if (!(await on<boolean>(connection, element, "isFocused"))) refuse("That field does not keep the focus. Nothing was typed.");
    // Has to come before the insertion: `inputTaken` below asks for what arrived from here on.
    await on(connection, element, "awaitInput");
    await announceAgent(tab.page);
    await connection.send("Input.insertText", { text });
    let after = before;
    // Looks up to eight times, 50 ms apart, since pages may update a field some time after the
    // input.
    for (let waited = 0; waited < 400; waited += 50) {
      await pause(50);
      after = (await on<string | null>(connection, element, "value")) ?? "";
      // An unchanged value is no proof of typing, as the field may have held the same words
      // before. With `clear` it is accepted: "abc" typed over "abc" rightly leaves "abc".
      if ((after !== before || clear) && holdsTyped(after, text, clear ? "" : before)) return "";
    }
    // Some fields take the words and empty themselves at once, for example to turn them into a
    // tag. An empty field is then a success if the input that arrived held the text.
    const taken = await on<string | null>(connection, element, "inputTaken");
    if (taken !== null && !after.trim() && holdsTyped(taken, text, clear ? "" : before)) {
      return " The field took them and is empty again: read the page to see what it made of them.";
    }
    // The two refusals differ for the agent: here nothing went in, so it may try another way,
    // while below the field holds something that must be cleared first.
    if (after === before) refuse("The field did not take the text: it may be read-only, or want another kind of value.");
    return refuse(
      "The field took only part of the text, or changed it. Read the page to see what it holds now, and clear it before you type again.",
    );
  }

  /** Whether the agent has put the caret somewhere in an editor, where it goes on. */
  async function hasPlacedCaret(tab: Acting, element: PageElement, ref: unknown): Promise<boolean> {
    const last = lastActs.get(tab.page);
    // Without a caret of the person the place can only be the agent's. With one, it counts as the
    // agent's if no ref was given and a place is kept for this page.
    const isOwn = !tab.caret || ((ref ?? null) === null && hasPlace(tab.page));
    // The last act must belong to the same document: after a navigation `visit` differs, and the
    // old place means nothing.
    return isOwn && last?.visit === tab.visit && on<boolean>(tab.connection, element, "isPlaced", last.name);
  }

  async function type(tab: Acting, { ref, text, clear, submit }: ToolArguments): Promise<ToolResult> {
    if (typeof text !== "string" || !text) return failure("Nothing to type.");
    if (text.length > MAX_TYPED) return failure(`That is more than ${MAX_TYPED} characters. Type it in parts.`);
    if (containsHidden(text)) {
      return failure(
        "That text holds a [value hidden by Velmo] marker, not a real value. Velmo hides secrets from you; ask the user for what to type, or have them type it.",
      );
    }
    let element: PageElement;
    let info: ElementInfo;
    if (ref !== undefined && ref !== null) {
      element = await elementOf(tab, ref);
      info = await infoOf(tab.connection, element);
    } else {
      const focus = await agentsFocus(tab);
      if (!focus) {
        return failure("No field has focus. Give the ref of the field to type into (click it first, or use read_page).");
      }
      ({ element, info } = focus);
    }
    // Comes ahead of any focus or typing, so a protected field isn't touched at all.
    const reason = protectedFieldReason(info);
    if (reason) return failure(reason);
    if (!info.editable) {
      if (ref === undefined || ref === null) return failure("The element with focus is not a text field.");
      return failure(`${ref} is not a text field (it is ${info.tag || "something else"}). Use click for buttons and links.`);
    }
    // Typing goes on at a placed caret only in fields of many lines. In the others, and whenever
    // `clear` is true, the field is focused and marked afresh.
    const isPlaced = info.manyLines && clear !== true && (await hasPlacedCaret(tab, element, ref));
    if (!isPlaced && !(await on<boolean>(tab.connection, element, "focus")))
      return failure("That field does not take the focus now.");
    // Inserted text also replaces a marked passage, so that counts as replacing even without
    // `clear`.
    const isReplaced = clear === true || (isPlaced && (await on<boolean>(tab.connection, element, "isMarked")));
    const writing = writtenIn(element);
    // If the person was asked, their answer may have moved the focus, so the field has to take it
    // again before anything is typed.
    if (isReplaced && (await askBeforeLosing(confirm, tab, REPLACE, writing))) {
      if (!(await on<boolean>(tab.connection, element, "focus"))) return failure(CHANGED);
    }
    // Has to be read before `enterInto` changes the field. If it gives words, they go into the
    // result, and Enter is held back further down.
    const own = isReplaced ? null : await ownWords(tab, writing);
    const note = await enterInto(tab, element, info, text, clear === true, isPlaced);
    if (submit !== true) return report(tab, `Typed ${text.length} characters.${note}${own ? ` ${own}` : ""}`);
    try {
      if (own) refuse(own);
      // The field is known to be editable here, and for such a field `riskOfEnter` doesn't look at
      // `words`, so NO_WORDS will do.
      await askIfRisky(tab, riskOfEnter({ info, words: NO_WORDS }), element);
      // The focus may have gone elsewhere while the person was asked.
      if (!(await on<boolean>(tab.connection, element, "focus"))) refuse(CHANGED);
      refuseIfLost(tab);
    } catch (error) {
      // Catches every error, not just refusals: the text is already in the field, and an agent
      // that heard only of a failure might type it twice.
      return failure(`Typed the text, but did not press Enter: ${(error as Error).message}`);
    }
    const lost = await pressWithoutLosing(confirm, tab, () => pressKey(tab, parseKey("Enter") as Key));
    return report(tab, `Typed ${text.length} characters and pressed Enter.${lost}`);
  }

  async function key(tab: Acting, { ref, key: name }: ToolArguments): Promise<ToolResult> {
    const wanted = parseKey(name);
    if ("error" in wanted) return failure(wanted.error);
    // What they copied may be a password, which a field would show.
    if (usesClipboard(wanted)) return failure("The clipboard is the user's own. Use type to put text into a field.");
    // Gives where the key would go, and moves the focus to the ref if there is one. If the element
    // doesn't take the focus, whatever has it is judged instead, since that is what gets the key.
    // It is called again after each question, to restore the focus and see whether things are as
    // they were.
    const look = async (): Promise<Focus> => {
      if (ref === undefined || ref === null) return agentsFocus(tab);
      const element = await elementOf(tab, ref);
      if ((await infoOf(tab.connection, element)).isFrame)
        refuse("Keys go to what is inside a frame. Read the page and use a ref from there.");
      if (!(await on<boolean>(tab.connection, element, "focus"))) return focusedElement(tab.connection, tab.frames);
      return { element, info: await infoOf(tab.connection, element), words: await wordsOf(tab.connection, element) };
    };
    let focus = await look();
    const reason = focus && changesText(wanted) ? protectedFieldReason(focus.info) : null;
    if (reason) return failure(reason);
    if (focus && choosesIn(focus.info, wanted)) {
      return failure("That key would choose something else there. Use select_option for a drop-down list, or click the choice.");
    }
    // Space presses a button or ticks a box, but in a text field it is just a character.
    const presses = () => wanted.key === "Enter" || (wanted.key === " " && !focus?.info.editable);
    // Reads `focus` when it is called and not when it is defined, so calling it after another
    // `look` judges the new focus.
    const riskNow = (): Risk | null => {
      if (/^(?:Delete|Backspace)$/.test(wanted.key) && !focus?.info.editable) {
        // Lists delete what is marked in them.
        return { category: "delete", key: `${wanted.key} on`, name: clean(focus?.words.words ?? "").slice(0, 80) || "the page" };
      }
      return presses() && focus ? riskOfEnter(focus) : null;
    };
    const risk = riskNow();
    await askIfRisky(tab, risk, focus?.element);
    // The question named one thing. If the focus was on "Draft 1" and is on "Draft 2" after the
    // answer, the names differ and no key is pressed.
    if (risk) {
      focus = await look();
      if (riskNow()?.name !== risk.name) return failure(CHANGED);
    }
    if (focus && wanted.key === "Enter" && (await askIfLeading(tab, focus.element, focus.words))) {
      const { words } = focus.words;
      focus = await look();
      if (focus?.words.words !== words) return failure(CHANGED);
    }
    // A key that changes text would wipe out the marked passage, which may be the person's
    // writing.
    if (focus?.info.editable && changesText(wanted) && (await on<boolean>(tab.connection, focus.element, "isMarked"))) {
      const isAsked = await askBeforeLosing(confirm, tab, REPLACE, writtenIn(focus.element));
      if (isAsked && !(await look())?.info.editable) return failure(CHANGED);
    }
    const lost = await pressWithoutLosing(confirm, tab, () => pressKey(tab, wanted));
    return report(tab, `Pressed ${name}.${lost}`);
  }

  async function scroll(tab: Acting, { ref, direction, amount }: ToolArguments): Promise<ToolResult> {
    const ways: Record<string, [number, number]> = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] };
    // `Object.hasOwn` keeps inherited names such as "constructor" from passing as a direction.
    const way = typeof direction === "string" && Object.hasOwn(ways, direction) ? ways[direction] : undefined;
    if (!way) return failure("direction must be up, down, left or right.");
    const pixels = numberFrom(amount, { usual: 600, least: 1, most: 5_000 });
    const middle = () =>
      readIn<Point>(tab.connection, tab.frames[0]!, "({ x: Math.round(innerWidth / 2), y: Math.round(innerHeight / 2) })");
    const at = ref === undefined || ref === null ? await middle() : (await pointOf(tab.connection, await elementOf(tab, ref))).at;
    // The direction is a unit step times the distance: "up" with the usual 600 gives 0 and -600,
    // and "right" gives 600 and 0.
    const wheel = { type: "mouseWheel", ...at, deltaX: way[0] * pixels, deltaY: way[1] * pixels } as const;
    await send(tab, () => tab.connection.send("Input.dispatchMouseEvent", wheel));
    await pause(200);
    return report(tab, `Scrolled ${direction} ${pixels}px.`);
  }

  async function selectOption(tab: Acting, { ref, option }: ToolArguments): Promise<ToolResult> {
    const element = await elementOf(tab, ref);
    if (typeof option !== "string" || !option) return failure("Which option?");
    const info = await infoOf(tab.connection, element);
    const reason = protectedFieldReason(info);
    if (reason) return failure(reason);
    type Choice = { error?: string; choices?: string[]; found?: string; chosen?: boolean };
    // The list is asked twice. This call finds which choice fits the words, so that the person can
    // be asked about its real name; the one below passes that name along and reports whether it
    // was chosen.
    const { error, choices, found = "" } = await on<Choice>(tab.connection, element, "choose", option);
    if (error) return failure(error);
    if (choices) {
      const list = choices.map((choice) => `- ${quote(choice)}`).join("\n");
      return failure(`No such option. The choices are:\n${pageContent(tab.tabs.state(tab.id)!, list)}`);
    }
    // Some lists act at once.
    await askIfRisky(tab, riskOf(found, { language: info.language, isOption: true }));
    let isChosen = false;
    const lost = await pressWithoutLosing(confirm, tab, async () => {
      isChosen = (await on<Choice>(tab.connection, element, "choose", option, found)).chosen === true;
    });
    // The list no longer offered that choice when it came to choosing, for instance because the
    // page changed during the question.
    if (!isChosen) return failure(CHANGED);
    return report(tab, `Chose ${quote(found)}.${lost}`);
  }

  async function waitFor(tab: Acting, { text, gone, seconds }: ToolArguments): Promise<ToolResult> {
    const wanted = typeof text === "string" ? text : null;
    const unwanted = typeof gone === "string" ? gone : null;
    if (wanted === null && unwanted === null) {
      const wait = numberFrom(seconds, { usual: 1, least: 0, most: 10 });
      // Waits in steps of 100 ms so that a stopped call ends soon and not after the full time.
      for (const end = Date.now() + wait * 1_000; Date.now() < end && !callStopped(); ) await pause(100);
      return report(tab, `Waited ${wait} s.`);
    }
    const end = Date.now() + 20_000;
    for (;;) {
      // What is waited for may come with another page, which has to be one that the agent may use.
      const shown = { ...tab, visit: tab.tabs.inspect(tab.id)?.visit ?? tab.visit };
      // A refusal counts only if the page it was about is still there. If another one came
      // meanwhile, the next round asks about that.
      const refused = await refusalOf(shown, permit);
      if (refused && isStillThere(shown)) return failure(refused);
      const says = (words: string) => isSaid(tab.connection, access, words);
      let isMissing = wanted !== null && !(await says(wanted));
      let isThere = unwanted !== null && (await says(unwanted));
      // Of a page that came meanwhile nothing is known yet.
      if (!isStillThere(shown)) [isMissing, isThere] = [wanted !== null, unwanted !== null];
      // With both `text` and `gone` given, both have to hold, though the message names only
      // `text`.
      if (!isMissing && !isThere) return report(tab, wanted !== null ? `“${wanted}” is on the page.` : `“${unwanted}” is gone.`);
      // Checked after a look at the page, so even a call that was already stopped has looked once.
      if (Date.now() > end || callStopped()) {
        const what = isMissing ? `“${wanted}” has not appeared` : `“${unwanted}” is still there`;
        return { ...(await report(tab, `Still waiting after 20 seconds: ${what}.`)), isError: true };
      }
      await pause(250);
    }
  }

  // The keys are the names that `act` is called with.
  const actions: Record<string, (tab: Acting, args: ToolArguments) => Promise<ToolResult>> = {
    click,
    type,
    key,
    scroll,
    select_option: selectOption,
    wait_for: waitFor,
    async hover(tab, { ref }) {
      const { at } = await pointOf(tab.connection, await elementOf(tab, ref));
      await mouse(tab, "mouseMoved", at);
      await pause(300);
      return report(tab, `Pointer is over ${ref}.`);
    },
    async reload(tab) {
      if (answersForm(tab.page)) return failure(SENDS_AGAIN);
      // The answer isn't needed here: whether or not a question was put, reloading is the next
      // step once this returns.
      await askBeforeLosing(confirm, tab, "reload the page on");
      tab.page.reload();
      await waitForLoad(tab.page);
      return tab.tabs.state(tab.id)?.error
        ? failure(`Not reloaded: ${describeTab(tab.tabs.state(tab.id))}`)
        : report(tab, "Reloaded.");
    },
  };

  /** Acts in a tab whose site the agent may use. `seen` finds what a ref stands for, or fails. */
  return async function act(name: string, args: ToolArguments, tab: ChosenTab, seen: Acting["seen"]): Promise<ToolResult> {
    const connection = await connectTo(tab.page, "act on");
    const dialog = connection.dialog();
    if (dialog !== null) {
      return failure(
        `The page shows a dialog of its own that waits for the user: ${quote(dialog)}. Ask them to answer it first.`,
      );
    }
    // Comes before the caret is taken, so that keystrokes of the person and the agent don't mix in
    // one field.
    if (TAKES_FOCUS.has(name) && !(await typingRests(tab.page))) {
      return failure("The user is typing on this page. Try again once they have finished.");
    }
    // A click on a whole field puts the caret nowhere in particular.
    const isChoice = name === "click" && seen(args.ref).role === "textbox";
    return tab.tabs.awake(tab.id, async () => {
      // Opened once for the whole action, and `access` decides which frames are among them.
      const frames = await openFrames(connection, access);
      const caret = TAKES_FOCUS.has(name) ? await takeCaret(tab.page, connection, name) : null;
      try {
        // Goes by the caret that was just taken, which tells whether the person was in a secret
        // field. A click is let through, as it types nothing.
        if (name !== "click" && caret?.isInSecret && !(await typingRests(tab.page, true))) return failure(IN_SECRET);
        return await actions[name]!({ ...tab, connection, frames, seen, caret }, args);
      } catch (error) {
        // Comes before the check for a lost page, because a refusal says more exactly what
        // happened.
        if (error instanceof Refused) return failure(error.message);
        // What was looked at went with its page.
        if (!isStillThere(tab)) return failure(CHANGED);
        throw error;
      } finally {
        endDeed(tab.page);
        // `report` has done this already when an action went well. Here it covers those that
        // failed or threw before they got there.
        await caret?.giveBack();
        // A click on a whole text field leaves no chosen place, so the record goes and later
        // typing won't take the caret for a placed one.
        if (isChoice) lastActs.delete(tab.page);
        else if (TAKES_FOCUS.has(name)) lastActs.set(tab.page, { name, visit: tab.visit });
        if (TAKES_FOCUS.has(name) && !caret) leaveCaret(tab.page);
        // Several frames can share a session, so each session is released once. This frees the
        // page objects that the action held; nobody waits for it, and a session that has closed
        // meanwhile does no harm.
        const sessions = new Set(frames.map(({ session }) => session));
        for (const session of sessions) {
          void connection.send("Runtime.releaseObjectGroup", { objectGroup: "velmo-agent" }, session).catch(() => {});
        }
      }
    });
  };
}
