/** Smoke test of an app in a hidden frame, with a copy of its data. */
import type { RpcStub } from "capnweb";
import type { Brimlo, VerificationReport } from "../../../../server-api/index.ts";
import { isRecord } from "../../../common/is-record.ts";
import { answerFrameReady, ISOLATED_FRAME_URL } from "../../foundation/frames/frame-documents.ts";
import { APP_SANDBOX } from "./app-host.ts";
import { AppLink } from "./app-link.ts";
import { buildFramePage } from "./frame-page.ts";
import { servePageSession } from "./page-session.ts";

/** Timeout in ms for the page's first response. */
const START_TIMEOUT = 18_000;
/** Timeout in ms for the whole check, also if the page still responds. It is long because each step is slow on a busy computer. */
const TOTAL_TIMEOUT = 60_000;
/** Part of the server's error for calls that can't be undone. Such errors aren't faults of the app. */
const BLOCKED_CALL_ERROR = "while the app is being tried out";
const ASK_EVERY = 700;
/** After this many unanswered messages in a row, the check ends without a result: the page may hang, or the computer may be busy. */
const MAX_UNHEARD = 10;

type ProbeResult = {
  found: boolean;
  errors: string[];
  skippedBecause?: string;
  label?: string;
  filled?: string[];
  changed?: boolean;
  settled?: boolean;
  /** A required field that prevents submitting the form. */
  missing?: string | null;
  /** The page answered first, but then stopped. */
  hangs?: boolean;
};

/** Report for the agent. Only certain errors make the check fail. */
export function toVerificationReport(tried: ProbeResult | null, calls: readonly string[]): VerificationReport {
  const leftOut = calls.filter((call) => call.includes(BLOCKED_CALL_ERROR));
  const failedCalls = calls.filter((call) => !leftOut.includes(call));
  if (!tried) return { ran: false, ok: false, reason: "The preview did not answer in time.", findings: [] };
  const { found, label, filled = [], changed, settled, missing, hangs } = tried;
  const errors = tried.errors.filter((error) => !error.includes(BLOCKED_CALL_ERROR));
  if (!found && !hangs && !errors.length && !failedCalls.length) return { ran: true, ok: true, skipped: true, findings: [] };
  const what = found
    ? `Pressing ${label ? `"${label}"` : "the main button"}${filled.length ? ` after filling in ${filled.join(", ")}` : ""}`
    : "Opening the page";
  const findings: string[] = [];
  if (failedCalls.length) findings.push(`${what} made a call to the app's backend fail: ${failedCalls.join(" | ")}`);
  const others = errors.filter((error) => !failedCalls.some((call) => call.includes(error)));
  if (others.length) findings.push(`${what} raised errors in the page: ${others.join(" | ")}`);
  const ok = findings.length === 0;
  if (hangs && ok) {
    const silence = `${what} left it without an answer for ${Math.round((MAX_UNHEARD * ASK_EVERY) / 1_000)} seconds.`;
    const reason = `${silence} This computer may be busy, or a script of the page may never end.`;
    return { ran: false, ok: false, reason, findings: [] };
  }
  if (leftOut.length) findings.push(`${what} was tried without what would change something outside: ${leftOut.join(" | ")}`);
  else if (found && !changed && !hangs) {
    findings.push(
      missing
        ? `${what} was stopped by the form: “${missing}” still lacks a value.`
        : `${what} changed nothing that could be seen. If something should have happened, check what the button does.`,
    );
  }
  const unclear = found && changed && !settled && ok;
  return {
    ran: true,
    ok,
    ...(unclear && {
      skipped: true,
      reason: "the page keeps changing on its own, so pressing the button could not be told apart from it",
    }),
    ...(label && { label }),
    findings,
  };
}

/** Opens the app in a hidden frame, fills in its form, clicks the main button, and reports the result. */
export async function tryApp(app: RpcStub<Brimlo>, chatId: number | null): Promise<VerificationReport> {
  const bundle = await app.getUiBundle(chatId);
  if (!bundle) return { ran: true, ok: true, skipped: true, findings: [] };
  const page = buildFramePage(bundle.jsCode, { forTrial: true });
  const link = new AppLink();
  const failedCalls: string[] = [];
  link.onFailure = (name, error) =>
    void failedCalls.push(`${name}: ${error instanceof Error ? error.message : String(error)}`.slice(0, 500));
  await link.lead(() => app.connectForTrial(chatId));
  const frame = Object.assign(document.createElement("iframe"), {
    src: ISOLATED_FRAME_URL,
    title: "App check",
    tabIndex: -1,
    inert: true,
  });
  frame.setAttribute("sandbox", APP_SANDBOX);
  // The frame has a normal size and position, because browsers pause animations in frames off screen.
  frame.style.cssText =
    "position:fixed;left:0;top:0;width:1280px;height:800px;border:0;opacity:0;pointer-events:none;z-index:-1;visibility:visible";
  const id = crypto.randomUUID();
  const sessions: Disposable[] = [];
  const { promise, resolve } = Promise.withResolvers<ProbeResult | null>();
  /** Unanswered messages since the page's last response. Null before the first response. */
  let unheard: number | null = null;
  let pressed: Pick<ProbeResult, "found" | "label" | "filled"> = { found: false };
  const receive = ({ source, origin, data, ports }: MessageEvent) => {
    const inner = frame.contentWindow;
    if (!inner || source !== inner || origin !== "null" || answerFrameReady(data, inner, page)) return;
    if (data === "handshake" && ports[0]) sessions.push(servePageSession(ports[0], link.door));
    else if (!isRecord(data)) return;
    else if (data.type === "boot-error") resolve({ found: false, errors: [String(data.message)] });
    else if (data.type === "velmo-verify-alive" && data.id === id) {
      clearTimeout(startTimer);
      unheard = 0;
      if (isRecord(data.pressed)) pressed = { found: true, ...data.pressed };
    } else if (data.type === "velmo-verify-result" && data.id === id && isRecord(data.result))
      resolve(data.result as ProbeResult);
  };
  window.addEventListener("message", receive);
  // Restores the focus whenever the tested app takes it, so that the person can keep typing.
  let focused = document.activeElement;
  const keepFocus = setInterval(() => {
    // Several apps may be tested in parallel, so a test frame never counts as the previous focus.
    if (!document.activeElement?.matches("iframe[inert]")) focused = document.activeElement;
    else if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }, 30);
  document.body.append(frame);
  const asking = setInterval(() => {
    frame.contentWindow?.postMessage({ type: "velmo-verify", id }, "*");
    if (unheard !== null && ++unheard > MAX_UNHEARD) resolve({ errors: [], hangs: true, ...pressed });
  }, ASK_EVERY);
  const startTimer = setTimeout(() => resolve(null), START_TIMEOUT);
  const totalTimer = setTimeout(() => resolve(null), TOTAL_TIMEOUT);
  try {
    return toVerificationReport(await promise, failedCalls);
  } finally {
    clearInterval(asking);
    clearInterval(keepFocus);
    clearTimeout(startTimer);
    clearTimeout(totalTimer);
    window.removeEventListener("message", receive);
    frame.remove();
    link.close("The trial is over.");
    for (const session of sessions) session[Symbol.dispose]();
  }
}
