import { app } from "electron";
import { openPrompt } from "../window/prompt.ts";
import PAGE from "./approval.html?raw";
import type { PhoneQuestion } from "./phone-server.ts";
import { type ApprovalWords, type Decision, describeApproval, normalizeDecision } from "./policy.ts";
import type { Box, Point, Size } from "./screen.ts";

/** The page reports the answer by navigating to this URL. The navigation is intercepted, and the domain doesn't exist. */
const APPROVAL_ORIGIN = "https://phone-approval.velmo.invalid/";

/** Data for the page. Text from the phone is inserted as text, never as HTML. */
type Shown = ApprovalWords & {
  shot: string | null;
  box: Box | null;
  point: Point | null;
  screen: Size | null;
  origin: string;
};

const TYPES = { "/9j/": "image/jpeg", iVBOR: "image/png", UklGR: "image/webp" };

/** Returns a data URL for an image, or null if the data isn't an image. */
function screenshotUrl(base64: unknown): string | null {
  if (typeof base64 !== "string" || base64.length < 16) return null;
  const type = Object.entries(TYPES).find(([start]) => base64.startsWith(start))?.[1];
  return type ? `data:${type};base64,${base64}` : null;
}

/**
 * Shows the approval prompt in its own window, until the person answers. Resolves with "unanswered" if the window can't be shown. Never
 * rejects.
 */
export function askInWindow({ verdict, facts }: PhoneQuestion, { signal }: { signal?: AbortSignal } = {}): Promise<Decision> {
  if (signal?.aborted) return Promise.resolve("deny");
  const words: Shown = {
    ...describeApproval(verdict, facts),
    shot: screenshotUrl(facts.screenshot),
    box: verdict.box ?? null,
    point: verdict.point ?? null,
    screen: verdict.screen ?? null,
    origin: APPROVAL_ORIGIN,
  };
  return new Promise((resolve) => {
    const { window, shown } = openPrompt({
      title: "Allow this on the agent’s phone?",
      width: 460,
      height: words.shot ? 840 : 520,
      minWidth: 380,
      minHeight: 520,
      backgroundColor: "#fafaf8",
      page: PAGE,
      words,
    });
    const refused = () => finish("deny");
    let open = true;
    function finish(decision: Decision) {
      if (!open) return;
      open = false;
      signal?.removeEventListener("abort", refused);
      if (!window.isDestroyed()) window.destroy();
      resolve(decision);
    }

    window.once("closed", refused);
    signal?.addEventListener("abort", refused, { once: true });
    window.webContents.on("will-navigate", ({ url }) => {
      const answer = url.startsWith(APPROVAL_ORIGIN) ? url.slice(APPROVAL_ORIGIN.length) : null;
      const decision = answer === "unanswered" ? "deny" : normalizeDecision(answer);
      // Don't destroy the window inside its own event handler.
      setImmediate(finish, decision);
    });
    shown.then(
      () => void (open && app.dock?.bounce("critical")),
      (error) => {
        if (open) console.warn("[velmo] could not show the approval window:", error);
        finish("unanswered");
      },
    );
  });
}
