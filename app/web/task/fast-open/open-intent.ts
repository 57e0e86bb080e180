/** Detects messages that only ask to open a page, and finds that page. All other messages go to the agent. */

/** A website on one of the person's servers. `url` is its front page. */
export type SiteOffer = { hostId: string; hostName: string; url: string };
export type OpenIntent =
  { kind: "site"; offer: SiteOffer } | { kind: "choose"; offers: SiteOffer[] } | { kind: "url"; url: string; label: string };

const MAX_INTENT_LENGTH = 160;
const MAX_INTENT_WORDS = 14;

const oneOf = (words: string) =>
  `(?:${words
    .trim()
    .split(/\s*,\s*/)
    .join("|")
    .replaceAll(" ", "\\s+")})`;
const anyWordPattern = (words: string) => new RegExp(`(?<![\\w-])${oneOf(words)}(?![\\w-])`);

/** "launch" is missing on purpose: "launch my website" means to publish it. */
const OPEN_VERBS = new RegExp(
  `^(?:(?:please|kindly)\\s+)?(?:(?:can|could|would)\\s+you\\s+)?(?:please\\s+)?${oneOf(
    "show, open, display, view, visit, load, bring up, pull up, take me to, go to, navigate to, preview, see",
  )}(?![\\w-])`,
);
const PAGES = "page, site, website, web site, webpage, homepage, home page, blog";
const PAGE_WORDS = anyWordPattern(PAGES);
const SIGN_INS = "sign in, sign-in, signin, log in, log-in, login";
const SIGN_IN_WORDS = anyWordPattern(SIGN_INS);
const ITS = "(?:(?:the|my|our|a) )?";
/** Placeholder for the URL in a message. */
const ADDRESS = "@";

const DOMAIN_ENDINGS =
  "com org net io ai dev app co in me xyz site blog cloud tech info edu gov online store shop page pro so us uk de eu ca au fr nl es it";
const WEB_ADDRESS = /https?:\/\/[^\s<>"']+/i;
/** A domain without a scheme. Skips e-mail addresses and parts of paths. */
const BARE_ADDRESS = new RegExp(
  `(?<![\\w@./-])(?:[a-z\\d](?:[a-z\\d-]*[a-z\\d])?\\.)+(?:${DOMAIN_ENDINGS.replaceAll(" ", "|")})(?:/\\S*)?(?=$|[\\s,.;!?)])`,
  "i",
);
const OTHER_SCHEME = /\b(?!https?:)[a-z][a-z\d+.-]*:\/\/|\b(?:javascript|data|file|about|vbscript|blob|chrome|view-source):/i;

type Service = { word: string; name: string; home: string; signIn: string };
const KNOWN_SIGN_IN_SERVICES: readonly Service[] = [
  { word: "github", name: "GitHub", home: "https://github.com/", signIn: "https://github.com/login" },
  { word: "google", name: "Google", home: "https://accounts.google.com/", signIn: "https://accounts.google.com/" },
  { word: "gmail", name: "Gmail", home: "https://mail.google.com/", signIn: "https://accounts.google.com/" },
  { word: "gitlab", name: "GitLab", home: "https://gitlab.com/", signIn: "https://gitlab.com/users/sign_in" },
  {
    word: "microsoft",
    name: "Microsoft",
    home: "https://login.microsoftonline.com/",
    signIn: "https://login.microsoftonline.com/",
  },
  { word: "cloudflare", name: "Cloudflare", home: "https://dash.cloudflare.com/", signIn: "https://dash.cloudflare.com/login" },
];

function readAddress(address: string): URL | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  return url && /^https?:$/.test(url.protocol) ? url : null;
}
/** Normalized host name for comparing URLs: lower case, without "www.". */
const siteKey = (address: string) => readAddress(address)?.hostname.replace(/^www\./, "") ?? "";
const siteLabel = (address: string) => siteKey(address).split(".", 1)[0] ?? "";
const oncePerAddress = (offers: readonly SiteOffer[]) => [...new Map(offers.map((offer) => [offer.url, offer])).values()];
const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
const namesHost = (text: string, host: string) =>
  new RegExp(`(?<![\\w.-])(?:www\\.)?${escaped(host)}(?!\\.?[\\w-])`, "i").test(text);

/**
 * Returns whether a message only asks to open `page`, a regular expression. Word order matters: "our address on the homepage" is work for
 * the agent.
 */
function onlyOpens(text: string, page: string): boolean {
  const said = text
    .replace(OPEN_VERBS, " ")
    .replace(/[’']s(?!\w)/g, " ")
    .replace(/[\s.,!?()"“”]+/g, " ")
    .trim();
  const where = "(?: (?:in|on) (?:(?:the|my|a|new) )*(?:preview|browser|panel|tab))*";
  return new RegExp(`^(?:(?:me|please) )*${ITS}${page}${where}(?: (?:for me|please|now|again))*$`).test(said);
}
/** Pattern for combined names, also with "of": "the shop's home page", "the home page of the shop". */
function anyOf(names: string): string {
  const name = oneOf(names);
  return `${name}(?: (?:of ${ITS})?${name})*`;
}

/** Returns null if the message isn't only a request to open a page. `latestReply` is the agent's last answer. */
export function parseOpenIntent(message: string, offers: readonly SiteOffer[], latestReply = ""): OpenIntent | null {
  const text = message.trim();
  if (!text || text.length > MAX_INTENT_LENGTH || /[\r\n]/.test(text)) return null;
  const words = text.toLowerCase().replace(/[.!?]+$/, "");
  if (words.split(/\s+/).length > MAX_INTENT_WORDS || OTHER_SCHEME.test(text)) return null;

  const written = WEB_ADDRESS.exec(text)?.[0];
  const address = written ?? BARE_ADDRESS.exec(text)?.[0];
  const rest = words.replace(written ? WEB_ADDRESS : BARE_ADDRESS, ` ${ADDRESS} `).trim();
  const opens = OPEN_VERBS.test(rest);
  // Without a verb, the message may answer a question of the agent.
  const mayAnswer = !opens && latestReply.trim() !== "";

  const clean = address?.replace(/[),.;!?]+$/, "");
  const page = clean ? readAddress(written ? clean : `https://${clean}`) : null;
  if (page) {
    const named = `(?:${oneOf(PAGES)} (?:(?:at|of) )?|(?:url|link|address) )?${ADDRESS}(?: ${oneOf(PAGES)})?`;
    if (!onlyOpens(rest, named) || mayAnswer) return null;
    const offer = offers.find(({ url }) => siteKey(url) === siteKey(page.href));
    return offer ? { kind: "site", offer } : { kind: "url", url: page.href, label: siteKey(page.href) };
  }
  const service = KNOWN_SIGN_IN_SERVICES.find(({ word }) => anyWordPattern(word).test(rest));
  if (service) return mayAnswer ? null : openService(service, rest, opens);
  const names = offers.flatMap(({ url }) => siteKey(url).split(".").slice(0, -1)).flatMap((name) => [name, ...name.split("-")]);
  const isAsked =
    opens &&
    PAGE_WORDS.test(rest) &&
    onlyOpens(rest, anyOf([PAGES, "preview", ...names.filter(Boolean).map(escaped)].join(", ")));
  return offers.length && isAsked ? chooseSite(rest, oncePerAddress(offers), latestReply) : null;
}

function openService({ word, name, home, signIn }: Service, rest: string, opens: boolean): OpenIntent | null {
  const part = oneOf(`${PAGES}, ${SIGN_INS}, account`);
  if (!onlyOpens(rest, `(?:${part} )*(?:(?:of|to|at|into) ${ITS})?${word}(?: ${part})*`)) return null;
  if (SIGN_IN_WORDS.test(rest)) return { kind: "url", url: signIn, label: `${name} sign-in` };
  return opens ? { kind: "url", url: home, label: name } : null;
}

function chooseSite(rest: string, offers: SiteOffer[], latestReply: string): OpenIntent | null {
  const named = offers.filter(({ url }) => siteLabel(url).length >= 3 && anyWordPattern(escaped(siteLabel(url))).test(rest));
  const only = [named, offers].find(({ length }) => length === 1)?.[0];
  if (only) return { kind: "site", offer: only };
  const mentioned = named.length ? [] : offers.filter(({ url }) => namesHost(latestReply, siteKey(url)));
  if (mentioned.length === 1) return { kind: "site", offer: mentioned[0]! };
  // After a reply of the agent, the context may say which site is meant, so the agent decides.
  return latestReply.trim() ? null : { kind: "choose", offers: named.length ? named : offers };
}

export type LinkRoute = { kind: "site"; offer: SiteOffer; url: string } | { kind: "browser"; url: string };

/** Decides where a link in the chat opens. Returns null to leave the link to its default behavior. */
export function routeLink(address: string, offers: readonly SiteOffer[]): LinkRoute | null {
  const url = readAddress(address.trim());
  if (!url || url.username || url.password) return null;
  const offer = offers.find((one) => siteKey(one.url) === siteKey(url.href) && readAddress(one.url)?.port === url.port);
  return offer ? { kind: "site", offer, url: url.href } : { kind: "browser", url: url.href };
}
