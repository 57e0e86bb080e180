import { newMessagePortRpcSession, type RpcStub, RpcTarget } from "capnweb";
import { answerFrameReady, handshakePort } from "../foundation/frames/frame-documents.ts";
import { handleFrameErrorMessage } from "../foundation/frames/frame-errors.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { rateLimitCapability } from "./rate-limit.ts";

/** A service's page for selecting a resource, and the RPC object that the page may call. */
export type ConfiguratorFrame = Awaited<ReturnType<AccountStub["startResourceConfigurator"]>>;

const LIMITS = {
  maxConcurrency: 4,
  maxCallsPerMinute: 120,
  maxPendingCalls: 32,
  onRateLimit: "reject",
  label: "Resource configurator",
} as const;
const CONFIGURATOR_MIN_HEIGHT = 80;
const CONFIGURATOR_MAX_HEIGHT = 720;
/** Height in px that stays free around the frame. */
const AROUND = 120;
const CONFIGURATOR_MAX_SCROLL = 1000;

export type Heights = { frame: number; layout: number };
export const FIRST_HEIGHTS: Heights = { frame: CONFIGURATOR_MIN_HEIGHT, layout: CONFIGURATOR_MIN_HEIGHT };

/** Returns the height of the frame and the height that it occupies in the form, both clamped. Returns null if the input isn't a number. */
export function heightsFor(frame: unknown, layout: unknown, windowHeight: number): Heights | null {
  if (!Number.isFinite(frame)) return null;
  const most = Math.max(CONFIGURATOR_MIN_HEIGHT, Math.min(CONFIGURATOR_MAX_HEIGHT, windowHeight - AROUND));
  const fit = (height: unknown) => Math.min(most, Math.max(CONFIGURATOR_MIN_HEIGHT, Math.ceil(height as number)));
  return { frame: fit(frame), layout: fit(Number.isFinite(layout) ? layout : frame) };
}
const scrollStep = (value: unknown) => Math.min(CONFIGURATOR_MAX_SCROLL, Math.max(-CONFIGURATOR_MAX_SCROLL, Number(value) || 0));

type SessionCallbacks = {
  initialResource: () => { resourceUrl: string; resourceUrlPattern: string } | null;
  resize: (heights: Heights) => void;
  /** Reports whether a resource is selected. A page that never calls this counts as ready after loading. */
  selection: (ready: boolean) => void;
  scroll: (x: number, y: number) => void;
  /** Returns the position of the frame in the window. */
  place: () => { top: number; height: number };
  closed: () => void;
};

/** RPC object for the frame. It exposes only these methods. */
class ResourceConfiguratorHost extends RpcTarget {
  #gatekeeper: RpcTarget;
  #told: SessionCallbacks;
  constructor(gatekeeper: RpcTarget, told: SessionCallbacks) {
    super();
    this.#gatekeeper = gatekeeper;
    this.#told = told;
  }
  get gatekeeper() {
    return this.#gatekeeper;
  }
  getInitialResource() {
    return this.#told.initialResource();
  }
  resize(frame: unknown, layout?: unknown) {
    const heights = heightsFor(frame, layout, window.innerHeight);
    if (heights) this.#told.resize(heights);
  }
  setSelectionReady(ready: unknown) {
    this.#told.selection(Boolean(ready));
  }
  forwardScroll(x: unknown, y: unknown) {
    this.#told.scroll(scrollStep(x), scrollStep(y));
  }
}

/** RPC methods that the frame provides. */
interface Picker extends RpcTarget {
  updateViewport(top: number, windowHeight: number): void;
  windowResized(): void;
  collectResourceUrl(): string;
}

/**
 * RPC session with a service's page in a sandboxed frame. If the frame navigates or reloads, the session ends permanently and its pending
 * calls are dropped.
 */
export class ConfiguratorSession {
  #page: ConfiguratorFrame;
  #told: SessionCallbacks;
  #picker: RpcStub<Picker> | null = null;
  #endLimits = () => {};
  #isReady = false;
  #loads = 0;
  #closed = false;

  constructor(page: ConfiguratorFrame, told: SessionCallbacks) {
    this.#page = page;
    this.#told = told;
  }

  /** Handler for the window's `message` events. Ignores messages from other frames. A sandboxed frame has the origin "null". */
  receive(event: MessageEvent, frame: Window | null | undefined) {
    if (!frame || event.source !== frame || event.origin !== "null" || this.#closed) return;
    if (handleFrameErrorMessage(event, frame, { surface: "configurator" })) return;
    const port = handshakePort(event);
    if (port) {
      if (!this.#picker) return this.#connect(port);
      port.close();
      return this.#fail();
    }
    if (!answerFrameReady(event.data, frame, this.#isReady ? null : this.#page.iframeHtml)) return;
    if (this.#isReady) this.#fail();
    this.#isReady = true;
  }
  /**
   * Call this on every `load` event of the frame. Two are expected: the empty document, and the page that is written into it. A further one
   * means that the frame has navigated.
   */
  loaded() {
    if (++this.#loads > (this.#isReady ? 2 : 1)) this.#fail();
  }

  #connect(port: MessagePort) {
    const { capability, close } = rateLimitCapability(this.#page.ui as never, LIMITS);
    this.#endLimits = close;
    this.#picker = newMessagePortRpcSession<Picker>(port, new ResourceConfiguratorHost(capability, this.#told));
    this.#told.selection(true);
    this.moved();
  }
  #tell(call: PromiseLike<unknown> | undefined) {
    // Ignore errors: pages don't have to implement these methods.
    call?.then(undefined, () => {});
  }
  moved() {
    const { top, height } = this.#told.place();
    this.#tell(this.#picker?.updateViewport(top, height));
  }
  resized() {
    this.#tell(this.#picker?.windowResized());
  }

  /** Returns the URL of the selected resource. No timeout: the person can close the dialog, which rejects the call. */
  async collect(): Promise<string> {
    if (this.#closed) throw new Error("Configurator is no longer available.");
    if (!this.#picker) throw new Error("Configurator is not ready.");
    return await this.#picker.collectResourceUrl();
  }

  #fail() {
    this.close();
    this.#told.closed();
  }
  close() {
    this.#closed = true;
    this.#endLimits();
    this.#picker?.[Symbol.dispose]();
    this.#picker = null;
  }
}
