import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import { readDeployment } from "./deployment.ts";
import { siteFiles } from "./files.ts";
import { studioCopy, studioHead, TITLE } from "./studio-page.ts";

/** Adds the public website's files to the studio's build, and text for search engines to the studio's own page. */
export function publicSite(): Plugin {
  return {
    name: "public-site",
    generateBundle() {
      const icon = readFileSync(join(import.meta.dirname, "../app/web/public/brand/velmo-icon.svg"));
      this.emitFile({ type: "asset", fileName: "favicon.svg", source: icon });
      for (const [fileName, source] of Object.entries(siteFiles(readDeployment(process.env))))
        this.emitFile({ type: "asset", fileName, source });
    },
    transformIndexHtml(page) {
      const site = readDeployment(process.env);
      return page
        .replace(/<title>.*<\/title>/, () => `<title>${TITLE}</title>\n${studioHead(site)}`)
        .replace("</body>", () => `${studioCopy(site)}\n</body>`);
    },
  };
}
