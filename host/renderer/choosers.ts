/**
 * Draws the lists and pickers that a headless Chromium can't open: for `<select>`, date, time and colour fields. It runs in an isolated
 * world in every frame of an overlay page, and draws in a closed shadow root.
 */
import "./pointer.ts";
import { dateOf, monthGrid, PALETTE, timesOfDay, weekOf } from "./choices.ts";

type Choice = { label: string; value: string; disabled?: boolean; group?: string };
/**
 * `key` returns whether the box used the key. After false, the event goes on to the page.
 */
type Open = { close: () => void; key: (event: KeyboardEvent) => boolean };

const STYLE = `
:host { all: initial; }
div { box-sizing: border-box; font: 13px system-ui, sans-serif; color: #1b1b1b; }
.box { position: fixed; margin: 0; padding: 4px; background: #fff; border: 1px solid #b9b9b9; border-radius: 6px; box-shadow: 0 6px 20px #0003; overflow: auto; overscroll-behavior: contain; }
.item { padding: 4px 10px; border-radius: 4px; white-space: nowrap; cursor: default; min-height: 24px; }
.item[aria-selected=true] { background: #dfe8fb; }
.item.at { background: #2f62d9; color: #fff; }
.item[aria-disabled=true] { color: #999; }
.group { padding: 6px 6px 2px; font-weight: 600; }
.grid { display: grid; gap: 2px; text-align: center; }
.days { grid-template-columns: repeat(7, 30px); }
.months { grid-template-columns: repeat(4, 52px); }
.colours { grid-template-columns: repeat(10, 22px); }
.grid .item { padding: 4px 0; }
.colours .item { height: 22px; border: 1px solid #0002; }
.colours .item.at { outline: 2px solid #2f62d9; }
.head { display: flex; align-items: center; justify-content: space-between; padding: 2px 2px 6px; font-weight: 600; }
.head .item { font-weight: 400; }
`;

/**
 * The one open box of this frame, or null. The listeners at the end use it to decide whether a
 * press or key belongs to a box.
 */
let open: Open | null = null;
const close = () => {
  open?.close();
  open = null;
};

function element(className: string, text = ""): HTMLDivElement {
  return Object.assign(document.createElement("div"), { className, textContent: text });
}

/** Opens a box next to a field, above the page's content. It closes after a choice or a click elsewhere. */
function openBeside(field: HTMLElement, minWidth: number): { box: HTMLDivElement; place: () => void } {
  close();
  const host = document.createElement("div");
  // A popover is drawn in the top layer, above any z-index. "manual" leaves closing to this code,
  // and together with the missing id it is how the mousedown listener recognises the box.
  host.popover = "manual";
  // The host has no size and lets its content overflow, so it covers nothing of the page besides
  // the box.
  host.style.cssText = "all:initial;position:fixed;inset:0;width:0;height:0;border:0;padding:0;overflow:visible";
  const root = host.attachShadow({ mode: "closed" });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  root.adoptedStyleSheets = [sheet];
  const box = element("box");
  root.append(box);
  // Elements outside an open modal dialog can't be clicked.
  (field.closest("dialog[open]") ?? document.documentElement).append(host);
  host.showPopover();
  // Measures the box, so it has to be called after the content is in, and again when the content
  // changes. Example: with a window height of 600, a field from 536 to 560 and a box of 300, there
  // are 34 pixels below and 530 above. As 34 is less than 160, the box goes above, at 536 - 300 -
  // 2 = 234.
  const place = () => {
    const { left, top, bottom, width } = field.getBoundingClientRect();
    const [below, above] = [innerHeight - bottom - 6, top - 6];
    box.style.minWidth = `${Math.max(minWidth, width)}px`;
    // Removes the limit of an earlier call, which would otherwise falsify the height measured
    // next.
    box.style.maxHeight = "none";
    const isAbove = below < Math.min(box.offsetHeight, 160) && above > below;
    box.style.maxHeight = `${Math.min(320, isAbove ? above : below)}px`;
    // Keeps the right edge inside the page first, then the left one, so a box that is too wide
    // starts at 2 and overflows on the right.
    box.style.left = `${Math.max(2, Math.min(left, document.documentElement.clientWidth - box.offsetWidth - 2))}px`;
    box.style.top = isAbove ? `${top - box.offsetHeight - 2}px` : `${bottom + 2}px`;
  };
  // By default no key is used. `list` replaces `key` after this, while the grids of dates, months
  // and colours leave it.
  open = { close: () => host.remove(), key: () => false };
  // The field keeps the focus.
  box.addEventListener("mousedown", (event) => event.preventDefault());
  return { box, place };
}

function enter(field: HTMLInputElement | HTMLSelectElement, value: string) {
  close();
  // Choosing the current value only closes the box, without events, as no change took place.
  if (field.value === value) return;
  field.value = value;
  // Setting `value` from a script fires no events, so the page's listeners need these. `composed`
  // lets them leave a shadow root that contains the field.
  for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
}

/** Shows a list of options with the usual keyboard navigation. */
function list(field: HTMLInputElement | HTMLSelectElement, choices: Choice[], take: (index: number) => void, chosen: number) {
  const { box, place } = openBeside(field, 60);
  box.role = "listbox";
  // `at` is the highlighted row, which moves with mouse and keys. `chosen` stays the field's
  // current row. Either may be -1 for none.
  let at = chosen;
  let group = "";
  const items = choices.map(({ label, disabled = false, group: its = "" }, index) => {
    // A heading is added where the group changes, so members of a group have to be adjacent.
    // Groups A, A, none, A give two headings A.
    if (its && its !== group) box.append(element("group", its));
    group = its;
    const item = element("item", label || "\u00a0");
    item.role = "option";
    item.ariaDisabled = String(disabled);
    item.ariaSelected = String(index === chosen);
    item.addEventListener("mousemove", () => go(index));
    item.addEventListener("click", () => !disabled && take(index));
    box.append(item);
    return item;
  });
  const go = (index: number) => {
    items[at]?.classList.remove("at");
    at = index;
    items[at]?.classList.add("at");
  };
  place();
  go(chosen);
  items[chosen]?.scrollIntoView({ block: "nearest" });
  // Skips disabled rows and stops at the ends without wrapping. From row 1 with row 2 disabled,
  // `step(1)` goes to row 3. From -1, it starts at row 0.
  const step = (by: number) => {
    for (let next = at + by; next >= 0 && next < items.length; next += by) {
      if (choices[next]?.disabled) continue;
      go(next);
      items[next]?.scrollIntoView({ block: "nearest" });
      return;
    }
  };
  // `open` was set by `openBeside` above, so it can't be null here.
  open!.key = ({ key }) => {
    if (key === "ArrowDown") step(1);
    else if (key === "ArrowUp") step(-1);
    else if ((key === "Enter" || key === " ") && choices[at]) take(at);
    else if (key.length === 1) {
      // Each typed character is a new search from the top, for the first enabled label that starts
      // with it.
      const found = choices.findIndex(({ label, disabled }) => !disabled && label.toLowerCase().startsWith(key.toLowerCase()));
      if (found < 0) return false;
      go(found);
      items[found]?.scrollIntoView({ block: "nearest" });
    } else return false;
    return true;
  };
}

function chooseOption(field: HTMLSelectElement) {
  const options = [...field.options];
  // Hidden options stay in the list as disabled rows, because the index of a row has to equal the
  // option's index in the field.
  const choices = options.map(({ label, value, disabled, parentElement, hidden }) => {
    const group = parentElement instanceof HTMLOptGroupElement ? parentElement : null;
    return { label, value, disabled: disabled || hidden !== false || group?.disabled === true, group: group?.label ?? "" };
  });
  const take = (index: number) => {
    close();
    if (field.selectedIndex === index) return;
    // Selects by index rather than through `enter`, since several options may have the same value.
    field.selectedIndex = index;
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
  };
  list(field, choices, take, field.selectedIndex);
}

/**
 * Comparing as text works because the values have fixed widths with the largest unit first:
 * "2024-09" is less than "2024-10". An empty bound doesn't limit.
 */
const mayBe = ({ min, max }: HTMLInputElement, value: string) => (!min || value >= min) && (!max || value <= max);

function chooseDate(field: HTMLInputElement) {
  // Keeps the time of a `datetime-local` field, so that choosing another day changes only the
  // date. Without a time, noon is used.
  const [day = "", time = "12:00"] = field.value.split("T");
  const { box, place } = openBeside(field, 0);
  // Turns a day of the grid into the field's own format: 2024-05-03 becomes "2024-W18" in a week
  // field.
  const written = (date: string) =>
    field.type === "datetime-local" ? `${date}T${time}` : field.type === "week" ? weekOf(date) : date;
  // `month` may leave the range 0 to 11 while paging, as `Date` carries it over: month 12 of 2024
  // is January 2025.
  const show = (year: number, month: number) => {
    const head = element("head");
    const back = element("item", "‹");
    const on = element("item", "›");
    back.addEventListener("click", () => show(year, month - 1));
    on.addEventListener("click", () => show(year, month + 1));
    const first = new Date(year, month, 1);
    head.append(back, element("", first.toLocaleDateString(undefined, { month: "long", year: "numeric" })), on);
    const grid = element("grid days");
    for (const date of monthGrid(first)) {
      const item = element("item", date ? String(Number(date.slice(8))) : "");
      const isFree = date !== "" && mayBe(field, written(date));
      item.ariaDisabled = String(!isFree);
      if (date) item.ariaLabel = date;
      // In a week field, all shown days of the chosen week match the second comparison and are
      // highlighted together.
      if (date && (date === day || written(date) === field.value)) item.classList.add("at");
      if (isFree) item.addEventListener("click", () => enter(field, written(date)));
      grid.append(item);
    }
    box.replaceChildren(head, grid);
    place();
  };
  // Noon makes this local time. A date alone would be parsed as UTC and could fall on the previous
  // day. An empty field or a week value doesn't match, so the current month is shown.
  const shown = /^\d{4}-\d\d-\d\d$/.test(day) ? new Date(`${day}T12:00`) : new Date();
  show(shown.getFullYear(), shown.getMonth());
}

function chooseMonth(field: HTMLInputElement) {
  const { box, place } = openBeside(field, 0);
  const show = (year: number) => {
    const head = element("head");
    const back = element("item", "‹");
    const on = element("item", "›");
    back.addEventListener("click", () => show(year - 1));
    on.addEventListener("click", () => show(year + 1));
    head.append(back, element("", String(year)), on);
    const grid = element("grid months");
    for (let month = 0; month < 12; month++) {
      const value = dateOf(new Date(year, month, 1)).slice(0, 7);
      const item = element(`item${value === field.value ? " at" : ""}`);
      item.textContent = new Date(year, month, 1).toLocaleDateString(undefined, { month: "short" });
      item.ariaLabel = value;
      item.ariaDisabled = String(!mayBe(field, value));
      if (mayBe(field, value)) item.addEventListener("click", () => enter(field, value));
      grid.append(item);
    }
    box.replaceChildren(head, grid);
    place();
  };
  // An empty field gives 0, so the current year is shown.
  show(Number(field.value.slice(0, 4)) || new Date().getFullYear());
}

function chooseTime(field: HTMLInputElement) {
  const choices = timesOfDay().map((value) => ({ label: value, value, disabled: !mayBe(field, value) }));
  // Finds the first half hour that isn't before the field's time: "08:10" gives "08:30", row 17.
  // After "23:30" there is none, and -1 highlights nothing.
  const near = choices.findIndex(({ value }) => value >= (field.value || "09:00"));
  list(field, choices, (index) => enter(field, choices[index]!.value), near);
}

function chooseColour(field: HTMLInputElement) {
  const { box, place } = openBeside(field, 0);
  const grid = element("grid colours");
  for (const colour of PALETTE) {
    // A colour field's value is lowercase "#rrggbb", the form that the palette has too, so plain
    // comparison finds it.
    const item = element(`item${colour === field.value ? " at" : ""}`);
    item.style.background = colour;
    item.ariaLabel = colour;
    item.addEventListener("click", () => enter(field, colour));
    grid.append(item);
  }
  box.append(grid);
  place();
}

const CHOOSERS: Readonly<Record<string, (field: HTMLInputElement) => void>> = {
  date: chooseDate,
  week: chooseDate,
  "datetime-local": chooseDate,
  month: chooseMonth,
  time: chooseTime,
  color: chooseColour,
};
/** Width in pixels of the picker icon in date and time fields. A click elsewhere in the field is for typing. */
const PICKER_ICON_WIDTH = 30;

/**
 * The first entry of the path is the innermost element, also inside open shadow roots, where
 * `target` would name only the outer host at the window.
 */
const fieldOf = (event: Event) => {
  const [target] = event.composedPath();
  return target instanceof HTMLElement ? target.closest<HTMLInputElement | HTMLSelectElement>("select, input") : null;
};
/**
 * Only drop-down lists are drawn here. A select with several visible rows or multiple choice needs
 * no box.
 */
const isList = (field: Element | null): field is HTMLSelectElement =>
  field instanceof HTMLSelectElement && !field.multiple && field.size <= 1 && !field.disabled;

addEventListener(
  "mousedown",
  (event) => {
    if (!event.isTrusted || event.button !== 0) return;
    const field = fieldOf(event);
    // Read before `close` resets it. A press on a select while a box is open then only closes that
    // box instead of opening it again.
    const wasOpen = open !== null;
    // Ignore clicks on the box itself. Their target is its host element, which isn't a field.
    if (event.composedPath().some((part) => part instanceof HTMLElement && part.popover === "manual" && !part.id)) return;
    close();
    if (!isList(field)) return;
    // Suppresses Chromium's own list. This also suppresses focusing, so the next line does it.
    event.preventDefault();
    field.focus();
    if (!wasOpen) chooseOption(field);
  },
  true,
);
addEventListener(
  "click",
  (event) => {
    const field = fieldOf(event);
    if (!event.isTrusted || !(field instanceof HTMLInputElement) || field.disabled || field.readOnly) return;
    const choose = CHOOSERS[field.type];
    // In a field 150 pixels wide, clicks from 120 on open the picker. A colour field has nothing
    // to type in, so it opens from anywhere.
    if (!choose || (field.type !== "color" && event.offsetX < field.clientWidth - PICKER_ICON_WIDTH)) return;
    event.preventDefault();
    choose(field);
  },
  true,
);
addEventListener(
  "keydown",
  (event) => {
    if (!event.isTrusted) return;
    const field = fieldOf(event);
    const opens = event.key === " " || event.key === "F4" || (event.altKey && event.key === "ArrowDown");
    // An open box gets the key first. Keys that it doesn't use reach the page, and the box stays
    // open.
    if (open) {
      if (event.key === "Escape" || event.key === "Tab") close();
      else if (!open.key(event)) return;
      // Tab closes the box but isn't suppressed, so the focus still moves to the next field.
      if (event.key === "Tab") return;
    } else if (isList(field) && opens) chooseOption(field);
    else return;
    event.preventDefault();
    // Listening at the window while capturing comes before handlers inside the page, so an Escape
    // that closes the box doesn't also reach a dialog's handler.
    event.stopImmediatePropagation();
  },
  true,
);
// Blur events of elements don't bubble, so this fires only when the window itself loses the focus.
addEventListener("blur", close);
// The box's position was computed for the old size and would no longer match the field.
addEventListener("resize", close);
