// Sandbox for an app's code, in a separate process. Only the server can call the app's object.
import { DurableObject, WorkerEntrypoint } from "cloudflare:workers";
import { newWorkersRpcResponse, RpcTarget } from "./capnweb.js";
import LIBRARY from "./capnweb.txt";
import ENTRY from "./entry.txt";

/** Without `disable_ctx_exports`, an app could create any number of databases for its own class. */
const FLAGS = ["nodejs_als", "disable_ctx_exports"];
const COMPATIBILITY = { compatibilityDate: "2026-11-01", compatibilityFlags: FLAGS, globalOutbound: null };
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
    let calls = 0;
    const call = async (name, values) => {
      // Consecutive calls would never yield to the event loop, so the server's pings would time out.
      if (++calls % 100 === 0) await new Promise((resolve) => setTimeout(resolve));
      return lent.call(name, values);
    };
    const brimlo = new Proxy({}, { get: (_, name) => (name === "then" || typeof name === "symbol" ? undefined : (...values) => call(name, values)) });
    let problem = null;
    try {
      const result = await work(brimlo, console, (name) => lent.readAttached(name));
      if (result !== undefined) say(result);
    } catch (error) {
      const line = /code\\.js:(\\d+)/.exec(error?.stack ?? "")?.[1];
      problem = String(error) + (line ? " (line " + line + ")" : "");
    }
    await Promise.all(said);
    return problem;
  }
}`;

/** The methods that the server can call. */
class Door extends RpcTarget {
  #host;
  constructor(host) {
    super();
    this.#host = host;
  }
  ping() {}
  /** Called in place of a call that was too large to send. */
  refuse(reason) {
    throw new Error(reason);
  }
  /** Loads the app's modules. */
  open(modules, callConnection) {
    this.#host.open(modules, callConnection);
  }
  /** Throws if the app's object can't be created. */
  starts() {
    return this.#host.starts();
  }
  /** Calls a method defined in the app's code. The object itself never leaves this process. */
  call(name, values, isVisitor, limit) {
    return this.#host.callInPieces(name, values, isVisitor, limit);
  }
  /** Runs code with the app's object as `brimlo`. Streams its output to `say`, and returns the error or null. */
  run(code, say, readAttached, limit) {
    return this.#host.run(code, say, readAttached, limit);
  }
}

/** Forwards calls to the app's object, which itself can't be passed to another worker. */
class Lent extends RpcTarget {
  #call;
  #say;
  #readAttached;
  constructor(call, say, readAttached) {
    super();
    this.#call = call;
    this.#say = say;
    this.#readAttached = readAttached;
  }
  call(name, values) {
    return this.#call(name, values);
  }
  async say(line) {
    await this.#say(line);
  }
  async readAttached(name) {
    return await this.#readAttached(name);
  }
}

/** Forwards an app's calls to its connections. */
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
  }
  #app() {
    return this.ctx.facets.get("app", () => {
      const modules = {
        "velmo-connections.js": "export default [];",
        ...this.#modules,
        "velmo-capnweb.js": LIBRARY,
        "velmo-entry.js": ENTRY,
      };
      const env = { connections: this.ctx.exports.Connections({ props: {} }) };
      const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "velmo-entry.js", modules, env });
      return { class: worker.getDurableObjectClass("Brimlo") };
    });
  }
  starts() {
    return this.#app()["velmo:starts"]();
  }
  call(name, values, isVisitor, limit) {
    return this.#app()["velmo:call"](name, values, isVisitor, limit);
  }
  callInPieces(...call) {
    return this.#app()["velmo:callInPieces"](...call);
  }
  async run(code, say, readAttached, limit) {
    // The code starts on the first line, so that line numbers in errors are correct.
    const modules = { "run.js": RUN, "code.js": `export default async (brimlo, console, readAttached) => {${code}\n};` };
    const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "run.js", modules });
    return await worker.getEntrypoint().run(new Lent((name, values) => this.call(name, values, false, limit), say, readAttached));
  }

  async fetch(request) {
    // Rejects requests without the secret key: any web page can send requests to a local port.
    if (request.headers.get("x-velmo-key") !== this.env.KEY) return new Response(null, { status: 403 });
    if (request.headers.get("upgrade")) return newWorkersRpcResponse(request, new Door(this));
    // A request for the app's own `fetch`. Remove the key, so that the app can't read it.
    const headers = new Headers(request.headers);
    headers.delete("x-velmo-key");
    return this.#app().fetch(new Request(request.url, { method: request.method, headers, redirect: "manual" }));
  }
}

export default {
  fetch: (request, env) => env.HOST.getByName("app").fetch(request),
};
