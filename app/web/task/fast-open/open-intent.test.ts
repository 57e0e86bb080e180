import { expect, test } from "vitest";
import { parseOpenIntent, routeLink, type SiteOffer } from "./open-intent.ts";

const offer = (url: string): SiteOffer => ({ hostId: "h", hostName: "web", url });
const blog = offer("https://blog.acme.example/");
const shop = offer("https://www.shop.example/");

/** Short form of the result: a site, a URL, or the number of sites to choose from. */
function opened(message: string, offers: SiteOffer[], reply?: string): string | null {
  const intent = parseOpenIntent(message, offers, reply);
  if (!intent) return null;
  if (intent.kind === "choose") return `${intent.offers.length} sites`;
  return intent.kind === "site" ? intent.offer.url : `${intent.url} ${intent.label}`;
}

test.each<[string, SiteOffer[], string | null, string?]>([
  ["show me the blog", [blog], blog.url],
  ["Could you please open my website?", [shop], shop.url],
  ["show me the blog and fix the header", [blog], null],
  ["fix the blog", [blog], null],
  ["show the blog page", [blog, shop], blog.url],
  ["Please open the shop's home page again", [blog, shop], shop.url],
  ["Show our opening hours on the homepage", [shop], null],
  ["Show our address on the homepage", [shop], null],
  ["Show the blog on my website", [blog, shop], null],
  ["Show our address on shop.example", [shop], null],
  ["Show me the home page of my shop in a new tab, please", [blog, shop], shop.url],
  ["Load the website faster", [shop], null],
  ["Launch my website", [shop], null],
  ["show our opening hours on shop.example", [shop], null],
  ["打开 acme.com 并修改标题", [], null],
  ["people can't log in with google", [], null],
  ["log in to my google account", [], "https://accounts.google.com/ Google sign-in"],
  ["open the site", [blog, shop], "2 sites"],
  ["open the site", [blog, shop], shop.url, "I changed shop.example, it is ready."],
  ["open the site", [blog, shop], null, "I changed both."],
  ["open the site", [blog, shop], null, "I changed notshop.example."],
  ["open the site", [], null],
  ["acme.com", [], "https://acme.com/ acme.com"],
  ["Acme.com/about.", [], "https://acme.com/about acme.com"],
  ["https://shop.example/cart", [shop], shop.url],
  ["crumb.shop", [], null, "Tell me the domain."],
  ["google login", [], null, "Which sign-in do you want?"],
  ["open the google login", [], "https://accounts.google.com/ Google sign-in", "Which sign-in do you want?"],
  ["open acme.com", [], "https://acme.com/ acme.com", "Shall I go on?"],
  ["my address is me@acme.com", [], null],
  ["me@acme.com", [], null],
  ["acme.com looks wrong", [], null],
  ["check acme.com", [], null],
  ["open github", [], "https://github.com/ GitHub"],
  ["github login", [], "https://github.com/login GitHub sign-in"],
  ["Google login for my website", [], null],
  ["Show the Google login on our page", [shop], null],
  ["Take me to the GitHub login page", [], "https://github.com/login GitHub sign-in"],
  ["open the page at acme.com in the browser", [], "https://acme.com/ acme.com"],
  ["link my google account", [], null],
  ["github", [], null],
  ["connect github", [], null],
  ["open github for my friends today", [], null],
  ["open javascript:alert(1)", [], null],
  ["open ftp://acme.com", [], null],
  ["open the blog\nplease", [blog], null],
  ["open the blog one two three four five six seven eight nine ten eleven twelve", [blog], null],
])("%j with %j opens %j after %j", (message, offers, expected, reply) => {
  expect(opened(message, offers, reply)).toBe(expected);
});

test.each([
  ["https://shop.example/cart?a=1", "site"],
  ["https://shop.example:8443/", "browser"],
  ["https://other.example/", "browser"],
  ["https://me:secret@shop.example/", undefined],
  ["mailto:me@shop.example", undefined],
  ["/local/1", undefined],
])("a link to %s opens in: %s", (address, kind) => expect(routeLink(address, [blog, shop])?.kind).toBe(kind));
