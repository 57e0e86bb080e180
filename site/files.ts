/** All generated files of the public website, by path beside the studio's files. */
import { aboutPage } from "./about.ts";
import { robots, sitemap } from "./crawlers.ts";
import type { Deployment } from "./deployment.ts";
import { developerFiles } from "./developers/files.ts";
import { helpPage } from "./help.ts";
import { html } from "./html.ts";
import { dataDeletionPage } from "./legal/data-deletion.ts";
import { privacyPage } from "./legal/privacy.ts";
import { termsPage } from "./legal/terms.ts";
import { aboutText, fullBrief, homeText, llmsText, modelsText } from "./llms-text.ts";
import { modelsPage } from "./models.ts";
import { redirectPage } from "./page.ts";
import { startupsPage } from "./startups.ts";
import { startupsApiDocs } from "./startups-api-docs.ts";
import { supportPage } from "./support.ts";

/**
 * Keys are paths relative to the site's root, and values are the complete file contents. Where a
 * page lives in a folder, as with about/index.html, the flat about.html only redirects there.
 * Startups works the other way round: startups.html holds the page, and startups/index.html
 * redirects to /startups, or to the programme's own site if site.startups is set. That value needs
 * no slash at its end, since one is added here. The developer files are spread last, so one with
 * the same path would replace an entry above.
 */
export const siteFiles = (site: Deployment): Record<string, string> => ({
  "about.html": redirectPage("/about/", "About Velmo"),
  "about/index.html": aboutPage(site),
  "models.html": redirectPage("/models/", "Velmo models"),
  "models/index.html": modelsPage(site),
  "help/index.html": helpPage(site),
  "support/index.html": supportPage(site),
  "startups.html": startupsPage(site),
  "startups/index.html": site.startups
    ? redirectPage(`${site.startups}/`, "Velmo for Startups", html`The programme has moved to a site of its own:`)
    : redirectPage("/startups", "Velmo for Startups"),
  "startups/api-docs.html": startupsApiDocs(site),
  "privacy.html": privacyPage(site),
  "terms.html": termsPage(site),
  "data-deletion.html": dataDeletionPage(site),
  "index.md": homeText(site),
  "about.md": aboutText(site),
  "models.md": modelsText(site),
  "llms.txt": llmsText(site),
  ".well-known/llms.txt": llmsText(site, { mirror: true }),
  "llms-full.txt": fullBrief(site),
  "robots.txt": robots(site),
  "sitemap.xml": sitemap(site),
  ...developerFiles(site),
});
