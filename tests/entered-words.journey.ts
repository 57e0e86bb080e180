/** What the person enters into a page where the agent works too: it goes only with their yes, and they are not asked for nothing. */
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { startAgentBrowser } from "./agent-browser.ts";
import { until } from "./launch.ts";

type Started = Awaited<ReturnType<typeof startAgentBrowser>>;
let running: Started;
let page: Started["page"];
let person: Started["person"];
/** Any page of the same site, which takes what is sent to it. */
let next: string;

beforeAll(async () => {
  running = await startAgentBrowser();
  ({ page, person } = running);
  next = page("Next");
  // The first page waits for the browser's start.
  running.tabs.navigate(TAB, next);
  await until(() => expect(there()).toBe(next), 60_000);
});
afterAll(() => running?.end());
beforeEach(() => {
  person.agrees = false;
});

const TAB = "shared";
const mine = () => running.tabs.inspect(TAB)!.contents;
const read = (code: string) => mine().executeJavaScript(code);
const there = () => running.tabs.state(TAB)?.url;
const asked = () => person.questions.splice(0);
const labelled = (label: string) => `document.querySelector("[aria-label=${label}]")`;

async function open(html: string) {
  const url = page(html);
  running.tabs.navigate(TAB, url);
  await expect.poll(() => running.tabs.state(TAB)).toMatchObject({ url, loading: false });
  return url;
}

/** The person presses keys. */
function press(...keys: string[]) {
  for (const keyCode of keys) for (const type of ["keyDown", "char"] as const) mine().sendInputEvent({ type, keyCode });
}
async function write(field: string, text: string) {
  await read(`${field}.focus()`);
  press(...text);
  await expect.poll(() => read(`${field}.value ?? ${field}.textContent`)).toContain(text);
}
/** Their pointer goes down there, and up again a little further. */
async function drag(field: string, width = 40) {
  const { x, y } = await read(`(({ x, y }) => ({ x: x + 9, y: y + 9 }))(${field}.getBoundingClientRect())`);
  const button = { button: "left", clickCount: 1 } as const;
  mine().sendInputEvent({ type: "mouseDown", x, y, ...button });
  mine().sendInputEvent({ type: "mouseMove", x: x + width, y, ...button });
  mine().sendInputEvent({ type: "mouseUp", x: x + width, y, ...button });
  await pause(200);
}

async function call(name: string, args: Record<string, unknown> = {}) {
  const { text = "", isError } = await running.agent.call(name, { tab_id: TAB, ...args });
  return isError ? `FAILED ${text}` : text;
}
const find = async (query: string) => (await call("find", { query })).match(/ref_\d+/)?.[0];
const click = async (words: string) => call("click", { ref: await find(words) });
const type = async (words: string, text: string, more = {}) => call("type", { ref: await find(words), text, ...more });
const reload = () => call("reload");

const LEAVE = "leave the page on";
const RELOAD = "reload the page on";
/** The agent is held back with one question, which names what would be lost. */
async function isKept(lose: () => Promise<string>, deed: string, lost: string) {
  expect(await lose()).toMatch(/^FAILED .*The user wants to keep what they have entered on this page/);
  expect(asked()).toEqual([`Let Velmo Code ${deed} 127.0.0.1?`]);
  expect(person.detail).toContain(`\n• ${lost}\n\n`);
}

/** Whatever is written on the page goes with it. */
const send = (then = "", to = next) =>
  `fetch('${to}', { method: 'POST', mode: 'no-cors', body: JSON.stringify([...document.querySelectorAll('input, textarea, [contenteditable]')]
    .map((field) => field.value ?? field.innerHTML)) }).then(() => { ${then} })`.replaceAll("\n", "");
/** Its site hears from it all the time, whatever is written there. */
const all = () => `<html lang="en"><nav><button onclick="notes.textContent = ''">Inbox</button> <a href="#drafts">Drafts</a></nav>
  <form action="${next}"><input aria-label="Town"><button>Continue</button><button type="reset">Start over</button></form>
  <form onsubmit="event.preventDefault(); ${send()}"><label><input type="radio" name="size">Small</label><input type="range" aria-label="Loudness">
  <select aria-label="Colour"><option>Red<option>Blue</select><canvas width="200" height="60"></canvas><button>Save</button></form>
  <a href="${next}">Look around</a> <input aria-label="Search" oninput="document.title = value">
  <a href="#top">Up</a> <a href="${next}" target="_blank">Beside</a> <div contenteditable aria-label="Notes" id="notes">Old notes</div>
  <button onclick="${send(`setTimeout(() => (location = '${next}'), 900)`)}">Sign in</button><div id="host"></div>
  <iframe src="${page(`<textarea aria-label="Comment"></textarea><a href="${next}">Read more</a>`)}"></iframe>
  <script>shut = host.attachShadow({ mode: "closed" }); shut.innerHTML = "<textarea>"; setInterval(() => fetch('${next}', { method: "POST", body: "Still here" }), 500)</script>`;

test("no way that the agent takes loses the person's words unasked, and what a press does is never held up", async () => {
  // Where it is written, how that is told, what would lose it, and what is pressed all the same, with where that leads.
  const rounds: [string, string, Record<string, () => Promise<string>>, string, string][] = [
    [
      labelled("Town"),
      "Town",
      { [RELOAD]: reload, [LEAVE]: () => call("navigate", { url: next }), "Start over": () => click("Start over") },
      "Continue",
      `${next}?`,
    ],
    [
      labelled("Notes"),
      "Notes: “WellsOld notes”",
      {
        [LEAVE]: () => call("navigate", { url: "back" }),
        "Look around": () => click("Look around"),
        Inbox: () => click("Inbox"),
        Drafts: () => click("Drafts"),
        "press Enter on": () => type("Search", "tea", { submit: true }),
      },
      "Sign in",
      next,
    ],
    ["shut.firstChild", "a field without a name", { [RELOAD]: reload }, "Up", "#top"],
    [
      "frames[0].document.querySelector('textarea')",
      "Comment: “Wells”",
      { [RELOAD]: reload, "Read more": () => click("Read more") },
      "Beside",
      "",
    ],
  ];
  for (const [field, lost, losing, harmless, leads] of rounds) {
    const url = await open(all());
    // What the agent enters is its own.
    expect(await type("Town", "Bath", { clear: true })).toMatch(/^Typed/);
    expect(await call("key", { key: "s" })).toMatch(/^Pressed/);
    expect(await click("Small")).toMatch(/^Clicked/);
    press("PageDown");
    expect(await reload()).toMatch(/^Reloaded/);
    await write(field, "Wells");
    for (const [deed, lose] of Object.entries(losing)) {
      await isKept(lose, deed.endsWith(" on") ? deed : `click “${deed}” on`, lost);
    }
    expect(await click(harmless)).toMatch(/^Clicked/);
    await expect.poll(there).toBe(new URL(leads, url).href);
  }
  expect(asked()).toEqual([]);
});

test("answers given without a key are as much the person's, until the site has taken them", async () => {
  const answers = {
    Small: () => drag("document.querySelector('[type=radio]').parentElement", 0),
    Loudness: () => drag(labelled("Loudness")),
    "your drawing": () => drag("document.querySelector('canvas')"),
    async Colour() {
      await read(`${labelled("Colour")}.focus()`);
      press("B");
    },
  };
  for (const [name, answer] of Object.entries(answers)) {
    await open(all().replace(/setInterval.*500\)/, ""));
    await answer();
    await isKept(reload, RELOAD, name);
  }
  expect(await click("Save")).toMatch(/^Clicked/);
  await pause(500);
  expect(await reload()).toMatch(/^Reloaded/);
});

test("a yes is good for what it named, and for nothing that the person writes meanwhile", async () => {
  await open(all());
  await write(labelled("Notes"), "Wells");
  person.agrees = true;
  person.whileAsked = async () => {
    person.whileAsked = async () => {};
    await write(labelled("Town"), "Bath");
  };
  expect(await click("Look around")).toMatch(/^Clicked/);
  expect(asked()).toHaveLength(2);
  expect(person.detail).toContain(":\n• Town\n\n");
  expect(there()).toBe(next);

  // It is good for what the agent does at the same time.
  await open(all());
  await write(labelled("Notes"), "Wells");
  for (const done of await Promise.all([reload(), reload()])) expect(done).toMatch(/^Reloaded/);
  expect(asked()).toHaveLength(1);
});

test("a yes is good for one press, and buttons that do something beside the words need none", async () => {
  await open(`<html lang="en"><nav><button>Inbox</button></nav><button>Play</button><textarea aria-label="Comment"></textarea>`);
  await write(labelled("Comment"), "Wells");
  expect(await click("Play")).toMatch(/^Clicked/);
  expect(asked()).toEqual([]);
  person.agrees = true;
  expect(await click("Inbox")).toMatch(/^Clicked/);
  expect(asked()).toHaveLength(1);
  person.agrees = false;
  await isKept(reload, RELOAD, "Comment: “Wells”");
});

test("what the person has begun to write is neither replaced nor sent unasked", async () => {
  await open('<html lang="en"><textarea aria-label="Message"></textarea>');
  await write(labelled("Message"), "Wells");
  await pause(2_000);
  await isKept(() => type("Message", "At three", { clear: true }), "replace what you wrote on", "Message: “Wells”");
  expect(await call("key", { ref: await find("Message"), key: "Control+a" })).toMatch(/^Pressed/);
  await isKept(() => call("key", { key: "Backspace" }), "replace what you wrote on", "Message: “Wells”");
  expect(await type("Message", " At three", { submit: true })).toMatch(/did not press Enter: The field also holds .*"Wells"/);
  expect([asked(), await read(`${labelled("Message")}.value`)]).toEqual([[], "Wells At three"]);
});

test("a choice that leads to another page waits there for the person", async () => {
  const url =
    await open(`<html lang="en"><select aria-label="Currency" onchange="location = '${next}'"><option>Euro<option>Pound</select>
    <label><input type="checkbox" onchange="location = '${next}'">In stock</label><textarea aria-label="Letter"></textarea>`);
  await write(labelled("Letter"), "Wells");
  const choose = async () => call("select_option", { ref: await find("Currency"), option: "Pound" });
  for (const lose of [choose, () => click("In stock")]) await isKept(lose, LEAVE, "Letter: “Wells”");
  expect([there(), await read(`${labelled("Letter")}.value`)]).toEqual([url, "Wells"]);
  person.agrees = true;
  expect(await choose()).toMatch(/^Chose/);
  await expect.poll(there).toBe(next);
  expect(asked()).toHaveLength(1);
});

test("what is written before a slow page is whole counts too", async () => {
  running.tabs.navigate(TAB, page(`<textarea aria-label="Letter"></textarea><script src="${page("")}"></script>`));
  await expect.poll(() => read(`${labelled("Letter")} !== null`)).toBe(true);
  await write(labelled("Letter"), "Dear Bob");
  await isKept(reload, RELOAD, "Letter: “Dear Bob”");
});

test("words in a frame of another site go with the page around it, and not with a press there", async () => {
  const tell = (said: string) => `parent.postMessage(${said}, '*')`;
  const comment = `<body style="margin: 0"><textarea aria-label="Comment" onfocus="${tell("'Here'")}" oninput="${tell("value")}"></textarea>`;
  await open(`<html lang="en"><a href="${next}">Next post</a><button>Like</button><iframe src="${page(comment, "localhost")}"></iframe>
    <script>onmessage = ({ data }) => (document.title = data)</script>`);
  const told = () => read("document.title");
  // A frame with a process of its own takes no press before it is drawn.
  await expect.poll(() => drag("document.querySelector('iframe')", 0).then(told), { timeout: 10_000 }).toBe("Here");
  press(..."Wells");
  await expect.poll(told).toBe("Wells");
  expect(await click("Like")).toMatch(/^Clicked/);
  await isKept(() => click("Next post"), "click “Next post” on", "Comment: “Wells”");
});

test.each([
  ["in a new one", "step('<input aria-label=Day id=day>')"],
  ["in the same one", "Object.assign(steps.querySelector('input'), { ariaLabel: 'Day', id: 'day', value: '' })"],
])(
  "a form that asks for the next thing %s keeps the first, and the agent goes on there without a question",
  async (_, second) => {
    await open(`<html lang="en"><a href="${next}">Home</a><main id="steps"></main>
    <div role="grid" style="position: absolute; bottom: 0"><button onclick="day.value = 15">15</button></div><script>
    const step = (field) => (steps.innerHTML = "<section>" + field + "<button onclick='goOn()'>Next</button></section>");
    step("<input aria-label=Name>"); let goOn = () => { ${second}; goOn = () => (document.title = "Done") }</script>`);
    await write(labelled("Name"), "Ada");
    expect(await click("Next")).toMatch(/^Clicked/);
    expect(await type("Day", "1")).toMatch(/^Typed/);
    for (const words of ["15", "Next"]) expect(await click(words)).toMatch(/^Clicked/);
    expect([asked(), await read("document.title")]).toEqual([[], "Done"]);
    await isKept(() => click("Home"), "click “Home” on", "Name");
  },
);

test("nobody is asked about what was sent, searched for or given up", async () => {
  const elsewhere = page("Signed in", "localhost");
  const mail = `<html lang="en"><nav><button onclick="main.innerHTML = ''">Inbox</button></nav><main id="main"></main>`;
  const compose = (field: string, button: string, sent: string) =>
    `${mail}<script>main.innerHTML = \`<div>${field}<button onclick="${sent}">${button}</button></div>\`</script>`;
  const [letter, gone] = ["<textarea aria-label=Letter></textarea>", "main.innerHTML = ''"];
  const signIn = send(gone, elsewhere);
  const chat = "<div contenteditable aria-label=Letter>Say hello</div>";
  // What holds the words, and the button that the person presses then.
  const pages: [string, string | null][] = [
    [compose(letter, "Send", send(gone)), "main button"],
    [compose(letter, "Save", send()), "main button"],
    [compose(letter, "Cancel", gone), "main button"],
    [compose("<input type=email aria-label=Letter>", "Sign in", signIn), "main button"],
    [compose(chat, "Send", "this.previousSibling.textContent = 'Say hello'"), "main button"],
    [compose(letter, "Send", ""), "nav button"],
    // It saves by itself.
    [`${mail}<textarea aria-label="Letter" oninput="${send()}"></textarea><button>Delete</button>`, null],
    [`${mail}<input aria-label="Letter" placeholder="Find a letter" oninput="main.textContent = value">`, null],
  ];
  for (const [html, button] of pages) {
    await open(html);
    await write(labelled("Letter"), "tea");
    if (button) await drag(`document.querySelector("${button}")`, 0);
    await pause(300);
    expect(await reload(), html).toMatch(/^Reloaded/);
  }
  expect(asked()).toEqual([]);
});
