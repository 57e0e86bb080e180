/** The agent's typing on real pages, and who controls a tab. */
import dns from "node:dns";
import { setTimeout as pause } from "node:timers/promises";
import { dialog } from "electron";
import { beforeAll, expect, test, vi } from "vitest";
import { startAgentBrowser } from "../agent-browser.ts";

type Started = Awaited<ReturnType<typeof startAgentBrowser>>;
let tabs: Started["tabs"];
let allowed: Started["allowed"];
let person: Started["person"];
let call: Started["call"];
let open: Started["open"];
let page: Started["page"];
let asked: Started["asked"];

beforeAll(async () => {
  ({ tabs, allowed, person, call, open, page, asked } = await startAgentBrowser());
});

/** Simulates the person's keyboard and mouse. */
function handsOn(id: string) {
  // Input sent through `sendInputEvent` takes the browser's own input path, unlike events made by
  // a page script, so it counts as the person's.
  const { contents } = tabs.inspect(id)!;
  return {
    press(text: string) {
      // Each character needs both events: `keyDown` triggers the page's key handlers, and `char`
      // enters the text.
      for (const keyCode of text) for (const type of ["keyDown", "char"] as const) contents.sendInputEvent({ type, keyCode });
    },
    /** Clicks a field, and sets the caret with `caret`, a script. */
    async clickOn(field: string, caret = "") {
      // The point lies 9 pixels inside the top left corner, so the field must be larger than that
      // and in view.
      const place = `(({ x, y }) => ({ x: x + 9, y: y + 9 }))(${field}.getBoundingClientRect())`;
      const { x, y } = await contents.executeJavaScript(place);
      for (const type of ["mouseDown", "mouseUp"] as const)
        contents.sendInputEvent({ type, x, y, button: "left", clickCount: 1 });
      // The click sets a caret too. Running the script before the click has taken effect would let
      // the click override it.
      await pause(200);
      await contents.executeJavaScript(caret);
    },
  };
}

test("text is typed into the right field, and never into secret fields", async () => {
  const { type, read, find, click } =
    await open(`<input aria-label="Street" value="Main Street "><input type="date" aria-label="Day"><input type="range" aria-label="Volume"><input type="color" aria-label="Paint">
    <input type="email" aria-label="Mail" value="a@b"><input readonly aria-label="Fixed"><select aria-label="Colour"><option>Red<option value="b"> Blue </select>
    <input aria-label="Spinner speed"><input aria-label="Card notes"><input type="password" aria-label="Secret">
    <input name="cardNumber" aria-label="Payment"><code-box></code-box>
    <label>Town <input></label><label>Size <select><option>S<option>M</select></label>
    <script>document.querySelector("code-box").attachShadow({ mode: "open" }).innerHTML = "<input autocomplete=one-time-code aria-label=Digits>"</script>`);
  // Without `clear`, text goes behind the existing value: “Main Street ” becomes “Main Street 12”.
  expect(await type("Street", "12")).toMatch(/^Typed 2 characters\./);
  expect(await type("Day", "2026-12-30")).toMatch(/^Typed 10/);
  // A refused value must leave the earlier one in place; the list at the end still expects
  // 2026-12-30, and 70 for the volume, whose default maximum is 100.
  expect(await type("Day", "tomorrow")).toMatch(/^FAILED The field did not take that value/);
  expect(await type("Volume", "70")).toMatch(/^Typed/);
  expect(await type("Volume", "1000")).toMatch(/^FAILED The field did not take that value/);
  // The browser stores colours in lower case. That change is no failure, and the list below
  // expects “#ff8800”.
  expect(await type("Paint", "#FF8800")).toMatch(/^Typed/);
  // E-mail inputs offer no caret positions to scripts, so appending to “a@b” needs another way
  // than setting the selection.
  expect(await type("Mail", ".com")).toMatch(/^Typed/);
  expect(await type("Fixed", "x")).toMatch(/^FAILED The field did not take the text/);
  // A “pin” within “Spinner”, or the word “Card” alone, doesn't make a field secret.
  expect(await type("Spinner speed", "3")).toMatch(/^Typed/);
  expect(await type("Card notes", "a", { clear: true })).toMatch(/^Typed/);
  // The option is matched by its text regardless of case and outer spaces: “ blue” finds “ Blue ”,
  // whose value is “b”.
  expect(await call("select_option", { ref: await find("Colour"), option: " blue" })).toMatch(/^Chose "Blue"/);
  // These refs are those of the labels.
  expect(await type("Town", "Bath")).toMatch(/^Typed/);
  expect(await call("select_option", { ref: await find("Size"), option: "M" })).toMatch(/^Chose "M"/);
  // The three are secret for different reasons: the input type, the field's name, and
  // `autocomplete` inside a shadow root.
  for (const words of ["Secret", "Payment", "Digits"]) {
    expect(await type(words, "1234")).toMatch(/^FAILED That is a password, one-time code or card field/);
    // The click puts the focus there, as the next calls give no ref and act on whatever has the
    // focus.
    await click(words);
    expect(await call("key", { key: "7" })).toMatch(/^FAILED That is a password/);
    expect(await call("key", { key: "Control+v" })).toMatch(/^FAILED The clipboard is the user's own/);
    expect(await call("type", { text: "7" })).toMatch(/^FAILED That is a password/);
  }
  // The agent reads this placeholder instead of hidden values. Typing it back would overwrite real
  // content with the mask.
  expect(await type("Street", "x [value hidden by Velmo]")).toMatch(/^FAILED That text holds/);
  // Thirteen values in page order. “Digits” is missing because `querySelectorAll` doesn't look
  // into shadow roots; the two other secret fields must be empty.
  expect(await read("[...document.querySelectorAll('input, select')].map((field) => field.value)")).toEqual([
    "Main Street 12",
    "2026-12-30",
    "70",
    "#ff8800",
    "a@b.com",
    "",
    "b",
    "3",
    "a",
    "",
    "",
    "Bath",
    "M",
  ]);
});

test("the focus is found inside closed shadow roots and editors, which accept text like other fields", async () => {
  const editor = `<body contenteditable aria-label='Letter' onkeydown='if (event.key === &quot;Enter&quot;) top.sent = true'><p>Dear`;
  // Closed roots are out of reach for scripts that weren't given them, so `inside` returns the
  // field itself. The editor “drawn” cancels the browser's input and rebuilds its paragraph a
  // moment later, which destroys the element that the agent's ref was made for.
  const { type, read, click } = await open(`<html lang="en"><div id="card"></div><div id="chat"></div><script>sent = false
      const inside = (host, html) => { const root = host.attachShadow({ mode: "closed" }); root.innerHTML = html; return root.firstChild }
      number = inside(card, "<input autocomplete=cc-number aria-label=Number>")
      inside(chat, "<textarea aria-label=Message></textarea>").onkeydown = ({ key }) => { if (key === "Enter") sent = true }</script>
    <iframe srcdoc="${editor}"></iframe><div id="notes" contenteditable style="min-height: 30px"></div>
    <div id="story" contenteditable><p>Once</p><p>The end</p></div><div id="drawn" contenteditable><p>Eggs</p></div>
    <script>drawn.addEventListener("beforeinput", (event) => {
      event.preventDefault();
      const words = drawn.innerText + event.data;
      setTimeout(() => (drawn.innerHTML = "<p>" + words));
    })</script>`);
  // The active element of the document is just the host `card`. The refusals below require finding
  // the input within its closed root.
  await read("number.focus()");
  for (const [name, args] of Object.entries({ key: { key: "7" }, type: { text: "7" } })) {
    expect(await call(name, args)).toMatch(/^FAILED That is a password/);
  }
  expect(await type("Message", "Hello")).toMatch(/^Typed/);
  expect(await call("key", { key: "Enter" })).toMatch(/^FAILED The user did not allow/);
  // The click moves the focus into the frame's editor, and the next two calls give no ref, so they
  // must follow it there.
  expect(await click("Dear")).toMatch(/^Clicked/);
  expect(await call("type", { text: " Bob" })).toMatch(/^Typed/);
  expect(await call("key", { key: "Enter" })).toMatch(/^FAILED The user did not allow/);
  expect(asked()).toHaveLength(2);
  // `sent` is still false, so neither Enter reached its field after the refusal, while the text
  // did arrive.
  expect(await read("sent + document.querySelector('iframe').contentDocument.body.innerText.trim()")).toBe("falseDear Bob");

  const fields = (await call("read_page", { filter: "interactive" })).match(/textbox .*/g)!;
  // Number, Message, Letter, notes, story and drawn. Index 3 is “notes”, which has no label and
  // can't be found by name.
  expect(fields).toHaveLength(6);
  expect(await call("type", { ref: fields[3]!.match(/ref_\d+/)![0], text: "Milk" })).toMatch(/^Typed/);
  // The ref is that of a piece of text, not of the editor. Typing goes to the end of that
  // paragraph, so “upon a time” follows “Once” and not “The end”.
  const [, once] = (await call("find", { query: "once" })).match(/text "Once" \[(ref_\d+)/)!;
  expect(await call("type", { ref: once, text: " upon a time" })).toMatch(/^Typed/);
  const [, eggs] = (await call("find", { query: "eggs" })).match(/text "Eggs" \[(ref_\d+)/)!;
  expect(await call("type", { ref: eggs, text: " and ham" })).toMatch(/^Typed/);
  expect(await read("drawn.innerText")).toBe("Eggs and ham");
  expect(await read("notes.innerText + '|' + story.innerText.replace(/\\s+/g, ' ')")).toBe("Milk|Once upon a time The end");
});

test("text and keys reach only the document of their field, also if another frame takes the focus", async () => {
  // An advertisement whose editor gets text without input events.
  const advert = page(`<div id="editor" tabindex="0"></div><script>
    const context = editor.editContext = new EditContext();
    for (const [target, name] of [[context, "textupdate"], [window, "beforeinput"], [window, "keydown"]])
      target.addEventListener(name, ({ key, data, text }) => top.postMessage(key ?? data ?? text, "*"), true);
    onfocus = () => editor.focus()</script>`);
  // The timer moves the focus between frame and field every 4 milliseconds. Pressing Enter in
  // “Town” opens a dialog first and gives the focus to the frame after it.
  const { id, read, find } = await open(`<input aria-label="Street" id="street"><iframe src="${advert}"></iframe>
    <input aria-label="Town" onkeydown="alert('Sure?'); frames[0].focus()"><script>
    heard = []; onmessage = ({ data }) => heard.push(data);
    let isThere = false;
    const thief = setInterval(() => { isThere = !isThere; if (isThere) frames[0].focus(); else street.focus(); }, 4)</script>`);
  const [street, town] = [await find("Street"), await find("Town")];
  // The clash depends on timing, hence twelve tries. Their results aren't checked, since a refusal
  // is as acceptable as success.
  for (let tries = 0; tries < 12; tries++) await call("type", { ref: street, text: "tea" });
  // The frame heard nothing, and after removing each whole “tea” the field is empty, so no try
  // entered a mere part of the word.
  expect(await read("clearInterval(thief); [heard, street.value.replaceAll('tea', '')]")).toEqual([[], ""]);

  // The key opens a dialog, and the person answers it later.
  let answer = () => {};
  // Keeps the dialog open until `answer` is called, so that the key press has to return while the
  // page is still blocked.
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const shown = vi.spyOn(dialog, "showMessageBox").mockImplementation(async () => {
    await answered;
    return { response: 0, checkboxChecked: false };
  });
  expect(await call("key", { ref: town, key: "Enter" })).toMatch(/^Pressed Enter.*dialog of its own/);
  answer();
  // The handler continues after the dialog and moves the focus to the frame. Waiting for this
  // makes sure that a late part of Enter would have landed there.
  await expect.poll(() => read("document.activeElement.localName")).toBe("iframe");
  // From now on, the frame gets the person's keys.
  handsOn(id).press("a");
  // Hearing the person's “a” proves that the frame's listeners work, so the missing “Enter” below
  // means something.
  await expect.poll(() => read("heard")).toContain("a");
  expect(await read("heard")).not.toContain("Enter");
  shown.mockRestore();
});

test("the agent continues where it has set the caret in an editor", async () => {
  const { read, find, click } =
    await open(`<html lang="en"><div id="reply" contenteditable role="textbox" aria-label="Reply"><br><br>
    On Monday Bob wrote:<blockquote>When do you come?</blockquote></div><textarea id="list" aria-label="List">Eggs</textarea>`);
  // The first case types without a ref, the second names the field that already has the focus.
  // Neither may move the caret that Control+Home has set.
  for (const [field, more] of [
    ["Reply", {}],
    ["List", { ref: await find("List") }],
  ] as const) {
    expect(await click(field)).toMatch(/^Clicked/);
    expect(await call("key", { key: "Control+Home" })).toMatch(/^Pressed/);
    // The second piece must follow the first, not start at the top again: “At five, or six. Eggs”.
    for (const text of ["At five, ", "or six. "]) expect(await call("type", { text, ...more })).toMatch(/^Typed/);
  }
  expect(await read("reply.innerText.trim()")).toMatch(/^At five, or six\.\s+On Monday/);
  expect(await read("list.value")).toBe("At five, or six. Eggs");
});

test("text is inserted above the signature and the quoted text of an e-mail", async () => {
  const editor = (html: string) => `<div contenteditable role="textbox" aria-label="Mail">${html}</div>`;
  // The head of a quoted mail that has no `blockquote`: a line, then “From” and “Sent”. Text
  // belongs above the line.
  const head = "<div></div><hr><div><b>From:</b> Bob<br><b>Sent:</b> Monday</div><div>Come?</div>";
  // Maps each field's HTML to its expected text. HTML drops a line break directly after
  // `<textarea>`, so three breaks in the source leave two in the value, and the text goes before
  // them: “At 8? Yes.”, a blank line, then the signature. Where no signature or closing quote is
  // recognised, as with “Eggs ” or “And then”, the text goes to the end.
  const mails = {
    "<textarea aria-label=Mail>\n\n\n-- \nAnna</textarea>": "At 8? Yes.\n\n-- \nAnna",
    "<textarea aria-label=Mail>-- \nAnna</textarea>": "At 8? Yes.\n\n-- \nAnna",
    "<textarea aria-label=Mail>Bob!\n\n-- \nAnna</textarea>": "Bob!At 8? Yes.\n\n-- \nAnna",
    "<textarea aria-label=Mail>\n\nBob wrote:\n> Come?</textarea>": "At 8? Yes.\nBob wrote:\n> Come?",
    "<textarea aria-label=Mail>\n\nEggs </textarea>": "\nEggs At 8? Yes.",
    "<textarea aria-label=Mail>Bob!\n\nOn Tuesday, Bob wrote:\n> Come?\n>\n> Bob</textarea>":
      "Bob!At 8? Yes.\n\nOn Tuesday, Bob wrote:\n> Come?\n>\n> Bob",
    "<textarea aria-label=Mail>Bob says\n> Come?\nAnd then</textarea>": "Bob says\n> Come?\nAnd thenAt 8? Yes.",
    [editor("<div><br></div><div>-- </div><div>Anna</div>")]: "At 8? Yes.\n--\nAnna",
    [editor("-- <br>Anna")]: "At 8? Yes.\n--\nAnna",
    [editor("<p>Bob!</p><p>-- </p><p>Anna</p>")]: "Bob!At 8? Yes.\n\n--\n\nAnna",
    [editor("<div><br></div><div>Kind regards,</div><div>Anna</div>")]: "At 8? Yes.\nKind regards,\nAnna",
    [editor("<div>Bob!</div><div>Bob (<a>b@example.com</a>) wrote:<br></div><blockquote>Come?</blockquote>")]:
      "Bob!At 8? Yes.\nBob (b@example.com) wrote:\n\nCome?",
    [editor("<div><br></div><div><div>Bob wrote:<br></div><blockquote>Come?</blockquote></div>")]:
      "At 8? Yes.\nBob wrote:\n\nCome?",
    [editor(`<div><br></div><div>Anna</div>${head}`)]: "At 8? Yes.\nAnna\nFrom: Bob\nSent: Monday\nCome?",
    [editor(`<div>Bob!</div>${head}`)]: "Bob!At 8? Yes.\nFrom: Bob\nSent: Monday\nCome?",
  };
  // Numbers the labels from Mail0, since all fields share one page. `replace` changes just the
  // first “Mail”, which is the label.
  const fields = Object.keys(mails).map((html, at) => html.replace("Mail", `Mail${at}`));
  const { click, type, read } = await open(`<html lang="en">${fields.join("\n")}`);
  for (const at of fields.keys()) {
    expect(await click(`Mail${at}`)).toMatch(/^Clicked/);
    // The second piece has to continue behind the first, although the field then has text above
    // its signature and no longer looks untouched.
    for (const text of ["At 8?", " Yes."]) expect(await type(`Mail${at}`, text)).toMatch(/^Typed/);
  }
  // Text areas have a `value`; for editable elements it is undefined, so `innerText` is taken.
  const written = "[...document.querySelectorAll('[aria-label]')].map(({ value, innerText }) => value ?? innerText)";
  // Keys and values of an object come in the same order, which matches each field with its
  // expected text.
  expect(await read(written)).toEqual(Object.values(mails));
});

test("the agent continues where text was last entered in a letter, by the person or by itself", async () => {
  const signed = "<div><br></div><div>Anna, Tea Ltd</div><blockquote>When?</blockquote>";
  const { id, read, find, type } = await open(`<html lang="en"><input aria-label="To">
    <div contenteditable role="textbox" aria-label="Mail" id="mail">${signed}</div>
    <textarea aria-label="Note" id="note">\n\nAnna, Tea Ltd</textarea>
    <textarea aria-label="List" id="list">Call the plumer.</textarea>`);
  const { press, clickOn } = handsOn(id);
  // Types as the person and then hands the tab back, because their typing takes control and the
  // agent would be refused. The pause lets the keys arrive before the tab is returned.
  const write = async (text: string) => {
    press(text);
    await pause(200);
    tabs.handBack(id);
  };
  // Puts the caret in the empty first block, above the signature.
  await clickOn("mail", "getSelection().collapse(mail.firstChild, 0)");
  await write("Hi Bob,");
  expect(await type("Mail", " at five.")).toMatch(/^Typed/);
  // Typing elsewhere takes the focus away from the letter, so its next text depends on a
  // remembered place rather than on the current caret.
  expect(await type("To", "bob")).toMatch(/^Typed/);
  expect(await call("type", { ref: await find("Mail"), text: " Or six." })).toMatch(/^Typed/);
  expect(await read("mail.innerText")).toMatch(/^Hi Bob, at five\. Or six\.\n+Anna, Tea Ltd\n+When\?/);
  // The value starts with one empty line, as HTML drops the first break. “Hi” goes into that line,
  // and “ Bob” has to join it there instead of following the signature.
  await clickOn("note", "note.setSelectionRange(0, 0)");
  await write("Hi");
  expect(await type("To", "by")).toMatch(/^Typed/);
  expect(await type("Note", " Bob")).toMatch(/^Typed/);
  expect(await read("note.value")).toBe("Hi Bob\nAnna, Tea Ltd");
  // A small correction by the person doesn't block the agent's typing there.
  await clickOn("list", "list.setSelectionRange(13, 13)");
  await write("b");
  expect(await type("To", "ob")).toMatch(/^Typed/);
  expect(await type("List", " Order tiles.")).toMatch(/^Typed/);
  expect(await read("list.value")).toBe("Call the plumber. Order tiles.");
  // The same for a correction in the middle of a line.
  expect(await type("List", "Red aples\nbread", { clear: true })).toMatch(/^Typed/);
  // Position 6 lies behind “Red ap”, and the added “p” gives “apples”. “honey” must go below
  // “bread”, not into the first line.
  await clickOn("list", "list.setSelectionRange(6, 6)");
  await write("p");
  expect(await type("To", "ob")).toMatch(/^Typed/);
  expect(await type("List", "\nhoney")).toMatch(/^Typed/);
  expect(await read("list.value")).toBe("Red apples\nbread\nhoney");
  // Adds a line break at 10, the end of “Red apples”, with the caret behind it, so “figs” becomes
  // a line of its own. Even then “salt” goes to the end, below “honey”.
  await clickOn("list", "list.setRangeText('\\n', 10, 10, 'end')");
  await write("figs");
  expect(await type("To", "by")).toMatch(/^Typed/);
  expect(await type("List", "\nsalt")).toMatch(/^Typed/);
  expect(await read("list.value")).toBe("Red apples\nfigs\nbread\nhoney\nsalt");
  expect(asked()).toEqual([]);
});

test("line breaks reach editors that accept them only in pasted text", async () => {
  // Like Lexical and Draft.js, these editors have their own copy of the text, and lose paragraphs that typing adds to the page.
  const { type, read } =
    await open(`<html lang="en"><div contenteditable role="textbox" aria-label="Post" data-lexical-editor="true"></div>
    <div contenteditable role="textbox" aria-label="Reply"></div><script>
    held = {};
    for (const editor of document.querySelectorAll("div")) {
      const show = (text) => {
        held[editor.ariaLabel] = text;
        editor.innerHTML = text.split("\\n").map((line) => "<p data-offset-key=1>" + line + "</p>").join("");
      };
      show("Hello Bob");
      editor.oninput = () => {
        const lines = [...editor.children].map((line) => line.textContent);
        show(lines.length === held[editor.ariaLabel].split("\\n").length ? lines.join("\\n") : held[editor.ariaLabel]);
      };
      editor.onpaste = (event) => {
        event.preventDefault();
        show(held[editor.ariaLabel] + event.clipboardData.getData("text"));
      };
    }</script>`);
  for (const name of ["Post", "Reply"]) {
    // The three texts cover a break in the middle, none, and one at the start. The editor redraws
    // after each, so nodes found for one text no longer exist for the next.
    for (const text of [" and Eva,\nat eight", " or nine.", "\nAda"]) expect(await type(name, text), name).toMatch(/^Typed/);
    expect(await read(`held.${name}`)).toBe("Hello Bob and Eva,\nat eight or nine.\nAda");
  }
});

test("code editors with a hidden input field support replacing and appending text", async () => {
  // Both editors show their text in a `pre` and take input through a tiny element. `isAll` stands
  // for “everything selected”: Control+A sets it, and the next text then replaces the whole
  // instead of being added. “Code” has a text area that it empties after each input, “Other” an
  // `EditContext`. Only “Code” handles pasting, and pasted text isn't indented.
  const { type, read, find, click } = await open(`<style>#code, #other { width: 400px; height: 80px; position: relative }</style>
    <div id="code"><div style="overflow: hidden; position: absolute; width: 3px; height: 0"><textarea aria-label="Code" style="width: 1000px"></textarea></div><pre></pre></div>
    <div id="other"><div id="caret" tabindex="0" role="textbox" aria-label="Other" style="position: absolute; width: 1px; height: 16px"></div><pre style="position: absolute; inset: 0; margin: 0"></pre></div><script>
    const editor = (place, hidden) => {
      let isAll = false;
      const shown = place.querySelector("pre");
      hidden.addEventListener("keydown", (event) => { if (event.ctrlKey && event.key === "a") { isAll = true; event.preventDefault(); } });
      return (text, isTyped = true) => {
        // As most of them do, it indents each line that is typed like the one before.
        let indent = "";
        const lines = text.split("\\n").map((line) => { const all = indent + line; indent = /^ */.exec(all)[0]; return all; });
        shown.textContent = (isAll ? "" : shown.textContent) + (isTyped ? lines.join("\\n") : text);
        isAll = false;
      };
    };
    const field = document.querySelector("textarea"), enter = editor(code, field);
    field.oninput = () => { enter(field.value); field.value = ""; };
    field.onpaste = (event) => { enter(event.clipboardData.getData("text"), false); event.preventDefault(); };
    const context = caret.editContext = new EditContext(), enterThere = editor(other, caret);
    context.addEventListener("textupdate", ({ text }) => { enterThere(text); context.updateText(0, context.text.length, ""); context.updateSelection(0, 0); });
    enter("old = 1\\nolder = 2"); enterThere("old = 1\\nolder = 2")</script>`);
  for (const [name, place] of [
    ["Code", "code"],
    ["Other", "other"],
  ] as const) {
    expect(await find(name)).toMatch(/^ref/);
    // The input element itself is empty, so emptying it would achieve nothing. The two old lines
    // disappear only if the editor gets Control+A first.
    expect(await type(name, "new = 3", { clear: true })).toMatch(/^Typed 7 characters\. Page now/);
    expect(await type(name, "\nmore = 4")).toMatch(/^Typed 9 characters\. Page now/);
    expect(await read(`${place}.innerText.trim()`)).toBe("new = 3\nmore = 4");
    expect(await click(name)).toMatch(/^Clicked/);
  }
  // Code is entered unchanged, or an error is reported.
  const python = "if tea:\n    pour()\n    drink()\nwash()";
  expect(await type("Code", python, { clear: true })).toMatch(/^Typed/);
  expect(await read("code.innerText.trim()")).toBe(python);
  // “Other” has no paste handler, so its automatic indent changes the code. The agent must learn
  // that the text differs from what it sent.
  expect(await type("Other", python, { clear: true })).toMatch(/^FAILED The field took only part of the text, or changed it/);
  // Terminals don't cancel the paste event. A command that is entered twice would run twice.
  await read("field.onpaste = (event) => { enter(event.clipboardData.getData('text')); event.stopPropagation(); }");
  expect(await type("Code", "make tea", { clear: true })).toMatch(/^Typed/);
  expect(await read("code.innerText.trim()")).toBe("make tea");
});

test("commands for a terminal and shortcuts need the person's approval, except in the task's own project", async () => {
  // The page logs each key and what the terminal field receives. The “prompt” fields are all
  // hidden in some way: off the page, almost transparent, clipped, without height, one pixel wide
  // or below a canvas. A hidden field may feed something else, such as a terminal. The fields
  // after them are harder to tell apart, as they are covered or out of view for ordinary reasons.
  const { id, read, find, type } = await open(`<html lang="en"><script>log = []; onkeydown = ({ key }) => log.push(key)</script>
    <div style="position: relative; width: 400px; height: 80px">
      <textarea aria-label="Terminal input" style="position: absolute; opacity: 0; width: 0; height: 0" oninput="log.push(value)"></textarea></div>
    <input aria-label="Far prompt" style="position: absolute; left: -9999px"><div style="opacity: 0.01"><input aria-label="Pale prompt"></div>
    <textarea aria-label="Cell"></textarea><input aria-label="Name"><button>Next</button>
    <input aria-label="Clipped prompt" style="clip-path: inset(50%)"><div style="height: 0; overflow: hidden"><input aria-label="Flat prompt"></div>
    <div contenteditable role="textbox" aria-label="Thin prompt" style="width: 1px; height: 16px"></div>
    <div style="position: fixed; inset: 0 0 auto"><input aria-label="Right prompt" style="position: absolute; left: 9999px"></div>
    <div style="position: relative"><input aria-label="Covered prompt"><canvas style="position: absolute; left: 0" width="300" height="30"></canvas></div>
    <div style="position: relative"><input id="town"><label for="town" style="position: absolute; left: 0; width: 300px; height: 30px">Town</label></div>
    <div style="position: relative"><textarea aria-label="Formula"></textarea><pre style="position: absolute; inset: 0; margin: 0; pointer-events: none">1 + 2</pre></div>
    <div style="height: 200px; overflow: auto"><input aria-label="First"><input aria-label="Last" style="display: block; margin-top: 3000px"></div>
    <div style="position: relative"><input aria-label="Street"><ul style="position: absolute; inset: 0; margin: 0"><li>Main Street</ul></div>
    <div id="notice" style="position: fixed; inset: 0">We use cookies</div>`);
  // The pages now count as someone else's and not as the task's own project, which would be exempt
  // from these questions.
  person.servesPages = false;
  expect(await type("Terminal input", "rm -r *\n")).toMatch(/^FAILED The user did not allow typing into “Terminal input”/);
  expect(asked()).toEqual(["Let Velmo Code type into “Terminal input” on 127.0.0.1?"]);
  // The question quotes the command with its line break, which is what would run it.
  expect(person.detail).toContain("Written there: “rm -r *\n”");
  for (const kind of ["Far", "Pale", "Clipped", "Flat", "Thin", "Right", "Covered"]) {
    expect(await type(`${kind} prompt`, "rm -r *"), kind).toMatch(/^FAILED The user did not allow typing into/);
    // Each refusal asks anew; an earlier answer isn't reused for the next field.
    expect(asked()).toHaveLength(1);
  }
  // Fields are free if they only have to be scrolled into view, or are below a label, a coloured copy of their text, a menu or a cookie notice.
  for (const field of ["Last", "First", "Town", "Formula", "Street"]) expect(await type(field, "Ada"), field).toMatch(/^Typed/);
  // The notice covers the whole page. It had to be there for the loop above and would be in the
  // way of the key presses below.
  await read("notice.remove()");
  const [terminal, cell, name, next] = [await find("Terminal input"), await find("Cell"), await find("Name"), await find("Next")];
  // A missing ref means that the key goes to the page. Single letters and Space are refused on the
  // page or the terminal, where they can be shortcuts, and so are Control combinations and Enter
  // in ordinary fields.
  for (const [ref, key] of [
    [undefined, "d"],
    [undefined, "Space"],
    [terminal, "y"],
    [terminal, "Control+m"],
    [cell, "Control+Enter"],
    [cell, "Control+s"],
    [name, "Enter"],
    [name, "Control+j"],
    [next, "Space"],
  ]) {
    // Without a focused field the key goes to the page itself, which is the case being tested.
    if (!ref) await read("document.activeElement.blur()");
    expect(await call("key", { ref, key }), key).toMatch(/^FAILED The user did not allow pressing/);
    expect(asked()).toEqual([expect.stringContaining(`press ${key} ${ref && ref !== next ? "in" : "on"} “`)]);
  }
  // No refused key or command got through to the page.
  expect(await read("log")).toEqual([]);
  expect(await type("Cell", "a = 1\nb = 2")).toMatch(/^Typed/);
  // In a visible field, editing, moving the caret, Escape and Tab need no question, in contrast to
  // the combinations above.
  for (const key of ["a", "Backspace", "Control+a", "Control+Home", "ArrowDown", "Escape", "Tab"])
    expect(await call("key", { ref: cell, key }), key).toMatch(/^Pressed/);
  // With the same page counted as the project's own, “d” and Space pass without a question.
  person.servesPages = true;
  await read("document.activeElement.blur()");
  for (const key of ["d", "Space"]) expect(await call("key", { key }), key).toMatch(/^Pressed/);
  expect(asked()).toEqual([]);
  tabs.closeTab(id);
});

test("Enter needs the person's approval if a button or list entry that it may activate does", async () => {
  const icon = "<svg width=20 height=20></svg>";
  // Each field is a case for what Enter would do. On submission the form is stopped and the label
  // of its first input recorded, so `sent` lists exactly which forms went out.
  const html = `<html lang="en"><script>
    sent = []; onsubmit = (event) => { event.preventDefault(); sent.push(event.target.querySelector("input").ariaLabel) }</script>
    <form><input aria-label="Search teas"><button>${icon}</button></form>
    <form><input type="email" aria-label="E-mail"><button>Sign in</button><button>Forgot password?</button></form>
    <form><input aria-label="Your name"><button>Cancel</button><button>Save profile</button></form>
    <form><input aria-label="Highest price"><button>Show 24 results</button></form>
    <button form="note">Pay now</button><form id="note"><input aria-label="Note"><button>Search</button></form>
    <input type="image" form="tip" alt="Donate"><form id="tip"><input aria-label="Tip"></form>
    <div><input aria-label="Aa"><button>${icon}</button></div>
    <div><div><input aria-label="Amount"><button>Max</button></div><button>Transfer money</button></div>
    <div role="dialog"><input role="combobox" aria-label="Command" aria-activedescendant="first"><button>Close</button>
      <div role="listbox"><div role="option" id="first">Delete repository</div></div></div>
    <h2>Send money</h2><form><input aria-label="Payee"><button>→</button></form>
    <form><input aria-label="What are you looking for?"><button>${icon}</button></form>
    <form><input aria-label="Search messages"><button>Search</button></form>
    <form><textarea aria-label="Message Ada"></textarea><button>More options</button></form>
    <form><input aria-label="Write a comment"><button>Cancel</button></form>
    <div><input aria-label="Say something…"><button>Emoji</button></div><div><input inputmode="numeric" aria-label="Files to delete"><button>Help</button></div>
    <div><input aria-label="Search rent"><button>Pay all</button></div>
    <div><input aria-label="Filter by name"><button>Options</button></div><div><input role="combobox" aria-label="Where to?"><button>Swap</button></div>`;
  // On this computer's own addresses, Enter always needs approval.
  const lookup = vi
    .spyOn(dns, "lookup")
    .mockImplementation(((_host: string, _options: object, found: (...all: unknown[]) => void) =>
      found(null, [{ address: "127.0.0.1", family: 4 }])) as unknown as typeof dns.lookup);
  allowed.add("shop.example");
  const { id, type, read } = await open(html, "shop.example");
  // These fields belong to forms, in page order, because `sent` is compared with this list. The
  // three added below have no form, so Enter submits nothing there.
  const free = ["Search teas", "E-mail", "Your name", "Highest price", "What are you looking for?", "Search messages"];
  for (const field of [...free, "Filter by name", "Where to?", "Search rent"])
    expect(await type(field, "a@b.example", { submit: true }), field).toMatch(/pressed Enter/);
  expect(asked()).toEqual([]);
  // Without a form, buttons beside the field don't say what Enter does.
  for (const field of ["Message Ada", "Write a comment", "Say something…", "Aa", "Amount", "Files to delete"]) {
    // The text is entered in any case; the refusal concerns just the key. As no button tells what
    // Enter does, the question names the field.
    expect(await type(field, "Secret", { submit: true }), field).toMatch(/did not press Enter/);
    expect(asked()).toEqual([`Let Velmo Code press Enter in “${field}” on shop.example?`]);
  }
  // Here Enter would activate something known, so the question names that. “Pay now” stands
  // outside its form but comes first on the page, which makes it the default button instead of
  // “Search”. “Donate” is an image button, and “Delete repository” is the list entry marked as
  // active.
  for (const [field, button] of Object.entries({
    Note: "Pay now",
    Tip: "Donate",
    Command: "Delete repository",
    Payee: "→",
  })) {
    expect(await type(field, "5", { submit: true }), field).toMatch(/did not press Enter/);
    expect(asked(), field).toEqual([`Let Velmo Code click “${button}” on shop.example?`]);
  }
  // Each free form was submitted once and in order, and none of the refused ones.
  expect(await read("sent")).toEqual(free);
  tabs.closeTab(id);
  // The lookup and the allowed host are shared with the tests below, so both are put back.
  lookup.mockRestore();
  allowed.delete("shop.example");
});

test("a field that changes the entered text is reported", async () => {
  const { type, read, click } =
    await open(`<input type="number" step="any" aria-label="Price"><input aria-label="Digits only" oninput="value = value.replace(/\\D/g, '')">
    <input aria-label="Tags" oninput="chips.append('<' + value + '>'); value = ''"><p id="chips"></p><button disabled>Save</button>`);
  // A number field doesn't accept a decimal comma as written. Reporting success could leave a
  // different price in the field.
  expect(await type("Price", "12,50")).toMatch(/^FAILED The field took only part of the text, or changed it/);
  // Clearing removes whatever the failed attempt has left behind.
  expect(await type("Price", "12.50", { clear: true })).toMatch(/^Typed 5 characters\. Page now/);
  // The page strips the minus sign, so “-40” would stand there as “40”.
  expect(await type("Digits only", "-40")).toMatch(/^FAILED The field took only part/);
  // The field turns its text into a chip and empties itself. An empty field after typing is thus
  // no proof of failure.
  expect(await type("Tags", "tea")).toMatch(/^Typed 3 characters\. The field took them and is empty again/);
  // One chip and not three shows that the word arrived in a single input event.
  expect(await read("chips.textContent")).toBe("<tea>");
  expect(await click("Save")).toMatch(/^FAILED That element is disabled/);
});

test("typing gives the person control of the tab, and their text is inserted at their own caret", async () => {
  const { id, read, find, click, type } = await open(`<html lang="en"><input aria-label="Town" id="town">
    <textarea aria-label="Note" id="note"></textarea><div contenteditable id="letter">Dear you</div><button onclick="this.value++" id="go">Next</button>`);
  const { press, clickOn } = handsOn(id);
  // What the tab says about the agent: “working”, or “paused” once the person has taken over.
  const sign = () => tabs.state(id)?.agent;
  const town = await find("Town");
  // Reading and clicking doesn't take control of the tab.
  await clickOn("go");
  expect(await type("Town", "Ba")).toMatch(/^Typed/);

  await clickOn("note");
  expect(sign()).toBe("working");
  // The person's click into a text field is what blocks the agent. The sign changes when the agent
  // next tries to act, and “Ba” stays unchanged.
  expect(await type("Town", "th")).toMatch(/^FAILED The user has taken over this tab: read on here/);
  expect([sign(), await read("town.value")]).toEqual(["paused", "Ba"]);
  // Waiting doesn't disturb the person, so it remains allowed.
  expect(await call("wait_for", { seconds: 0 })).toMatch(/^Waited/);

  // The person continues to write at the moment when the agent starts.
  for (const [field, before, written] of [
    ["note", "note.setSelectionRange(0, 0)", "See you at eight"],
    ["letter", "getSelection().collapse(letter.firstChild, 5)", "Bob and "],
  ]) {
    await clickOn(field!, before);
    press(written![0]!);
    await pause(200);
    // The delays let the person's keys fall into different stages of the agent's typing, from its
    // very start to 150 milliseconds later.
    for (const wait of [0, 20, 60, 150]) {
      tabs.handBack(id);
      // Isn't awaited here, so that the person's keys arrive while it runs.
      const typed = call("type", { ref: town, text: "Wells", clear: true });
      await pause(wait);
      // Further keys arrive while earlier ones are still being sent to the page.
      for (const letter of written!.slice(1)) {
        press(letter);
        await pause(wait / 60);
      }
      // Either outcome is fine, depending on who was first. What matters is checked below: the
      // person's text is whole, and the town is the old or the new value, not a mixture.
      expect(await typed).toMatch(/^Typed 5|^FAILED The user has taken over this tab/);
      await expect.poll(() => read(`${field}.value ?? ${field}.textContent`)).toContain(written);
      expect(await read("town.value")).toMatch(/^(?:Ba|Wells)$/);
      expect(await click("Next")).toMatch(/^FAILED The user has taken over/);
      // Starts at 1 and so deletes all but the first letter. That restores the state before the
      // round, with the caret behind that letter.
      await read(`${field}.focus(); for (let at = 1; at < ${written!.length}; at++) document.execCommand("delete")`);
    }
  }
  // Control returns to the agent when the tab is handed back, not by time passing.
  tabs.handBack(id);
  expect(await click("Next")).toMatch(/^Clicked/);
  expect(asked()).toEqual([]);
});

test("before something is sent, the question shows its content", async () => {
  // The page also has a search text and a long password. Neither may be mistaken for the message
  // that is about to be sent.
  const { find, click, type } = await open(`<html lang="en"><input type="search" value="tea and more tea, please">
    <div><div contenteditable role="textbox" aria-label="Message Bob" aria-placeholder="Message Bob"></div>
      <span><button>Send</button></span></div>
    <form><input name="user" value="Ada"><input type="password" value="my own long secret"><button>Sign up</button></form>`);
  expect(await type("Message Bob", "At “8”? Yes.", { submit: true })).toMatch(/did not allow pressing Enter in “Message Bob”/);
  expect(asked()).toEqual(["Let Velmo Code press Enter in “Message Bob” on 127.0.0.1?"]);
  // Quotation marks inside the message become single ones, so the message can't seem to end early
  // and continue as part of the question.
  const written = /Choose Allow only if you asked for it\.\n\nWritten there: “At '8'\? Yes\.”$/;
  expect(person.detail).toMatch(written);
  await click("button Send");
  // The button lies outside any form, so its message has to be found in the elements around it.
  expect(asked()).toEqual(["Let Velmo Code click “Send” on 127.0.0.1?"]);
  expect(person.detail).toMatch(written);
  await call("key", { ref: await find("Sign up"), key: "Enter" });
  expect(asked()).toHaveLength(1);
  // The detail ends without a quotation: a sign-up form has no message, and the password must not
  // appear.
  expect(person.detail).toMatch(/asked for it\.$/);

  // The letter is in a frame beside “Send”, and the recipient's address stands nearer. The second
  // form has a “Submit” of its own with other content, so the text must come from the form of the
  // button clicked.
  const mail = await open(`<html lang="en"><div><button>Send</button><input aria-label="To" value="bob@example.com"></div>
    <iframe srcdoc="<body contenteditable>At eight"></iframe><form><input aria-label="Name"><textarea>Nice tea</textarea><button>Submit</button><button>Next</button>
    <input type="submit" value="add comment"></form><form><input value="tea"><button>Submit</button></form>`);
  for (const [button, letter] of [
    ["Send", "At eight"],
    ["Submit", "Nice tea"],
    ["add comment", "Nice tea"],
  ] as const) {
    expect(await mail.click(button)).toMatch(/^FAILED The user did not allow/);
    expect(asked()).toEqual([`Let Velmo Code click “${button}” on 127.0.0.1?`]);
    expect(person.detail).toContain(`Written there: “${letter}”`);
  }
  // Enter in “Name” would press the form's first submit button. The question is therefore about
  // “Submit” and shows the text area's content, not the name just typed.
  expect(await mail.type("Name", "Ada", { submit: true })).toMatch(/^FAILED Typed the text, but did not press Enter/);
  expect(asked()).toEqual(["Let Velmo Code click “Submit” on 127.0.0.1?"]);
  expect(person.detail).toContain("Written there: “Nice tea”");
  // “Next” submits the same form, but its name doesn't say that something is sent, so no question
  // is asked.
  expect(await mail.click("Next")).toMatch(/^Clicked/);
  expect(asked()).toEqual([]);
});
