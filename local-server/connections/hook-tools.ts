/*
 * Gives the agent one tool, with which it asks for an app's method to be called when an event of
 * one of the app's connections occurs. The app is looked up through `appFor`, the arguments are
 * turned into plain strings and an object, and `hooks.bind` does the rest: its result is the
 * tool's answer. Input that can't be used is reported as a PublicError.
 */
import type { Workpiece } from "../../server-api/index.ts";
import { isConnectionName } from "../apps/app-connections.ts";
import { APP, type Tool, type Turn } from "../apps/tools.ts";
import { PublicError } from "../public-error.ts";
import { text } from "../simulated-services/service.ts";
import type { Hooks } from "./hooks.ts";

type Collaborators = { hooks: Hooks; appFor: (turn: Turn, named: unknown) => Workpiece | null };

/** The agent's tool for binding an app's method to an event of a connection. */
export const createHookTools = ({ hooks, appFor }: Collaborators): Record<string, Tool> => ({
  setBindingHook: {
    description:
      "Has an event of one of an app’s connections wake the app: the method of its server code is called with what happened, also while nobody has the app open. Write the method and give the app the connection first. The person approves it, and can switch it off in the app’s Connections tab.",
    parameters: {
      bindingName: text("The connection’s name in the app’s code, such as PLAN."),
      event: text("One of the connection’s events."),
      entrypoint: text("The method of the app’s Brimlo class."),
      input: { type: "object", description: "The event’s own arguments by name, where it has some." },
      brimlo: APP,
    },
    required: ["bindingName", "event", "entrypoint"],
    run(turn, { bindingName, event, entrypoint, input, brimlo }) {
      const app = appFor(turn, brimlo);
      if (!app) throw new PublicError("Say which app you mean, by its title or id.");
      const method = String(entrypoint);
      if (!isConnectionName(method)) throw new PublicError("Name a method of the app’s Brimlo class.");
      // Null also has the type “object”, so the second test is needed. A missing input, null or a
      // plain string becomes {}, whereas an array passes as it is.
      const given = typeof input === "object" && input ? (input as Record<string, unknown>) : {};
      return hooks.bind(turn, {
        brimloId: app.id,
        bindingName: String(bindingName),
        event: String(event),
        method,
        input: given,
      });
    },
  },
});
