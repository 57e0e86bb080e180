/** Validates the query parameters of each page. Invalid values are dropped and never cause an error. */
/** Forms of the sign-in dialog. */
export const AUTH_MODES = ["login", "signup", "verify", "forgot", "reset"] as const;
export type AuthMode = (typeof AUTH_MODES)[number];

/** Tabs of the founder dashboard. The first is the default and never appears in the URL. */
export const STARTUP_DASHBOARD_TABS = ["overview", "api", "program", "support", "account"] as const;
export type StartupDashboardTab = (typeof STARTUP_DASHBOARD_TABS)[number];

type Query = Record<string, unknown>;

/** Parses all values as strings. The router's default JSON parsing would turn a numeric code into a number. */
export const parseSearch = (query: string): Record<string, string> => Object.fromEntries(new URLSearchParams(query));
export function stringifySearch(values: Query): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(values)) if (value !== undefined) query.set(name, String(value));
  const text = query.toString();
  return text && `?${text}`;
}

/** Maximum length of a prompt in a link or from a connector's app, in characters. */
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

/** Dropped parameters must be present as undefined: for a missing key, the router keeps the value from the URL. */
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
/** A chat id, the list of chats, or a new chat. Without it, the page opens the last chat. */
const chat = (value: unknown): number | "all" | "new" | undefined =>
  value === "all" || value === "new" ? value : wholeNumber(value);
export const workspaceSearch = (query: Query) =>
  only({ chat: chat(query.chat), w: wholeNumber(query.w), m: wholeNumber(query.m) });
export const registrationSearch = (query: Query) =>
  only({ theme: (["dark", "light"] as const).find((theme) => theme === query.theme) });
export const dashboardSearch = (query: Query) => only({ tab: STARTUP_DASHBOARD_TABS.slice(1).find((tab) => tab === query.tab) });
export const startupsSigninSearch = (query: Query) =>
  only({ created: query.created === true || query.created === "true" ? true : undefined });
