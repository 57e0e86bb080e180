import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Command, DevToolsEvent, Params, ProtocolResult } from "./devtools.ts";

type Message = { id: number; result?: unknown; error?: { message: string } } | (DevToolsEvent & { id?: undefined });

/** Returns the path of Chromium: `VELMO_CHROMIUM`, or else the first known program on PATH. Returns null if there is none. */
export function findChromium(): string | null {
  const { env } = process;
  if (env.VELMO_CHROMIUM) return env.VELMO_CHROMIUM;
  for (const dir of (env.PATH ?? "").split(delimiter)) {
    for (const name of ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome"]) {
      if (dir && existsSync(join(dir, name))) return join(dir, name);
    }
  }
  return null;
}

/** One Chromium process with its DevTools pipe. Calls after its end reject. `ended` resolves with the exit code. */
export class Chromium {
  readonly process: ChildProcess;
  readonly ended: Promise<number | null>;
  #next = 0;
  #pending = new Map<number, { resolve: (result: unknown) => void; reject: (error: Error) => void; method: string }>();
  #listeners = new Set<(event: DevToolsEvent) => void>();
  #partial: Buffer[] = [];
  #over = false;

  constructor(options: { profile: string; headless: boolean; args?: string[] }) {
    const program = findChromium();
    if (!program) throw new Error("Chromium is not installed. Install it, or name its program in VELMO_CHROMIUM.");
    const root = process.getuid?.() === 0;
    this.process = spawn(
      program,
      [
        "--remote-debugging-pipe",
        `--user-data-dir=${options.profile}`,
        // An "app" window has no tabs and address bar. Chromium opens the first one at its start.
        ...(options.headless
          ? ["--headless=new", "--disable-gpu", "--no-startup-window"]
          : ["--app=data:text/html,", "--force-app-mode"]),
        ...(root ? ["--no-sandbox", "--test-type"] : []),
        "--no-first-run",
        "--no-default-browser-check",
        "--disable-background-networking",
        "--disable-component-update",
        "--disable-sync",
        "--disable-quic",
        // Don't reload a failed page automatically: it shows the error until the person reloads it.
        "--disable-auto-reload",
        // The application decides about every window that a page opens.
        "--disable-popup-blocking",
        "--disable-session-crashed-bubble",
        "--hide-crash-restore-bubble",
        "--disable-backgrounding-occluded-windows",
        "--disable-background-timer-throttling",
        "--disable-renderer-backgrounding",
        "--password-store=basic",
        "--disable-features=BackForwardCache,WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,LocalNetworkAccessChecks,Translate,MediaRouter,HttpsUpgrades,SpareRendererForSitePerProcess,AutofillServerCommunication,OptimizationHints,NetworkTimeServiceQuerying",
        ...(options.args ?? []),
      ],
      // Marks the process, so that the application can distinguish its own pages from the person's browser.
      { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"], env: { ...process.env, VELMO_PAGES: "1" } },
    );
    this.process.stderr!.setEncoding("utf8").on("data", (text: string) => {
      this.#said = (this.#said + text).slice(-4_000);
    });
    this.ended = new Promise((resolve) => {
      const end = (code: number | null) => {
        if (this.#over) return;
        this.#over = true;
        for (const call of this.#pending.values()) call.reject(this.#ending(call.method));
        this.#pending.clear();
        resolve(code);
      };
      // If Chromium never started, wait for its error output.
      this.process.once("exit", (code) => (this.#hasAnswered ? end(code) : setTimeout(end, 200, code)));
      this.process.once("error", () => end(null));
    });
    const output = this.process.stdio[4] as Readable;
    output.on("data", (chunk: Buffer) => this.#read(chunk));
    output.on("error", () => {});
    (this.process.stdio[3] as Writable).on("error", () => {});
  }

  /** Returns the error for calls after the end. If Chromium never responded, the error contains its output. */
  #ending(method: string): Error {
    if (this.#hasAnswered) return new Error(`${method}: Chromium has ended.`);
    // The last lines contain the reason, apart from messages that appear at every start and end.
    const lines = this.#said.split("\n").filter((line) => line.trim() && !/connect to the bus|Broken pipe/.test(line));
    const words = lines
      .slice(-2)
      .join(" ")
      .replaceAll(/\[[\d:/.]+:ERROR:[^\]]*\]\s*/g, "");
    return new Error(`Chromium did not start${words ? `. It said: ${words}` : "."}`);
  }
  #said = "";
  #hasAnswered = false;

  send<Name extends Command>(method: Name, params?: Params<Name>, sessionId?: string): Promise<ProtocolResult<Name>> {
    if (this.#over) return Promise.reject(this.#ending(method));
    const id = ++this.#next;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve: resolve as (result: unknown) => void, reject, method });
      (this.process.stdio[3] as Writable).write(`${JSON.stringify({ id, method, params: params ?? {}, sessionId })}\0`);
    });
  }

  /** Subscribes to the events of all sessions. Returns a function that unsubscribes. */
  listen(listener: (event: DevToolsEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async close() {
    if (this.#over) return;
    this.send("Browser.close").catch(() => {});
    const timer = setTimeout(() => this.process.kill("SIGKILL"), 3_000);
    await this.ended;
    clearTimeout(timer);
  }

  /** Kills Chromium immediately, for use while this process exits. */
  kill() {
    if (!this.#over) this.process.kill("SIGKILL");
  }

  #read(chunk: Buffer) {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      this.#partial.push(chunk.subarray(from, end));
      const message: Message = JSON.parse(Buffer.concat(this.#partial).toString("utf8"));
      this.#partial = [];
      from = end + 1;
      this.#take(message);
    }
    if (from < chunk.length) this.#partial.push(chunk.subarray(from));
  }

  #take(message: Message) {
    if (message.id === undefined) {
      for (const listener of this.#listeners) listener(message);
      return;
    }
    const call = this.#pending.get(message.id);
    if (!call) return;
    this.#pending.delete(message.id);
    this.#hasAnswered = true;
    if (message.error) call.reject(new Error(`${call.method}: ${message.error.message}`));
    else call.resolve(message.result);
  }
}
