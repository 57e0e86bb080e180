/** Types of the simulated external services. */
import type { ChatAuthor } from "../../server-api/index.ts";

export type Input = Record<string, unknown>;

/** Who makes a call, and in which chat. */
export type Caller = { accountId: string; workspaceId: string; chatId: number; author: ChatAuthor; signal: AbortSignal };
/** The resource that a call is about, the connected account that reaches it, and the account that approved the call. */
export type Place = { connectionId: string; url: string; caller: Caller; approvedBy: string };

/** A method of a connection. */
export type Ability = {
  description: string;
  parameters: Record<string, { type: string; description: string }>;
  required?: string[];
  /** Whether the method only reads. */
  reads?: boolean;
  /** Describes the change to the person who approves it. Missing for methods that change nothing. */
  changes?: (input: Input) => { title: string; description?: string };
  /** Name of this kind of change, for auto-approval rules. */
  kind?: string;
  run: (place: Place, input: Input) => unknown;
};

/** A string parameter. */
export const text = (description: string) => ({ type: "string", description });

/** An event type of a service that can call an app's method. */
export type OutsideEvent = {
  /** When the event happens, and what the app's method receives. */
  description: string;
  /** Parameters that a hook sets for the event. */
  parameters?: Ability["parameters"];
  required?: string[];
  /** The hook's title for people. Throws if the input is invalid. */
  title: (input: Input) => string;
};
export type Happening = {
  vendorId: string;
  event: string;
  /** The connected account in which the event happened. Missing for events that apply to all accounts, such as a time of day. */
  connectionId?: string;
  /** Who caused the event, if known. */
  author?: ChatAuthor;
  /** Whether the event applies to a hook on this URL. `input` has the hook's parameters, `last` is the time of its last event. */
  concerns: (url: string, waiting: { input: Input; last: number }) => boolean;
  data: unknown;
};

/** A resource that can be selected. */
export type Choice = { url: string; title: string; note?: string };

export type OutsideService = {
  abilities: (url: string) => Record<string, Ability>;
  events?: (url: string) => Record<string, OutsideEvent>;
  /** The resources that match a pattern. Without this function, the person enters a URL. */
  choices?: (connectionId: string, urlPattern: string) => Choice[];
  /** Whether the account can open the resource. Without this function, it can open all that it was granted. */
  holds?: (connectionId: string, url: string) => boolean;
  /** The resource's title at the service. */
  titleOf?: (connectionId: string, url: string) => string | undefined;
};

/** The decoded segments of a URL's path. */
export function partsOf(url: string): string[] {
  return new URL(url).pathname
    .split("/")
    .filter(Boolean)
    .map((part) => {
      try {
        return decodeURIComponent(part);
      } catch {
        return part;
      }
    });
}
