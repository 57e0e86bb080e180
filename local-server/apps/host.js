// The program around one app, in a process of its own. It lends the server the app's object and keeps everything else away from it.
import { DurableObject, WorkerEntrypoint } from "cloudflare:workers";
import { newWorkersRpcResponse, RpcTarget } from "./capnweb.js";
import ENTRY from "./entry.txt";

const COMPATIBILITY = { compatibilityDate: "2026-11-01", compatibilityFlags: ["nodejs_als"], globalOutbound: null };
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
  /** Stands for a call that was too large to be sent. */
  refuse(reason) {
    throw new Error(reason);
  }
  /** Takes the modules that make the app. */
  open(modules, callConnection) {
    this.#host.open(modules, callConnection);
  }
  /** Fails when the app's object can't be made. */
  starts() {
    return this.#host.starts();
  }
  /** Calls a method that the app's own code has. Its object never leaves this program. */
  call(caller, name, values) {
    return this.#host.call(caller, name, values);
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

/** An object that the app lends with an answer. */
class Passed extends RpcTarget {
  #target;
  constructor(target) {
    super();
    this.#target = target;
  }
  [Symbol.dispose]() {
    this.#target[Symbol.dispose]();
  }
}

/** The app's way to its connections. */
export class Connections extends WorkerEntrypoint {
  call(...call) {
    return this.env.HOST.getByName("app").callConnection(...call);
  }
}

const CONNECTIONS = "velmo-connections.js";
/** For so long, visitors' calls and those of the workspace wait for each other. */
const MOMENT = 500;
/** Visitors wait for several, but not for ever. */
const PATIENCE = 5_000;

export class Host extends DurableObject {
  #modules = null;
  #callConnection = null;
  /** Opens the app's object to this program alone. */
  #key = crypto.randomUUID();
  /** The calls under way of an app that has connections. */
  #calls = new Set();

  /**
   * The ticket tells for whom the app does it, and is worth nothing once its call is over. Yet an app may do the work of several calls
   * at once. So nothing is asked for the workspace with what a visitor may have brought in since its call began, and a visitor who was
   * there before doesn't get the answer.
   */
  async callConnection(name, method, input, ticket, see) {
    let caller = ticket === "visitor" ? ticket : null;
    const call = [...this.#calls].find((known) => known.caller === "workspace" && known.ticket === ticket);
    if (call)
      await this.#within("workspace", () => {
        const visits = [...this.#calls].filter((known) => known.caller === "visitor");
        if (visits.some(({ begun }) => begun > call.begun)) return;
        for (const { turnAway } of visits) turnAway(new Error("The site was being changed. Try again."));
        caller = "workspace";
      });
    see().catch(() => {});
    return await this.#callConnection(name, method, input, caller);
  }
  /** Does the work of a call with a ticket for it. */
  async #within(caller, work) {
    if (!(CONNECTIONS in this.#modules)) return await work(null);
    const isVisitor = caller === "visitor";
    if (isVisitor) await this.#letPass("workspace", PATIENCE);
    const { promise: turnedAway, reject: turnAway } = Promise.withResolvers();
    const call = { caller, ticket: isVisitor ? caller : crypto.randomUUID(), begun: Date.now(), turnAway };
    this.#calls.add(call);
    try {
      if (!isVisitor) await this.#letPass("visitor", MOMENT);
      return await Promise.race([work(call.ticket), turnedAway]);
    } finally {
      this.#calls.delete(call);
    }
  }
  /** Waits for the calls that these callers began just now. */
  async #letPass(caller, patience) {
    const until = Date.now() + patience;
    const isAhead = (call) => call.caller === caller && call.begun + MOMENT > Date.now();
    while (Date.now() < until && [...this.#calls].some(isAhead)) await new Promise((resolve) => setTimeout(resolve, 5));
  }
  open(modules, callConnection) {
    this.#modules = modules;
    this.#callConnection = callConnection.dup();
  }
  /** What the app does while it is made, it does for the call that needs it. */
  #app(ticket) {
    return this.ctx.facets.get("app", () => {
      const modules = {
        [CONNECTIONS]: "export default [];",
        ...this.#modules,
        "velmo-entry.js": `const KEY = "${this.#key}";${ENTRY}`,
      };
      const env = { connections: this.ctx.exports.Connections({ props: {} }), ticket };
      const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "velmo-entry.js", modules, env });
      return { class: worker.getDurableObjectClass("Brimlo") };
    });
  }
  async starts() {
    await this.#within("workspace", (ticket) => this.#app(ticket)["velmo:starts"]());
  }
  call(caller, name, values) {
    return this.#answer(caller, (ticket) => this.#app(ticket)["velmo:call"](this.#key, ticket, name, values));
  }
  /** What the call answers. Calls of what it lends have the same caller. */
  async #answer(caller, work) {
    const { value, lent } = await this.#within(caller, work);
    const answer = { value };
    for (const { path, isFunction, target } of lent) {
      const call = (name, values) => this.#answer(caller, (ticket) => target.call(ticket, name, values));
      const get = (passed, name) =>
        typeof name === "symbol" || name === "then" || name in passed
          ? Reflect.get(passed, name, passed)
          : (...values) => call(name, values);
      const place = ["value", ...path];
      const last = place.pop();
      place.reduce((at, name) => at[name], answer)[last] = isFunction
        ? (...values) => call("", values)
        : new Proxy(new Passed(target), { get });
    }
    return answer.value;
  }
  async run(code, say) {
    // On one line with the first line of the code, so that errors name the right ones.
    const modules = { "run.js": RUN, "code.js": `export default async (brimlo, console) => {${code}\n};` };
    const worker = this.env.LOADER.load({ ...COMPATIBILITY, mainModule: "run.js", modules });
    return await worker.getEntrypoint().run(new Lent((name, values) => this.call("workspace", name, values), say));
  }

  async fetch(request) {
    // Any web page can send requests to this computer.
    const isServer = request.headers.get("x-velmo-key") === this.env.KEY && request.headers.get("upgrade");
    return isServer ? newWorkersRpcResponse(request, new Door(this)) : new Response(null, { status: 403 });
  }
}

export default {
  fetch: (request, env) => env.HOST.getByName("app").fetch(request),
};
