/*
 * Runs real exports of small apps and reads the files back, so Chromium, pdftotext, pdfinfo and
 * ffmpeg must be installed. Each test gets a server, a workspace and `save` from `begin`, then
 * exports an app and compares the file with what the app should have drawn. The client code of the
 * apps is built to be hard to export: it draws late, scrolls, animates or tries to reach the
 * network. Numbers in the checks follow from sizes and times in that client code and from the
 * limits of the export.
 */
import { execFile } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { promisify } from "node:util";
import { deserialize } from "capnweb";
import { expect, onTestFinished, test } from "vitest";
import { serve, writeApp } from "../testing.ts";

const run = promisify(execFile);
/**
 * The stored counter shows which data a call ran on: a first visit returns 1, and a visit on data
 * that an earlier one has changed returns more.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  async visit() {
    const visits = (this.ctx.storage.kv.get("visits") ?? 0) + 1;
    this.ctx.storage.kv.put("visits", visits);
    // Longer than the export waits for animations.
    await scheduler.wait(2_100);
    return visits;
  }
}`;

/**
 * `save` reads the whole stream into a file in the server's data folder, because the command-line
 * tools need a path. Exports saved in the same test need different names.
 */
async function begin() {
  const server = await serve();
  const { api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const save = async (stream: ReadableStream<Uint8Array>, name: string) => {
    const path = join(server.dataDir, name);
    await writeFile(path, Buffer.from(await new Response(stream).arrayBuffer()));
    return path;
  };
  return { server, workspace, save };
}

test("an app is exported as PDF and PNG with all its content, without lasting changes and without network access", async () => {
  const { server, workspace, save } = await begin();
  // Gets an entry for each request and also for each bare connection, since a preconnect opens a
  // connection without sending a request.
  const heard: string[] = [];
  const outside = createServer(({ url = "" }, response) => {
    heard.push(url);
    response.end();
  }).on("connection", () => heard.push("a connection"));
  // Port 0 lets the system choose a free port. The address must be known before the app is
  // written, because it becomes part of the client code.
  await new Promise<void>((resolve) => outside.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void outside.close());
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  // The client first tries many ways out, including a navigation that would replace the page. The
  // text changes 60 ms after the call returns, about two polls of 30 ms, so an export that stopped
  // right after the call would still show "Loading". The content is 3000 pixels high inside a
  // fixed, scrolling element, and the table is at least 25 × 90 = 2250 pixels wide inside another
  // one. Both would be cut off if the page were captured as it stands on a screen.
  const app = await writeApp(workspace, "Visits & more", {
    "server.js": SERVER,
    "client.js": `document.body.innerHTML = "<style>@media print { nav { display: none } }</style><nav>Menu</nav><main><p>Loading</p></main>";
      document.querySelector("main").style = "position: fixed; inset: 0; overflow: auto";
      fetch("${address}/fetch").catch(() => {});
      new Image().src = "${address}/image";
      for (const rel of ["prefetch", "preload", "modulepreload", "preconnect", "prerender", "icon"])
        document.head.append(Object.assign(document.createElement("link"), { rel, href: "${address}/" + rel, as: "image" }));
      const urls = ["${address}/speculated"];
      const rules = JSON.stringify({ prefetch: [{ urls, eagerness: "immediate" }], prerender: [{ urls, eagerness: "immediate" }] });
      document.head.append(Object.assign(document.createElement("script"), { type: "speculationrules", textContent: rules }));
      location.href = "${address}/page";
      const visits = await brimlo.visit();
      await new Promise((resolve) => setTimeout(resolve, 60));
      document.querySelector("p").textContent = "Visit " + visits;
      document.querySelector("main").insertAdjacentHTML("beforeend", "<div style='height: 3000px'></div><p>The end</p>");
      const cells = Array.from({ length: 25 }, (_, at) => "<td style='min-width: 90px'>Cell " + (at + 1));
      document.querySelector("p").insertAdjacentHTML("afterend", "<div style='overflow: auto'><table><tr>" + cells.join("") + "</table></div>");`,
  });
  // A collaborator with the role "use" can export too.
  const guest = await server.signUp("ben");
  await workspace.addCollaborator("ben", "use");
  const shared = (await guest.api.openBrimlo((await workspace.getMetadata()).id)).getBrimlo(await app.getId());
  const [pdf, png] = await Promise.all([app.exportPdf(), shared.exportPng()]);
  const file = await save(pdf, "a.pdf");
  const { stdout: text } = await run("pdftotext", [file, "-"]);
  const cells = Array.from({ length: 25 }, (_, at) => `Cell ${at + 1}`);
  // The exact list also proves absence: "Menu" is hidden by the print style, and "Loading" was
  // replaced. Both sides are sorted because pdftotext may return the parts in another order.
  expect(text.match(/\w.*/g)!.sort()).toEqual([...cells, "Visit 1", "The end"].sort());
  // A4 is about 595 × 842 points. The title shows that the ampersand, escaped in the page's HTML,
  // arrives as a plain character.
  expect((await run("pdfinfo", [file])).stdout).toMatch(/Title: +Visits & more.*Page size: +59[\d.]+ x 84/s);
  // A PNG file stores its width at byte 16 and its height at byte 20, as big-endian 32-bit
  // numbers.
  const picture = await readFile(await save(png, "a.png"));
  // As wide as the table, at twice the resolution.
  expect(picture.readUInt32BE(16)).toBeGreaterThan(2 * 25 * 90);
  // The 3000 pixels of the tall element, doubled. The page stays below the height from which a
  // single resolution is used.
  expect(picture.readUInt32BE(20)).toBeGreaterThan(6_000);
  // This is the first visit on the app's real data. It would return 2 or more if an export had
  // counted there.
  expect(await (await app.connectToBrimlo()).visit!()).toBe(1);
  expect(heard).toEqual([]);
});

test("an app's data and files are streamed in small pieces, so that other messages aren't queued behind them", async () => {
  const { server, workspace } = await begin();
  // The flower takes two UTF-16 units, so this is 1,200,000 units long, and a cut at a fixed
  // length can fall between the two halves of a flower. The comparison below fails if such a cut
  // damages the text.
  const text = "🌷a".repeat(400_000);
  const code = {
    "server.js": `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject { read() { return { text: "🌷a".repeat(400_000), day: new Date(0) }; } }`,
    "client.js": `document.body.textContent = "🌷a".repeat(10_000);`,
  };
  const app = await writeApp(workspace, "Tulips", code);
  // Keeps the pieces apart, so that their number and sizes can be checked. Rejects if the stream
  // fails.
  const piecesOf = async <Piece>(stream: ReadableStream<Piece>) => {
    const pieces: Piece[] = [];
    await stream.pipeTo(new WritableStream({ write: (piece) => void pieces.push(piece) }));
    return pieces;
  };
  const data = await piecesOf(await app.exportData("read"));
  // The date must come back as a `Date`, which plain JSON would turn into a string.
  expect(deserialize(data.join(""))).toEqual({ text, day: new Date(0) });
  const picture = await piecesOf(await app.exportPng());
  for (const pieces of [data, picture]) {
    expect(pieces.length).toBeGreaterThan(5);
    // Counts characters for the data and bytes for the picture. At this size, the data alone needs
    // more than 60 pieces.
    expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(20_000);
  }
  await expect(app.exportData("nothing")).rejects.toThrow("has no method “nothing”");

  // Unread exports can't fill the server's memory.
  const unread = await Promise.all(Array.from({ length: 10 }, () => app.exportData("read")));
  await expect(app.exportData("read")).rejects.toThrow("Too many exports");
  // The refused export must not harm the ten that are open: each still delivers everything.
  for (const stream of unread) expect(await piecesOf(stream)).toEqual(data);

  // A person can't call more methods this way than with `connectToBrimlo`.
  const site = await writeApp(workspace, "Bakery", code, "SITE");
  const { api: bens, root } = await server.signUp("Ben");
  await workspace.addCollaborator("ben", "use");
  const seen = (await bens.openBrimlo((await workspace.getMetadata()).id)) as unknown as typeof workspace;
  await expect(seen.getBrimlo(await site.getId()).exportData("read")).rejects.toThrow("not change it");

  // A lost connection doesn't look like the end of the data.
  const cut = await seen.getBrimlo(await app.getId()).exportData("read");
  root[Symbol.dispose]();
  await expect(piecesOf(cut)).rejects.toThrow();
});

test("a PDF includes content that fades in, grows, is off-screen or appears on scrolling", async () => {
  const { workspace, save } = await begin();
  // Each part of the page needs another step of the export. The sections stay hidden until they
  // are scrolled into view, and the black bars are transparent for 60 seconds unless their
  // animation is finished. The seven columns take 7 × 280 = 1960 pixels, far more than the paper's
  // width, and have to wrap. The sum counts from 100 to 900 within a second, so a page captured
  // too early shows a smaller number. Reading the tainted canvas throws, which must not stop the
  // wait for a still page.
  const app = await writeApp(workspace, "Parts", {
    "client.js": `document.body.innerHTML = "<style>@keyframes in { from { opacity: 0 } } section { height: 900px; visibility: hidden } .seen { visibility: visible } b { display: block; height: 90px; background: black; animation: in 60s 60s both }</style>";
      const seen = new IntersectionObserver((parts) => {
        for (const { isIntersecting, target } of parts) if (isIntersecting) target.className = "seen";
      });
      for (let at = 1; at <= 4; at++) {
        const part = document.body.appendChild(document.createElement("section"));
        part.innerHTML = "<b></b>Part " + at;
        seen.observe(part);
      }
      const columns = Array.from({ length: 7 }, (_, at) => "<p style='flex: 0 0 280px'>Column " + (at + 1));
      document.body.insertAdjacentHTML("beforeend", "<div style='display: flex; height: 300px; overflow: auto'>" + columns.join("") + "</div><i></i>");
      const start = performance.now();
      const count = () => {
        const part = Math.min(1, (performance.now() - start) / 1000);
        document.querySelector("i").textContent = "Sum " + Math.round(100 + 800 * part);
        if (part < 1) requestAnimationFrame(count);
      };
      count();
      // An SVG image with a foreignObject taints the canvas, so the export can't read it.
      const picture = new Image();
      picture.onload = () => document.body.appendChild(document.createElement("canvas")).getContext("2d").drawImage(picture, 0, 0);
      const drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'><foreignObject width='9' height='9'/></svg>";
      picture.src = URL.createObjectURL(new Blob([drawing], { type: "image/svg+xml" }));`,
  });
  const [pdf, png] = await Promise.all([app.exportPdf(), app.exportPng()]);
  const { stdout: text } = await run("pdftotext", [await save(pdf, "a.pdf"), "-"]);
  const numbered = (name: string, count: number) => Array.from({ length: count }, (_, at) => `${name} ${at + 1}`);
  // The expected list is written in sorted order. This works for counts up to 9: as strings, "Part
  // 10" would come before "Part 2".
  expect(text.match(/\w+ \d+/g)!.sort()).toEqual([...numbered("Column", 7), ...numbered("Part", 4), "Sum 900"]);
  const picture = await save(png, "a.png");
  // Cuts out 8 × 8 pixels at 100, 40 of the picture. At double resolution, this is 50, 20 on the
  // page, inside the first black bar. The filter reports the share of black pixels on stderr,
  // where ffmpeg writes its log.
  const { stderr } = await run("ffmpeg", ["-i", picture, "-vf", "crop=8:8:100:40,blackframe", "-f", "null", "-"]);
  expect(stderr).toContain("pblack:100");
});

test("a sheet that is wider than the paper continues on more pages", async () => {
  const { server, save } = await begin();
  const { api } = await server.signUp("ada");
  const workspace = await api.newBrimloFromBlueprint("spreadsheet");
  const app = workspace.getBrimlo((await workspace.getMetadata()).defaultBrimloId!);
  // The link is 408 characters long without a space, which makes the sheet hard to fit, and 40
  // more columns follow.
  const row = [`https://${"long".repeat(100)}`, ...Array.from({ length: 40 }, (_, at) => `Cell ${at + 1}`)];
  await (await app.connectToBrimlo()).writeSheet!({ rows: [row] });
  const { stdout: text } = await run("pdftotext", [await save(await app.exportPdf(), "a.pdf"), "-"]);
  // Not sorted, unlike the other tests: the columns must continue from page to page in their
  // order, with none lost or repeated.
  expect(text.match(/Cell \d+/g)).toEqual(row.slice(1));
});

test("animations are recorded as a video by the app's own clock", async () => {
  const { workspace, save } = await begin();
  // Has text, so it isn't refused as empty. It fails only after all frames turn out equal.
  const still = await writeApp(workspace, "Still", { "client.js": `document.body.textContent = "Still"` });
  // Draws nothing for the first 300 ms of a clock that stands still, so the export must advance it
  // before filming. The red square makes the page count as filled, since the background of the
  // body itself isn't looked at. It is small enough for the picture to pass as black.
  const film = await writeApp(workspace, "Film", {
    // Black for 5 seconds of the app's clock, then white.
    "client.js": `const begin = () => {
        const start = Date.now();
        document.body.innerHTML = "<div style='width: 9px; height: 9px; background: red'></div>";
        document.body.style.background = "black";
        const look = () => {
          if (Date.now() - start >= 5000) document.body.style.background = "white";
          else setTimeout(look, 100);
        };
        look();
      };
      setTimeout(() => requestAnimationFrame(begin), 300);`,
  });
  const [path] = await Promise.all([
    film.exportMp4().then((stream) => save(stream, "a.mp4")),
    expect(still.exportMp4()).rejects.toThrow("nothing to record"),
  ]);
  const { stderr } = await run("ffmpeg", ["-i", path, "-vf", "blackdetect=d=1", "-f", "null", "-"]);
  // 300 frames at 30 a second make 10 seconds, however long the recording took.
  expect(stderr).toMatch(/Duration: 00:00:10\.0.*1280x720/s);
  // With 0 digits, the end of the black part may differ from 5 by less than half a second. The app
  // looks at its clock every 100 ms, so it turns white slightly late.
  expect(Number(/black_end:([\d.]+)/.exec(stderr)![1])).toBeCloseTo(5, 0);
});
