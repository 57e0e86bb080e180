/*
 * Checks how a site's root, host name and staging folders are derived from paths, and how links
 * lead into the copy. Most tests are tables that call pure functions, so the folders named there
 * need not exist. The last test is different: it builds real files, lets `foldersAround` order the
 * candidate folders, and passes them to the shell script that picks one by looking at the
 * contents.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import FIND_SITE from "./scripts/find-site.sh?raw";
import { foldersAround, liveDirCandidates, mapIntoStage, stagingPaths, stagingRootFor } from "./site-folders.ts";
import type { Staged } from "./staging-store.ts";
import { pageInCopy } from "./staging-url.ts";

// Leading slashes go, each run of other characters becomes one underscore, and the last 80
// characters stay. The root folder leaves an empty name, which becomes `site`. In the last row
// `srv_` and 90 letters make 94 characters, so the cut removes the prefix as well.
test.each([
  ["/var/www/shop", "var_www_shop"],
  ["/srv/my site", "srv_my_site"],
  ["/", "site"],
  [`/srv/${"x".repeat(90)}`, "x".repeat(80)],
])("the copy of %s has its own folder", (liveDir, slug) => {
  expect(stagingPaths("/home/u/", liveDir).dir).toBe(`/home/u/.velmo/staging/${slug}/site`);
});

// `/var/www/shopping` starts with the same letters as the live folder, but no slash follows them,
// so it is outside. The live folder is passed with a trailing slash, which must not matter.
test.each([
  ["/var/www/shop", "/copy"],
  ["/var/www/shop/a/b", "/copy/a/b"],
  ["/var/www/shopping/x", null],
])("%s is %s in the copy", (file, staged) => expect(mapIntoStage(file, "/var/www/shop/", "/copy")).toBe(staged));

const home = "/home/u";
/**
 * With two known sites, the fallback to a server's only site can't apply. A null `site` below
 * therefore means that the folder names didn't identify a known one.
 */
const sites = ["shop.example", "blog.shop.example"];
// Where several usual folders contain the file, the longest wins: `public_html/blog` beats
// `public_html` and gives the subdomain. A folder that contains the account's home is refused even
// as the project folder, because the copy would lie inside it. That is why `/home/u/notes.txt` has
// no site.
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
  ["/home/u/shop.example/css/a.css", home, { root: "/home/u/shop.example", site: "shop.example" }],
  ["/home/u/new.example/public_html/a.css", null, { root: "/home/u/new.example/public_html", site: null }],
  ["/home/u/notes.example", null, null],
  ["/etc/nginx/nginx.conf", null, null],
  ["/home/a.txt", "/home", null],
  // Several sites in one account, in common layouts of hosting providers.
  ["/home/u/www/shop.example/public_html/a.css", null, { root: "/home/u/www/shop.example/public_html", site: "shop.example" }],
  ["/home/u/www/www.other.example/index.html", null, { root: "/home/u/www/www.other.example", site: null }],
  ["/home/u/www/index.html", null, { root: "/home/u/www", site: null }],
  ["/var/www/vhosts/other.example/httpdocs/a.css", null, { root: "/var/www/vhosts/other.example/httpdocs", site: null }],
  ["/var/www/vhosts/other.example/sub/a.css", null, { root: "/var/www/vhosts/other.example", site: null }],
  ["/srv/www/shop/a.css", null, { root: "/srv/www/shop", site: null }],
  // Folders shared by several accounts.
  ["/var/www/virtual/ada/html/css/a.css", null, { root: "/var/www/virtual/ada/html", site: null }],
  ["/var/www/virtual/ada/a.css", null, { root: "/var/www/virtual/ada", site: null }],
  ["/var/www/clients/client1/web1/web/a.css", null, { root: "/var/www/clients/client1/web1/web", site: null }],
])("the site that %s belongs to, with the project in %s", (file, projectDir, found) => {
  expect(stagingRootFor(file, { home, projectDir, sites })).toEqual(found);
});

test("the folder of a site is searched in the common places", () => {
  expect(liveDirCandidates(home, "WWW.Blog.Shop.Example", "/srv/x")).toEqual([
    "/home/u/domains/blog.shop.example/public_html",
    "/home/u/domains/shop.example/public_html/blog",
    "/srv/x/blog.shop.example",
    "/srv/x/www.blog.shop.example",
    "/srv/x",
  ]);
  // Here the parent would be just `example`, which is too short to be a site, and no project
  // folder adds candidates.
  expect(liveDirCandidates(home, "shop.example")).toEqual(["/home/u/domains/shop.example/public_html"]);
});

// Path, query and fragment are kept while the origin changes. The double slash has to stay part of
// the path instead of naming a new host.
test.each([
  ["https://shop.example/cart?a=1#b", "http://localhost:4000/cart?a=1#b"],
  ["http://www.shop.example/", "http://localhost:4000/"],
  ["https://shop.example//evil.example/x", "http://localhost:4000//evil.example/x"],
  ["https://other.example/", null],
  ["http://localhost:4000/next", null],
  ["https://localhost:4000/next", "http://localhost:4000/next"],
])("a link to %s leads from the copy to %s", (url, page) => {
  const entry = { siteUrl: "https://shop.example/", port: 18_100 } as Staged;
  expect(pageInCopy(entry, { url: "http://localhost:4000/first", tunnel: { remotePort: 18_100 } }, url)).toBe(page);
  // With the live page showing and no tunnel, no link is redirected, whatever its address.
  expect(pageInCopy(entry, { url: "https://shop.example/", tunnel: null }, url)).toBe(null);
});

test("finds a site in the account's home, below the shared folder of a hosting provider", () => {
  const home = "/var/www/vhosts/shop.example";
  const known = { home, projectDir: null, sites };
  // Below the home, `httpdocs` names no host, so the site is found in the home's own path.
  expect(stagingRootFor(`${home}/httpdocs/a.css`, known)).toEqual({ root: `${home}/httpdocs`, site: "shop.example" });
  // The only folders that match here are the home itself or its parents, and those are refused.
  expect(stagingRootFor(`${home}/notes.txt`, known)).toBe(null);
});

// The account's name has the form of a host name, so the home is cut off before names are
// compared. In the last row the folder names an unknown host, which rules out the fallback to the
// only known site.
test.each([
  ["/home/ada.lee/public_html/a.css", "shop.example"],
  ["/home/ada.lee/www/shop.example/public_html/a.css", "shop.example"],
  ["/home/ada.lee/www/other.example/public_html/a.css", null],
])("where a server has one known site, %s is of %s", (file, site) => {
  const known = { home: "/home/ada.lee", projectDir: null, sites: ["shop.example"] };
  expect(stagingRootFor(file, known)?.site).toBe(site);
});

/** Title, files in the folder, changed file, root of that file's site, and whether other sites are beside it. */
test.each([
  ["several sites", ["shop/index.html", "blog/index.html"], "shop/css/a.css", "shop", true],
  ["one site in a folder of its own", ["shop/index.html", "old/notes.txt"], "shop/css/a.css", "shop"],
  ["a site beside the main one", ["index.php", "addon.example/index.html"], "addon.example/a.css", "addon.example"],
  ["a library that is named like a site", ["index.php", "owl.carousel/package.json"], "owl.carousel/a.css", ""],
  ["a folder of the main site", ["index.php", "blog/index.html"], "blog/a.css", ""],
  ["a first page of another name", ["start.php", "lib/package.json"], "lib/a.css", ""],
  ["a folder whose files nobody may list", ["shop.php", "img/index.html (empty)"], "img/a.png", ""],
  ["a framework", ["shop/public/index.php", "blog/index.html"], "shop/views/a.php", "shop", true],
  ["a project", ["shop/composer.json", "shop/web/index.php", "blog/index.html"], "shop/web/a.css", "shop", true],
  ["pages beside what they need", ["htdocs/index.php", "lib/a.php"], "htdocs/a.css", ""],
  [
    "such pages among other sites",
    ["shop/html/index.php", "shop/lib/a.php", "blog/index.shtml"],
    "shop/html/a.css",
    "shop",
    true,
  ],
  ["accounts within accounts", ["ada/sites/one/index.htm", "bob/index.html"], "ada/sites/one/a/b.css", "ada/sites/one"],
  ["a program and its templates", ["requirements.txt", "app.py"], "templates/index.html", ""],
  ["no page at all", ["app/main.py"], "app/main.py", ""],
])("with %s, the site around the changed file is found", (_, files, changed, site, hasOthers = false) => {
  const around = mkdtempSync(join(tmpdir(), "velmo-sites-"));
  onTestFinished(() => rmSync(around, { recursive: true }));
  const top = join(around, "www");
  for (const file of [...files, changed]) {
    // `img/index.html (empty)` splits at the space: the first part is the path, and a second part
    // makes the file empty.
    const [name = "", isEmpty] = file.split(" ");
    mkdirSync(dirname(join(top, name)), { recursive: true });
    writeFileSync(join(top, name), isEmpty ? "" : "text");
  }
  // `addon.example` is the one known site, so its folder is tried before the root. For
  // `owl.carousel` the root comes first, since a dot alone proves nothing.
  const folders = foldersAround(join(top, changed), top, ["addon.example"]);
  // The top folder is $1, and the candidates follow in order of preference. A failing script
  // throws here.
  const found = execFileSync("sh", ["-c", FIND_SITE, "sh", top, ...folders], { encoding: "utf8" }).split("\n");
  // The first line of output is the chosen root. Even a trailing newline adds an element to the
  // split, and that counts as other sites being present.
  expect([found[0], found.length > 1]).toEqual([join(top, site), hasOthers]);
});
