import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { RpcSession } from "capnweb";
import { Chromium, findChromium } from "../../host/chromium.ts";
import type { Command, Params, Protocol } from "../../host/devtools.ts";
import type { BrimloConnection } from "../../server-api/index.ts";
import { callable } from "../apps/app-proxy.ts";
import { createJsonTransport } from "../json-transport.ts";
import { escapeHtml } from "../pages.ts";
import { PublicError } from "../public-error.ts";
import { sessionLibrary } from "../session-library.ts";
import START from "./app-bootstrap.js?raw";
import CLOCK from "./virtual-clock.js?raw";

const ADDRESS = "http://app.invalid/";
/** Content-Security-Policy: as in the studio, an app has no network access and no browser storage. */
const POLICY = `sandbox allow-scripts; default-src 'none'; script-src ${ADDRESS} data: 'unsafe-inline'; style-src data: 'unsafe-inline'; font-src data:; img-src data: blob:; media-src data: blob:; base-uri 'none'; form-action 'none'`;
/** WebRTC isn't covered by the Content-Security-Policy. */
const NO_PEERS =
  'for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection", "RTCDataChannel"]) delete globalThis[name];';
/**
 * Chromium's own requests, such as prefetches, are covered neither by the Content-Security-Policy nor by interception. They fail at this
 * proxy: nothing listens on port 1. By default, Chromium would connect to this computer directly.
 */
const NO_NETWORK = ["--proxy-server=http://127.0.0.1:1", "--proxy-bypass-list=<-loopback>"];
const POLL_INTERVAL_MS = 30;
/**
 * Limits in polls of the page, one every 30 ms. They aren't times: on a busy computer, each poll takes longer, like the page's own scripts.
 * A page is drawn after 5 polls without a change, or 70 polls after its last request: longer animations are considered endless.
 */
const SETTLED_AFTER = 5;
const STILL_WITHIN = 70;
const DRAWN_WITHIN = 330;
const LONG_PAGE = 8_000;
/**
 * Page script: returns the number of changes since the start and whether all images are loaded. Lazy images are ignored. Returns an empty
 * string as long as the page shows nothing.
 */
const LOOK = `(() => {
  const { body, images } = document;
  const isShape = (element) => {
    const { backgroundColor, backgroundImage, borderWidth } = getComputedStyle(element);
    const isDrawn = backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none" || borderWidth !== "0px";
    return isDrawn && element.offsetWidth * element.offsetHeight > 0;
  };
  const isThere =
    body &&
    (body.innerText.trim() ||
      body.querySelector("canvas,img,svg,input,textarea,select,button,video") ||
      [...body.querySelectorAll("*")].some(isShape));
  if (!isThere) return "";
  const drawn = (canvas) => {
    try {
      return canvas.toDataURL();
    } catch {
      // A canvas with a cross-origin image can't be read.
      return "";
    }
  };
  const now = [body.innerHTML, ...[...document.querySelectorAll("canvas")].map(drawn)].join();
  globalThis.velmoSeen ??= { changes: 0 };
  if (velmoSeen.now !== now) velmoSeen = { now, changes: velmoSeen.changes + 1 };
  return velmoSeen.changes + " " + [...images].every(({ complete, loading }) => complete || loading === "lazy");
})()`;
/** The printable width of a page in pixels, and the factor by which a browser shrinks wide content to fit. */
const PAPER = 658;
const SQUEEZED = 1.5;
/** Minimum share of the window that a scrollable element takes to count as main content. */
const MAIN_PART = 0.15;
const ENDLESS = 50_000;
/**
 * Page script: lays out the page for paper, where nothing scrolls. Scrollable main content gets its full height, and fixed bars get one
 * position where they cover nothing. Tables show all columns. Returns the width that a page of `width` needs for them, unless the app sets
 * its own paper size.
 */
const unroll = (width: string) => `(() => {
  const root = document.documentElement;
  const all = [...document.querySelectorAll("body, body *")];
  const own = root.style.cssText;
  // Set the final width first: it decides which elements scroll.
  const narrow = ";width:${width};height:100vh;transform:translate(0)";
  root.style.cssText += narrow;
  const isMain = ({ clientWidth, clientHeight }) => clientWidth * clientHeight >= root.clientWidth * innerHeight * ${MAIN_PART};
  const wide = all.filter(
    (element) => element.scrollWidth > element.clientWidth + 1 && /auto|scroll/.test(getComputedStyle(element).overflowX),
  );
  const parts = all.filter((element) => {
    const { clientHeight, scrollHeight } = element;
    const scrolls = scrollHeight > clientHeight + 1 && scrollHeight < ${ENDLESS};
    return isMain(element) && (wide.includes(element) || (scrolls && /auto|scroll/.test(getComputedStyle(element).overflowY)));
  });
  root.style.cssText = own;
  const change = (element, looks) => {
    for (const name in looks) element.style.setProperty(name, looks[name], "important");
  };
  const fixed = all.filter((element) => getComputedStyle(element).position === "fixed");
  if (fixed.length) change(root, { position: "relative", "min-height": "100vh" });
  for (const element of fixed) {
    const { left, top } = element.getBoundingClientRect();
    // Hide off-screen elements, such as closed menus and messages. They would enlarge the page.
    const isAway = left >= innerWidth || top >= innerHeight;
    change(element, isAway ? { display: "none" } : { position: "absolute" });
  }
  const room = { height: "auto", "max-height": "none", bottom: "auto", overflow: "visible", "field-sizing": "content" };
  for (const part of parts) for (let element = part; element; element = element.parentElement) change(element, room);
  for (const part of wide) {
    if (!part.querySelector("table")) change(part, { ...room, "flex-wrap": "wrap", "text-wrap-mode": "wrap" });
    else for (let element = part; element; element = element.parentElement) change(element, { overflow: "visible" });
  }
  const [, ...sheets] = document.styleSheets;
  if (sheets.some(({ cssRules }) => [...cssRules].some((rule) => rule instanceof CSSPageRule))) return 0;
  const last = root.style.cssText;
  root.style.cssText += narrow;
  const needed = Math.max(0, ...[...document.querySelectorAll("table")].map((table) => table.getBoundingClientRect().right));
  root.style.cssText = last;
  return needed;
})()`;

/** Page script: scrolls through the page and finishes all animations, because many pages show content only when a person scrolls to it. */
const REVEAL = `(async () => {
  const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const { scrollHeight } = document.documentElement;
  for (let top = 0; top < Math.min(scrollHeight, ${ENDLESS}); top += innerHeight) {
    scrollTo({ top, behavior: "instant" });
    await frame();
  }
  scrollTo({ top: 0, behavior: "instant" });
  // The end of an animation may start another one.
  for (let round = 0; round < 5; round++) {
    for (const animation of document.getAnimations()) {
      try {
        animation.finish();
      } catch {
        // Infinite animations can't be finished.
      }
    }
    await frame();
  }
})()`;

type Shown = {
  title: string;
  jsCode: string;
  /** RPC stub of the app's object on the server. */
  app: BrimloConnection;
  width: number;
  height: number;
  /** For videos: the page's clock is stopped and only advances by `step`. */
  isFilmed?: boolean;
  signal: AbortSignal;
};
export type ShownApp = Awaited<ReturnType<typeof showApp>>;

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** Opens an app's page in headless Chromium. Resolves after it was drawn. The caller must close it. */
export async function showApp({ title, jsCode, app, width, height, isFilmed = false, signal }: Shown) {
  if (!findChromium())
    throw new PublicError("Files of an app are made with Chromium, which isn’t installed here. Install it, then try again.");
  const files: Partial<Record<string, { type: string; text: string }>> = {
    [ADDRESS]: {
      type: "text/html",
      // This style comes first, so that the app's own styles override it.
      text: `<!doctype html><html><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>@page { size: A4; margin: 18mm }</style></head><body><script type="module" src="/app.js"></script></body></html>`,
    },
    [`${ADDRESS}app.js`]: { type: "text/javascript", text: `${START.replace('"capnweb"', '"/rpc.js"')}\n${jsCode}` },
    [`${ADDRESS}rpc.js`]: { type: "text/javascript", text: readFileSync(sessionLibrary("index.js"), "utf8") },
  };
  const profile = await mkdtemp(join(tmpdir(), "velmo-export-"));
  const speed = isFilmed ? ["--disable-frame-rate-limit", "--disable-gpu-vsync"] : [];
  const chromium = new Chromium({ profile, headless: true, args: [...speed, ...NO_NETWORK, "--hide-scrollbars"] });
  const end = () => chromium.kill();
  signal.addEventListener("abort", end, { once: true });
  if (signal.aborted) end();
  const close = async () => {
    signal.removeEventListener("abort", end);
    await chromium.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const { targetId } = await chromium.send("Target.createTarget", { url: "about:blank" }).catch((error) => {
      console.error("no file of an app could be made:", error);
      throw new PublicError("Chromium, which makes this file, did not start. Install it anew, then try again.");
    });
    const { sessionId } = await chromium.send("Target.attachToTarget", { targetId, flatten: true });
    const send = <Name extends Command>(method: Name, params?: Params<Name>) => chromium.send(method, params, sessionId);
    const evaluate = async (expression: string) => {
      const { result, exceptionDetails } = await send("Runtime.evaluate", {
        expression,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as unknown;
    };

    const answer = ({ requestId, request }: Protocol.Fetch.RequestPausedEvent) => {
      const file = files[request.url];
      // Block navigation and all other requests.
      if (!file) return send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      delete files[request.url];
      const headers = {
        "content-type": `${file.type}; charset=utf-8`,
        "content-security-policy": POLICY,
        "access-control-allow-origin": "*",
      };
      return send("Fetch.fulfillRequest", {
        requestId,
        responseCode: 200,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(file.text).toString("base64"),
      });
    };
    let calls = 0;
    const said: string[] = [];
    let listening: ((message: string) => void) | null = null;
    const hear = (message: string) => {
      if (!listening) return void said.push(message);
      listening(message);
      listening = null;
    };
    chromium.listen((event) => {
      if (event.sessionId !== sessionId) return;
      // Ignore errors: the page may have cancelled the request.
      if (event.method === "Fetch.requestPaused") answer(event.params).catch(() => {});
      if (event.method === "Runtime.bindingCalled" && event.params.name === "velmoSay") hear(event.params.payload);
    });
    new RpcSession(
      createJsonTransport({
        // As a string literal in a script, because the page has no other input channel. Fails only if the browser has ended.
        send: (message) => void evaluate(`velmoHear(${JSON.stringify(message)})`).catch(() => {}),
        receive: () => (said.length ? Promise.resolve(said.shift()!) : new Promise((resolve) => (listening = resolve))),
      }),
      // Count running calls: the export waits for their results.
      callable(
        async (name, values) => {
          calls++;
          try {
            return await app[name]!(...values);
          } finally {
            calls--;
          }
        },
        () => {},
      ),
    );
    await send("Page.enable");
    await send("Runtime.enable");
    await send("Runtime.addBinding", { name: "velmoSay" });
    await send("Page.addScriptToEvaluateOnNewDocument", { source: isFilmed ? `${NO_PEERS}\n${CLOCK}` : NO_PEERS });
    await send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
    await send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    // Exports use the light theme. Print styles hide buttons on paper.
    const features = [{ name: "prefers-color-scheme", value: "light" }];
    await send("Emulation.setEmulatedMedia", { media: isFilmed ? "screen" : "print", features });
    await send("Page.navigate", { url: ADDRESS });

    let looks = "";
    /** Waits until the page stops changing. */
    async function settle() {
      let [now, changed, waited] = [0, 0, 0];
      for (; ; await pause(POLL_INTERVAL_MS)) {
        // With a stopped clock, an app that draws after a delay would never draw.
        if (isFilmed && !looks) await evaluate(`velmoStep(${POLL_INTERVAL_MS})`);
        const before = looks;
        looks = String(await evaluate(LOOK));
        // Don't count before the page has received the app's code.
        if (!files[`${ADDRESS}app.js`]) now++;
        if (!looks.endsWith("true") || calls > 0) waited = now;
        if (looks !== before || waited === now) changed = now;
        if (now - changed >= SETTLED_AFTER || now - waited > STILL_WITHIN || now > DRAWN_WITHIN) return;
      }
    }
    await settle();
    await evaluate("document.fonts.ready.then(() => {})");
    async function reveal() {
      await evaluate(REVEAL);
      await settle();
    }

    return {
      close,
      /** Whether the page shows nothing. */
      isEmpty: !looks,
      async pdf(): Promise<Uint8Array> {
        const needed = Number(await evaluate(unroll(`${PAPER}px`)));
        await reveal();
        const { data } = await send("Page.printToPDF", {
          printBackground: true,
          preferCSSPageSize: true,
          generateTaggedPDF: true,
          scale: needed > PAPER * SQUEEZED ? Math.max(0.1, PAPER / needed) : 1,
        });
        return Buffer.from(data, "base64");
      },
      /** A screenshot of the whole page, however long. */
      async png(): Promise<Uint8Array> {
        await evaluate(unroll("auto"));
        await reveal();
        const { cssContentSize } = await send("Page.getLayoutMetrics");
        const { width, height } = cssContentSize;
        // Use the single resolution for long pages: many programs can't open very large images.
        const scale = height > LONG_PAGE ? 1 : 2;
        const clip = { x: 0, y: 0, width, height, scale };
        const { data } = await send("Page.captureScreenshot", { format: "png", captureBeyondViewport: true, clip });
        return Buffer.from(data, "base64");
      },
      /** Advances the page's clock, and returns a screenshot. */
      async step(milliseconds: number): Promise<Uint8Array> {
        await evaluate(`velmoStep(${milliseconds})`);
        const { data } = await send("Page.captureScreenshot", { format: "jpeg", quality: 92, optimizeForSpeed: true });
        return Buffer.from(data, "base64");
      },
    };
  } catch (error) {
    await close();
    throw error;
  }
}
