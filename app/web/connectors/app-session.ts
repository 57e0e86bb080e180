import { newMessagePortRpcSession, type RpcStub, RpcTarget } from "capnweb";
import { rateLimitCapability } from "../connections/rate-limit.ts";
import { answerFrameReady, handshakePort } from "../foundation/frames/frame-documents.ts";
import { handleFrameErrorMessage } from "../foundation/frames/frame-errors.ts";
import type { ResolvedThemeMode } from "../foundation/look/theme.ts";
import { oncePerFrame } from "../foundation/next-frame.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";

export type AppPage = NonNullable<Awaited<ReturnType<AccountStub["getGatekeeperApp"]>>>;
export type WorkspaceTarget = { workspaceId: string; brimloId?: number };
/** The frame's rectangle before the change, and whether the page will be resized. */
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

export function parseGatekeeperAppTarget(workspaceId: unknown, brimloId?: unknown): WorkspaceTarget {
  const isApp = Number.isSafeInteger(brimloId) && (brimloId as number) >= 0;
  if (typeof workspaceId !== "string" || !WORKSPACE_ID.test(workspaceId) || (brimloId !== undefined && !isApp)) {
    throw new TypeError("Invalid gatekeeper app workspace target.");
  }
  return { workspaceId, ...(isApp && { brimloId: brimloId as number }) };
}
export function validateGatekeeperAppPrompt(text: unknown): string {
  if (typeof text !== "string") throw new TypeError("Gatekeeper app prompt must be text.");
  const prompt = text.trim();
  if (!prompt) throw new TypeError("Gatekeeper app prompt cannot be empty.");
  if (prompt.length > MAX_PROMPT) throw new RangeError("Gatekeeper app prompt is too long.");
  return prompt;
}

type AppSessionHost = {
  appId: string;
  openWorkspace: (target: WorkspaceTarget) => void;
  openPrompt: (prompt: string) => void;
  /** Workspace titles by id; null for ids that the person has no workspace for. */
  titlesOf: (ids: unknown[]) => Promise<(string | null)[]>;
  themeMode: () => ResolvedThemeMode;
  /** Shows the frame fullscreen in the window, or in its page again. */
  present: (full: boolean) => Presented;
  closed: () => void;
};
interface ThemeTarget extends RpcTarget {
  setThemeMode(mode: ResolvedThemeMode): void;
}
type AppHostActions = Pick<AppSessionHost, "openWorkspace" | "openPrompt" | "titlesOf"> & {
  followTheme: (target: RpcStub<ThemeTarget>) => ResolvedThemeMode;
  setPresenting: (full: boolean) => Promise<Presented>;
};

/** The RPC object for the app: everything that the app can call. */
class GatekeeperAppHost extends RpcTarget {
  #ui: RpcTarget;
  #powers: AppHostActions;
  constructor(ui: RpcTarget, powers: AppHostActions) {
    super();
    this.#ui = ui;
    this.#powers = powers;
  }
  get ui() {
    return this.#ui;
  }
  openWorkspace(workspaceId: unknown, brimloId?: unknown) {
    this.#powers.openWorkspace(parseGatekeeperAppTarget(workspaceId, brimloId));
  }
  resolveWorkspaceTitles(ids: unknown) {
    if (!Array.isArray(ids) || ids.length > MAX_TITLES) throw new TypeError("Invalid workspace title lookup.");
    return this.#powers.titlesOf(ids);
  }
  openPrompt(text: unknown) {
    this.#powers.openPrompt(validateGatekeeperAppPrompt(text));
  }
  subscribeTheme(target: RpcStub<ThemeTarget>) {
    return this.#powers.followTheme(target);
  }
  setPresenting(full: unknown) {
    return this.#powers.setPresenting(full === true);
  }
}

/** The RPC session with a connector's app in its sandboxed iframe. An app that starts a second handshake is disconnected. */
export class AppSession {
  #page: AppPage;
  #told: AppSessionHost;
  #app: Disposable | null = null;
  #endLimits = () => {};
  #theme: RpcStub<ThemeTarget> | null = null;
  #isFull = false;
  #wanted = false;
  #waiting: ((presented: Presented) => void)[] = [];
  #closed = false;
  /** Fullscreen requests within one animation frame are combined: only the last one is applied. */
  #presenting = oncePerFrame(() => {
    const waiting = this.#waiting.splice(0);
    const presented = this.#wanted === this.#isFull ? UNCHANGED : this.#told.present(this.#wanted);
    this.#isFull = this.#wanted;
    for (const answer of waiting) answer(presented);
  });

  constructor(page: AppPage, told: AppSessionHost) {
    this.#page = page;
    this.#told = told;
  }

  /** Handles every `message` event of the window. Accepts only messages from this frame, whose sandbox gives it the origin "null". */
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
    const host = new GatekeeperAppHost(capability, {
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

  /** Reports a theme change to the app. Apps whose callback fails are not called again. */
  async updateTheme(mode: ResolvedThemeMode) {
    const target = this.#theme;
    try {
      await target?.setThemeMode(mode);
    } catch {
      if (this.#theme !== target) return;
      target?.[Symbol.dispose]();
      this.#theme = null;
    }
  }
  /** Ends fullscreen at the person's request. */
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
