/** Restores what the person wrote on a page that the agent or anything else closed or changed. */
import { setTimeout as pause } from "node:timers/promises";
import type { WebContents } from "electron";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { startAgentBrowser } from "../agent-browser.ts";

/**
 * Derived from the helper's resolved value, so `running`, `page` and `person` follow its shape
 * without a second declaration.
 */
type Started = Awaited<ReturnType<typeof startAgentBrowser>>;
let running: Started;
let page: Started["page"];
let person: Started["person"];
/** Another page of the same site, which accepts any POST request. */
let next: string;

// One browser serves the whole file, and its tab carries over from test to test. A test therefore
// starts by opening its own page and has to take its own questions out of `person.questions`.
beforeAll(async () => {
  running = await startAgentBrowser();
  ({ page, person } = running);
  next = page("Next");
});
beforeEach(() => {
  // Refusal is the default, so a test that needs consent sets this to true itself and can't pass
  // it on to the next test.
  person.agrees = false;
});

const TAB = "shared";
/**
 * Looked up on each call because tests close the tab and open it again under the same id, so a
 * stored reference would go stale. It throws while the tab is closed; `there` and `kept` give
 * undefined then.
 */
const mine = () => running.tabs.inspect(TAB)!.contents;
const read = (code: string) => mine().executeJavaScript(code);
const there = () => running.tabs.state(TAB)?.url;
/**
 * Empties the list while returning it, so a question is counted once. Code that polls must read
 * `person.questions` directly, or the first attempt would take the entries away.
 */
const asked = () => person.questions.splice(0);

async function open(html: string) {
  const url = page(html);
  // This also works after the tab was closed: the first test closes it and then navigates the same
  // id.
  running.tabs.navigate(TAB, url);
  // Both conditions are needed. `loading: false` alone could still describe the previous page,
  // before the new navigation has begun.
  await expect.poll(() => running.tabs.state(TAB), { timeout: 10_000 }).toMatchObject({ url, loading: false });
  return url;
}

/** Types keys as the person. */
function press(...keys: string[]) {
  // The `char` event enters the text, while `keyDown` reaches the page's key handlers. Both are
  // sent for one key before the next key starts.
  for (const keyCode of keys) for (const type of ["keyDown", "char"] as const) mine().sendInputEvent({ type, keyCode });
}
/** Presses a key that enters no character. */
const pressKey = (key: string, code: number) =>
  mine().debugger.sendCommand("Input.dispatchKeyEvent", { type: "keyDown", key, windowsVirtualKeyCode: code });
async function write(field: string, text: string) {
  // A click there ends the agent's control of the caret.
  mine().emit("input-event", {}, { type: "mouseDown" });
  // `field` is an expression that runs in the page. A plain id such as `letter` works because
  // browsers expose elements with an id as globals.
  await read(`${field}.focus()`);
  press(...text);
  // An editable div has no `value`, so `??` falls back to its text. The check is for containment
  // because a field may already hold text: typing "So: " before "Old notes" gives "So: Old notes".
  await expect.poll(() => read(`${field}.value ?? ${field}.textContent`)).toContain(text);
}
/**
 * Clicks `inside` pixels right of and below the field's top left corner, as real mouse input and
 * not as a scripted `click()`. The checkbox gets a smaller offset because it is a small target.
 */
async function clickOn(field: string, inside = 9) {
  const { x, y } = await read(`(({ x, y }) => ({ x: x + ${inside}, y: y + ${inside} }))(${field}.getBoundingClientRect())`);
  for (const type of ["mouseDown", "mouseUp"] as const) mine().sendInputEvent({ type, x, y, button: "left", clickCount: 1 });
  // Gives the click time to take effect. Callers still poll where the effect may come later, as
  // with the Post button that empties its field after 200 ms.
  await pause(200);
}

async function call(name: string, args: Record<string, unknown> = {}) {
  // The person's typing took control of the tab: return it to the agent.
  running.tabs.handBack(TAB);
  // A tool's failure becomes text with a FAILED prefix instead of an exception, so tests can match
  // replies and refusals in the same way.
  const { text = "", isError } = await running.agent.call(name, { tab_id: TAB, ...args });
  return isError ? `FAILED ${text}` : text;
}
/**
 * Takes the first reference in the reply and gives undefined if there is none. `click` and `type`
 * look the element up anew each time, so they don't depend on references from an earlier page.
 */
const find = async (query: string) => (await call("find", { query })).match(/ref_\d+/)?.[0];
const click = async (words: string) => call("click", { ref: await find(words) });
const type = async (words: string, text: string, more = {}) => call("type", { ref: await find(words), text, ...more });
/**
 * The tests below expect null when nothing is offered, "kept" after a page was lost or the agent
 * overwrote text, "left" when the page itself removed text or a swap left another version, and
 * "homeless" when the text can be copied but has no field to return to.
 */
const kept = () => running.tabs.state(TAB)?.written;

/** The site sends all text to its server, as for a spell check or preview, but doesn't save it. */
const letter =
  () => `<html lang="en"><a href="${next}" style="display: block">Help</a><button onclick="location = '${next}'">Deutsch</button>
  <form><textarea aria-label="Letter" id="letter" oninput="fetch('${next}', { method: 'POST', body: value })"></textarea>
  <div contenteditable aria-label="Notes" id="notes">Old notes</div><input type="email" multiple aria-label="Invite" id="invite">
  <label>Describe the coffee filter problem <input id="problem"></label><label><input type="checkbox" id="gift"> A gift</label>
  <select aria-label="Size" id="size"><option>Small<option>Large</select>
  <input autocomplete="cc-csc" aria-label="Three digits" id="digits"><input autocomplete="cc-exp" aria-label="Until" id="until">
  ${[1, 2, 3, 4].map((at) => `<input maxlength="1" id="digit${at}" size="1">`).join("")}
  <button type="reset" onclick="notes.textContent = 'Old notes'; mail.contentDocument.body.textContent = ''">Start over</button></form><iframe id="mail"></iframe>
  <script>{ const inner = mail.contentDocument; inner.open(); inner.write("<body contenteditable aria-label=Mail>"); inner.close() }</script>`;
/**
 * The order must match `FILLED` and `EMPTY`. The seventh entry joins three secret fields, so an
 * empty string there proves that all three are blank.
 */
const values = () =>
  read(
    "[letter.value, notes.innerText, invite.value, problem.value, gift.checked, size.value, digits.value + until.value + digit1.value, mail.contentDocument.body.innerText.trim()]",
  );
/**
 * The seventh entry is empty although `fillIn` types into those fields: secrets must not come
 * back.
 */
const FILLED = ["Dear Bob", "So: Old notes", "a@b.example,c@d.example", "It drips", true, "Large", "", "Hi Ann"];
/**
 * The state of a freshly loaded page: "Old notes" and "Small" come from its HTML, not from the
 * person.
 */
const EMPTY = ["", "Old notes", "", "", false, "Small", "", ""];

async function fillIn() {
  await write("letter", "Dear Bob");
  await write("notes", "So: ");
  await write("invite", "a@b.example,c@d.example");
  await write("problem", "It drips");
  await clickOn("gift", 4);
  await read("size.focus()");
  // With the list focused, typing a letter selects the option that starts with it, so "L" chooses
  // Large.
  press("L");
  await expect.poll(() => read("size.value")).toBe("Large");
  await write("digits", "739");
  await write("until", "0929");
  // These fields carry no `autocomplete` hint, just a length limit of one character each. They
  // must be treated as secret all the same.
  for (const at of [1, 2, 3, 4]) await write(`digit${at}`, String(at));
  await write("mail.contentDocument.body", "Hi Ann");
  // Afterwards, the page has reported all its text.
  await running.tabs.lost(TAB);
}

test("text in form fields can be restored however the page was closed, except secrets", async () => {
  const { tabs } = running;
  // The last four ways return the tool's reply, which the loop checks. The ways before them are
  // the person's and have no reply to check.
  const ways: [string, () => unknown][] = [
    ["their reload", () => tabs.command(TAB, "reload")],
    [
      "their next address",
      async () => {
        // Navigation goes on after this call returns, so the poll makes sure that the old page is
        // really gone before the loop continues.
        tabs.navigate(TAB, next);
        await expect.poll(there).toBe(next);
      },
    ],
    [
      "closing the tab",
      async () => {
        tabs.command(TAB, "close");
        await expect.poll(() => tabs.state(TAB)).toBe(null);
      },
    ],
    ["clearing browsing data", async () => (await tabs.unload())()],
    ["the agent's reload", () => call("reload")],
    ["the agent's press on a link", () => click("Help")],
    ["the agent's choice of a language", () => click("Deutsch")],
    ["the agent's press within the page", () => click("Start over")],
  ];
  for (const [name, lose] of ways) {
    const url = await open(letter());
    await fillIn();
    const told = await lose();
    // The agent must learn that text was kept, but its reply must not reveal the text or the
    // secrets.
    if (typeof told === "string") {
      expect(told, name).toContain("Velmo has kept it");
      expect(told, name).not.toMatch(/Dear|739|0929/);
    }
    await pause(300);
    // A reload and "Start over" stay at the same address, so the page is opened again just for the
    // other ways. After closing the tab, `there()` is undefined, which differs from `url` too.
    if (there() !== url) tabs.navigate(TAB, url);
    await expect.poll(kept, { message: name }).toBe("kept");
    await expect.poll(() => tabs.state(TAB)?.loading).toBe(false);
    tabs.command(TAB, "copywritten");
    // Each field is copied as its label, a colon and its text, on its own line.
    expect(person.copied, name).toMatch(/^Letter: Dear Bob\nNotes: So: Old notes\nInvite: a@b/);
    expect(person.copied, name).not.toMatch(/739|0929|\b1\b/);
    // Checked before putting anything back: it shows that copying alone changes nothing on the
    // page, and that the later values come from the restore.
    expect(await values(), name).toEqual(EMPTY);
    tabs.command(TAB, "putback");
    // The fields were empty, so the restore replaces nothing and no other version remains to
    // offer. Compare the swap test, where "left" remains.
    await expect.poll(kept, { message: name }).toBe(null);
    expect(await values(), name).toEqual(FILLED);
  }
  // This page has no beforeunload handler, so none of the ways may have asked the person anything.
  expect(asked()).toEqual([]);
});

test("a page with a beforeunload prompt is left only with the person's confirmation, whatever navigates it", async () => {
  const { tabs } = running;
  // Emits the event that Electron raises before a key reaches the page, to test a browser
  // shortcut. The stub `preventDefault` is there because a handler may call it.
  const key = (key: string) =>
    mine().emit("before-input-event", { preventDefault() {} }, { type: "keyDown", key, control: true });
  const BY_AGENT = "Let Velmo Code leave the page on 127.0.0.1?";
  // The third item is the question the person should see. Without it, the loop expects "Leave this
  // page?", the wording for the person's own actions.
  const ways: [string, () => unknown, string?][] = [
    ["Reload", () => tabs.command(TAB, "reload")],
    ["an address", () => tabs.navigate(TAB, next)],
    ["a link", () => clickOn("document.querySelector('a')")],
    ["closing the tab", () => tabs.command(TAB, "close")],
    ["Control+w", () => key("w")],
    ["the agent's reload", () => call("reload"), BY_AGENT],
    ["the agent's address", () => call("navigate", { url: next }), BY_AGENT],
    ["the agent's press on a link", () => click("Next"), BY_AGENT],
  ];
  const url = await open(`<html lang="en"><a href="${next}" style="display: block">Next</a><textarea id="letter"></textarea>
    <script>onbeforeunload = (event) => event.preventDefault()</script>`);
  // Chromium honours a beforeunload handler only once the user has interacted with the page. This
  // real click counts as such; the event that `write` emits does not.
  await clickOn("letter");
  await write("letter", "Dear Bob");
  for (const [name, lead, question = "Leave this page?"] of ways) {
    const told = await lead();
    await expect.poll(() => person.questions, { message: name }).toEqual([question]);
    // Leaves time for a second question or a late navigation to show up. The next line would then
    // fail, as it expects exactly one question, the same address and the text untouched.
    await pause(300);
    expect([asked(), there(), await read("letter.value")], name).toEqual([[question], url, "Dear Bob"]);
    if (question === BY_AGENT) expect(told, name).toMatch(/^FAILED The user wants to stay on this page/);
  }
  person.agrees = true;
  // With consent the same press goes through. The reply says that the text was kept and ends with
  // the address of the new page.
  expect(await click("Next")).toMatch(/^Clicked .*Velmo has kept it.* Page now: "?.*\/\d+$/);
  expect([there(), asked()]).toEqual([next, [BY_AGENT]]);
  tabs.navigate(TAB, url);
  await expect.poll(() => [kept(), tabs.state(TAB)?.loading]).toEqual(["kept", false]);

  await clickOn("letter");
  await write("letter", "Hello");
  tabs.command(TAB, "close");
  await expect.poll(() => tabs.state(TAB)).toBe(null);
  expect(asked()).toEqual(["Leave this page?"]);
  // A page that hangs can be closed, too.
  await open("<title>Busy</title>");
  // The loop never ends, so this promise must not be awaited. The `catch` absorbs the rejection
  // that may follow when the page is destroyed.
  void read("for (;;);").catch(() => {});
  tabs.command(TAB, "close");
  await expect.poll(() => tabs.state(TAB), { timeout: 8_000 }).toBe(null);
});

test("text that the person's own click removed can be restored; deleted text and searches are forgotten", async () => {
  const { tabs } = running;
  // Each control here loses text in a different way: emptied after a delay, replaced by a preview,
  // removed with its step, or cleared by Enter or Escape.
  const url =
    await open(`<html lang="en"><input type="search" id="search"><textarea id="other"></textarea><textarea id="again"></textarea>
    <textarea aria-label="Post" id="post"></textarea><button id="send" onclick="setTimeout(() => { post.value = '' }, 200)">Post</button>
    <p id="comment"><textarea aria-label="Comment" id="draft"></textarea></p>
    <button id="preview" onclick="comment.textContent = draft.value">Preview</button>
    <div id="step"><input aria-label="Town" id="town"><button id="next" onclick="step.remove()">Next</button></div>
    <div contenteditable aria-label="Chat" id="chat" onkeydown="if (event.key === 'Enter') { event.preventDefault(); textContent = '' }"></div>
    <div id="dialog" onkeydown="if (event.key === 'Escape') letter.value = ''"><textarea aria-label="Letter" id="letter"></textarea></div>
    <p id="place"></p><script>function draw(words) {
      place.innerHTML = "<textarea aria-label=Anew id=anew>";
      anew.value = words; anew.focus(); anew.selectionStart = words.length;
      anew.oninput = () => draw(anew.value);
    } draw("")</script>`);
  // A field that the page recreates after each key.
  await write("anew", "All well");
  // Four presses turn "All well" into "All ". The final check expects "All", so the deleted word
  // must not return, even though each press creates a new field.
  for (const _ of "well") await pressKey("Backspace", 8);
  await write("search", "tea");
  await write("other", "x");
  await pressKey("Backspace", 8);
  await write("again", "Old");
  // Typing over a selection and then deleting the new letter empties the field by the person's own
  // keys. Neither "Old" nor "N" may be offered afterwards.
  await read("again.select()");
  press("N");
  await pause(150);
  await pressKey("Backspace", 8);
  await expect.poll(() => read("other.value + again.value")).toBe("");
  // Everything missing so far was deleted by the person, so there is nothing to offer.
  expect(kept()).toBe(null);

  await write("post", "Hello all");
  await clickOn("send");
  await expect.poll(kept).toBe("left");
  // From here text is lost in several fields in turn without a restore between them. A later loss
  // must not push out an earlier one, since the check at the end expects them all.
  await write("draft", "I agree");
  await clickOn("preview");
  await write("town", "Wells");
  await clickOn("next");
  await write("chat", "See you");
  await pressKey("Enter", 13);
  await write("letter", "Dear Bob");
  await pressKey("Escape", 27);
  await expect.poll(() => read("letter.value + chat.textContent")).toBe("");
  tabs.command(TAB, "reload");
  // The old page no longer has `town`, because its Next button removed it. An empty value can thus
  // come just from the reloaded page.
  await expect.poll(() => read("globalThis.town?.value")).toBe("");
  await expect.poll(() => [there(), kept(), tabs.state(TAB)?.loading]).toEqual([url, "kept", false]);
  tabs.command(TAB, "putback");
  await expect.poll(kept).toBe(null);
  const all =
    "[search.value, other.value, again.value, post.value, draft.value, town.value, chat.textContent, letter.value, anew.value]";
  // The first three stay empty: a search and two texts that the person deleted. The others return,
  // each to its own field.
  expect(await read(all)).toEqual(["", "", "", "Hello all", "I agree", "Wells", "See you", "Dear Bob", "All"]);

  // Submitting the form leads back to the same page.
  await open(`<form method="post"><textarea name="comment" id="comment"></textarea><button id="send">Post</button></form>`);
  await write("comment", "Well said");
  await clickOn("send");
  // The form has no `action`, so it posts to its own address. The page does load anew, yet the
  // state is "left" and not "kept", as for text that the person's own click removed.
  await expect.poll(() => [kept(), tabs.state(TAB)?.loading]).toEqual(["left", false]);

  // The person allowed the agent to send this text.
  await open(`<html lang="en"><textarea id="chat"></textarea><button onclick="chat.value = ''">Send</button>`);
  await write("chat", "See you at eight");
  person.agrees = true;
  // The click empties the person's text, so it needs consent. The reply has to tell the agent that
  // this consent held for one time.
  expect(await click("Send")).toMatch(
    /^Clicked .*The user agreed to this once: see what comes of it before you do it again\. Page now/,
  );
  expect(asked()).toHaveLength(1);
});

test("restoring text swaps it with the text that is there now, also after the page's URL has changed", async () => {
  const { tabs } = running;
  const html = `<textarea id="letter"></textarea><div contenteditable id="notes"></div>`;
  const url = await open(html);
  await write("letter", "Old words");
  await write("notes", "Old notes");
  // Lets the typed text be reported under the first address before the script changes it.
  await pause(150);
  // Changes the address without loading a page, so the text was written under one URL and is lost
  // under another.
  await read("history.replaceState(null, '', '?stay')");
  await expect.poll(there).toBe(`${url}?stay`);
  tabs.command(TAB, "reload");
  await expect.poll(() => [kept(), tabs.state(TAB)?.loading]).toEqual(["kept", false]);
  await write("letter", "A new letter");
  // The site itself restores a newer draft.
  await read("notes.textContent = 'Newer notes'");
  const both = () => read("[letter.value, notes.textContent]");
  // Starting from "A new letter" and "Newer notes", the first restore brings the old pair, the
  // second the newer pair and the third the old pair again. The state stays "left" because the
  // replaced version is held each time. The loop variable hides the outer `there`.
  for (const there of [
    ["Old words", "Old notes"],
    ["A new letter", "Newer notes"],
    ["Old words", "Old notes"],
  ]) {
    tabs.command(TAB, "putback");
    await expect.poll(both).toEqual(there);
    await expect.poll(kept).toBe("left");
  }
});

test("text in a window that a page opened is offered in that page's tab, and restored in the window while it is open", async () => {
  const { tabs } = running;
  const compose = page(`<title>Compose</title><textarea aria-label="Letter" id="letter"></textarea>`);
  const inside = "<textarea aria-label=Letter id=letter></textarea>";
  // The first button opens a page with its own address; the second opens a blank window and writes
  // the field into it, so that window has no page address to return to.
  const url = await open(`<button id="site" onclick="open('${compose}', '', 'width=500,height=400')">Compose</button>
    <button id="own" onclick="open('', '', 'width=500,height=400').document.write('${inside}')">Write</button>`);
  for (const way of ["site", "own"]) {
    // The listener must be in place before the click, or the window could be created unnoticed.
    const opened = new Promise<WebContents>((resolve) =>
      mine().once("did-create-window", (window: unknown) => resolve((window as { webContents: WebContents }).webContents)),
    );
    await clickOn(way);
    const window = await opened;
    // A window that is reloading or closed makes the script fail. Null lets the polls try again
    // instead of ending the test.
    const inWindow = (code: string) => window.executeJavaScript(code).catch(() => null);
    const write = async () => {
      // Looks for the field and focuses it in one step, repeated until the window's document has
      // it. Keys sent earlier would be lost.
      await expect.poll(() => inWindow("Boolean(globalThis.letter) && (letter.focus(), true)")).toBe(true);
      for (const keyCode of "Dear Ann") for (const type of ["keyDown", "char"] as const) window.sendInputEvent({ type, keyCode });
      await expect.poll(() => inWindow("letter.value")).toBe("Dear Ann");
      await pause(150);
    };
    await write();
    // The text is still in the open window, so the tab has nothing to offer yet.
    expect(kept(), way).toBe(null);
    if (way === "site") {
      window.emit("before-input-event", { preventDefault() {} }, { type: "keyDown", key: "F5" });
      await expect.poll(kept).toBe("kept");
      await expect.poll(() => inWindow("letter.value")).toBe("");
      // The command goes to the opener's tab, but the text returns to the window's field.
      tabs.command(TAB, "putback");
      await expect.poll(() => inWindow("letter.value")).toBe("Dear Ann");
      await expect.poll(kept).toBe(null);
    }
    if (way === "site") {
      window.emit("before-input-event", { preventDefault() {} }, { type: "keyDown", key: "w", control: true });
    } else {
      // The same as "Clear browsing data".
      running.words.forgetBut([]);
      (await tabs.unload())();
    }
    // The window is gone and the tab's page has no field for this text, so it can be copied but
    // not put back.
    await expect.poll(kept, { message: way }).toBe("homeless");
    tabs.command(TAB, "copywritten");
    // The tab hasn't moved. A single text is copied without its label, unlike the several fields
    // in the first test.
    expect([there(), person.copied]).toEqual([url, "Dear Ann"]);
    tabs.command(TAB, "forgetwritten");
    expect(kept()).toBe(null);
  }
});

test("text that the agent overwrites can be restored, also on a loading page or in another site's frame", async () => {
  const { tabs } = running;
  await open("Before");
  // Backticks are used inside the handler because both kinds of quotes are already taken by the
  // script string and the attribute.
  const comment = '<body style="margin: 0"><textarea id="comment" oninput="parent.postMessage(value, `*`)"></textarea>';
  // The host name `localhost` makes the frame another site than the page on 127.0.0.1. The page
  // can't read the frame's field, so the frame sends its value and the page shows it as its title.
  const html = `<html lang="en"><textarea aria-label="Letter" id="letter"></textarea><iframe src="${page(comment, "localhost")}"></iframe>
    <script>onmessage = ({ data }) => (document.title = data)</script>`;
  tabs.navigate(TAB, page(`${html}<script src="${page("")}"></script>`));
  // `open` would wait until loading ends. Here the test goes on as soon as the field exists.
  await expect.poll(() => read("globalThis.letter !== undefined")).toBe(true);
  await write("letter", "Dear Bob");
  // "At three" has eight characters, which the reply reports along with the kept text. No question
  // is asked, since the overwritten text can be restored.
  expect(await type("Letter", "At three", { clear: true })).toMatch(/^Typed 8 characters\. .*Velmo has kept it/);
  expect([kept(), asked()]).toEqual(["kept", []]);
  tabs.command(TAB, "putback");
  await expect.poll(() => read("letter.value")).toBe("Dear Bob");

  const url = await open(html);
  await write("letter", "Dear Bob");
  expect(await type("Letter", "At four", { clear: true })).toMatch(/^Typed/);
  await expect.poll(kept).toBe("kept");
  tabs.command(TAB, "forgetwritten");
  await expect.poll(kept).toBe(null);
  expect(await click("Letter")).toMatch(/^Clicked/);
  expect(kept()).toBe(null);
  // A cross-process frame accepts clicks only after its first paint.
  const told = () => read("document.title");
  // Each attempt clicks and types again, so the frame may end up with several letters. That is why
  // the check is for containment.
  await expect
    .poll(
      async () => {
        await clickOn("document.querySelector('iframe')");
        press("W");
        await pause(100);
        return told();
      },
      { timeout: 10_000 },
    )
    .toContain("W");
  tabs.navigate(TAB, next);
  await expect.poll(there).toBe(next);
  tabs.navigate(TAB, url);
  await expect.poll(kept).toBe("kept");
  await expect.poll(() => tabs.state(TAB)?.loading).toBe(false);
  tabs.command(TAB, "putback");
  // The title changes on the frame's `input` event, so this shows that the restore also tells the
  // site about the text, not just that the field was filled.
  await expect.poll(told).toContain("W");
});

test("text of an editor that renders only visible lines can be copied, but never replaces the whole text", async () => {
  const { tabs } = running;
  // The textarea passes its input on to the visible lines and empties itself at once, so it never
  // holds the whole text.
  const url = await open(`<div style="position: relative; width: 300px; height: 90px"><pre id="lines">first</pre>
    <div style="position: absolute; height: 0; overflow: hidden"><textarea id="code"></textarea></div></div>
    <script>code.oninput = () => { lines.textContent += code.value; code.value = "" }</script>`);
  await read("code.focus()");
  press(..." = 1");
  await expect.poll(() => read("lines.textContent")).toBe("first = 1");
  await pause(100);
  tabs.command(TAB, "reload");
  await expect.poll(() => [kept(), tabs.state(TAB)?.loading]).toEqual(["kept", false]);
  tabs.command(TAB, "putback");
  // Putting the text back finds no field that could take the whole of it. The state turns from
  // "kept" to "homeless" and copying remains.
  await expect.poll(kept).toBe("homeless");
  tabs.command(TAB, "copywritten");
  // The copy has the whole visible line, including "first", which the person didn't type. The page
  // still shows its original text, so the failed restore changed nothing.
  expect([there(), person.copied, await read("lines.textContent")]).toEqual([url, "first = 1", "first"]);
});
