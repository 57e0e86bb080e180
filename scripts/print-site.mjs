// @ts-check
/**
 * `node scripts/print-site.mjs`: creates the public site's images and PDF guides. Run it after changes of their texts, and commit the
 * result.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { root } from "./build.mjs";

const out = join(root, "app/web/public");
const tools = join(root, "dist/.tools/site.mjs");
const contents = 'export * from "./startups-guide.ts"; export * from "./social-picture.ts";';
// Bundles both TypeScript modules into one file that Node can import. The bundle lies in
// `dist/.tools`, so `import.meta.dirname` is replaced with the path of `site`; otherwise it would
// give the bundle's folder.
await build({
  stdin: { contents, resolveDir: join(root, "site") },
  define: { "import.meta.dirname": JSON.stringify(join(root, "site")) },
  outfile: tools,
  bundle: true,
  platform: "node",
  format: "esm",
});
const { startupsGuide, socialPicture } = await import(tools);

const FONTS = { "Geist Variable": "geist", "Geist Mono Variable": "geist-mono", "Newsreader Variable": "newsreader" };
const fonts = Object.entries(FONTS).map(([family, name]) => {
  // Part of the font's file name: `geist` gives `geist-latin-wght-normal.woff2`, `newsreader`
  // gives `newsreader-latin-opsz-normal.woff2`.
  const cut = name === "newsreader" ? "opsz" : "wght";
  const file = join(root, `node_modules/@fontsource-variable/${name}/files/${name}-latin-${cut}-normal.woff2`);
  // Embedded as a data URL, so the page loads no font from disk or network.
  return `@font-face { font-family: "${family}"; font-weight: 100 900; src: url(data:font/woff2;base64,${readFileSync(file, "base64")}); }`;
});

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium", args: ["--no-sandbox"] });
const page = await browser.newPage();
/**
 * `setContent` replaces the whole document, so the fonts are added again each time. Waiting for
 * `fonts.ready` keeps fallback fonts out of the PDF or screenshot that follows.
 */
async function show(/** @type {string} */ html) {
  await page.setContent(html);
  await page.addStyleTag({ content: fonts.join("\n") });
  await page.evaluate(() => document.fonts.ready);
}
mkdirSync(join(out, "startups/guide"), { recursive: true });
for (const form of ["desktop", "mobile"]) {
  await show(startupsGuide(form));
  const path = join(out, `startups/guide/velmo-for-startups-user-guide-${form}.pdf`);
  writeFileSync(path, await page.pdf({ preferCSSPageSize: true, tagged: true, outline: true }));
}
// The screenshot covers just the viewport, so this sets the picture's size.
await page.setViewportSize({ width: 1200, height: 630 });
await show(socialPicture());
await page.screenshot({ path: join(out, "brand/og-image.png") });
const icon = readFileSync(join(out, "brand/velmo-icon.svg"), "utf8");
for (const size of [192, 512]) {
  // The SVG fills the viewport, so 192 gives an icon of 192 × 192 pixels. `omitBackground` keeps
  // its transparent parts instead of making them white.
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>body { margin: 0 } svg { display: block; width: 100vw; height: 100vh }</style>${icon}`);
  await page.screenshot({ path: join(out, `brand/velmo-icon-${size}.png`), omitBackground: true });
}
// Must follow the loop, which writes the 512 pixel icon.
copyFileSync(join(out, "brand/velmo-icon-512.png"), new URL("../app/icons/icon.png", import.meta.url));
await browser.close();
