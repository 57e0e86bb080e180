import { expect, test } from "vitest";
import { pageInCopy } from "./page-in-copy.ts";
import { liveDirCandidates, mapIntoStage, stagingPaths, stagingRootFor } from "./site-folders.ts";
import type { Staged } from "./staging-store.ts";

test.each([
  ["/var/www/shop", "var_www_shop"],
  ["/srv/my site", "srv_my_site"],
  ["/", "site"],
  [`/srv/${"x".repeat(90)}`, "x".repeat(80)],
])("the copy of %s lies in a folder of its own", (liveDir, slug) => {
  expect(stagingPaths("/home/u/", liveDir).dir).toBe(`/home/u/.velmo/staging/${slug}/site`);
});

test.each([
  ["/var/www/shop", "/copy"],
  ["/var/www/shop/a/b", "/copy/a/b"],
  ["/var/www/shopping/x", null],
])("%s is %s in the copy", (file, staged) => expect(mapIntoStage(file, "/var/www/shop/", "/copy")).toBe(staged));

const home = "/home/u";
const sites = ["shop.example", "blog.shop.example"];
test.each([
  ["/var/www/shop/wp-content/themes/a.css", null, { root: "/var/www/shop", site: null }],
  ["/home/u/public_html/blog/index.php", home, { root: "/home/u/public_html", site: null }],
  ["/home/u/project/src/a.ts", "/home/u/project", { root: "/home/u/project", site: null }],
  [
    "/home/u/domains/shop.example/public_html/a",
    null,
    { root: "/home/u/domains/shop.example/public_html", site: "shop.example" },
  ],
  [
    "/home/u/domains/shop.example/public_html/blog/a",
    null,
    { root: "/home/u/domains/shop.example/public_html/blog", site: "blog.shop.example" },
  ],
  ["/home/u/notes.txt", home, null],
  ["/etc/nginx/nginx.conf", null, null],
  ["/home/a.txt", "/home", null],
  // Several sites in one account, as hosts arrange them.
  ["/home/u/www/shop.example/public_html/a.css", null, { root: "/home/u/www/shop.example/public_html", site: "shop.example" }],
  ["/home/u/www/www.other.example/index.html", null, { root: "/home/u/www/www.other.example", site: null }],
  ["/home/u/www/index.html", null, { root: "/home/u/www", site: null }],
  ["/var/www/vhosts/other.example/httpdocs/a.css", null, { root: "/var/www/vhosts/other.example/httpdocs", site: null }],
  ["/var/www/vhosts/other.example/sub/a.css", null, { root: "/var/www/vhosts/other.example", site: null }],
  ["/srv/www/shop/a.css", null, { root: "/srv/www/shop", site: null }],
])("the site that %s belongs to, with the project in %s", (file, projectDir, found) => {
  expect(stagingRootFor(file, { home, projectDir, sites })).toEqual(found);
});

test("a site's folder is looked for where hosts keep it", () => {
  expect(liveDirCandidates(home, "WWW.Blog.Shop.Example", "/srv/x")).toEqual([
    "/home/u/domains/blog.shop.example/public_html",
    "/home/u/domains/shop.example/public_html/blog",
    "/srv/x",
  ]);
  expect(liveDirCandidates(home, "shop.example")).toEqual(["/home/u/domains/shop.example/public_html"]);
});

test.each([
  ["https://shop.example/cart?a=1#b", "http://localhost:4000/cart?a=1#b"],
  ["http://www.shop.example/", "http://localhost:4000/"],
  ["https://shop.example//evil.example/x", "http://localhost:4000//evil.example/x"],
  ["https://other.example/", null],
  ["http://localhost:4000/next", null],
])("a link to %s leads from the copy to %s", (url, page) => {
  const entry = { siteUrl: "https://shop.example/", port: 18_100 } as Staged;
  expect(pageInCopy(entry, { url: "http://localhost:4000/first", tunnel: { remotePort: 18_100 } }, url)).toBe(page);
  expect(pageInCopy(entry, { url: "https://shop.example/", tunnel: null }, url)).toBe(null);
});

test("a site is found beside the account's home, in the folder that holds all of its host's sites", () => {
  const home = "/var/www/vhosts/shop.example";
  const known = { home, projectDir: null, sites };
  expect(stagingRootFor(`${home}/httpdocs/a.css`, known)).toEqual({ root: `${home}/httpdocs`, site: "shop.example" });
  expect(stagingRootFor(`${home}/notes.txt`, known)).toBe(null);
});

test.each([
  ["/home/ada.lee/public_html/a.css", "shop.example"],
  ["/home/ada.lee/www/shop.example/public_html/a.css", "shop.example"],
  ["/home/ada.lee/www/other.example/public_html/a.css", null],
])("where a server has one known site, %s is of %s", (file, site) => {
  const known = { home: "/home/ada.lee", projectDir: null, sites: ["shop.example"] };
  expect(stagingRootFor(file, known)?.site).toBe(site);
});
