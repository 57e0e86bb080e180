/** Keeps what the person has typed into a page of theirs from being lost by what the agent does there. */
import { hasTyped } from "../typed-words.ts";
import type { ChosenTab } from "./chosen-tab.ts";
import { on, type PageElement, rootOf } from "./on-element.ts";
import { connectTo } from "./page-connection.ts";
import { quote, redactUrl } from "./page-content.ts";
import { framesOf } from "./page-frames.ts";

/** The refusal, also for a press by which the page wanted to go somewhere. */
export const keptForWords = (wanted?: string) =>
  `The user has typed something on this page that is not sent yet, so it ${
    wanted ? `did not go on to ${quote(redactUrl(wanted))}` : "stays as it is"
  }. Open your own tab with tabs_create, or ask them.`;

/** Whether leaving the page would lose words of the person's. What a press on `pressed` sends is not lost. */
export async function holdsWords({ page, isOwn }: Pick<ChosenTab, "page" | "isOwn">, pressed?: PageElement): Promise<boolean> {
  if (isOwn || !hasTyped(page)) return false;
  const connection = await connectTo(page, "read");
  const found = (await framesOf(connection)).map(async (frame) => {
    const from = pressed?.frame.id === frame.id ? pressed : await rootOf(connection, frame);
    return on<boolean>(connection, from, "holdsWords");
  });
  // A frame may go while it is asked, and its words with it.
  const [own, ...others] = await Promise.allSettled(found);
  if (own?.status === "rejected") throw own.reason;
  return [own, ...others].some((answer) => answer?.status === "fulfilled" && answer.value);
}
