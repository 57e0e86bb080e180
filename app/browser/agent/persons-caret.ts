/** The caret is the person's: the agent takes it for as long as it acts, and keeps a place of its own. */
import type { WebContents } from "electron";
import type { PageConnection } from "../page-connection.ts";
import { isLongAtRest, isPersonsCaret, leaveCaret } from "../presses.ts";
import { handleOf, on } from "./on-element.ts";
import { type Focus, focusedElement, infoOf } from "./page-element.ts";
import { framesOf, type PageFrame } from "./page-frames.ts";
import { protectedFieldReason } from "./protected-fields.ts";

export type PersonsCaret = {
  /** Whether they are in a field that the agent learns nothing of, with something in it. */
  isInSecret: boolean;
  giveBack: () => Promise<void>;
};
type Place = { frame: PageFrame; node: number };
/** Where the agent was when it gave the caret back. */
const places = new WeakMap<WebContents, Place>();

/** Where the person was when the agent left a list of suggestions open, until its next act. */
const owed = new WeakMap<WebContents, Place>();

export const hasPlace = (page: WebContents) => places.has(page);

async function placeOf(connection: PageConnection, { element }: Pick<NonNullable<Focus>, "element">): Promise<Place> {
  const { frame, objectId } = element;
  const { node } = await connection.send("DOM.describeNode", { objectId }, frame.session);
  return { frame, node: node.backendNodeId };
}

/** Remembers the field that the person is in; null when they are in none. */
export async function takeCaret(page: WebContents, connection: PageConnection, act: string): Promise<PersonsCaret | null> {
  const look = async () => focusedElement(connection, await framesOf(connection)).catch(() => null);
  const left = owed.get(page);
  owed.delete(page);
  const lookAgain = async ({ frame, node }: Place) => {
    const element = { frame, objectId: await handleOf(connection, frame, node), name: "" };
    return { element, info: await infoOf(connection, element) };
  };
  const focus = isPersonsCaret(page) ? await look() : left ? await lookAgain(left).catch(() => null) : null;
  if (!focus?.info.editable) {
    places.delete(page);
    return null;
  }
  const { element, info } = focus;
  const theirs = await placeOf(connection, focus);
  if (isPersonsCaret(page)) await on(connection, element, "keepCaret");
  const isFilled = Boolean(await on<string | null>(connection, element, "value"));
  let isGiven = false;

  async function giveBack() {
    const now = await look();
    const place = now && (await placeOf(connection, now));
    if (place?.node === theirs.node && place.frame.id === theirs.frame.id) return leaveCaret(page, true);
    // A click after it takes one of them.
    const hasChosen = left && act === "click";
    if (now && !hasChosen && isLongAtRest(page) && (await on<boolean>(connection, now.element, "suggests"))) {
      owed.set(page, theirs);
      leaveCaret(page);
      return;
    }
    if (now && place) {
      places.set(page, place);
      await on(connection, now.element, "keepCaret");
    }
    const isBack = await on<boolean>(connection, element, "comeBack").catch(() => false);
    if (isBack) leaveCaret(page, true);
    // Their next space would press the button again.
    if (!isBack && now && !now.info.editable) await on(connection, now.element, "leave");
  }
  return {
    isInSecret: isFilled && protectedFieldReason(info) !== null,
    async giveBack() {
      if (isGiven || connection.dialog() !== null) return;
      isGiven = true;
      // The field may have gone with its page.
      await giveBack().catch(() => {});
    },
  };
}

/** What has the focus as far as the agent is concerned, which gets it again. */
export async function agentsFocus({
  page,
  connection,
  frames,
}: {
  page: WebContents;
  connection: PageConnection;
  frames: readonly PageFrame[];
}): Promise<Focus> {
  const place = isPersonsCaret(page) ? places.get(page) : undefined;
  const frame = place && frames.find(({ id, document }) => id === place.frame.id && document === place.frame.document);
  if (place && frame) {
    const element = { frame, objectId: await handleOf(connection, frame, place.node), name: "" };
    if (!(await on<boolean>(connection, element, "comeBack"))) return null;
  }
  return focusedElement(connection, frames);
}
