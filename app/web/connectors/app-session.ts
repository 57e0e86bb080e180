import { newMessagePortRpcSession, type RpcStub, RpcTarget } from "capnweb";
import { rateLimitCapability } from "../connections/rate-limit.ts";
import { answerFrameReady, handshakePort } from "../foundation/frames/frame-documents.ts";
import { handleFrameErrorMessage } from "../foundation/frames/frame-errors.ts";
import type { ResolvedThemeMode } from "../foundation/look/theme.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";

export type AppPage = NonNullable<Awaited<ReturnType<AccountStub["getGatekeeperApp"]>>>;
export type WorkspaceTarget = { workspaceId: string; brimloId?: number };
/** Where the frame was before it grew, and whether its page will see another size. */
export type Presented = { rect: { left: number; top: number; width: number; height: number } | null; willResize: boolean };

const LIMITS = {
  maxConcurrency: 8,
  maxCallsPerMinute: 600,
  maxPendingCalls: 128,
  onRateLimit: "throttle",
  label: "Gatekeeper app",
} as const;
const MAX_TITLES = 100;
const MAX_PROMPT = 4_000;
const WORKSPACE_ID = /^([0-9a-f]{64}|[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12})$/;
const UNCHANGED: Presented = { rect: null, willResize: false };

export function checkTarget(workspaceId: unknown, brimloId?: unknown): WorkspaceTarget {
  const isApp = Number.isSafeInteger(brimloId) && (brimloId as number) >= 0;
  if (typeof workspaceId !== "string" || !WORKSPACE_ID.test(workspaceId) || (brimloId !== undefined && !isApp)) {
    throw new TypeError("Invalid gatekeeper app workspace target.");
  }
  return { workspaceId, ...(isApp && { brimloId: brimloId as number }) };
}
export function checkPrompt(text: unknown): string {
  if (typeof text !== "string") throw new TypeError("Gatekeeper app prompt must be text.");
  const prompt = text.trim();
  if (!prompt) throw new TypeError("Gatekeeper app prompt cannot be empty.");
  if (prompt.length > MAX_PROMPT) throw new RangeError("Gatekeeper app prompt is too long.");
  return prompt;
}

type Told = {
  appId: string;
  openWorkspace: (target: WorkspaceTarget) => void;
  openPrompt: (prompt: string) => void;
  /** The title of each workspace, or null where the person has none of that id. */
  titlesOf: (ids: unknown[]) => Promise<(string | null)[]>;
  themeMode: () => ResolvedThemeMode;
  /** Shows the frame over the whole window, or in its page again. */
  present: (full: boolean) => Presented;
  closed: () => void;
};
interface ThemeTarget extends RpcTarget {
  setThemeMode(mode: ResolvedThemeMode): void;
}
type Powers = Pick<Told, "openWorkspace" | "openPrompt" | "titlesOf"> & {
  followTheme: (target: RpcStub<ThemeTarget>) => ResolvedThemeMode;
  setPresenting: (full: boolean) => Promise<Presented>;
};

/** Everything that the app can reach. */
class AppHost extends RpcTarget {
  #ui: RpcTarget;
  #powers: Powers;
  constructor(ui: RpcTarget, powers: Powers) {
    super();
    this.#ui = ui;
    this.#powers = powers;
  }
  get ui() {
    return this.#ui;
  }
  openWorkspace(workspaceId: unknown, brimloId?: unknown) {
    this.#powers.openWorkspace(checkTarget(workspaceId, brimloId));
  }
  resolveWorkspaceTitles(ids: unknown) {
    if (!Array.isArray(ids) || ids.length > MAX_TITLES) throw new TypeError("Invalid workspace title lookup.");
    return this.#powers.titlesOf(ids);
  }
  openPrompt(text: unknown) {
    this.#powers.openPrompt(checkPrompt(text));
  }
  subscribeTheme(target: RpcStub<ThemeTarget>) {
    return this.#powers.followTheme(target);
  }
  setPresenting(full: unknown) {
    return this.#powers.setPresenting(full === true);
  }
}

/** The conversation with a service's app in its sandboxed frame. An app that begins a second one loses both. */
export class AppSession {
  #page: AppPage;
  #told: Told;
  #app: Disposable | null = null;
  #endLimits = () => {};
  #theme: RpcStub<ThemeTarget> | null = null;
  #isFull = false;
  #wanted = false;
  #waiting: ((presented: Presented) => void)[] = [];
  #closed = false;
  /** Several requests between two frames are one switch, to the last of them. */
  #presenting = oncePerFrame(() => {
    const waiting = this.#waiting.splice(0);
    const presented = this.#wanted === this.#isFull ? UNCHANGED : this.#told.present(this.#wanted);
    this.#isFull = this.#wanted;
    for (const answer of waiting) answer(presented);
  });

  constructor(page: AppPage, told: Told) {
    this.#page = page;
    this.#told = told;
  }

  /** For every message that reaches the window: only those of this frame, which has no origin, are taken. */
  receive(event: MessageEvent, frame: Window | null | undefined) {
    if (!frame || event.source !== frame || event.origin !== "null" || this.#closed) return;
    const context = { surface: "gatekeeper-app", gatekeeperVendorId: this.#told.appId };
    if (handleFrameErrorMessage(event, frame, context)) return;
    if (answerFrameReady(event.data, frame, this.#page.iframeHtml)) return;
    const port = handshakePort(event);
    if (!port) return;
    if (!this.#app) return this.#connect(port);
    port.close();
    this.close();
    this.#told.closed();
  }

  #connect(port: MessagePort) {
    const { capability, close } = rateLimitCapability(this.#page.ui as never, LIMITS);
    this.#endLimits = close;
    const { openWorkspace, openPrompt, titlesOf, themeMode } = this.#told;
    const host = new AppHost(capability, {
      openWorkspace,
      openPrompt,
      titlesOf,
      followTheme: (target) => {
        this.#theme?.[Symbol.dispose]();
        this.#theme = target.dup();
        return themeMode();
      },
      setPresenting: (full) =>
        new Promise((answer) => {
          if (this.#closed) return answer(UNCHANGED);
          this.#wanted = full;
          this.#waiting.push(answer);
          this.#presenting.ask();
        }),
    });
    this.#app = newMessagePortRpcSession(port, host);
  }

  /** The studio's colours changed. An app that doesn't want to know is not told again. */
  async setTheme(mode: ResolvedThemeMode) {
    const target = this.#theme;
    try {
      await target?.setThemeMode(mode);
    } catch {
      if (this.#theme !== target) return;
      target?.[Symbol.dispose]();
      this.#theme = null;
    }
  }
  /** The person wants the studio back. */
  endPresenting() {
    this.#wanted = false;
    if (this.#isFull) this.#told.present(false);
    this.#isFull = false;
  }

  close() {
    this.#closed = true;
    this.#endLimits();
    this.#presenting.cancel();
    for (const answer of this.#waiting.splice(0)) answer(UNCHANGED);
    this.endPresenting();
    this.#theme?.[Symbol.dispose]();
    this.#theme = null;
    this.#app?.[Symbol.dispose]();
    this.#app = null;
  }
}
