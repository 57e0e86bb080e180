// brimlo-ui-trial
// Smoke test of an app: fills in the fields around its main button, clicks the button and watches for changes.
const MAX = 8;
const errors = [];
const note = (value) => {
  if (errors.length < MAX) errors.push(String(value).slice(0, 500));
};
addEventListener("error", ({ error, message }) => note(`Uncaught ${error?.message || message}`));
addEventListener("unhandledrejection", ({ reason }) => note(reason?.message ?? reason));
const textOf = (value) => {
  if (typeof value !== "object") return String(value);
  try {
    return value?.message ?? JSON.stringify(value);
  } catch {
    return String(value);
  }
};
const logError = console.error;
// Apps often catch an error and only log it.
console.error = (...values) => {
  note(values.map(textOf).join(" "));
  logError.apply(console, values);
};

// The page is hidden, so the real focus must stay where the person types. The app gets simulated focus events.
for (const type of [HTMLElement, SVGElement]) {
  type.prototype.focus = function () {
    for (const name of ["focus", "focusin"])
      this.dispatchEvent(new FocusEvent(name, { bubbles: name === "focusin", composed: true }));
  };
}

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
const isVisible = (element) => {
  const { width, height } = element.getBoundingClientRect();
  const { visibility, display } = getComputedStyle(element);
  return width > 0 && height > 0 && visibility !== "hidden" && display !== "none" && !element.disabled;
};
const labelOf = (element) =>
  (element.textContent || element.value || element.getAttribute("aria-label") || element.title || "")
    .trim()
    .replace(/\s+/g, " ")
    .slice(0, 60);

const RISKY =
  /pay|buy|checkout|purchase|subscribe|upgrade|delete|remove|clear|reset|erase|cancel|close|dismiss|log ?out|sign ?(out|in)|log ?in|accept|decline|cookie/i;
const LIKELY =
  /^(add|create|save|submit|send|split|calc|compute|start|new|post|insert|apply|generate|convert|search|find|go|book|order|track|log|record|plus|\+)/i;
const score = (element) => {
  const label = labelOf(element);
  if (!label || RISKY.test(label)) return -10;
  const form = element.closest("form");
  return (
    (LIKELY.test(label) ? 3 : 0) + (element.type === "submit" ? 3 : 0) + (form ? 2 : 0) + (element.localName === "button" ? 1 : 0)
  );
};

/** Hash of text, attributes, field values and canvas sizes, because a result may appear in any of them. */
const signature = () => {
  const parts = [document.body.textContent.replace(/\s+/g, " ")];
  for (const element of document.body.querySelectorAll("*")) {
    parts.push(element.localName, element.value ?? "", element.checked ?? "");
    for (const { name, value } of element.attributes) parts.push(name, value);
    if (element.localName === "canvas") {
      try {
        parts.push(element.toDataURL().length);
      } catch {
        // A tainted canvas can't be read.
      }
    }
  }
  let hash = 0;
  for (const character of parts.join("\u0001")) hash = (hash * 31 + character.charCodeAt(0)) | 0;
  return hash;
};

const SKIPPED = new Set(["hidden", "file", "submit", "button", "image", "reset", "range", "color"]);
const nameOf = (field) =>
  (field.labels?.[0]?.textContent || field.getAttribute("aria-label") || field.placeholder || field.name || field.type)
    .trim()
    .slice(0, 60);
const numberFor = ({ min, max }) => {
  if (min && Number(min) > 25) return min;
  return max && Number(max) < 25 ? max : "25";
};
const valueFor = (field, hint) => {
  const { type } = field;
  if (type === "email" || /e-?mail/.test(hint)) return "alex@example.com";
  if (type === "number" || /amount|price|cost|total|qty|quantity|number|count|sum|\$|€/.test(hint)) return numberFor(field);
  if (type === "date" || /date/.test(hint)) return new Date().toISOString().slice(0, 10);
  if (type === "datetime-local") return `${new Date().toISOString().slice(0, 10)}T12:00`;
  if (type === "time") return "12:00";
  if (type === "url") return "https://example.com";
  if (type === "tel" || /phone/.test(hint)) return "5551234567";
  return /name|who|person|payer|paid/.test(hint) ? "Alex" : "Test item";
};
const tell = (element) => {
  for (const name of ["input", "change"]) element.dispatchEvent(new Event(name, { bubbles: true }));
};
function fill(scope) {
  const filled = [];
  for (const field of scope.querySelectorAll("input,textarea,select")) {
    if (!isVisible(field) || field.readOnly || SKIPPED.has(field.type)) continue;
    const hint = `${field.name} ${field.id} ${field.placeholder ?? ""} ${field.getAttribute("aria-label") ?? ""}`
      .trim()
      .toLowerCase();
    if (field.type === "checkbox" || field.type === "radio") {
      if (field.required && !field.checked) field.click();
      continue;
    }
    if (field.value) continue;
    let value = valueFor(field, hint);
    if (field.localName === "select") value = [...field.options].find((option) => option.value && !option.disabled)?.value;
    if (!value) continue;
    // Uses the prototype's setter: UI libraries override `value` on the element to detect changes.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value").set.call(field, value);
    tell(field);
    filled.push(hint.split(" ")[0] || field.type || "field");
  }
  return filled;
}

async function settle(limit) {
  let last = signature();
  let quiet = 0;
  for (let waited = 0; waited < limit && quiet < 750; waited += 150) {
    await pause(150);
    const now = signature();
    quiet = now === last ? quiet + 150 : 0;
    last = now;
  }
  return quiet >= 750;
}

async function tryOut(id) {
  const skip = (skippedBecause) => ({ found: false, errors, skippedBecause });
  const settled = await settle(6_000);
  const buttons = [...document.querySelectorAll("button,input[type=submit],input[type=button],[role=button]:not([href])")];
  const [best] = buttons.filter((element) => isVisible(element) && score(element) >= 3).sort((a, b) => score(b) - score(a));
  if (!best) return skip("no add/submit-style button on the page");
  const form = best.closest("form");
  const scope = form ?? best.closest("section,main,[role=form],div") ?? document.body;
  if (scope.querySelector("input[type=password]")) return skip("the form asks for a password, so it was not submitted");
  const filled = fill(scope);
  // Sent before the click, because the click may make the page hang.
  const label = labelOf(best);
  pressed = { label, filled };
  window.parent.postMessage({ type: "velmo-verify-alive", id, pressed }, "*");
  await pause(250);
  const missing = form?.matches(":invalid") ? form.querySelector(":invalid:not(fieldset)") : null;
  const before = signature();
  best.click();
  let changed = false;
  // The app may call its server before it shows a result.
  for (let waited = 0; waited < 6_000 && !changed; waited += 150) {
    await pause(150);
    changed = signature() !== before;
  }
  await pause(300);
  return {
    found: true,
    label,
    filled,
    changed,
    settled,
    errors,
    missing: missing && nameOf(missing),
  };
}

/** The button that is about to be clicked, or was. */
let pressed = null;
const answered = new Set();
addEventListener("message", async ({ source, data }) => {
  if (source !== window.parent || data?.type !== "velmo-verify") return;
  window.parent.postMessage({ type: "velmo-verify-alive", id: data.id, pressed }, "*");
  if (answered.has(data.id)) return;
  answered.add(data.id);
  const result = await tryOut(data.id).catch((error) => ({
    found: false,
    errors: [String(error)],
    skippedBecause: "the check itself failed",
  }));
  window.parent.postMessage({ type: "velmo-verify-result", id: data.id, result }, "*");
});
