/*
 * Gives an agent three tools: one describes a connection, one calls a method on it, and one asks
 * the person for a new one. The first two resolve the name the agent gives through the same lookup
 * among the connections usable in the current turn. The third checks the service and resource,
 * waits for the person's answer, and then describes the new connection in the same format, so the
 * agent can go on to call its methods. Refusals are thrown as public errors whose wording tells
 * the agent how to proceed.
 */
import type { GatekeeperVendor } from "../../server-api/index.ts";
import type { Tool, Turn } from "../apps/tools.ts";
import { PublicError } from "../public-error.ts";
import { type OutsideEvent, text } from "../simulated-services/service.ts";
import type { ConnectionRequests } from "./connection-requests.ts";
import type { Gatekeepers, Usable } from "./gatekeepers.ts";

type Collaborators = {
  gatekeepers: Gatekeepers;
  requests: ConnectionRequests;
  /** The external services that can be connected. */
  vendors: () => GatekeeperVendor[];
};

/** The agent's tools for using connections and requesting new ones. */
export function createConnectionTools({ gatekeepers, requests, vendors }: Collaborators): Record<string, Tool> {
  return {
    describeBinding: {
      description: "Tells what a connection can do, with the methods that an agent or an app’s code calls.",
      parameters: { name: text("The connection’s id, title or address.") },
      required: ["name"],
      reads: true,
      run: (turn, { name }) => describeConnection(findConnection(gatekeepers, turn, name)),
    },
    useConnection: {
      description:
        "Calls a method of one of the workspace’s connections. What changes something outside waits until the person approves it; when they turn it down, ask what they would like instead.",
      parameters: {
        connection: text("Its id, title or address."),
        method: text("One of its methods."),
        input: { type: "object", description: "The method’s arguments by name." },
      },
      required: ["connection", "method"],
      reads: true,
      async run(turn, { connection, method, input }, _say, mode) {
        const { id, abilities } = findConnection(gatekeepers, turn, connection);
        const name = String(method);
        // The own-property check keeps inherited names such as "toString" from passing as
        // abilities. A name that isn't an ability skips this refusal and goes on to the
        // gatekeepers' call.
        if (mode === "chat" && Object.hasOwn(abilities, name) && !abilities[name]!.reads)
          throw new PublicError("This chat only answers. The person can switch it to Build.");
        // Missing or non-object input becomes an empty object, so a method without arguments can
        // be called without any.
        const given = typeof input === "object" && input ? (input as Record<string, unknown>) : {};
        const result = await gatekeepers.call(turn, id, name, given);
        // A method that returns undefined yields the text "null", since JSON.stringify(undefined)
        // would give no string at all.
        return typeof result === "string" ? result : JSON.stringify(result ?? null, null, 2);
      },
    },
    requestConnection: {
      // A getter, so the list of services is built anew on each read and follows changes in what
      // vendors() returns.
      get description() {
        const services = vendors().map(
          ({ id, supportedResources }) => `${id} (${supportedResources.map(({ title }) => title).join(", ")})`,
        );
        return `Asks the person to connect a resource of an outside service, and waits for it. Only for what the task needs and no connection reaches. Services: ${services.join("; ") || "none"}.`;
      },
      parameters: {
        vendorId: text("The service’s id."),
        resource: text("What of it, as named above."),
        reason: text("What you need it for, in one sentence to the person."),
        url: text("The address, when the person named it."),
      },
      required: ["vendorId", "resource", "reason"],
      async run(turn, { vendorId, resource, reason, url }) {
        const vendor = vendors().find(({ id }) => id === vendorId);
        // The title is compared without regard to case, but the request below uses the vendor's
        // own spelling and URL pattern. A URL that doesn't parse is left out rather than refused.
        const kind = vendor?.supportedResources.find(({ title }) => title.toLowerCase() === String(resource).toLowerCase());
        if (!vendor || !kind) throw new PublicError("There is no such service or resource here.");
        const gatekeeperId = await requests.ask(turn, vendor, {
          resourceTitle: kind.title,
          resourceUrlPattern: kind.urlPattern,
          reason: String(reason),
          ...(typeof url === "string" && URL.canParse(url) && { resourceUrl: url }),
        });
        // Null also arrives when the turn is aborted while waiting, because an abort settles the
        // request like a refusal.
        if (!gatekeeperId)
          throw new PublicError("The person would rather not connect this. Go on without it, or ask what to do.");
        // Looked up only now because the connection came into being during the wait. If this turn
        // can't use it, the agent just hears that it is connected.
        const made = gatekeepers.usable(turn).find(({ id }) => id === gatekeeperId);
        return made ? `Connected.\n${describeConnection(made)}` : "Connected.";
      },
    },
  };
}

/** Finds a connection by id, title or URL. Throws if there is none or the title is ambiguous. */
export function findConnection(gatekeepers: Gatekeepers, turn: Turn, named: unknown): Usable {
  const known = gatekeepers.usable(turn);
  const wanted = String(named ?? "").trim();
  const byId = known.filter(({ id, url }) => id === wanted || (url && url === wanted));
  // Titles count only when no id or URL matches, so a connection titled like another's id can't
  // make that id ambiguous.
  const found = byId.length ? byId : known.filter(({ title }) => title.toLowerCase() === wanted.toLowerCase());
  // Several connections to the same URL are equivalent: use the newest.
  const last = found.at(-1);
  // Two connections titled "Reports" with different URLs fail this test and lead to the error,
  // whose list of ids lets the agent choose. With no match at all, the same error follows.
  if (last && found.every(({ url }) => url === last.url)) return last;
  const list = known.map(({ id, title }) => `“${title}” (${id})`).join(", ") || "none yet";
  throw new PublicError(`“${wanted}” doesn’t name one connection. There are: ${list}.`);
}

/** Describes a connection and its methods for the agent. */
export function describeConnection({ id, title, url, abilities, events }: Usable): string {
  // Writes a signature in which optional parameters carry a question mark. For "open" with url
  // (required, "Address") and note ("Text") it gives "open({ url: Address; note?: Text })", and
  // without parameters "open()".
  const called = (name: string, { parameters = {}, required = [] }: Pick<OutsideEvent, "parameters" | "required">) => {
    const names = Object.entries(parameters).map(
      ([parameter, { description }]) => `${parameter}${required.includes(parameter) ? "" : "?"}: ${description}`,
    );
    return `${name}(${names.length ? `{ ${names.join("; ")} }` : ""})`;
  };
  const methods = [
    ...Object.entries(abilities).map(
      ([name, ability]) =>
        `  - ${called(name, ability)}: ${ability.description}${ability.changes ? " The person approves it first." : ""}`,
    ),
    ...Object.entries(events).map(([name, event]) => `  - event ${called(name, event)}: ${event.description}`),
  ];
  return `- “${title}” (${id})${url && `, ${url}`}${methods.length ? `\n${methods.join("\n")}` : ": only named, without methods"}`;
}
