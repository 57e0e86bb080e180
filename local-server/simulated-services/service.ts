/** What the stand-ins of outside services have in common. */
import type { ChatAuthor } from "../../server-api/index.ts";

export type Input = Record<string, unknown>;

/** Who works in which chat. */
export type Caller = { accountId: string; workspaceId: string; chatId: number; author: ChatAuthor; signal: AbortSignal };
/** What a call is about: one address, reached with one connected account. */
export type Place = { connectionId: string; url: string; caller: Caller };

/** One thing that a connection can be asked to do. */
export type Ability = {
  description: string;
  parameters: Record<string, { type: string; description: string }>;
  required?: string[];
  /** It only looks at what is out there. */
  reads?: boolean;
  /** What it changes out there, in words on which a person decides before it happens. */
  changes?: (input: Input) => { title: string; description?: string };
  /** How all such changes are called, for whoever approves them once for all times. */
  kind?: string;
  run: (place: Place, input: Input) => unknown;
};

/** A parameter that is a text. */
export const text = (description: string) => ({ type: "string", description });

/** Something that happens out there and can wake an app. */
export type OutsideEvent = {
  /** When it comes, and what the app's method gets. */
  description: string;
  /** What whoever waits for it says first. */
  parameters?: Ability["parameters"];
  required?: string[];
  /** How people read of it. Refuses an input that makes no sense. */
  title: (input: Input) => string;
};
export type Happening = {
  vendorId: string;
  event: string;
  /** The account in which it happened. Missing for what happens to everybody, such as an hour. */
  connectionId?: string;
  /** Who did it, where that is known. */
  author?: ChatAuthor;
  /** Whether it happened at this address, for somebody who waits for it with this input and last heard of it then. */
  concerns: (url: string, waiting: { input: Input; last: number }) => boolean;
  data: unknown;
};

/** A resource that a person can pick. */
export type Choice = { url: string; title: string; note?: string };

export type OutsideService = {
  abilities: (url: string) => Record<string, Ability>;
  events?: (url: string) => Record<string, OutsideEvent>;
  /** What there is of a pattern; without it, the person writes an address. */
  choices?: (connectionId: string, urlPattern: string) => Choice[];
  /** Whether the account can open an address that it may reach; without it, it can. */
  holds?: (connectionId: string, url: string) => boolean;
  /** How a resource is called there. */
  titleOf?: (connectionId: string, url: string) => string | undefined;
};

/** The decoded parts of an address's path. */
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
