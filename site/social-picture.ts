import { html, Markup } from "./html.ts";
import { SITE_STYLE } from "./page.ts";

/** The image for link previews, 1200 × 630 px. */
export const socialPicture = (): string =>
  html`<!doctype html>
<style>${new Markup(SITE_STYLE())}
:root { color-scheme: light; --font-display: "Newsreader Variable", serif; }
body { display: grid; align-content: center; height: 630px; padding: 0 72px; }
h1 { font-size: 104px; line-height: 1; letter-spacing: -.035em; white-space: nowrap; } b { display: block; font-weight: 640; }
</style>
<h1><b>Velmo</b>Intelligence that finishes.</h1>`.text;
