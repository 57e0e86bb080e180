/** The caret is the person's: the agent takes it for as long as it acts, and keeps a place of its own. */
import type { WebContents } from "electron";
import { isPersonsCaret } from "../presses.ts";
import { handleOf, on } from "./on-element.ts";
import type { PageConnection } from "./page-connection.ts";
import { type Focus, focusedElement } from "./page-element.ts";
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

export const hasPlace = (page: WebContents) => places.has(page);

async function placeOf(connection: PageConnection, { element }: NonNullable<Focus>): Promise<Place> {
  const { frame, objectId } = element;
  const { node } = await connection.send("DOM.describeNode", { objectId }, frame.session);
  return { frame, node: node.backendNodeId };
}

/** Remembers the field that the person is in; null when they are in none. */
export async function takeCaret(page: WebContents, connection: PageConnection): Promise<PersonsCaret | null> {
  const look = async () => focusedElement(connection, await framesOf(connection)).catch(() => null);
  const focus = isPersonsCaret(page) ? await look() : null;
  if (!focus?.info.editable) {
    places.delete(page);
    return null;
  }
  const { element, info } = focus;
  const theirs = await placeOf(connection, focus);
  await on(connection, element, "keepCaret");
  const isFilled = Boolean(await on<string | null>(connection, element, "value"));
  let isGiven = false;

  async function giveBack() {
    const now = await look();
    const place = now && (await placeOf(connection, now));
    if (place?.node === theirs.node && place.frame.id === theirs.frame.id) return;
    if (now && place) {
      places.set(page, place);
      await on(connection, now.element, "keepCaret");
    }
    const isBack = await on<boolean>(connection, element, "comeBack").catch(() => false);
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
