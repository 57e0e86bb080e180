// Runs in the checked page: fills in its main form with plausible values and finds its main button. `__velmoPress` then clicks the button
// once and returns what happened. Neither ever rejects. Built-in functions stay replaced, because the window closes after the check.
(async () => {
  const RISKY =
    /pay|buy|checkout|purchase|subscribe|upgrade|delete|remove|clear|reset|start over|erase|cancel|close|dismiss|logout|log out|sign out|sign in|log in|login|accept|decline|cookie/i;
  const GOOD =
    /^(?:add|create|save|submit|send|split|calculate|calc|compute|start|new|post|insert|apply|generate|convert|search|find|go|book|order|track|log|record|plus|\+)/i;
  const UNFILLED = /^(?:hidden|checkbox|radio|file|submit|button|image|reset|range|color)$/;

  const pause = (/** @type {number} */ ms) => new Promise((resolve) => setTimeout(resolve, ms));
  const oneLine = (/** @type {string | null | undefined} */ text) => (text ?? "").replace(/\s+/g, " ").trim();

  /** @type {string[]} */
  const failedCalls = [];
  /** Pending requests. */
  const calls = new Set();
  const request = window.fetch;
  window.fetch = async (...args) => {
    const call = request.apply(window, args);
    calls.add(call);
    const response = await call.finally(() => calls.delete(call));
    const address = String(args[0] instanceof Request ? args[0].url : args[0]).slice(0, 120);
    // Other error statuses are normal responses to test data: not signed in, not valid, not allowed.
    if ((response.status >= 500 || response.status === 404 || response.status === 405) && failedCalls.length < 8) {
      failedCalls.push(`Request to ${address} failed with HTTP ${response.status}`);
    }
    return response;
  };
  // Effects of a click that the person would notice, besides changes of the page itself.
  /** @type {Set<string>} */
  const noticed = new Set();
  const notices = (
    /** @type {any} */ owner,
    /** @type {string} */ name,
    /** @type {string} */ what,
    /** @type {any} */ answer,
  ) => {
    const own = owner?.[name];
    if (typeof own !== "function") return;
    owner[name] = function (/** @type {any[]} */ ...args) {
      noticed.add(what);
      return answer === undefined ? own.apply(this, args) : answer;
    };
  };
  notices(navigator.clipboard, "writeText", "a copy", Promise.resolve());
  notices(navigator.clipboard, "write", "a copy", Promise.resolve());
  notices(navigator, "share", "sharing", Promise.resolve());
  // The page may write into the window that it opened, so return the window of a hidden frame.
  window.open = () => {
    noticed.add("a new window");
    const frame = document.createElement("iframe");
    frame.hidden = true;
    document.documentElement.append(frame);
    const opened = /** @type {any} */ (frame.contentWindow);
    for (const name of ["open", "print", "alert", "confirm", "prompt", "close"]) opened[name] = () => null;
    return opened;
  };
  notices(window, "print", "printing", null);
  notices(window, "alert", "a message", null);
  // Decline: a page that asks for confirmation may be about to delete something.
  notices(window, "confirm", "a question", false);
  notices(window, "prompt", "a question", "Test item");
  notices(Storage.prototype, "setItem", "something saved", undefined);
  notices(globalThis.AudioScheduledSourceNode?.prototype, "start", "a sound", undefined);
  notices(globalThis.speechSynthesis, "speak", "a sound", null);
  // Block forms that the browser itself would send.
  notices(HTMLFormElement.prototype, "submit", "a form", null);
  addEventListener("submit", (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    noticed.add("a form");
  });
  // The request guard doesn't see downloads of links, so the click itself is blocked.
  const click = HTMLElement.prototype.click;
  HTMLElement.prototype.click = function () {
    const link = /** @type {HTMLAnchorElement | null} */ (this.closest("a[download]"));
    const hold = (/** @type {Event} */ event) => {
      event.preventDefault();
      noticed.add("a download");
    };
    if (link && /^http/.test(link.protocol)) link.addEventListener("click", hold, { once: true });
    click.call(this);
  };
  for (const [type = "", what = ""] of [
    ["copy", "a copy"],
    ["scroll", "scrolling"],
    ["play", "a film or sound"],
    ["fullscreenchange", "the full screen"],
    ["hashchange", "another address"],
    ["focusin", "another field"],
  ]) {
    document.addEventListener(type, () => noticed.add(what), true);
  }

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
    // Use the element's own setter: a framework that replaced it on the field wouldn't notice the change.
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
  let changes = 0;
  const observer = new MutationObserver((records) => {
    changes += records.length;
  });
  const roots = [document, ...[...document.querySelectorAll("*")].flatMap((element) => element.shadowRoot ?? [])];
  for (const root of roots) {
    observer.observe(root, { subtree: true, childList: true, characterData: true, attributes: true });
  }
  /** @type {string[]} */
  const filled = [];
  /** A field was filled with text although it may expect something else. */
  let guessed = false;
  const WORDS = /item|task|title|to-?do|note|text|desc|what|topic|message|comment|search|word|name|subject|label/;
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
      const value = valueFor(field, hint);
      guessed ||= value === "Test item" && !WORDS.test(hint);
      set(field, value);
      filled.push(hint.split(/\s+/)[0] || field.type || "field");
    }
  }
  // Some frameworks process typed values only with their next render.
  await pause(250);

  const willSubmit = form !== null && button.type === "submit";
  if (willSubmit && !form.noValidate && !button.formNoValidate && !form.matches(":valid")) {
    // The browser itself would block the form, so a click would say nothing about the app.
    return { found: false, skippedBecause: "the form asks for something the check cannot make up, so it was not submitted" };
  }

  // Some pages respond to each typed character.
  const answersTyping = filled.length > 0 && changes > 0;
  // Wait until the page stops changing by itself: these changes must not be attributed to the button.
  let quiet = 0;
  for (let waited = 0; quiet < 600 && waited < 3000; waited += 150) {
    const before = changes;
    await pause(150);
    quiet = changes === before ? quiet + 150 : 0;
  }

  const label = labelOf(button);
  Object.assign(globalThis, {
    async __velmoPress() {
      noticed.clear();
      calls.clear();
      const [before, address] = [changes, location.href];
      button.click();
      const seen = () => noticed.size > 0 || location.href !== address || changes > before;
      for (let waited = 0; !seen() && waited < 1200; waited += 150) await pause(150);
      // Late errors count, too, also those of a slow request.
      for (let waited = 0; calls.size > 0 && waited < 10_000; waited += 150) await pause(150);
      await pause(300);
      if (location.href !== address) noticed.add("another address");
      return { found: true, label, filled, noticed: [...noticed], mutated: changes > before, failedCalls };
    },
  });
  const isPressable = getComputedStyle(button).pointerEvents !== "none";
  return { found: true, label, isPressable, filled, guessed, restless: quiet < 600, answersTyping };
})();
