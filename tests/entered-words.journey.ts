/** What the person writes on a page where the agent works too: it goes only with their yes, and they are not asked for nothing. */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { startAgentBrowser } from "./agent-browser.ts";

type Started = Awaited<ReturnType<typeof startAgentBrowser>>;
/**
 * One browser and one tab serve the whole file, so whatever a test leaves behind, such as an
 * unread question or a service worker, is there for the next one.
 */
let running: Started;
let page: Started["page"];
let person: Started["person"];
/** Any page of the same site, which takes what is sent to it. */
let next: string;

beforeAll(async () => {
  running = await startAgentBrowser();
  ({ page, person } = running);
  next = page("Next");
});
// No is the answer unless a test says otherwise. Only agrees goes back by itself: questions and
// whileAsked stay as a test left them.
beforeEach(() => {
  person.agrees = false;
});

const TAB = "shared";
/**
 * Looked up at every use, because a test closes the tab and open() brings it back under the same
 * name. While there is no tab this throws.
 */
const mine = () => running.tabs.inspect(TAB)!.contents;
const read = (code: string) => mine().executeJavaScript(code);
const there = () => running.tabs.state(TAB)?.url;
/**
 * Reading empties the list in place, so a second call right after gives []. A question that nobody
 * reads turns up in the next check.
 */
const asked = () => person.questions.splice(0);
/**
 * Gives source code for read(), not an element. The label stands unquoted in the selector, so it
 * must be one plain word: Town works, “Look around” would not.
 */
const labelled = (label: string) => `document.querySelector("[aria-label=${label}]")`;

async function open(html: string) {
  const url = page(html);
  // The same array is put back afterwards. Questions still unread survive, while one about leaving
  // the last page lands in a throwaway list and is not counted.
  const { agrees, questions } = person;
  // What was written before is given up.
  Object.assign(person, { agrees: true, questions: [] });
  running.tabs.navigate(TAB, url);
  await expect.poll(() => running.tabs.state(TAB), { timeout: 10_000 }).toMatchObject({ url, loading: false });
  Object.assign(person, { agrees, questions });
  return url;
}

/** The person presses keys. */
function press(...keys: string[]) {
  // It is char that puts a letter in; keyDown alone writes nothing. Callers spread a string, so
  // “Wells” makes ten events, while PageDown is one key.
  for (const keyCode of keys) for (const type of ["keyDown", "char"] as const) mine().sendInputEvent({ type, keyCode });
}
async function write(field: string, text: string) {
  // As a click there does, it ends what the agent did with the caret.
  mine().emit("input-event", {}, { type: "mouseDown" });
  // Focus from a script leaves the caret at the start of an editable element, so “Wells” written
  // into “Old notes” gives “WellsOld notes”, as expected below.
  await read(`${field}.focus()`);
  press(...text);
  // Keys reach the page later than press() returns, hence the poll. An editable div has no value,
  // so its textContent is read instead.
  await expect.poll(() => read(`${field}.value ?? ${field}.textContent`)).toContain(text);
}
async function clickOn(field: string) {
  // Nine pixels in from the corner is past the border. Over an iframe the press goes to what the
  // frame shows at that spot.
  const { x, y } = await read(`(({ x, y }) => ({ x: x + 9, y: y + 9 }))(${field}.getBoundingClientRect())`);
  for (const type of ["mouseDown", "mouseUp"] as const) mine().sendInputEvent({ type, x, y, button: "left", clickCount: 1 });
  await pause(200);
}

async function call(name: string, args: Record<string, unknown> = {}) {
  // Whoever has written something has the tab.
  running.tabs.handBack(TAB);
  const { text = "", isError } = await running.agent.call(name, { tab_id: TAB, ...args });
  return isError ? `FAILED ${text}` : text;
}
/**
 * The first ref in the answer counts, or undefined if there is none. click() and type() search
 * anew each time, so they hold no ref from an earlier page.
 */
const find = async (query: string) => (await call("find", { query })).match(/ref_\d+/)?.[0];
const click = async (words: string) => call("click", { ref: await find(words) });
const type = async (words: string, text: string, more = {}) => call("type", { ref: await find(words), text, ...more });
const reload = () => call("reload");

const LEAVE = "leave the page on";
const RELOAD = "reload the page on";
/** The agent is held back with one question, which names what would be lost. */
async function isKept(lose: () => Promise<string>, deed: string, lost: string) {
  // Needs a person who says no and no unread questions, since exactly one is expected next. The
  // deed comes as a function, so that it starts here.
  expect(await lose()).toMatch(/^FAILED .*The user wants to keep what they have written on this page/);
  expect(asked()).toEqual([`Let Velmo Code ${deed} 127.0.0.1?`]);
  // The line breaks pin down the whole line: “Town” fits only if the field is named without its
  // words, and the empty line after it makes it the last one listed. The detail is that of the
  // latest question.
  expect(person.detail).toContain(`\n• ${lost}\n\n`);
}

/** Whatever is written on the page goes with it. */
const send = (then = "", to = next) =>
  `fetch('${to}', { method: 'POST', mode: 'no-cors', body: JSON.stringify([...document.querySelectorAll('input, textarea, [contenteditable]')]
    .map((field) => field.value ?? field.innerHTML)) }).then(() => { ${then} })`.replaceAll("\n", "");
const leave = () => `location = '${next}'`;
/** Its site hears from it all the time, whatever is written there. */
const all =
  () => `<html lang="en"><button onclick="for (const wait of [100, 300]) setTimeout(() => (${leave()}), wait)">Home</button><button onclick="history.back()">Back</button>
  <form action="${next}"><input aria-label="Town"></form><form action="${next}"><input type="hidden" name="page" value="2"><button>Continue</button></form>
  <a href="${next}">Look around</a> <a href="#/drafts">Drafts</a> <a href="#top">Up</a> <a href="${next}" target="_blank">Beside</a>
  <select aria-label="Currency" onchange="${leave()}"><option>Euro<option>Pound</select>
  <input aria-label="Search" oninput="document.title = value" onchange="${leave()}">
  <div contenteditable aria-label="Notes" id="notes">Old notes</div><div id="host"></div>
  <iframe src="${page(`<textarea aria-label="Comment"></textarea><a href="${next}">Read more</a><button onclick="${leave()}">Skip</button>`)}"></iframe>
  <iframe id="editor"></iframe><script>shut = host.attachShadow({ mode: "closed" }); shut.innerHTML = "<textarea>";
  const inner = editor.contentDocument; inner.open(); inner.write("<body contenteditable aria-label=Letter>"); inner.close();
  setInterval(() => fetch('${next}', { method: "POST", body: "Still here" }), 500)</script>`;

test("no way that the agent takes loses the person's words unasked, and what leaves them alone is never held up", async () => {
  const choose = async () => call("select_option", { ref: await find("Currency"), option: "Pound" });
  // Where it is written, how that is told, what would lose it by which deed, and what is pressed all the same.
  const rounds: [string, string, [string, () => Promise<string>][], string][] = [
    [
      labelled("Town"),
      "Town",
      [
        [RELOAD, reload],
        [LEAVE, () => call("navigate", { url: next })],
        ["click “Look around” on", () => click("Look around")],
      ],
      "Up",
    ],
    [
      labelled("Notes"),
      "Notes: “WellsOld notes”",
      [
        [LEAVE, () => call("navigate", { url: "back" })],
        [LEAVE, () => click("Home")],
        [LEAVE, () => click("Back")],
        [LEAVE, () => click("Continue")],
        [LEAVE, choose],
        ["click “Look around” on", () => click("Look around")],
        ["click “Drafts” on", () => click("Drafts")],
        [LEAVE, () => type("Search", "tea", { submit: true })],
      ],
      "Skip",
    ],
    ["shut.firstChild", "a field without a name", [[RELOAD, reload]], "Up"],
    ["editor.contentDocument.body", "Letter: “Wells”", [[RELOAD, reload]], "Up"],
    [
      "frames[0].document.querySelector('textarea')",
      "Comment: “Wells”",
      [
        [RELOAD, reload],
        ["click “Read more” on", () => click("Read more")],
        [LEAVE, () => click("Skip")],
      ],
      "Beside",
    ],
  ];
  // On this first page the person presses a key but writes nothing. Their answer is no, so a
  // question would turn Reloaded into FAILED.
  await open(all());
  // What the agent enters is its own.
  expect(await type("Town", "Bath", { clear: true })).toMatch(/^Typed/);
  expect(await call("key", { key: "s" })).toMatch(/^Pressed/);
  press("PageDown");
  expect(await reload()).toMatch(/^Reloaded/);
  for (const [field, lost, losing, harmless] of rounds) {
    const url = await open(all());
    await write(field, "Wells");
    // The deeds of a round run against the same words, eight of them for Notes, so each refusal
    // must leave page and text ready for the next. Home tries to leave twice, after 100 and 300
    // ms, and may still ask only once.
    for (const [deed, lose] of losing) await isKept(lose, deed, lost);
    expect(await read(`(${field}).value ?? (${field}).textContent`)).toContain("Wells");
    // The words are still unsaved, yet this press must go through. Skip replaces only the frame,
    // which is empty in the Notes round; with words in the frame the same button is held back.
    expect(await click(harmless)).toMatch(/^Clicked/);
    expect(there()?.split("#")[0]).toBe(url);
  }
  // A line of a form is as much as a letter.
  await open(all());
  await write(labelled("Town"), "Wells");
  await isKept(() => click("Home"), LEAVE, "Town");
});

test("the person's own slips ask once, and so does a page that wants to", async () => {
  const key = (key: string) =>
    mine().emit("before-input-event", { preventDefault() {} }, { type: "keyDown", key, control: true });
  const slips: [string, () => unknown][] = [
    ["Reload", () => running.tabs.command(TAB, "reload")],
    ["an address", () => running.tabs.navigate(TAB, next)],
    ["a link", () => clickOn("document.querySelector('a')")],
    ["closing the tab", () => running.tabs.command(TAB, "close")],
    ["Control+w", () => key("w")],
  ];
  const letter = `<a href="${next}" style="display: block">Next</a><textarea aria-label="Letter"></textarea>`;
  // Here the page itself objects through beforeunload, and the detail expected below says so
  // instead of listing the field.
  const own = `<a href="${next}" style="display: block">Next</a><input type="search" aria-label="Letter"><script>onbeforeunload = (event) => event.preventDefault()</script>`;
  for (const [html, lost] of [
    [letter, "What you wrote there may be lost:\n• Letter: “Dear Bob”"],
    [own, "The page says that what was entered there may not be saved."],
  ] as const) {
    const url = await open(html);
    // Browsers heed beforeunload only after the person has really acted on the page, and focus()
    // from a script is no such act.
    await clickOn(labelled("Letter"));
    await write(labelled("Letter"), "Dear Bob");
    // Nobody is quicker than this.
    await pause(200);
    for (const [name, slip] of slips) {
      await slip();
      // The poll looks at the questions without emptying them, as it may need several tries. In
      // the 300 ms that follow, a second question would show up.
      await expect.poll(() => person.questions, { message: name }).toEqual(["Leave this page?"]);
      await pause(300);
      expect([asked(), person.detail, there(), await read(`${labelled("Letter")}.value`)], name).toEqual([
        ["Leave this page?"],
        lost,
        url,
        "Dear Bob",
      ]);
    }
    person.agrees = true;
    running.tabs.command(TAB, "reload");
    await expect.poll(() => read(`${labelled("Letter")}.value`)).toBe("");
    expect(asked()).toHaveLength(1);
    // beforeEach does not run between the turns of this loop, and the slips on the next page need
    // a no.
    person.agrees = false;
  }
  await clickOn(labelled("Letter"));
  await write(labelled("Letter"), "Dear Bob");
  person.agrees = true;
  running.tabs.command(TAB, "close");
  await expect.poll(() => running.tabs.state(TAB)).toBe(null);
  expect(asked()).toHaveLength(1);

  // A page that hangs closes, too.
  await open("<title>Busy</title>");
  // This never ends, so it must not be awaited. The catch is for the pending call, which may fail
  // when the tab goes and would then count as an unhandled error.
  void read("for (;;);").catch(() => {});
  running.tabs.command(TAB, "close");
  await expect.poll(() => running.tabs.state(TAB), { timeout: 8_000 }).toBe(null);
});

test("what a page sends packed or to its service worker saves no words, and a file takes none away", async () => {
  // A worker must come from the page's own origin with a script type, or the browser refuses to
  // register it. This one passes each request on.
  const worker = page("onfetch = (event) => event.respondWith(fetch(event.request))", "127.0.0.1", "text/javascript");
  const file = page("PK", "127.0.0.1", "application/zip");
  // Each letter written sets off two posts, {} and the bytes 255 and 0, and neither holds any of
  // the words.
  await open(`<html lang="en"><textarea aria-label="Letter" oninput="navigator.sendBeacon('${next}', new Blob(['{}']));
      fetch('${next}', { method: 'POST', body: new Uint8Array([255, 0]) })"></textarea>
    <button onclick="${leave()}">Home</button><button onclick="location = '${file}'">Save all</button><a href="${file}">Photos.zip</a>
    <script>navigator.serviceWorker.register("${worker}").then(() => navigator.serviceWorker.ready).then(() => (document.title = "Ready"))</script>`);
  await expect.poll(() => read("document.title")).toBe("Ready");
  // A page that was loaded before the worker was ready is not under its control; the next load is.
  // The words are written only after this, as the reload would take them.
  await read("location.reload()");
  await expect.poll(() => read("navigator.serviceWorker.controller !== null")).toBe(true);
  await write(labelled("Letter"), "Dear Bob");
  for (const words of ["Save all", "Photos.zip"]) expect(await click(words)).toMatch(/^Clicked/);
  expect(asked()).toEqual([]);
  await isKept(() => click("Home"), LEAVE, "Letter: “Dear Bob”");
  // The browser is shared, and the worker would go on answering for later pages of this origin.
  await read("navigator.serviceWorker.getRegistrations().then((all) => Promise.all(all.map((one) => one.unregister())))");
});

test("a yes to sending is the one question, whatever the page sends", async () => {
  // The press first sends bytes without the letter in them and then leaves, so there are two
  // moments to ask at. One yes has to cover both.
  await open(`<html lang="en"><div><textarea aria-label="Letter"></textarea>
    <button onclick="fetch('${next}', { method: 'POST', body: new Uint8Array([255, 0]) }).then(() => ${leave()})">Send</button></div>`);
  await write(labelled("Letter"), "Dear Bob");
  person.agrees = true;
  expect(await click("Send")).toMatch(/^Clicked .*once: see what comes of it before you do it again\. Page now/);
  await expect.poll(there).toBe(next);
  expect(asked()).toEqual(["Let Velmo Code click “Send” on 127.0.0.1?"]);
});

test("a form that the person lets go arrives whole, one that they keep back not at all, and one with their words unasked", async () => {
  const { posted } = running;
  const answer = page("Thanks");
  // The letter stands outside the form, so submitting leaves its words behind, and that is what
  // the question is about.
  await open(`<html lang="en"><form method="post" action="${answer}"><input type="hidden" name="page" value="2"><input aria-label="Town" name="town">
    <button>Continue</button></form><textarea aria-label="Letter"></textarea>`);
  await write(labelled("Letter"), "Wells");
  posted.length = 0;
  await isKept(() => click("Continue"), LEAVE, "Letter: “Wells”");
  expect([posted, await read(`${labelled("Letter")}.value`)]).toEqual([[], "Wells"]);
  person.agrees = true;
  expect(await click("Continue")).toMatch(/^Clicked/);
  await expect.poll(there).toBe(answer);
  expect([posted, asked().length]).toEqual([["page=2&town="], 1]);

  await open(
    `<html lang="en"><form method="post" action="${answer}"><input aria-label="Town" name="town"><button>Continue</button></form>`,
  );
  await write(labelled("Town"), "Bath");
  expect(await click("Continue")).toMatch(/^Clicked/);
  // The person would still say yes here, so Clicked alone proves nothing. The empty list does: the
  // words went along in the form, and nobody was asked.
  expect([posted.at(-1), there(), asked()]).toEqual(["town=Bath", answer, []]);
});

test("words that a press takes away within the page are told of, but for secret ones and those that still stand there", async () => {
  await open(`<html lang="en"><button onclick="main.textContent = ''">Inbox</button><div id="main"><form><textarea aria-label="Letter"></textarea>
    <textarea aria-label="Password"></textarea><button type="reset">Start over</button></form></div>`);
  // Start over has to come first, because Inbox empties main and leaves no field to write in.
  for (const button of ["Start over", "Inbox"]) {
    await write(labelled("Password"), "hunter22");
    await write(labelled("Letter"), "Dear Bob");
    const said = await click(button);
    expect(said).toMatch(
      /^Clicked .*is no longer on the page\. If it was neither sent nor kept there, tell them:\n<page_content [^>]*>\nDear Bob\n<\/page_content>/,
    );
    expect(said).not.toContain("hunter");
  }
  expect(await reload()).toMatch(/^Reloaded/);

  // Next turns the words into a paragraph, so they are still on the page. Larger swaps the field
  // for a copy, and cloning a textarea carries its current value along.
  await open(`<html lang="en"><button onclick="main.innerHTML = '<p>' + main.firstChild.value">Next</button>
    <button onclick="main.firstChild.replaceWith(main.firstChild.cloneNode(true))">Larger</button><div id="main"><textarea aria-label="Letter"></textarea></div>`);
  await write(labelled("Letter"), "Dear Bob");
  // The page draws the field anew, and it is theirs as before.
  expect(await click("Larger")).toMatch(/^Clicked ref_\d+ \("Larger"\)\. Page now/);
  await isKept(reload, RELOAD, "Letter: “Dear Bob”");
  expect(await click("Next")).toMatch(/^Clicked ref_\d+ \("Next"\)\. Page now/);
  expect(asked()).toEqual([]);
});

test("a yes is good for one deed and what it named, and for nothing that the person writes meanwhile", async () => {
  await open(all());
  await write(labelled("Notes"), "Wells");
  person.agrees = true;
  person.whileAsked = async () => {
    person.whileAsked = async () => {};
    // Town was not named when the question was put, so the yes can't cover it. The next click has
    // to ask again.
    await write(labelled("Town"), "Bath");
  };
  expect(await click("Look around")).toMatch(/^FAILED The user has taken over this tab/);
  expect(asked()).toHaveLength(1);
  expect(await click("Look around")).toMatch(/^Clicked/);
  expect(asked()).toHaveLength(1);
  expect(person.detail).toContain("\n• Town\n\n");
  expect(there()).toBe(next);

  // It is good for what the agent does at the same time.
  await open(all());
  await write(labelled("Notes"), "Wells");
  for (const done of await Promise.all([reload(), reload()])) expect(done).toMatch(/^Reloaded/);
  expect(asked()).toHaveLength(1);

  // And for a page that asks again to go where it is on its way to.
  await write(labelled("Notes"), "Wells");
  // Home tries after 100 and 300 ms. The first try asks and the answer takes 500 ms, so the second
  // try comes while that question is still open.
  person.whileAsked = () => pause(500);
  expect(await click("Home")).toMatch(/^Clicked/);
  person.whileAsked = async () => {};
  await expect.poll(there).toBe(next);
  expect(asked()).toHaveLength(1);

  await open(all());
  await write(labelled("Notes"), "Wells");
  // Only the part after # changes, so page and words stay. The reload below can then show that
  // this yes was for the one press.
  expect(await click("Drafts")).toMatch(/^Clicked/);
  expect(asked()).toHaveLength(1);
  person.agrees = false;
  await isKept(reload, RELOAD, "Notes: “WellsOld notes”");
});

test("who takes the tab over while they are asked keeps the page, and goes on freely", async () => {
  const url = await open(all());
  await write(labelled("Notes"), "Wells");
  person.agrees = true;
  person.whileAsked = async () => {
    person.whileAsked = async () => {};
    // They still answer yes, but taking the tab over outweighs it.
    running.tabs.command(TAB, "takeover");
  };
  expect(await click("Home")).toMatch(/^FAILED The user has taken over this tab/);
  expect([there(), await read("notes.textContent")]).toEqual([url, "WellsOld notes"]);
  // This runs while the person has the tab, so the question is the one about their own leaving and
  // does not mention the agent.
  await read(leave());
  await expect.poll(there).toBe(next);
  running.tabs.command(TAB, "handback");
  // The second time it was their own page that left.
  expect(asked()).toEqual([`Let Velmo Code ${LEAVE} 127.0.0.1?`, "Leave this page?"]);
});

test("what the person has begun to write is neither replaced nor sent unasked", async () => {
  await open('<html lang="en"><textarea aria-label="Message"></textarea>');
  await write(labelled("Message"), "Wells");
  await pause(2_000);
  const replace = () => type("Message", "At three", { clear: true });
  await isKept(replace, "replace what you wrote on", "Message: “Wells”");
  // Selecting changes nothing and is let through. With everything selected, Backspace would delete
  // it all, so that one asks.
  expect(await call("key", { ref: await find("Message"), key: "Control+a" })).toMatch(/^Pressed/);
  await isKept(() => call("key", { key: "Backspace" }), "replace what you wrote on", "Message: “Wells”");
  // This drops the selection and puts the caret last, so the text is added after “Wells” and does
  // not replace it.
  expect(await call("key", { key: "End" })).toMatch(/^Pressed/);
  expect(await type("Message", " At three", { submit: true })).toMatch(/^FAILED Typed the text, but did not press Enter/);
  expect(person.detail).toContain("Written there: “Wells At three”");
  expect(asked()).toHaveLength(1);
  expect([asked(), await read(`${labelled("Message")}.value`)]).toEqual([[], "Wells At three"]);

  // What the agent puts there is its own.
  person.agrees = true;
  expect(await replace()).toMatch(/^Typed/);
  expect(asked()).toHaveLength(1);
  expect(await reload()).toMatch(/^Reloaded/);
  expect(asked()).toEqual([]);
});

test("what is written before a slow page is whole counts too", async () => {
  await open("Before");
  // open() would wait until loading is over, which must not have happened yet. The field comes
  // before the script tag, so it can be used while the script is being fetched.
  running.tabs.navigate(TAB, page(`<textarea aria-label="Letter"></textarea><script src="${page("")}"></script>`));
  await expect.poll(() => read(`${labelled("Letter")} !== null`)).toBe(true);
  await write(labelled("Letter"), "Dear Bob");
  await isKept(reload, RELOAD, "Letter: “Dear Bob”");
});

test("words in a frame of another site go with the page around it, and not with a press there", async () => {
  const tell = (said: string) => `parent.postMessage(${said}, '*')`;
  // Without a margin, the point nine pixels in from the frame's corner falls inside the textarea.
  const comment = `<body style="margin: 0"><textarea aria-label="Comment" onfocus="${tell("'Here'")}" oninput="${tell("value")}"></textarea><button onclick="${leave()}">Skip</button>`;
  await open(`<html lang="en"><a href="${next}">Next post</a><button>Like</button><iframe src="${page(comment, "localhost")}"></iframe>
    <script>onmessage = ({ data }) => (document.title = data)</script>`);
  // The page can't look into a frame of another origin, so the frame reports through the title:
  // “Here” on focus, then what the field holds.
  const told = () => read("document.title");
  // A frame with a process of its own takes no press before it is drawn.
  await expect.poll(() => clickOn("document.querySelector('iframe')").then(told), { timeout: 10_000 }).toBe("Here");
  press(..."Wells");
  await expect.poll(told).toBe("Wells");
  expect(await click("Like")).toMatch(/^Clicked/);
  await isKept(() => click("Next post"), "click “Next post” on", "Comment: “Wells”");
  running.allowed.add("localhost");
  await isKept(() => click("Skip"), LEAVE, "Comment: “Wells”");
  running.allowed.delete("localhost");
});

test("nobody is asked about what was sent, searched for or given up", async () => {
  const elsewhere = page("Signed in", "localhost");
  // The code in sent lands in a double-quoted attribute inside a template literal, so it may hold
  // neither double quotes nor backticks. Field and button touch, which makes the field the
  // button's previousSibling.
  const compose = (field: string, button: string, sent: string) =>
    `<html lang="en"><main id="main"></main><script>main.innerHTML = \`<div>${field}<button onclick="${sent}">${button}</button></div>\`</script>`;
  const [letter, gone] = ["<textarea aria-label=Letter></textarea>", "main.innerHTML = ''"];
  const chat = "<div contenteditable aria-label=Letter>Say hello</div>";
  // What holds the words, and whether the person presses the button then.
  const pages: [string, boolean][] = [
    [compose(letter, "Send", send(gone)), true],
    [compose(letter, "Save", send()), true],
    [compose(letter, "Cancel", gone), true],
    [compose("<input type=email aria-label=Letter>", "Sign in", send("", elsewhere)), false],
    [compose(chat, "Send", "this.previousSibling.textContent = 'Say hello'"), true],
    // It saves by itself.
    [`<textarea aria-label="Letter" oninput="${send()}"></textarea>`, false],
    [`<input aria-label="Letter" placeholder="Search all letters">`, false],
  ];
  for (const [html, isPressed] of pages) {
    await open(html);
    await write(labelled("Letter"), "tea");
    // Three pages get no press and must be let go as they are: an email address, words that the
    // page has already sent by itself, and a search.
    if (isPressed) await clickOn(`document.querySelector("main button")`);
    // What was sent before it is answered before it.
    await read("fetch(location).then(() => true)");
    expect(await reload(), html).toMatch(/^Reloaded/);
  }
  expect(asked()).toEqual([]);
});
