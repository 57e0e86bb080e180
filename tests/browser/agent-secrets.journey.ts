/** The agent can't read what the person types into password and other secret fields. */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import { startAgentBrowser } from "../agent-browser.ts";

type Started = Awaited<ReturnType<typeof startAgentBrowser>>;
/**
 * One browser serves all tests of the file, so whatever a test changes on these shared objects,
 * such as `person.agrees`, stays changed for the tests after it until it is set back.
 */
let tabs: Started["tabs"];
let agent: Started["agent"];
let person: Started["person"];
let page: Started["page"];
let call: Started["call"];
let open: Started["open"];
/**
 * Hands out the questions put to the person since its previous call. Tests therefore compare the
 * whole list, and an extra question fails them too.
 */
let asked: Started["asked"];

beforeAll(async () => {
  // The outer parentheses are needed: a statement that starts with a brace would be read as a
  // block, not as an assignment to the variables above.
  ({ tabs, agent, person, page, call, open, asked } = await startAgentBrowser());
});

/** The pixels of an image as red, green and blue. */
async function pixelsOf(data: string) {
  // The decoding runs inside the first tab because it needs the browser's canvas, so at least one
  // tab must be open.
  const view = tabs.inspect(tabs.list()[0]!.id)!.contents;
  // Returns the image's size and a count of its dark pixels. A pixel is dark if red, green and
  // blue add up to less than 200: black text gives 0, a white background 765, so the faint edges
  // of letters don't count. The base64 text can stand between quotes, as its alphabet has none.
  return (await view.executeJavaScript(`(async () => {
    const image = await createImageBitmap(new Blob([Uint8Array.from(atob("${data}"), (char) => char.charCodeAt(0))]));
    const canvas = new OffscreenCanvas(image.width, image.height).getContext("2d");
    canvas.drawImage(image, 0, 0);
    const { data } = canvas.getImageData(0, 0, image.width, image.height);
    const dark = []; for (let at = 0; at < data.length; at += 4) if (data[at] + data[at + 1] + data[at + 2] < 200) dark.push(at / 4);
    return { width: image.width, height: image.height, dark: dark.length };
  })()`)) as { width: number; height: number; dark: number };
}

test("single-character fields in a row count as a secret code, but not if each has its own label", async () => {
  // An empty label makes the `&&` yield an empty string, so that box gets no `aria-label` at all.
  const boxes = (labels: string[]) =>
    `<div>${labels.map((label) => `<input maxlength="1" size="1" value="7" ${label && `aria-label="${label}"`}>`).join("")}</div>`;
  const birth = ["D", "D", "M", "M", "Y", "Y", "Y", "Y"].map(
    (sign) => `<input maxlength="1" size="1" value="2" placeholder="${sign}">`,
  );
  // The rows cover both outcomes. Birth date, initials and the row from “Quantity” have a label or
  // sign for each box and stay readable. “Start” labels just the first box, the “Sign” labels
  // merely count, and the custom elements keep each box in a shadow root of its own, so a row has
  // to be recognised across roots.
  const { type } = await open(`<fieldset><legend>Born on</legend>${birth.join("")}</fieldset>
    ${boxes(["First initial", "Middle initial", "Last initial"])}<script>customElements.define("one-sign", class extends HTMLElement {
      connectedCallback() { this.attachShadow({ mode: "open" }).innerHTML = '<input maxlength="1" size="1" value="5" aria-label="Part">' } })</script>
    ${boxes(["Quantity", "Grade", "Sex (M/F)", "M.I."])}${boxes(["Start", "", "", ""])}${boxes(["Sign one", "Sign two", "Sign three"])}
    <one-sign></one-sign><one-sign></one-sign><one-sign></one-sign>`);
  const outline = await call("read_page");
  // Three initials and the four boxes from “Quantity” make 7. The “Start” and “Sign” rows hold the
  // same value, so a higher count would mean that one of them leaks.
  expect(outline.match(/textbox .*value="7"/g)).toHaveLength(7);
  expect(outline.match(/textbox .*value="2"/g)).toHaveLength(8);
  expect(outline).not.toContain('value="5"');
  // These boxes are already full with one character, so the new one fits only after clearing.
  for (const words of ["Quantity", "Grade", "Sex", "M.I."]) expect(await type(words, "4", { clear: true })).toMatch(/^Typed 1/);
  for (const words of ["Start", "Sign two", "Part"]) expect(await type(words, "4")).toMatch(/^FAILED That is a password/);

  const grid = (rows: number, columns: number, kind = "") =>
    `<table>${`<tr>${`<td><input maxlength="1" size="1" value="7" ${kind}>`.repeat(columns)}</tr>`.repeat(rows)}</table>`;
  // Shape and keyboard type decide together: eight plain boxes in two rows are no code, but with a
  // numeric keyboard they are. Sixteen numeric boxes in a square are a puzzle grid again, while
  // six in a single row are a code even without the hint.
  for (const [html, isCode] of [
    [grid(5, 5), false],
    [grid(2, 4), false],
    [grid(4, 4, "inputmode=numeric"), false],
    [grid(1, 6), true],
    [grid(2, 4, "inputmode=numeric"), true],
  ] as const) {
    await open(html);
    expect((await call("read_page")).includes('value="7"'), html.slice(0, 80)).toBe(!isCode);
  }
});

test("no other element reveals the content of a secret field", async () => {
  const card = `<input autocomplete="cc-number" value="open sesame">`;
  // An element's accessible name can include the value of a field inside it or of one it refers
  // to, so each wrapper here could repeat a secret. The card value also returns with a line break,
  // a hyphen and no space at all. “Flight 7711, room 77” checks the opposite: the short code 77
  // must not blank out ordinary numbers.
  const { click } = await open(`<html lang="en"><div role="button" tabindex="0">Row ${card}</div>
    <div role="menuitem" tabindex="0">Item <input autocomplete="one-time-code" value="77"></div>
    <a href="#x" aria-labelledby="use">Link</a><span id="use">Use <textarea aria-label="Card number">open
sesame   twice</textarea></span><table><tr><td>Cell ${card}</td></tr></table>
    <button>Pay with open-sesame</button><input aria-label="Notes" value="card opensesame"><p>Flight 7711, room 77</p>
    <input type="password" aria-label="Hush" value="hunter2"><p>You wrote hunter2`);
  const told = [await call("read_page"), await call("get_page_text"), await call("find", { query: "row" })];
  // “Pay with” needs approval, and without it the click would yield a refusal instead of a result
  // to inspect. It is withdrawn right after the loop.
  person.agrees = true;
  for (const words of ["Row", "Item", "Use", "Cell", "Hush", "Pay with"]) told.push(await click(words));
  person.agrees = false;
  for (const text of told) expect(text).not.toMatch(/open|sesame|twice|hunter2|Item 77/);
  // The first three entries are reads, the rest are clicks. Without this check, clicks that failed
  // would pass the test above for lack of any content.
  for (const text of told.slice(3)) expect(text).toMatch(/^Clicked/);
  // The question to the person is masked as well, since it quotes the button's name.
  expect(asked()).toEqual([expect.stringContaining("Pay with [value hidden by Velmo]")]);
  expect(told[0]).toContain("Flight 7711, room 77");
});

test.each([
  ["of the page's own site", "127.0.0.1"],
  ["of another site", "localhost"],
])("what the person types into a secret field %s is told nowhere in the tab, also once the field is gone", async (_, host) => {
  const card = page(
    `<input autocomplete="cc-number" aria-label="Number" oninput="parent.postMessage(value, '*')">
    <script>onfocus = () => document.querySelector("input").focus()</script>`,
    host,
  );
  // The parent page spreads the number everywhere it can: grouped by fours in text, behind 190
  // other characters in a button's name, in a tooltip, in console messages, in the address and in
  // a request path. The long prefix matters if names are shortened, because a cut number must
  // still be recognised.
  const { id, read, click, find } =
    await open(`<html lang="en"><iframe src="${card}"></iframe><p id="sum"></p><button>Pay</button>
    <script>onmessage = ({ data }) => {
      sum.textContent = "Card " + data.replace(/..../g, "$& ");
      document.querySelector("button").textContent = "x".repeat(190) + data;
      document.querySelector("button").title = "Check " + data;
      console.log("Form", data, JSON.stringify({ card: data }));
      history.replaceState(0, "", "?q=" + data.replace(/..../g, "$&%20") + "#" + data);
      fetch("/log/" + data);
    }</script>`);
  // Focusing the frame fires its `onfocus`, which moves on to the input. The pause lets this
  // settle, or the first digits would go elsewhere.
  await read("frames[0].focus()");
  await pause(300);
  const { contents } = tabs.inspect(id)!;
  for (const keyCode of "4929123456781234") {
    for (const type of ["keyDown", "char"] as const) contents.sendInputEvent({ type, keyCode });
  }
  // The space at the end comes from the grouping. Waiting for all 16 digits ensures that the calls
  // below run against the finished number.
  await expect.poll(() => read("sum.textContent")).toBe("Card 4929 1234 5678 1234 ");
  const calls = {
    read_page: {},
    find: { query: "check" },
    get_page_text: {},
    tabs_list: {},
    console_messages: {},
    network_requests: {},
  };
  // The second round repeats everything without the frame, so the value has to be remembered after
  // its field has gone.
  for (const isGone of [false, true]) {
    if (isGone) await read("document.querySelector('iframe').remove()");
    for (const [name, args] of Object.entries(calls)) {
      const told = await call(name, args);
      expect(told, name).toMatch(/hidden by Velmo|REDACTED/);
      // Dropping all that isn't a digit turns “4929 1234 56” into “4929123456”, so separators
      // can't hide a leak, and ten digits in a row are enough to fail.
      expect(told.replace(/\D{1,3}/g, ""), name).not.toMatch(/4929123456/);
    }
    // Searching, filtering and waiting must not confirm a guess either: each answers as if the
    // number weren't there, although the page still shows it.
    expect(await find("4929")).toMatch(/Nothing on the page matches/);
    expect(await call("console_messages", { pattern: "4929123456781234" })).toContain("(no console messages)");
    expect(await call("wait_for", { gone: "4929 1234" })).toContain("is gone");
    expect(await click("Check")).not.toContain("4929");
  }
});

test("a card preview beside its field reveals no number, and the rest of the checkout stays readable", async () => {
  const inParts = (...parts: string[]) =>
    `<div style="display: flex">${parts.map((part) => `<span>${part}</span>`).join("")}</div>`;
  const { click } =
    await open(`<html lang="en"><label>Card number <input autocomplete="cc-number" value="4929 1234 5678 1234"></label>
    ${inParts(..."4929123456781234")}${inParts("4929", "1234", "5678", "1234")}<div id="card"></div>
    <script>card.attachShadow({ mode: "closed" }).innerHTML = "<input aria-label=CVC value=717><p>Code 717</p>"</script>
    ${inParts("71", "7", "8")}<label>Name on card <input autocomplete="cc-name" value="Ada Lovelace"></label>
    <label>Expiry year <select name="card_year"><option>2027<option>2028</select></label><label>Card type <input name="credit_card_type" value="Visa"></label>
    <p>Arrives 5 January 2027</p><p>Deliver to Ada Lovelace</p><button>Continue with Visa</button>`);
  const outline = await call("read_page");
  for (const part of ["4929", "1234", "5678", '"4"', '"9"', "717"]) expect(outline).not.toContain(part);
  for (const text of [outline, await call("get_page_text")]) {
    for (const words of ["5 January 2027", "Deliver to Ada Lovelace", "Continue with Visa"]) expect(text).toContain(words);
  }
  // The row 7178 begins with the code 717 but is longer, so its parts stay readable.
  expect(outline).toContain('text "71"');
  expect(await click("Continue with")).toMatch(/^Clicked ref_\d+ \("Continue with Visa"\)/);
});

test("a password stays secret, whatever type its field changes to", async () => {
  const { type, click, read } =
    await open(`<input type="password" aria-label="Magic word"><input aria-label="Hint" onfocus="this.type = 'password'">
    <button onclick="document.querySelector('input').type = 'text'">Show</button>`);
  // This read happens while the field is still a password field. The value is set afterwards and
  // the type changed last, so the field has to be remembered as secret, not judged by its present
  // type.
  await call("read_page");
  await read("document.querySelector('input').value = 'hunter2'");
  expect(await click("Show")).toMatch(/^Clicked/);
  expect(await call("read_page")).toMatch(/textbox "Magic word" \[ref_\d+\]/);
  expect(await type("Magic", "1")).toMatch(/^FAILED That is a password/);
  // “Hint” becomes a password field on focus, which is in the middle of typing. The check must
  // come after focusing, and the empty value below proves that nothing went in.
  expect(await type("Hint", "1")).toMatch(/^FAILED That is a password/);
  expect(await read("document.querySelectorAll('input')[1].value")).toBe("");
});

test("a screenshot of a tab shows no secret that the person typed", async () => {
  // Without border, outline and background, the digits are the one thing that could be dark, so a
  // count of 0 proves that they are hidden.
  const style = "font: 40px monospace; border: 0; outline: 0; display: block";
  const html = (value: string) =>
    `<body style="background: #fff"><input style="${style}" autocomplete="cc-number" value="${value}">`;
  const { read } = await open(html("4111 1111"));
  // The five screenshots overlap. One that ends early must not uncover the field while another is
  // still being taken.
  const pictures = [0, 30, 60, 90, 120].map(async (wait) => {
    await pause(wait);
    return agent.call("screenshot", {});
  });
  for (const { content } of await Promise.all(pictures)) {
    expect(content?.[1]).toMatchObject({ text: expect.stringMatching(/^Screenshot of .* at 1024x768\. What it shows/) });
    expect(await pixelsOf(String((content![0] as { data?: string }).data))).toEqual({ width: 1024, height: 768, dark: 0 });
  }
  expect(await read("document.querySelector('input').getAttribute('style')")).toBe(style);

  // Some pages recreate the field while the screenshot is taken, or reset its style.
  const picture = async () => {
    const { content, text } = await agent.call("screenshot", {});
    return text ?? (await pixelsOf(String((content![0] as { data?: string }).data))).dark;
  };
  // The field has no transition of its own, so an inline one shows that a screenshot is hiding it.
  // The script then swaps in a copy with the plain style, up to `times` times. `left` is a global,
  // so a later call resets the count.
  const rebuild = (times: number) =>
    read(`left = ${times}; (function again() {
      const field = document.querySelector("input");
      if (field.style.transition && left-- > 0) field.replaceWith(Object.assign(field.cloneNode(), { style: "${style}" }));
      setTimeout(again, 1);
    })()`);
  // Two replacements are overcome by hiding the field anew; with a thousand the screenshot is
  // given up with an error rather than taken.
  await rebuild(2);
  expect(await picture()).toBe(0);
  await rebuild(1_000);
  expect(await picture()).toMatch(/^The page keeps rebuilding a field/);
  // The same number stands outside its field with hyphens, split over several tags, in SVG text,
  // in generated content and in another input. None may leave a dark pixel.
  const repeated = await open(`${html("4111 1111")}<p style="font: 40px monospace">4111-1111</p>
    <div style="font: 40px monospace"><i>4</i><i>1</i><i>1</i><b>1 1</b><i>11</i>1</div><svg><text y="40" font-size="40">4111 1111</text></svg>
    <style>h2::before { content: attr(data-card) }</style><h2 data-card="4111 1111" style="font: 40px monospace"></h2>
    <input value="No 41111111" style="font: 40px monospace; border: 0">`);
  expect(await picture()).toBe(0);
  expect(await repeated.read("document.querySelector('p').hasAttribute('data-velmo-style')")).toBe(false);
});
