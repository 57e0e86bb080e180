/*
 * Runs the logo conversion inside the app's browser, where images can be drawn and decoded, and
 * checks the sizes it produces and the files it refuses. Each test first shows the part of the
 * page that provides `prepareSiteLogo`, then calls it through `page.evaluate`, so inputs and
 * results cross between Node and the page as plain data. The first test also stores a result as
 * the server's logo and looks for it as the icon.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { launch, type Running, until } from "../launch.ts";
import type { Logo } from "../parts/site-logo.tsx";
import { showPart } from "../studio-part.ts";

/**
 * Available only in the page after `showPart`, so it can be called only from `evaluate` callbacks.
 */
declare const prepareSiteLogo: Logo["prepareSiteLogo"];
let app: Running;
beforeAll(async () => {
  app = await launch();
});

test("a selected image is converted to a small PNG, and becomes the window's icon", async () => {
  const { page } = app;
  await showPart(page, "site-logo");
  /** The logo that results from an image created by this browser. */
  const made = (type: string, width: number, height: number) =>
    page.evaluate(
      async ({ type, width, height }) => {
        const canvas = Object.assign(document.createElement("canvas"), { width, height });
        canvas.getContext("2d")!.fillRect(0, 0, width, height);
        // `toBlob` reports through a callback, and gives null if it can't encode the canvas.
        const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type));
        const png = await prepareSiteLogo(file!);
        const image = await createImageBitmap(new Blob([png as BlobPart]));
        // Spreads the bytes into a plain array of numbers, which can be passed back to the test
        // and written to disk there.
        return { size: `${image.width}x${image.height}`, png: [...png] };
      },
      { type, width, height },
    );
  // Small images are enlarged: the longer side goes from 16 to 256, a factor of 16, and 8 becomes
  // 128.
  expect((await made("image/webp", 16, 8)).size).toBe("256x128");
  // Scaling to 256 would leave a height of 0.256, so the result must keep at least one pixel.
  expect((await made("image/png", 1000, 1)).size).toBe("256x1");
  const { size, png } = await made("image/jpeg", 900, 900);
  expect(size).toBe("256x256");

  // The search gives a path relative to `app.home`. The logo has to lie in the same directory as
  // the database.
  const database = readdirSync(app.home, { recursive: true, encoding: "utf8" }).find((name) => name.endsWith("server.db"))!;
  writeFileSync(join(app.home, dirname(database), "site-logo.png"), Buffer.from(png));
  await page.reload();
  await until(async () => expect(await page.locator('link[rel~="icon"]').first().getAttribute("type")).toBe("image/png"));
});

test("SVG files with scripts or external resources are rejected, and so are other files than images", async () => {
  const { page } = app;
  await showPart(page, "site-logo");
  // Turns both outcomes into a value: true for a PNG with content, or the text of the error.
  const answer = (text: string, type = "image/svg+xml") =>
    page.evaluate(
      ({ text, type }) =>
        prepareSiteLogo(new Blob([text], { type })).then(
          (png) => png.length > 0,
          (error) => error.message as string,
        ),
      { text, type },
    );
  // `attributes` go on the root element itself, which allows a test of an event handler there.
  const svg = (inside: string, attributes = "") =>
    `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="20000" height="20000" ${attributes}>${inside}</svg>`;
  const outside = "SVG logos cannot contain embedded images or external resources.";
  const unsupported = "The selected file is not a supported image.";
  // The first file is accepted because its references, "#a" and "url(#b)", stay within the
  // document. The others include spellings with capitals and spaces, which a plain search for
  // "url(" would not find.
  for (const [file, expected] of [
    [svg('<defs><path id="a" d="M0 0h9v9"/></defs><use xlink:href="#a" fill="url(#b)"/>'), true],
    [svg("<script>1</script>"), outside],
    [svg('<a xlink:href="https://example.com/a.svg"/>'), outside],
    [svg("", 'onload="1"'), outside],
    [svg("<style>@IMPORT 'a.css'</style>"), outside],
    [svg("<rect style=\"fill: URL ( 'a.png' )\"/>"), outside],
    ["<html/>", unsupported],
    ["<svg", unsupported],
  ] as const)
    expect([file, await answer(file)]).toEqual([file, expected]);
  // The type is that of an image, but six bytes of a header can't be decoded.
  expect(await answer("GIF89a", "image/gif")).toBe(unsupported);
  expect(await answer("x", "text/plain")).toBe("Choose an image file.");
  // One byte above 5 MB. The content isn't a valid PNG either, so the answer also shows that the
  // size is checked before decoding.
  const large = await page.evaluate(() =>
    prepareSiteLogo(new Blob([new Uint8Array(5 * 1024 * 1024 + 1)], { type: "image/png" })).catch((error) => error.message),
  );
  expect(large).toBe("Logo source image is too large (max 5 MB).");
});
