// The program around one app, in a process of its own. It lends the server the app's object and keeps everything else away from it.
import { DurableObject, WorkerEntrypoint } from "cloudflare:workers";
import { newWorkersRpcResponse, RpcTarget } from "./capnweb.js";

const COMPATIBILITY = { compatibilityDate: "2026-11-01", compatibilityFlags: ["nodejs_als"], globalOutbound: null };
// A promise that nobody waits for would fail without a word.
const ENTRY = `addEventListener("unhandledrejection", ({ reason }) => console.error(reason?.stack ?? String(reason)));
export * from "./server.js";`;
// Each connection stands in the app's `env` under its name, and has whatever methods it is asked for. Told along is whether somebody
// in the workspace called the app for it: strangers call the same object, which also works by itself.
const CONNECTED = `${ENTRY}
import { AsyncLocalStorage } from "node:async_hooks";
import * as app from "./server.js";
import names from "./velmo-connections.js";
const ours = new AsyncLocalStorage();
const lend = (name, env) => new Proxy({}, { get: (_, method) => (typeof method === "symbol" || method === "then" ? undefined : (input) => env.connections.call(name, method, input ?? {}, ours.getStore() === true)) });
export class Brimlo extends app.Brimlo {
  constructor(ctx, env) {
    super(ctx, Object.fromEntries(names.map((name) => [name, lend(name, env)])));
  }
  "velmo:ours"(name, values) {
    if (name in Object.prototype || Object.hasOwn(this, name) || typeof this[name] !== "function")
      throw new TypeError('The RPC receiver does not implement the method "' + name + '".');
    return ours.run(true, () => this[name](...values));
  }
}`;
const RUN = `import { WorkerEntrypoint } from "cloudflare:workers";
import work from "./code.js";
const shown = (value) => {
  if (typeof value === "string") return value;
  if (value instanceof Error) return value.stack ?? String(value);
  try { return JSON.stringify(value, (_, part) => (typeof part === "bigint" ? String(part) : part), 2) ?? String(value); } catch { return String(value); }
};
export default class extends WorkerEntrypoint {
  async run(lent) {
    const said = [];
    const say = (...values) => void said.push(lent.say(values.map(shown).join(" ") + "\\n"));
    const console = { log: say, info: say, warn: say, error: say, debug: say };
    const brimlo = new Proxy({}, { get: (_, name) => (name === "then" || typeof name === "symbol" ? undefined : (...values) => lent.call(name, values)) });
    let problem = null;
    try {
      const result = await work(brimlo, console);
      if (result !== undefined) say(result);
    } catch (error) {
      const line = /code\\.js:(\\d+)/.exec(error?.stack ?? "")?.[1];
      problem = String(error) + (line ? " (line " + line + ")" : "");
    }
    await Promise.all(said);
    return problem;
  }
}`;

/** What the server may do here. */
class Door extends RpcTarget {
  #host;
  constructor(host) {
    super();
    this.#host = host;
  }
  ping() {}
  /** The object of the app that these modules make. */
  open(modules, callConnection) {
    return this.#host.open(modules, callConnection);
  }
  /** Fails when the app's object can't be made. */
  async starts() {
    // A method that no app has: the answer comes from the object itself.
    await this.#host
      .app()
      ["velmo:starts"]()
      .catch((error) => {
        if (!String(error).includes("velmo:starts")) throw error;
      });
  }
  /** Runs a piece of code that has the app's object as `brimlo`, tells what it prints, and answers what went wrong, or null. */
  run(code, say) {
    return this.#host.run(code, say);
  }
}

/** Calls through it reach the app's object, which itself can't be handed to another program. */
class Lent extends RpcTarget {
  #call;
  #say;
  constructor(call, say) {
    super();
    this.#call = call;
    this.#say = say;
  }
  call(name, values) {
    return this.#call(name, values);
  }
  async say(line) {
    await this.#say(line);
  }
}

/** The app's way to its connections. */
export class Connections extends WorkerEntrypoint {
  call(...call) {
    return this.env.HOST.getByName("app").callConnection(...call);
  }
}

export class Host extends DurableObject {
  #modules = null;
  #callConnection = null;

  async callConnection(...call) {
    return await this.#callConnection(...call);
  }
  open(modules, callConnection) {
    this.#modules = modules;
    this.#callConnection = callConnection.dup();
    return this.app();
  }
  get #isConnected() {
    return "velmo-connections.js" in this.#modules;
  }
  app() {
    return this.ctx.facets.get("app", () => {
      const connected = this.#isConnected;
      const modules = { "velmo-entry.js": connected ? CONNECTED : ENTRY, ...this.#modules };
      const env = connected ? { connections: this.ctx.exports.Connections({ props: {} }) } : {};
      const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "velmo-entry.js", modules, env });
      return { class: worker.getDurableObjectClass("Brimlo") };
    });
  }
  async run(code, say) {
    // On one line with the first line of the code, so that errors name the right ones.
    const modules = { "run.js": RUN, "code.js": `export default async (brimlo, console) => {${code}\n};` };
    const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "run.js", modules });
    const app = this.app();
    const call = (name, values) => (this.#isConnected ? app["velmo:ours"](name, values) : app[name](...values));
    return await worker.getEntrypoint().run(new Lent(call, say));
  }

  async fetch(request) {
    // Any web page can send requests to this computer.
    if (request.headers.get("x-velmo-key") !== this.env.KEY) return new Response(null, { status: 403 });
    if (request.headers.get("upgrade")) return newWorkersRpcResponse(request, new Door(this));
    return this.app().fetch(request);
  }
}

export default {
  fetch: (request, env) => env.HOST.getByName("app").fetch(request),
};
