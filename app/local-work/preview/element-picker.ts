/**
 * "Select element": the person clicks an element of the previewed page. The script runs in an isolated world and returns its result as the
 * value of the evaluation, so that no page can trigger or forge a pick.
 */
import type { BaseWindow, WebContents } from "electron";
import type { Picked, Result } from "../../bridge/records.ts";
import { sanitizePick } from "./element-pick.ts";
import PICK_SCRIPT from "./page/pick.js?raw";

const CANCEL_SCRIPT = "typeof __velmoPickCancel === 'function' && __velmoPickCancel()";

type PreviewSource = "local" | "remote";
type Pick = { page: WebContents; context: number | null; cancelled: boolean };

type Collaborators = {
  /** Returns the page that is visible in the window's Preview. */
  shownPreviewContents: (window: BaseWindow) => { page: WebContents; source: PreviewSource } | null;
  tellPicked: (window: BaseWindow, picked: Picked) => void;
};

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export function createElementPicker({ shownPreviewContents, tellPicked }: Collaborators) {
  const picks = new WeakMap<BaseWindow, Pick>();

  async function outcome(pick: Pick, source: PreviewSource): Promise<Picked> {
    const { debugger: protocol } = pick.page;
    const nothing: Picked = { ok: true, pick: null, source };
    try {
      const { frameTree } = await protocol.sendCommand("Page.getFrameTree");
      const world = { frameId: frameTree.frame.id, worldName: "velmo-picker" };
      const { executionContextId: contextId } = await protocol.sendCommand("Page.createIsolatedWorld", world);
      // The pick was cancelled before the script started.
      if (pick.cancelled) return nothing;
      pick.context = contextId;
      const evaluation = { expression: PICK_SCRIPT, contextId, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await protocol.sendCommand("Runtime.evaluate", evaluation);
      if (exceptionDetails) return { ok: false, error: "The page could not be inspected." };
      return { ok: true, pick: sanitizePick(result.value), source };
    } catch {
      return pick.cancelled ? nothing : { ok: false, error: "The pick ended: the page was left or loaded again." };
    }
  }

  return {
    /** Returns at once. `tellPicked` is called once, when the pick has ended. */
    async startPick(window: BaseWindow): Promise<Result> {
      if (picks.has(window)) return { ok: false, error: "Already picking an element." };
      const shown = shownPreviewContents(window);
      if (!shown) return { ok: false, error: "There is no page in the Preview to pick from." };
      const { page, source } = shown;
      const protocol = page.debugger;
      const attachedHere = !protocol.isAttached();
      try {
        if (attachedHere) protocol.attach("1.3");
      } catch (error) {
        const reason = messageOf(error);
        const todo = "If DevTools is open on it, close DevTools and try again.";
        return { ok: false, error: `The page could not be inspected (${reason}). ${todo}` };
      }
      const pick: Pick = { page, context: null, cancelled: false };
      picks.set(window, pick);
      void outcome(pick, source).then((picked) => {
        picks.delete(window);
        if (attachedHere && !page.isDestroyed() && protocol.isAttached()) protocol.detach();
        tellPicked(window, picked);
      });
      return { ok: true };
    },
    cancelPick(window: BaseWindow): { ok: boolean } {
      const pick = picks.get(window);
      if (!pick) return { ok: true };
      pick.cancelled = true;
      const { page, context } = pick;
      if (context !== null && !page.isDestroyed() && page.debugger.isAttached()) {
        // If the page is gone, the pick has already ended.
        void page.debugger.sendCommand("Runtime.evaluate", { expression: CANCEL_SCRIPT, contextId: context }).catch(() => {});
      }
      return { ok: true };
    },
  };
}
