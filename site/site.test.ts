/*
 * Builds the site's files and the studio page's fragments from plain environment objects and
 * checks the resulting text, with no browser or server. The first test searches the output of a
 * nearly empty and of a full configuration for traces of values that were missing or inserted
 * unescaped. The second compares the developer host's sitemap with the files generated beside it.
 */
import { expect, test } from "vitest";
import { readDeployment } from "./deployment.ts";
import { siteFiles } from "./files.ts";
import { studioCopy, studioHead } from "./studio-page.ts";

const FULL = {
  VITE_SITE_ORIGIN: "https://velmo.example/",
  VITE_CONTACT_EMAIL: "hello@velmo.example",
  VITE_BLOG_URL: "https://blog.velmo.example",
  VITE_STARTUPS_ORIGIN: "https://startups.velmo.example",
  VITE_PROFILE_PAGES: "https://people.example/velmo https://store.example/velmo",
  VITE_STORE_NAME: "Velmo AI",
  VITE_COMPANY_NAME: 'Kiln & "Sons" <Ltd>',
  VITE_SERVER_HOST: "127.0.0.1:47390",
};

test.each([
  ["that says nothing of itself", { VITE_SERVER_HOST: "127.0.0.1:47390" }],
  ["that says everything", FULL],
])("the site of a deployment %s has no holes", (_, env) => {
  const site = readDeployment(env);
  const files = { ...siteFiles(site), head: studioHead(site), copy: studioCopy(site) };
  const holes = Object.entries(files).flatMap(([name, text]) => {
    // Code samples may contain parentheses and "false".
    if (name.endsWith(".mjs")) return [];
    // Scripts, styles and code samples are cut out first because they may rightly contain these
    // patterns. `mailto:["?]` finds a mail link without an address, and `<Ltd>` finds the company
    // name of `FULL` if it was not escaped.
    const found = /undefined|\[object|="false|>false<|mailto:["?]|\(\)|<Ltd>/.exec(
      text.replace(/<(script|style|pre)\b[^>]*>[\s\S]*?<\/\1>|aria-selected="false"/g, ""),
    );
    return found ? [`${name}: ${found[0]}`] : [];
  });
  expect(holes).toEqual([]);
  // Visitors can't reach the build machine's own server.
  if (env === FULL) expect(Object.entries(files).filter(([, text]) => text.includes("127.0.0.1:47390"))).toEqual([]);
});

test("the developer documentation's own host has files for crawlers", () => {
  const host = "https://developers.velmo.example";
  const files = siteFiles(readDeployment({ ...FULL, VITE_DEVELOPERS_ORIGIN: `${host}/` }));
  expect(files["developers/robots.txt"]).toContain(`Sitemap: ${host}/sitemap.xml`);
  const addresses = [...files["developers/sitemap.xml"]!.matchAll(/<loc>(.*?)<\/loc>/g)].map(([, address]) => address);
  expect(addresses).toContain(`${host}/quickstart/`);
  for (const address of addresses) expect(files).toHaveProperty([`developers/${address!.slice(host.length + 1)}index.html`]);
});
