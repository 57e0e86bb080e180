/** What each page accepts in its address's query. A value that isn't accepted is dropped, never an error. */
/** The forms of the sign-in dialog. */
export const AUTH_MODES = ["login", "signup", "verify", "forgot", "reset"] as const;
export type AuthMode = (typeof AUTH_MODES)[number];

/** The tabs of a founder's dashboard. The first is what it shows anyway, so no address names it. */
export const STARTUP_DASHBOARD_TABS = ["overview", "api", "program", "support", "account"] as const;
export type StartupDashboardTab = (typeof STARTUP_DASHBOARD_TABS)[number];

type Query = Record<string, unknown>;

/** The query as plain text, so that a code of digits stays a text and an address reads as it was written. */
export const parseSearch = (query: string): Record<string, string> => Object.fromEntries(new URLSearchParams(query));
export function stringifySearch(values: Query): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(values)) if (value !== undefined) query.set(name, String(value));
  const text = query.toString();
  return text && `?${text}`;
}

/** The longest text that a link or a connector's app may begin the home page with. */
export const PROMPT_PARAM_MAX_LENGTH = 4_000;
const text = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

export function prompt(value: unknown): string | undefined {
  const trimmed = text(value)?.trim();
  return trimmed && trimmed.length <= PROMPT_PARAM_MAX_LENGTH ? trimmed : undefined;
}
export function wholeNumber(value: unknown): number | undefined {
  const number = typeof value === "number" ? value : text(value) === undefined ? Number.NaN : Number(value);
  return Number.isInteger(number) ? number : undefined;
}

/** What wasn't accepted stays named, as undefined: the router would pass on the address's own value for a missing one. */
const only = <Values extends Query>(values: Values) => values as { [Name in keyof Values]?: Exclude<Values[Name], undefined> };

const authValues = (query: Query) => ({
  auth: AUTH_MODES.find((mode): mode is AuthMode => mode === query.auth),
  token: text(query.token),
  u: text(query.u),
});
export const homeSearch = (query: Query) =>
  only({ prompt: prompt(query.prompt), format: text(query.format), ...authValues(query) });
export const agentSearch = (query: Query) =>
  only({ prompt: prompt(query.prompt), agent: text(query.agent), ...authValues(query) });
export const agentsSearch = (query: Query) => only({ agent: text(query.agent) });
export const gatekeepersSearch = (query: Query) => only({ connector: text(query.connector) });
/** One chat, all of them, or one that is yet to begin. Without it, the page opens the last one. */
const chat = (value: unknown): number | "all" | "new" | undefined =>
  value === "all" || value === "new" ? value : wholeNumber(value);
export const workspaceSearch = (query: Query) =>
  only({ chat: chat(query.chat), w: wholeNumber(query.w), m: wholeNumber(query.m) });
export const registrationSearch = (query: Query) =>
  only({ theme: (["dark", "light"] as const).find((theme) => theme === query.theme) });
export const dashboardSearch = (query: Query) => only({ tab: STARTUP_DASHBOARD_TABS.slice(1).find((tab) => tab === query.tab) });
export const startupsSigninSearch = (query: Query) =>
  only({ created: query.created === true || query.created === "true" ? true : undefined });
