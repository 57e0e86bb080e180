/*
 * Runs the request handler of the studio against a small bundle in a temporary folder. One shared
 * handler serves most tests: its `forward` notes each URL in `forwarded` and answers "server", so
 * a test can tell a file of the bundle from a forwarded request. The array outlives each test, so
 * the bundle cases, which expect it to be empty, depend on nothing being forwarded before them.
 * The script gate gets handlers of its own, and the header rewriting is called directly.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createStudioHandler, forwardedServerHeaders } from "./studio-scheme.ts";

const root = mkdtempSync(join(tmpdir(), "velmo-studio-"));
const folder = join(root, "web");
/**
 * The CRLF line ends matter: hashing this text as it stands gives another digest than hashing it
 * with LF.
 */
const inline = "\r\nlet theme = 'dark';\r\n";
/**
 * Names are relative to `root`, while the handler only gets `web`. Both secrets lie outside it,
 * and `web-secret` also starts with the same letters, so comparing paths without the trailing
 * separator would let it through.
 */
const files: Record<string, string> = {
  "web/index.html": `<meta name="checkout-script" content="https://pay.example/v1.js" /><script>${inline}</script><script src="/a.js"></script><script type="application/ld+json">{}</script>studio`,
  "web/a.js": "run()",
  "web/assets/start-B77JVgbJ.js": "start()",
  "web/about/index.html": "about",
  "web/logo.PNG": "picture",
  "web/data.bin": "bytes",
  "web/brimlo-frame.html": "<script>frame()</script>",
  "web/gatekeeper-frame.html": "<script>frame()</script>",
  "web-secret/index.html": "secret beside the bundle",
  "secret.txt": "secret",
};
for (const [name, text] of Object.entries(files)) {
  mkdirSync(join(root, name, ".."), { recursive: true });
  writeFileSync(join(root, name), text);
}
const hashOf = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;

const forwarded: string[] = [];
const answer = createStudioHandler({
  folder,
  appUrl: "https://server.example",
  forward: async (_request, url) => {
    forwarded.push(url);
    return new Response("server");
  },
});
/**
 * Reads the body here, because a response's body can be read only once, and returns both for the
 * checks.
 */
const get = async (path: string) => {
  const response = await answer(new Request(`velmo://app${path}`));
  return { response, text: await response.text() };
};

// An encoded slash keeps `..` from being resolved by the URL parser. `/..%2fweb-secret/index.html`
// becomes a path outside the bundle only after decoding, and the handler then answers with the
// index page. `/apix`, `/downloads` and `/gatekeeper` stay local because the server's prefixes end
// in a slash; only `/api` also counts without one.
test.each([
  ["/", "studio", "text/html; charset=utf-8"],
  ["/workspace/x", "studio", "text/html; charset=utf-8"],
  ["/about/", "about", "text/html; charset=utf-8"],
  ["/logo.PNG", "picture", "image/png"],
  ["/data.bin", "bytes", "application/octet-stream"],
  ["/%2e%2e%2fsecret.txt", "studio", "text/html; charset=utf-8"],
  ["/..%2f..%2fsecret.txt", "studio", "text/html; charset=utf-8"],
  ["/..%2fweb-secret/index.html", "studio", "text/html; charset=utf-8"],
  ["/apix", "studio", "text/html; charset=utf-8"],
  ["/downloads", "studio", "text/html; charset=utf-8"],
  ["/gatekeeper", "studio", "text/html; charset=utf-8"],
])("%s is served from the bundle", async (path, content, type) => {
  const { response, text } = await get(path);
  expect(text).toContain(content);
  expect(response.status).toBe(200);
  expect(response.headers.get("content-type")).toBe(type);
  expect(forwarded).toEqual([]);
});

test("only existing files with a hash in their name are cached permanently", async () => {
  const keeps = async (path: string) => (await get(path)).response.headers.get("cache-control");
  expect(await keeps("/assets/start-B77JVgbJ.js")).toBe("max-age=31536000, immutable");
  // The missing asset falls back to the index page, which must not be kept for a year under a
  // script's name. `/assets/..%2fa.js` leads to `a.js` beside the folder, so the path is judged
  // after it is resolved.
  for (const path of ["/", "/a.js", "/assets/gone-B77JVgbJ.js", "/assets/..%2fa.js"]) expect(await keeps(path)).toBe(null);
});

test("a page is served before the server runs, its scripts afterwards, and no scripts if it doesn't start", async () => {
  for (const [isUp, status] of [
    [true, 200],
    [false, 503],
  ] as const) {
    // The promise runs its callback at once, so `say` is already the real resolver when the
    // handler is created.
    let say = (_isUp: boolean) => {};
    const mayRun = new Promise<boolean>((resolve) => {
      say = resolve;
    });
    const handle = createStudioHandler({
      folder,
      appUrl: "https://server.example",
      mayRun: () => mayRun,
      forward: async () => new Response(),
    });
    let script: Response | undefined;
    // Not awaited: the script is asked for first and must still be pending when the later request
    // for the page has been answered.
    const asked = handle(new Request("velmo://app/a.js")).then((response) => {
      script = response;
    });
    expect((await handle(new Request("velmo://app/"))).status).toBe(200);
    expect(script).toBeUndefined();
    say(isUp);
    await asked;
    expect(script?.status).toBe(status);
  }
});

test("server paths are forwarded with their query", async () => {
  for (const path of ["/api", "/api/a?b=%20c", "/gatekeeper/x", "/blueprint-screenshot/1", "/downloads/a.dmg"]) {
    expect((await get(path)).text).toBe("server");
  }
  // Emptied as it is read, so that these URLs don't reach later checks. `%20` arrives unchanged,
  // since only paths of the bundle are decoded.
  expect(forwarded.splice(0)).toEqual([
    "https://server.example/api",
    "https://server.example/api/a?b=%20c",
    "https://server.example/gatekeeper/x",
    "https://server.example/blueprint-screenshot/1",
    "https://server.example/downloads/a.dmg",
  ]);
});

test("each page has its own policy, with the hashes that browsers compute", async () => {
  const policy = async (path: string) => (await get(path)).response.headers.get("content-security-policy") ?? "";
  // Browsers normalise line endings before they hash a script.
  expect(await policy("/")).toContain(
    `script-src 'self' ${hashOf(inline.replaceAll("\r\n", "\n"))} 'wasm-unsafe-eval' https://pay.example;`,
  );
  expect(await policy("/")).toContain("connect-src 'self' https://server.example wss://server.example");
  expect(await policy("/brimlo-frame.html")).toContain(`script-src data: ${hashOf("frame()")};`);
  // The same script as in the other frame, but no hash: browsers ignore 'unsafe-inline' once a
  // hash is listed.
  expect(await policy("/gatekeeper-frame.html")).toContain("script-src data: 'unsafe-inline' 'unsafe-eval';");
  expect(await policy("/logo.PNG")).toBe("");
});

// A missing origin is added, the studio's own is replaced whatever the case of its name, without
// leaving a second header, and a foreign one stays as it was.
test.each([
  [{ Accept: "*/*" }, { Accept: "*/*", Origin: "https://server.example" }],
  [{ origin: "velmo://app" }, { Origin: "https://server.example" }],
  [{ oRiGin: "https://elsewhere.example" }, { oRiGin: "https://elsewhere.example" }],
])("a forwarded request with %o is sent with %o", (headers, sent) => {
  expect(forwardedServerHeaders(headers as Record<string, string>, "velmo://app", "https://server.example/x")).toEqual(sent);
});
