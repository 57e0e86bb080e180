import type { Session } from "../accounts/sessions.ts";
import type { Apps } from "../apps/apps.ts";
import type { Brimlos } from "../apps/brimlos.ts";
import { PublicError } from "../public-error.ts";
import { createVideoEncoder } from "./encode-video.ts";
import { type ShownApp, showApp } from "./render-app.ts";
import { streamInPieces } from "./stream-in-pieces.ts";

/** Timeout in ms for drawing the page, and for each frame of a video. Above it, the page hangs. */
const LIMIT = 115_000;
/** Timeout in ms for the whole export, since only a few run in parallel. A video takes 20 s, or minutes on a slow computer. */
const WHOLE_LIMIT = 900_000;
const SCREEN = { width: 1280, height: 720 };
const FRAMES_A_SECOND = 30;
const SECONDS = 10;

/** The app to export: the accepted version, or the one proposed in a chat. */
type Wanted = { session: Session; workspaceId: string; brimloId: number; chatId?: number | null };

/** Exports an app's page as a file. The app runs on a copy of its data, so an export changes nothing. */
export function createExports({ apps, brimlos }: { apps: Apps; brimlos: Brimlos }) {
  async function make(
    { session, workspaceId, brimloId, chatId }: Wanted,
    verb: "export" | "record",
    work: (shown: ShownApp, onFrame: () => void) => Promise<Uint8Array>,
  ): Promise<ReadableStream<Uint8Array>> {
    const page = await apps.page(workspaceId, brimloId, chatId);
    if (!page) throw new PublicError(`This app has no page yet, so there is nothing to ${verb}.`);
    if (page.failure)
      throw new PublicError(`This app’s page can’t be built. Ask Velmo to repair it, then try again.\n${page.failure}`);
    const app = await apps.connectForTrial(session, workspaceId, brimloId, chatId, { limit: null });
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), LIMIT);
    const wholeTimer = setTimeout(() => limit.abort(), WHOLE_LIMIT);
    let shown: ShownApp | null = null;
    try {
      const { title } = brimlos.get(workspaceId, brimloId);
      const signal = AbortSignal.any([session.signal, limit.signal]);
      shown = await showApp({ title, jsCode: page.jsCode, app, ...SCREEN, isFilmed: verb === "record", signal });
      if (shown.isEmpty) throw new PublicError(`This app shows nothing, so there is nothing to ${verb}.`);
      return streamInPieces(await work(shown, () => timer.refresh()), session.accountId);
    } catch (error) {
      if (limit.signal.aborted) throw new PublicError("This app took too long to be drawn. Try again.");
      throw error;
    } finally {
      clearTimeout(timer);
      clearTimeout(wholeTimer);
      await shown?.close();
      (app as unknown as Disposable)[Symbol.dispose]();
    }
  }

  return {
    pdf: (wanted: Wanted) => make(wanted, "export", (shown) => shown.pdf()),
    png: (wanted: Wanted) => make(wanted, "export", (shown) => shown.png()),
    async mp4(wanted: Wanted) {
      await using film = await createVideoEncoder(FRAMES_A_SECOND);
      return await make(wanted, "record", async (shown, onFrame) => {
        let first: Uint8Array | null = null;
        let moves = false;
        for (let frame = 0; frame < SECONDS * FRAMES_A_SECOND; frame++) {
          const picture = await shown.step(1000 / FRAMES_A_SECOND);
          onFrame();
          first ??= picture;
          moves ||= Buffer.compare(first, picture) !== 0;
          await film.add(picture);
        }
        if (!moves) throw new PublicError("Nothing moves in this app, so there is nothing to record.");
        return film.end();
      });
    },
  };
}
