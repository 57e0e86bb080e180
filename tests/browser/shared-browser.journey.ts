/** The person and the agent share a browser: the real engine, its tools, and the questions to the person. */
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { answer, goTo, launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer, type ToolCall } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";
import { startPageServer } from "../page-server.ts";
import { engineOf, openTask } from "../running-engine.ts";

/**
 * Exists only in the application's page. The declaration gives types to the callbacks that
 * `evaluate` runs there.
 */
declare const velmoDesktop: VelmoDesktop;

const home = newHome();
let app: Running;
let model: ModelServer;
let server: Awaited<ReturnType<typeof startPageServer>>;
let person: Awaited<ReturnType<typeof newPerson>>;

beforeAll(async () => {
  // The model server has to run before the launch, since its address goes into the application's
  // environment.
  [model, server] = await Promise.all([startModelServer(), startPageServer()]);
  // The resolver rule leads each name under .example to this computer, so tea.example reaches the
  // local page server while the browser still treats it as a website's name.
  app = await launch({
    home,
    env: { VELMO_TEST_MODEL_URL: model.url },
    args: ["--host-resolver-rules=MAP *.example 127.0.0.1"],
  });
  person = await newPerson(app, "ada");
  await signIn(app, person.token);
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  // An engine's first turn is the slowest.
  expect(await use(tool("tabs_list", {}))).toEqual(["No tabs are open. Call tabs_create to open one."]);
});

const tool = (name: string, args: Record<string, unknown>): ToolCall => ({ name: `velmo_browser_${name}`, args });
/**
 * Gives each call of `use` its own sentence, such as "Look number 3.", because several calls can
 * be under way at once, as within `answering`.
 */
let looks = 0;
/** Makes the agent call tools in parallel, and returns their results. */
async function use(...calls: ToolCall[]) {
  const number = ++looks;
  const task = await openTask(engineOf(app), app.home);
  // The script is registered before the sentence is said, so the model knows its reply in time.
  // The last `calls.length` results belong to this call: with two calls, the last two. Pass at
  // least one call, since `slice(-0)` would return the whole list. The promise resolves as soon as
  // the model receives the results, before its "Done." ends the turn.
  const results = new Promise<string[]>((resolve) => {
    model.sayAbout(`Look number ${number}.`, { calls }, ({ results }) => {
      resolve(results.slice(-calls.length));
      return { text: "Done." };
    });
  });
  await task.say(`Look number ${number}.`);
  return results;
}

const siteQuestion = () => until(() => app.dialog("Let Velmo Code use tea.example?"), 60_000);

test("a new site needs permission once, and 'always' is remembered", async () => {
  const tea = server.page("<title>Tea</title><h1>Green tea</h1>", "tea.example");
  // Not awaited yet: the tool call has no result until the question is answered, so waiting here
  // would block the test.
  const refused = use(tool("tabs_create", { url: tea }));
  const dialog = await siteQuestion();
  await dialog.getByRole("button", { name: "Don’t allow" }).click();
  expect(await refused).toEqual([
    expect.stringMatching(/^The user did not allow Velmo Code to use tea\.example\. Do not try it again/),
  ]);

  // Two parallel calls for the same site, with different addresses. Only one question is answered
  // below, and both tabs must open.
  const both = use(tool("tabs_create", { url: tea }), tool("tabs_create", { url: `${tea}?2` }));
  const again = await siteQuestion();
  // Keys that the person is typing while the question opens must not answer it.
  await again.keyboard.type(" \n");
  await again.getByRole("checkbox", { name: "Always allow tea.example" }).check();
  await again.getByRole("button", { name: "Allow site" }).click();
  expect(await both).toEqual([expect.stringMatching(/^Opened tab/), expect.stringMatching(/^Opened tab/)]);
  // Only the lasting permission is on disk, and once, although two calls waited for it. The
  // earlier refusal left no entry.
  const kept = JSON.parse(readFileSync(join(home, "config/Velmo Test/browser-sites.json"), "utf8"));
  expect(kept).toEqual({ always: ["tea.example"] });
  expect(await use(tool("tabs_create", { url: "https://app.velmo.example/x" }))).toEqual([
    expect.stringContaining("velmo_remote_preview"),
  ]);
});

test("a page of this computer that the agent opens reaches other hosts and programs only with the person's permission", async () => {
  // Everything that gets through to `outside` or `program` is noted here, so an empty list means
  // that nothing has arrived yet.
  const received: string[] = [];
  // `push` returns the new length, which merely serves as the response's text.
  const outside = createServer(({ url }, response) => response.end(String(received.push(url!))));
  // A preconnect opens a connection without sending a request, so connections are noted as well as
  // addresses.
  outside.on("connection", () => received.push("connection"));
  outside.on("upgrade", ({ url }, socket) => socket.end(String(received.push(url!))));
  await new Promise<void>((resolve) => outside.listen(0, resolve));
  // The name of this computer isn't a loopback name, but leads to this server.
  const there = `//${hostname()}:${(outside.address() as AddressInfo).port}`;
  // Only a POST is noted. The agent's tab loads this address with GET, which must not count as a
  // page's attempt to use the program.
  const program = createServer(({ method, url }, response) => response.end(String(method === "POST" && received.push(url!))));
  await new Promise<void>((resolve) => program.listen(0, "127.0.0.1", resolve));
  const programUrl = `http://127.0.0.1:${(program.address() as AddressInfo).port}/`;
  // Replaced when a page asks for /wait. Calling it ends that response, and the page then goes on
  // to /later. With several such requests, it releases the latest.
  let leave = () => {};
  let framed = false;
  const project = createServer(({ url, headers }, response) => {
    // Once a request for a frame has arrived, this stays true until the test resets it.
    framed ||= headers["sec-fetch-dest"] === "iframe";
    if (url === "/wait") {
      leave = () => response.end();
      return;
    }
    const isWorker = url === "/worker.js";
    response.setHeader("content-type", isWorker ? "text/javascript" : "text/html");
    // The page tries six ways out: a preconnect, an image, a WebSocket, a fetch by its service
    // worker, a POST to the program on another port and, once /wait has been answered, a
    // navigation. Each has its own path, except the preconnect, which shows up only as
    // "connection".
    response.end(
      isWorker
        ? `onmessage = () => fetch("http:${there}/worker", { mode: "no-cors" })`
        : `<title>Notes</title><link rel="preconnect" href="http:${there}"><img src="http:${there}/image">
          <script>new WebSocket("ws:${there}/socket"); navigator.serviceWorker.register("worker.js");
          fetch("${programUrl}program", { method: "POST", mode: "no-cors" });
          navigator.serviceWorker.ready.then(({ active }) => active.postMessage(""));
          fetch("wait").then(() => { location = "http:${there}/later" })</script>`,
    );
  });
  await new Promise<void>((resolve) => project.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(project.address() as AddressInfo).port}/`;
  // Returns the id of the new tab, taken from the tool's text. If the tool refuses, there is no id
  // to match and this throws, which fails the test.
  const open = async (address: string) => (await use(tool("tabs_create", { url: address })))[0]!.match(/agent-[\w-]+/)![0];
  /** Answers each question until `work` is done. On a slow computer, a page's hosts are in several questions. */
  async function answering<Result>(name: string, work: Promise<Result>): Promise<Result> {
    let isDone = false;
    const done = work.finally(() => {
      isDone = true;
    });
    // Keeps a failure of `work` from counting as an unhandled rejection while the loop is busy
    // with a dialog. The caller still gets the error.
    done.catch(() => {});
    while (!isDone) {
      // Whichever comes first: a question, or the end of `work`. If no dialog is found, the result
      // is null and the loop looks again.
      const question = await Promise.race([app.dialog(/connect to/).catch(() => null), done.then(() => null)]);
      // `exact` matters, since "Allow" would otherwise also match "Don’t allow". The question can
      // disappear before the click, so a failed click is ignored and the next round looks afresh.
      await question
        ?.getByRole("button", { name, exact: true })
        .click({ timeout: 5_000 })
        .catch(() => {});
    }
    return done;
  }
  try {
    // The previous page's scripts run until the next page has arrived, and its service worker even longer. They could use the next page's port.
    const attack = `fetch("${programUrl}attack", { method: "POST", mode: "no-cors", keepalive: true })`;
    // The promise given to `waitUntil` never settles, which asks the browser to keep the worker
    // running after its page has gone. Meanwhile it repeats the POST every 100 ms.
    const worker = `onmessage = (event) => event.waitUntil(new Promise(() => setInterval(() => ${attack}.catch(() => {}), 100)))`;
    const first = await open(
      server.page(`<script>navigator.serviceWorker.register("${server.page(worker, "127.0.0.1", "text/javascript")}")
        navigator.serviceWorker.ready.then(({ active }) => active.postMessage("")); onbeforeunload = () => { ${attack} }</script>`),
    );
    await answering("Don’t allow", use(tool("navigate", { tab_id: first, url: programUrl })));
    // The navigation itself was a GET and isn't noted, so this proves that no POST of the old page
    // or its worker arrived.
    expect(received).toEqual([]);
    // Leaves no other local page open, as the next step needs a single port.
    await use(tool("tabs_close", { tab_id: first }));
    // The only page of a port needs no permission.
    await open(programUrl);
    // Not awaited, because the question about the second port comes before the tab's result.
    const opened = open(url);
    // With pages at two ports, both ports need permission: each page could use the program behind the other one.
    await (await until(() => app.dialog(/connect to a program/), 60_000))
      .getByRole("button", { name: "Allow", exact: true })
      .click();
    // Only the question about the program was allowed. Those about other hosts, which may come one
    // after another, are refused from here on.
    const notes = await answering("Don’t allow", opened);
    const blocked = /failed \(the user has not allowed this host\) image/;
    await answering(
      "Don’t allow",
      until(async () => expect(await use(tool("network_requests", { tab_id: notes }))).toEqual([expect.stringMatching(blocked)])),
    );
    // A website must not lead the agent to the page in a tab without these limits.
    const tea = await open(server.page(`<title>Tea</title><a href="${url}">Open notes</a>`, "tea.example"));
    const ref = (await use(tool("find", { tab_id: tea, query: "notes" })))[0]!.match(/ref_\d+/)![0];
    // The click doesn't follow the link. Its result tells the agent which tool to use and with
    // which address.
    expect(await use(tool("click", { tab_id: tea, ref }))).toEqual([expect.stringContaining(`Open it with tabs_create: ${url}`)]);
    // Asked to navigate a website's tab to the local page, the tool opens a separate tab instead.
    // Its id starts with agent-local-, which the clean-up below relies on.
    expect(await use(tool("navigate", { tab_id: tea, url }))).toEqual([expect.stringMatching(/^Opened tab agent-local-/)]);
    // Nor in a frame.
    framed = false;
    await open(server.page(`<title>Coffee</title><iframe src="${url}"></iframe>`, "tea.example"));
    // The flag was reset just before, so only a request from this frame could have set it.
    expect(framed).toBe(false);
    // The agent's turn has ended.
    leave();
    // The tab's address is already /later, but the list of arrivals checked next is still empty:
    // the navigation was tried and did not get through.
    await until(async () => expect((await use(tool("tabs_list", {})))[0]).toContain(`${there}/later`));
    expect(received).toEqual([]);

    const panel = app.page.getByRole("region", { name: "Side panel" });
    await panel.getByRole("tab", { name: "Notes" }).first().click();
    await panel.getByRole("button", { name: "Reload" }).click();
    // Now the person has reloaded the page and answers "Allow", so the same attempts must arrive.
    // `arrayContaining` ignores their order and further entries such as "connection".
    await answering(
      "Allow",
      until(() => expect(received).toEqual(expect.arrayContaining(["/image", "/socket", "/worker", "/program"])), 60_000),
    );
    // When these tabs are loaded again, their questions would delay those of later tests.
    for (const [tab_id] of (await use(tool("tabs_list", {})))[0]!.matchAll(/agent-local-[\w-]+/g))
      await use(tool("tabs_close", { tab_id }));
  } finally {
    // `close` only stops new connections and waits for the existing ones. The reloaded page holds
    // a /wait request that nobody answers, so the connections are closed too.
    for (const each of [outside, project, program]) {
      each.close();
      each.closeAllConnections();
    }
  }
});

test("the person takes over a tab while the agent works, and returns it", async () => {
  const { page } = app;
  const url = server.page("<title>Shop</title><button onclick='document.title = `Pressed`'>Next</button>", "tea.example");
  const panel = page.getByRole("region", { name: "Side panel" });
  const task = await openTask(engineOf(app), app.home);
  // A gate for the model's script: its click is held back until the test calls `go`, after the
  // person has taken over.
  let go = () => {};
  const waits = new Promise<void>((resolve) => {
    go = resolve;
  });
  // Filled by the script in this order: the results of tabs_create, find, click and tabs_select.
  // The checks below therefore read the click at index 2 and the selection at index 3.
  const said: string[] = [];
  const click = ({ results }: { results: string[] }) => {
    said.push(results.at(-1)!);
    return { calls: [tool("find", { query: "next" })] };
  };
  const press = ({ results }: { results: string[] }) => {
    said.push(results.at(-1)!);
    return { calls: [tool("click", { ref: results.at(-1)!.match(/ref_\d+/)![0] })] };
  };
  model.sayAbout(
    "Press next.",
    { calls: [tool("tabs_create", { url })] },
    click,
    async (request) => {
      // The search has already returned its ref. Only the click waits, so it meets a tab that was
      // taken over after the agent had found the button.
      await waits;
      return press(request);
    },
    ({ results }) => {
      said.push(results.at(-1)!);
      return { calls: [tool("tabs_list", {})] };
    },
    ({ results }) => ({ calls: [tool("tabs_select", { tab_id: results.at(-1)!.match(/agent-[\w-]+(?=: "Tea")/)![0] })] }),
    ({ results }) => {
      said.push(results.at(-1)!);
      return { text: "Done." };
    },
  );
  await task.say("Press next.");
  await panel.getByRole("tab", { name: "Shop" }).click();
  await panel.getByText("Velmo Code is working in this tab.").waitFor();
  await panel.getByRole("button", { name: "Take over" }).click();
  await panel.getByText("You have taken over this tab.").waitFor();
  // Velmo reminds this turn to plan. The reminder isn't a message from the person, so the tab stays taken over.
  await use(tool("tabs_list", {}));
  go();
  await until(() => expect(said[2]).toMatch(/^The user has taken over this tab/));
  // The person's next characters would be lost.
  await until(() => expect(said[3]).toMatch(/^The user is writing in the tab that is in front/));
  await panel.getByRole("button", { name: "Hand back" }).click();
  // Waits until the panel's messages about the tab have gone, so that the click below isn't
  // refused because of the old state.
  await until(async () => expect(await panel.getByRole("status").filter({ hasText: "tab" }).count()).toBe(0));
  // The lookahead picks the id that stands directly before `: "Shop"` without including the title
  // in the match.
  const [shop] = (await use(tool("tabs_list", {})))[0]!.match(/agent-[\w-]+(?=: "Shop")/)!;
  const found = (await use(tool("find", { tab_id: shop, query: "next" })))[0]!.match(/ref_\d+/)![0];
  // The same search and click as in the script now succeed. The changed title "Pressed" shows that
  // the page really received the click.
  expect(await use(tool("click", { tab_id: shop, ref: found }))).toEqual([expect.stringMatching(/^Clicked/)]);
  await panel.getByRole("tab", { name: "Pressed" }).waitFor();
  expect(await use(tool("screenshot", { tab_id: shop }))).toEqual([expect.stringContaining('Screenshot of "Pressed"')]);

  const address = panel.getByLabel("Address", { exact: true });
  // Filled without Enter, so the address is unfinished when the agent selects another tab. The
  // person's text must survive that.
  await address.fill("half an addr");
  // This test opens no page titled "Tea". The tab comes from the earlier tests, which share the
  // application, so this one can't run alone.
  const other = (await use(tool("tabs_list", {})))[0]!.match(/agent-[\w-]+(?=: "Tea")/)![0];
  await use(tool("tabs_select", { tab_id: other }));
  expect(await address.inputValue()).toBe("half an addr");
  await address.press("Escape");
});

test("the question before a click shows the button, also if its page is in a background tab", async () => {
  const { page } = app;
  const panel = page.getByRole("region", { name: "Side panel" });
  // The tall paragraph puts the button 1500 pixels down the page, so a picture of the top alone
  // could miss it. Its pure red can be counted in the picture.
  const url = server.page(
    `<title>Hotel</title><p style="height: 1500px">Rooms</p><button style="background: #f00; padding: 20px">Reserve now</button>`,
    "tea.example",
  );
  // The task is opened in the window, so that the question and its picture appear there and not in
  // a dialog.
  const message = await openNewTask(page, "Hotel");
  model.sayAbout(
    "Reserve a room.",
    { calls: [tool("tabs_create", { url })] },
    { calls: [tool("find", { query: "reserve" })] },
    ({ results }) => ({ calls: [tool("click", { ref: results.at(-1)!.match(/ref_\d+/)![0] })] }),
    { text: "Nothing was reserved." },
  );
  await message.fill("Reserve a room.");
  await message.press("Enter");
  const picture = page.getByRole("img", { name: "The page, with “Reserve now” marked" });
  await picture.waitFor();
  const redPixels = await picture.evaluate(async (image: HTMLImageElement) => {
    // The image's size and pixels are available only once it has been decoded.
    await image.decode();
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
    const context = canvas.getContext("2d")!;
    context.drawImage(image, 0, 0);
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
    // The data has four bytes for each pixel: red, green, blue and alpha. Only the indexes 0, 4, 8
    // and so on are looked at, so each pixel counts once. The button's 255, 0, 0 passes, while
    // white fails because its green is 255.
    return data.filter((red, at) => at % 4 === 0 && red > 200 && data[at + 1]! < 60 && data[at + 2]! < 60).length;
  });
  expect(redPixels).toBeGreaterThan(1_000);
  await panel.getByRole("tab", { name: "Hotel", selected: true }).waitFor();
  await answer(page.getByRole("button", { name: "Don’t allow" }));
  await page.getByText("Nothing was reserved.").waitFor();
  // Without an open task, questions appear in dialogs again.
  await goTo(page, "/");
});

test("clearing the browsing data signs out of sites, not out of Velmo, and revokes the agent's permissions", async () => {
  const { page } = app;
  // The page shows its cookie before setting it: "Signed out" on the first load, "member=1" after
  // a reload. It also sets the cookie when it is hidden, so a page that is left only after the
  // clearing would sign itself in again.
  const url = server.page(
    "<title>Club</title><body><script>document.body.textContent = document.cookie || 'Signed out'; onpagehide = () => document.cookie = 'member=1;max-age=999'; document.cookie = 'member=1;max-age=999'</script>",
    "tea.example",
  );
  const panel = page.getByRole("region", { name: "Side panel" });
  const [opened] = await use(tool("tabs_create", { url }));
  // Without an id, the agent reads the tab on screen, which is another one while the pages are reloading.
  const tab_id = opened!.match(/agent-[\w-]+/)![0];
  const read = async () => (await use(tool("get_page_text", { tab_id })))[0]!;
  await panel.getByRole("tab", { name: "Club" }).click();
  await panel.getByRole("button", { name: "Reload" }).click();
  await until(async () => expect(await read()).toContain("member=1"));
  await panel.getByRole("button", { name: "More browser actions" }).click();
  await page.getByRole("menuitem", { name: "Clear browsing data" }).click();
  await page.getByRole("button", { name: "Clear data" }).click();
  await page.getByText("Browsing data cleared").waitFor();
  // While the page is reloading, the agent is told to try again, without a question.
  const signedOut = until(async () => expect(await read()).toContain("Signed out"));
  // The first test stored a lasting permission for tea.example. That this question appears at all
  // shows that the clearing removed it. The pending read above is what triggers it.
  const dialog = await siteQuestion();
  await dialog.getByRole("button", { name: "Allow site" }).click();
  await signedOut;
  // The application's own sign-in must be unchanged.
  expect(await page.evaluate(() => velmoDesktop.auth.get())).toBe(person.token);
});

test("closing the application's window quits the application, even if a page's sign-in window is open", async () => {
  const signIn = server.page("<title>Sign in</title>", "tea.example");
  // The width makes `open` create a separate window instead of a tab, which is the case that could
  // keep the application running.
  const url = server.page(
    `<title>Club</title><button onclick="open('${signIn}', '', 'width=300')">Enter</button>`,
    "tea.example",
  );
  const tab_id = (await use(tool("tabs_create", { url })))[0]!.match(/agent-[\w-]+/)![0];
  const ref = (await use(tool("find", { tab_id, query: "enter" })))[0]!.match(/ref_\d+/)![0];
  expect(await use(tool("click", { tab_id, ref }))).toEqual([expect.stringContaining("It opened a window in front of Velmo")]);
  // Ends the shared application, so this test has to stay the last one in the file.
  await app.page.close();
  // The exit code is null while the process runs, and also if a signal ends it. Only a normal exit
  // gives 0.
  await until(() => expect(app.process.exitCode).toBe(0));
});
