// Runs in the checked page: fills in its main form with believable values, presses its main button once, and reports what
// happened. It never rejects. What it wraps stays wrapped: the page's window ends with the check.
(async () => {
  const RISKY =
    /pay|buy|checkout|purchase|subscribe|upgrade|delete|remove|clear|reset|erase|cancel|close|dismiss|logout|log out|sign out|sign in|log in|login|accept|decline|cookie/i;
  const GOOD =
    /^(?:add|create|save|submit|send|split|calculate|calc|compute|start|new|post|insert|apply|generate|convert|search|find|go|book|order|track|log|record|plus|\+)/i;
  const BACKEND = /\brpc\b|durable object|capnweb|cap'n web|websocket/i;
  const UNFILLED = /^(?:hidden|checkbox|radio|file|submit|button|image|reset|range|color)$/;

  const pause = (/** @type {number} */ ms) => new Promise((resolve) => setTimeout(resolve, ms));
  const oneLine = (/** @type {string | null | undefined} */ text) => (text ?? "").replace(/\s+/g, " ").trim();

  /** @type {string[]} */
  const problems = [];
  /** @type {string[]} */
  const rpcErrors = [];
  const note = (/** @type {string[]} */ list, /** @type {string} */ text) => {
    if (list.length < 8) list.push(text.slice(0, 500));
  };
  const problem = (/** @type {string} */ text) => {
    note(problems, text);
    if (BACKEND.test(text)) note(rpcErrors, text);
  };
  const worded = (/** @type {any} */ value) => {
    if (typeof value === "string") return value;
    if (typeof value?.message === "string") return value.message;
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  };

  const { error } = console;
  console.error = (...args) => {
    problem(args.map(worded).join(" "));
    error.apply(console, args);
  };
  addEventListener("error", (event) => {
    problem(`Uncaught ${(event.message || event.error?.message || "error").replace(/^Uncaught /, "")}`);
  });
  addEventListener("unhandledrejection", ({ reason }) => problem(`Unhandled promise rejection: ${reason?.message ?? reason}`));
  const request = window.fetch;
  window.fetch = async (...args) => {
    try {
      const response = await request.apply(window, args);
      const address = String(args[0] instanceof Request ? args[0].url : args[0]).slice(0, 120);
      if (!response.ok) note(rpcErrors, `Request to ${address} failed with HTTP ${response.status}`);
      return response;
    } catch (/** @type {any} */ failure) {
      // A page cancels requests of its own when something newer replaces them.
      if (failure?.name !== "AbortError") note(rpcErrors, `Request failed: ${failure?.message ?? failure}`);
      throw failure;
    }
  };

  const visible = (/** @type {Element} */ element) => {
    const { width, height } = element.getBoundingClientRect();
    const { visibility, display } = getComputedStyle(element);
    return width > 0 && height > 0 && visibility !== "hidden" && display !== "none" && !element.matches(":disabled");
  };
  const labelOf = (/** @type {any} */ element) =>
    oneLine(element.innerText || element.value || element.getAttribute("aria-label") || element.title).slice(0, 60);
  const scoreOf = (/** @type {any} */ element) => {
    const label = labelOf(element);
    if (!label || RISKY.test(label)) return -10;
    const isButton = element.matches("button");
    return (
      (GOOD.test(label) ? 3 : 0) + (element.type === "submit" ? 3 : 0) + (element.closest("form") ? 2 : 0) + (isButton ? 1 : 0)
    );
  };

  /** @type {any} */
  let button = null;
  let best = 2;
  for (const element of document.querySelectorAll("button, input[type=submit], input[type=button], [role=button]")) {
    const score = visible(element) ? scoreOf(element) : -10;
    if (score > best) [button, best] = [element, score];
  }
  if (!button) return { found: false, skippedBecause: "no add/submit-style button on the page" };

  /** @type {HTMLFormElement | null} */
  const form = button.form ?? button.closest("form");
  const scope = form ?? button.closest("section, main, [role=form], div") ?? document;
  if (scope.querySelector("input[type=password]")) {
    return { found: false, skippedBecause: "the form asks for a password, so it was not submitted" };
  }

  const set = (/** @type {any} */ field, /** @type {string} */ value) => {
    const kind = field.matches("textarea") ? HTMLTextAreaElement : field.matches("select") ? HTMLSelectElement : HTMLInputElement;
    // The element's own setter: a framework that replaced it on the field would take its own write for no change.
    Object.getOwnPropertyDescriptor(kind.prototype, "value")?.set?.call(field, value);
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
  const valueFor = (/** @type {any} */ field, /** @type {string} */ hint) => {
    const { type } = field;
    if (type === "email" || /e-?mail/.test(hint)) return "alex@example.com";
    if (type === "number" || /amount|price|cost|total|qty|quantity|number|count|sum|\$|rs|inr/.test(hint)) {
      if (Number(field.min) > 25) return field.min;
      return field.max && Number(field.max) < 25 ? field.max : "25";
    }
    if (type === "date" || /date/.test(hint)) return new Date().toISOString().slice(0, 10);
    if (type === "time") return "12:00";
    if (type === "url") return "https://example.com/";
    if (type === "tel" || /phone/.test(hint)) return "5551234567";
    return /name|who|person|payer|paid/.test(hint) ? "Alex" : "Test item";
  };
  /** @type {string[]} */
  const filled = [];
  for (const field of scope.querySelectorAll("input, textarea, select")) {
    if (!visible(field) || field.readOnly || UNFILLED.test(field.type) || field.value) continue;
    const hint = [field.name, field.id, field.placeholder, field.getAttribute("aria-label")]
      .filter(Boolean)
      .join(" ")
      .toLowerCase()
      .trim();
    if (field.matches("select")) {
      const option = [...field.options].find((item) => item.value && !item.disabled);
      if (!option) continue;
      set(field, option.value);
      filled.push(hint || "select");
    } else {
      set(field, valueFor(field, hint));
      filled.push(hint.split(/\s+/)[0] || field.type || "field");
    }
  }
  // Some frameworks take typed values over with their next render.
  await pause(250);

  const willSubmit = form !== null && button.type === "submit";
  if (willSubmit && !form.noValidate && !button.formNoValidate && !form.matches(":valid")) {
    // The browser itself would hold the form back, so a press would say nothing about the app.
    return { found: false, skippedBecause: "the form asks for something the check cannot make up, so it was not submitted" };
  }

  const signature = () => {
    const text = oneLine(document.body.innerText);
    let textHash = 0;
    for (let at = 0; at < text.length; at++) textHash = (Math.imul(textHash, 31) + text.charCodeAt(at)) | 0;
    return {
      elements: document.body.querySelectorAll("*").length,
      listItems: document.body.querySelectorAll("li, tr, [role=listitem], [role=row]").length,
      textLength: text.length,
      textHash,
    };
  };
  const same = (/** @type {any} */ one, /** @type {any} */ other) => Object.keys(one).every((key) => one[key] === other[key]);

  // What the page changes by itself must not be credited to the button.
  let last = signature();
  let quiet = 0;
  for (let waited = 0; quiet < 750 && waited < 6000; waited += 150) {
    await pause(150);
    const now = signature();
    quiet = same(last, now) ? quiet + 150 : 0;
    last = now;
  }
  const before = signature();
  const label = labelOf(button);
  let submitted = false;
  form?.addEventListener(
    "submit",
    () => {
      submitted = true;
    },
    { capture: true, once: true },
  );
  button.click();

  let after = signature();
  for (let waited = 0; same(before, after) && waited < 2000; waited += 150) {
    await pause(150);
    after = signature();
  }
  await pause(150);
  return {
    found: true,
    label,
    filled,
    before,
    after,
    changed: !same(before, after),
    problems,
    rpcErrors,
    submitBlocked: willSubmit && !submitted,
    unstable: quiet < 750,
  };
})();
