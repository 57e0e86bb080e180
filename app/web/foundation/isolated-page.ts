/** Allows only embedded text, styles and images: no network and no scripts. */
const POLICY = "default-src 'none'; style-src data: 'unsafe-inline'; font-src data:; img-src data:";

/** Returns an untrusted page for the `srcdoc` of a frame. Without this, the page could load images of any site, as the studio may. */
export const isolatedPage = (html: string) =>
  `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">${html}`;
