import "../shared/look.css";
import { changedLetters, changes, merge, movedAlong, unmake } from "../shared/merge.js";
import { pictureFrom } from "../shared/pictures.js";
import "./style.css";

const LOOK_MS = 500;
const AGAIN_MS = 3_000;
const STEP_MS = 1_000;
/** Time in ms after which the page says that changes aren't saved yet. */
const LATE_MS = 4_000;
const MOST_STEPS = 200;
const EMPTY = "<p><br></p>";
const KEPT_ELEMENTS =
  "a,b,blockquote,br,code,div,em,figcaption,figure,font,h1,h2,h3,h4,h5,h6,hr,i,img,li,mark,ol,p,pre,s,section,span,strike,strong,sub,sup,table,tbody,td,tfoot,th,thead,tr,u,ul".split(
    ",",
  );
const IN_A_LINE = "a, b, br, code, em, font, i, mark, s, span, strike, strong, sub, sup, u";
const KEPT_ATTRIBUTES =
  "align,alt,class,color,colspan,dir,face,height,hidden,href,rowspan,size,src,start,style,type,value,width".split(",");

const make = (name, fields = {}, ...children) => {
  const element = Object.assign(document.createElement(name), fields);
  element.append(...children);
  return element;
};
const paper = make("article", {
  className: "paper",
  contentEditable: "true",
  spellcheck: true,
  ariaLabel: "Document",
  role: "textbox",
  ariaMultiLine: "true",
  ariaBusy: "true",
});
const status = make("span", { role: "status", className: "status" });

/** The server's last known revision, with its blocks as this browser serialized them. */
let known = { revision: -1, blocks: [] };
/** Whether there are changes that haven't been sent. */
let changed = false;
/** The blocks of calls without a response yet, by call number. The server may have stored any of them. */
const sent = new Map();
let draft = 0;
let saved = "";
/** A message about the person's last action. Cleared when they continue to type. */
let noted = "";
/** Identifies this page, so that the server recognizes repeated calls. */
const page = crypto.getRandomValues(new Uint32Array(2)).join("-");
let calls = 0;

/** Sets the direction of lists, quotes and tables by their text, unless an element around them sets it. */
function turnToWords(root) {
  for (const block of root.querySelectorAll(":is(ul, ol, blockquote, table):not([dir])"))
    if (!block.closest("[dir=rtl], [dir=ltr], [style*='direction:']")) block.dir = "auto";
}
/** A space between an amount and its currency symbol. */
const AMOUNT_SPACE = /(?<=\d) (?=\p{Sc})|(?<=\p{Sc}) (?=\d)/gu;
/** Prevents line breaks between amounts and currency symbols. */
function joinAmounts(root) {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const node = texts.currentNode;
    if (node.parentElement.closest("pre, code")) continue;
    for (const { index } of node.data.matchAll(AMOUNT_SPACE)) {
      // `replaceData` would move a caret behind the space to the front.
      node.insertData(index, "\u00a0");
      node.deleteData(index + 1, 1);
    }
  }
}
/** Parses HTML and removes scripts and everything else that isn't allowed (XSS). */
function clean(html) {
  const body = new DOMParser().parseFromString(html, "text/html").body;
  for (const box of body.querySelectorAll("input[type=checkbox]")) {
    box.replaceWith(box.hasAttribute("checked") ? "☑ " : "☐ ");
  }
  for (const element of body.querySelectorAll("*")) {
    if (!KEPT_ELEMENTS.includes(element.localName)) {
      if (/^(script|style|template|iframe|object|svg|math)$/.test(element.localName)) element.remove();
      else element.replaceWith(...element.childNodes);
      continue;
    }
    for (const { name, value } of [...element.attributes]) {
      const isSafe =
        name === "src" ? /^data:image\//i.test(value) : name !== "href" || /^(https?:|mailto:|tel:)/i.test(value.trim());
      if (!KEPT_ATTRIBUTES.includes(name) || !isSafe) element.removeAttribute(name);
    }
    if (element.localName === "a") element.target = "_blank";
    if (element.localName === "img" && !element.src) element.remove();
  }
  turnToWords(body);
  joinAmounts(body);
  return body;
}
const elementsOf = (blocks) =>
  blocks.flatMap((html) => [...clean(html).childNodes].map((node) => (node instanceof Element ? node : make("p", {}, node))));
let lastBlocks = [];
function blocksOf() {
  // Reuse equal strings to save memory, because blocks with images are large.
  const known = new Map(lastBlocks.map((html) => [html, html]));
  lastBlocks = [...paper.children].map(({ outerHTML }) => known.get(outerHTML) ?? outerHTML);
  return String(lastBlocks) === EMPTY ? [] : lastBlocks;
}
const titleOf = () => (paper.querySelector(".doc-title, h1, h2")?.textContent ?? "").trim().slice(0, 200);

/** Shows these blocks. Leaves unchanged elements in place, so that the caret stays. */
function show(blocks) {
  endStep();
  const places = caretPlaces();
  const before = textOf();
  fill(paper, elementsOf(blocks.length ? blocks : [EMPTY]));
  if (!places) return;
  // The text at the caret may have moved to another element.
  const next = movedAlong(places, changedLetters(before, textOf()));
  if (String(next) !== String(caretPlaces())) getSelection().setBaseAndExtent(...next.flatMap(placeAfter));
}
/** The positions of both ends of the selection, as numbers of characters. Null if it is outside of the document. */
function caretPlaces() {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection();
  if (!paper.contains(anchorNode) || !paper.contains(focusNode)) return null;
  return [lettersBefore(anchorNode, anchorOffset), lettersBefore(focusNode, focusOffset)];
}
/**
 * The text of the document. Each block begins with a line break, so that an empty one has a position too. Converts no-break spaces, because
 * browsers insert them at the end of a line while typing.
 */
const textOf = () => [...paper.children].map((block) => `\n${block.textContent}`.replaceAll("\u00a0", " ")).join("");
function lettersBefore(node, offset) {
  const range = new Range();
  range.setStart(paper, 0);
  range.setEnd(node, offset);
  return range.toString().length + [...paper.children].filter((block) => range.intersectsNode(block)).length;
}
function placeAfter(letters) {
  let left = letters;
  for (const block of paper.children) {
    left--;
    if (left > block.textContent.length) {
      left -= block.textContent.length;
      continue;
    }
    const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      if (left <= texts.currentNode.length) return [texts.currentNode, left];
      left -= texts.currentNode.length;
    }
    return [block, 0];
  }
  return [paper, paper.childNodes.length];
}
function fill(parent, put) {
  const old = [...parent.childNodes];
  const texts = [old, put].map((nodes) => nodes.map((node) => node.outerHTML ?? node.data));
  let shift = 0;
  for (const { from, to, put: added } of changes(...texts)) {
    const gone = old.slice(from, to);
    const next = put.slice(from + shift, from + shift + added.length);
    // Don't reuse a text node that is split into parts, for example when a word becomes bold.
    const isParted = next.length !== gone.length;
    shift += next.length - gone.length;
    for (const node of next) {
      const there = gone.shift();
      if (!there) parent.insertBefore(node, old[to] ?? null);
      else if (isParted && there instanceof Text) there.replaceWith(node);
      else become(there, node);
    }
    for (const node of gone) node.remove();
  }
}
function become(node, next) {
  if (node.nodeName !== next.nodeName) return node.replaceWith(next);
  if (node instanceof CharacterData) return rewrite(node, next.data);
  for (const { name } of [...node.attributes]) if (!next.hasAttribute(name)) node.removeAttribute(name);
  for (const { name, value } of next.attributes) if (node.getAttribute(name) !== value) node.setAttribute(name, value);
  node.normalize();
  fill(node, [...next.childNodes]);
}
/** Replaces only the changed characters, so that the caret stays in place. */
function rewrite(node, text) {
  for (const { from, to, put } of changedLetters(node.data, text).reverse()) node.replaceData(from, to - from, put);
}

/**
 * The person's undo steps, with the blocks before and after each. Replaces the browser's undo, which would also remove text that other
 * people have written since.
 */
let done = [];
let undone = [];
let stepKind = "";
let stepTime = 0;
/** The position of the caret after the last step. */
let stepPlace = [];
function aroundCaret(selector) {
  const { anchorNode } = getSelection();
  return (anchorNode.closest ? anchorNode : anchorNode.parentNode).closest(selector);
}
const caretNow = () => [getSelection().focusNode, getSelection().focusOffset];
function beginStep(goesOn = false) {
  endStep();
  done = [...done.slice(1 - MOST_STEPS), { before: blocksOf(), after: null, goesOn }];
  undone = [];
}
function endStep() {
  const step = done.at(-1);
  if (!step || step.after) return;
  step.after = blocksOf();
  // The key press may have changed nothing.
  if (String(step.before) === String(step.after)) done.pop();
}
/** Undoes the last step, except where other people have changed the text since. */
function takeBack(steps, opposite) {
  endStep();
  stepKind = "";
  if (!paper.isContentEditable || !steps.length) return;
  const [before, text] = [blocksOf(), textOf()];
  let back = before;
  let step;
  do {
    step = steps.pop();
    back = unmake(step.before, step.after, back);
    // A step that was interrupted by other people's changes consists of several entries.
  } while (step.goesOn && steps.length);
  show(back);
  const after = blocksOf();
  if (String(before) === String(after)) return;
  opposite.push({ before, after });
  const last = changedLetters(text, textOf()).at(-1);
  if (last) getSelection().setPosition(...placeAfter(last.to + textOf().length - text.length));
  blockAtCaret()?.scrollIntoView({ block: "nearest" });
  paper.dispatchEvent(new Event("input", { bubbles: true }));
}
const undo = () => takeBack(done, undone);
const redo = () => takeBack(undone, done);
paper.addEventListener("beforeinput", (event) => {
  const { inputType, timeStamp } = event;
  if (inputType.startsWith("history")) {
    event.preventDefault();
    return inputType === "historyUndo" ? undo() : redo();
  }
  const goesOn =
    inputType === stepKind && timeStamp - stepTime < STEP_MS && caretNow().every((part, at) => part === stepPlace[at]);
  if (done.at(-1)?.after !== null || !goesOn) beginStep(goesOn);
  stepKind = inputType;
  stepTime = timeStamp;
});
// Handle the shortcuts here: browsers fire undo events only if their own history isn't empty.
paper.addEventListener("keydown", (event) => {
  const key = event.key.toLowerCase();
  if (!(event.ctrlKey || event.metaKey) || event.altKey || !(key === "z" || key === "y")) return;
  event.preventDefault();
  if (key === "z" && !event.shiftKey) undo();
  else redo();
});

/** Tab moves to the next cell of a table, and adds a row after the last one. */
paper.addEventListener("keydown", (event) => {
  const cell = event.key === "Tab" && paper.isContentEditable && aroundCaret("td, th");
  if (!cell) return;
  const table = cell.closest("table");
  const cells = [...table.querySelectorAll("td, th")];
  const next = cells[cells.indexOf(cell) + (event.shiftKey ? -1 : 1)] ?? (event.shiftKey ? null : addRow(table).cells[0]);
  if (!next) return;
  event.preventDefault();
  getSelection().selectAllChildren(next);
  if (next.textContent) getSelection().collapseToEnd();
  else getSelection().collapseToStart();
  next.scrollIntoView({ block: "nearest" });
});
function addRow(table) {
  beginStep();
  const last = [...table.rows].at(-1);
  const isHead = [...last.cells].every(({ localName }) => localName === "th");
  const row = isHead ? make("tr", {}, ...[...last.cells].map(() => make("td"))) : last.cloneNode(true);
  for (const cell of row.cells) {
    cell.innerHTML = "<br>";
    cell.removeAttribute("rowspan");
  }
  ([...table.tBodies].at(-1) ?? table.createTBody()).append(row);
  paper.dispatchEvent(new Event("input"));
  return row;
}

/** Replaces blocks that the other side has too by their index there, because blocks with images are large. */
function withPlaces(blocks, there) {
  const places = new Map(there.map((html, place) => [html, place]));
  return blocks.map((html) => places.get(html) ?? html);
}

/** Shows the server's blocks, merged with changes made here since `base`. */
function take({ revision, blocks }, base) {
  const theirs = elementsOf(blocks).map((element) => element.outerHTML);
  show(changed ? merge(base, blocksOf(), theirs) : theirs);
  const read = changed ? theirs : blocksOf();
  known = { revision, blocks: read, read: withPlaces(read, blocks) };
}
async function look() {
  const call = ++calls;
  const news = await brimlo.look(known.revision, draft);
  paper.ariaBusy = "false";
  // Unsent changes are sent first.
  if (!news || call !== calls || (news.draft && changed)) return;
  saved = "";
  draft = news.draft ? news.number : 0;
  // Don't show an agent's draft while the person is editing the document. The final text is merged later.
  if (draft && document.activeElement === paper) return;
  paper.contentEditable = String(!draft);
  if (!draft) {
    take(news, known.blocks);
    // The person has clicked into the document while it wasn't editable.
    if (document.hasFocus() && document.activeElement === document.body && caretPlaces()) paper.focus({ preventScroll: true });
    return;
  }
  show(news.draft);
  paper.lastElementChild.scrollIntoView({ block: "nearest" });
}
async function save() {
  const number = ++calls;
  const blocks = blocksOf();
  changed = false;
  sent.set(number, blocks);
  // When offline, a call waits and doesn't fail.
  const late = setInterval(() => say("Not saved yet. Saving…"), LATE_MS);
  try {
    const { revision, read } = known;
    const written = withPlaces(blocks, known.blocks);
    const news = await brimlo.save({ revision, read, title: titleOf(), blocks: written, page, number });
    // A later call is pending, whose response includes this one.
    if (number !== calls) return;
    if (news.isKept && !news.blocks) known = { revision: news.revision, blocks };
    else if (news.isKept) take(news, blocks);
    else {
      // The server was restarted and no longer knows the base revision. It may have stored some of the unconfirmed calls.
      changed = true;
      take(news, sent.get(news.arrived) ?? known.blocks);
    }
    sent.clear();
    saved = changed ? "" : "Saved";
  } catch (error) {
    changed = true;
    throw new Error(`Not saved yet: ${error.message}`);
  } finally {
    clearInterval(late);
  }
}

function say(text) {
  if (status.textContent !== text) status.textContent = text;
}
function note(text) {
  noted = text;
  say(text);
}
async function follow() {
  let pause = LOOK_MS;
  try {
    if (changed) await save();
    // Wait for the responses of pending calls. Otherwise the page would merge its own text as another person's change, and duplicate it.
    else if (!sent.size && document.visibilityState === "visible") await look();
    say(draft ? "Velmo is writing…" : noted || saved);
  } catch (error) {
    say(error.message);
    pause = AGAIN_MS;
  }
  setTimeout(follow, pause);
}
/** Sends unsaved changes at once, also while other calls are pending. */
function leave() {
  // If the page stays open after all, it tries again.
  if (changed) save().catch(() => {});
}
for (const event of ["blur", "beforeunload", "pagehide"]) addEventListener(event, leave);
addEventListener("visibilitychange", () => document.visibilityState === "hidden" && leave());

/** Moves text outside of blocks into a paragraph. Browsers leave lines without an element when a list ends. */
function gather() {
  const loose = [...paper.childNodes].filter((node) => !(node instanceof Element) || node.matches(IN_A_LINE));
  if (!loose.length) return;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection();
  const inNode = (node, offset) => (node === paper ? [paper.childNodes[offset] ?? paper.lastChild, 0] : [node, offset]);
  const places = [...inNode(anchorNode, anchorOffset), ...inNode(focusNode, focusOffset)];
  let line = null;
  for (const node of loose) {
    if (!line || line.nextSibling !== node) {
      line = make("p");
      node.before(line);
    }
    const isEnd = node.nodeName === "BR";
    if (isEnd && line.firstChild) node.remove();
    else line.append(node);
    if (isEnd) line = null;
  }
  getSelection().setBaseAndExtent(...places);
}
/** After a line was split in two, only the first part keeps its list number and page break. */
function settleSplit() {
  const line = aroundCaret("li, .paper > *");
  const before = line?.previousElementSibling;
  if (before?.hasAttribute("value")) line.removeAttribute("value");
  if (before?.style.breakBefore) line.style.breakBefore = "";
  if (line?.getAttribute("style") === "") line.removeAttribute("style");
}
paper.addEventListener("input", ({ inputType }) => {
  if (!paper.firstChild) show([]);
  else gather();
  turnToWords(paper);
  joinAmounts(blockAtCaret() ?? paper);
  if (inputType === "insertParagraph") settleSplit();
  stepPlace = caretNow();
  changed = true;
  saved = "";
  note("");
});
paper.addEventListener("paste", (event) => {
  const picture = [...event.clipboardData.files].find(({ type }) => type.startsWith("image/"));
  const html = event.clipboardData.getData("text/html");
  if (!picture && !html) return;
  event.preventDefault();
  const pasted = clean(html);
  // Many programs also copy an image of cells and texts. Prefer the text.
  if (picture && !pasted.textContent.trim()) return void insertPicture(picture);
  run("insertHTML", pasted.innerHTML);
  const wanted = new DOMParser().parseFromString(html, "text/html").images.length;
  if (pasted.querySelectorAll("img").length < wanted) note("Pictures were left out. Copy each by itself, or add its file.");
});

function run(command, value) {
  if (!paper.isContentEditable) return;
  paper.focus();
  beginStep();
  if (command.endsWith("List")) toggleList(command);
  else document.execCommand(command, false, value);
  mark();
}
/**
 * Turns lines into a list or back. Works around two behaviours of `execCommand`: it nests the list in the paragraph, and it preserves a
 * selection but not a caret.
 */
function toggleList(command) {
  const selection = getSelection();
  const isCaret = selection.isCollapsed;
  const line = aroundCaret("li, .paper > *");
  if (isCaret && line) selection.extend(line, 0);
  document.execCommand(command);
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
  for (const block of paper.querySelectorAll(":is(p, h1, h2, h3, pre):has(> ul, > ol)")) block.replaceWith(...block.childNodes);
  selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
  if (isCaret) selection.collapseToEnd();
}
async function insertPicture(file) {
  try {
    const { src } = await pictureFrom(file);
    const html = make("img", { src, alt: file.name.replace(/\.\w+$/, "") }).outerHTML;
    paper.focus();
    // Start a new paragraph, because several images in one block could exceed the size limit.
    run("insertHTML", aroundCaret(".paper > p") ? `<p>${html}</p><p><br></p>` : html);
  } catch (error) {
    note(error.message);
  }
}

const STYLES = [
  ["p", "Text"],
  ["title", "Title"],
  ["h1", "Heading 1"],
  ["h2", "Heading 2"],
  ["h3", "Heading 3"],
  ["blockquote", "Quote"],
  ["pre", "Code"],
];
const style = make(
  "select",
  { ariaLabel: "Paragraph style", onchange: () => setStyle(style.value) },
  ...STYLES.map(([value, text]) => make("option", { value, text })),
);
const blockAtCaret = () => {
  let node = getSelection().anchorNode;
  while (node && node.parentNode !== paper) node = node.parentNode;
  return node instanceof Element ? node : null;
};
function setStyle(value) {
  run("formatBlock", value === "title" ? "h1" : value);
  const block = blockAtCaret();
  block?.classList.toggle("doc-title", value === "title");
  if (block && !block.className) block.removeAttribute("class");
  paper.dispatchEvent(new Event("input"));
  mark();
}

const icon = (path) =>
  `<svg viewBox="0 0 24 24" width="18" height="18" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${path}</svg>`;
const TOOLS = [
  ["bold", "Bold", "<path d='M7 5h6a3.5 3.5 0 0 1 0 7H7zM7 12h7a3.5 3.5 0 0 1 0 7H7z'/>"],
  ["italic", "Italic", "<path d='M10 5h7M7 19h7M14 5l-4 14'/>"],
  ["underline", "Underline", "<path d='M7 5v6a5 5 0 0 0 10 0V5M6 20h12'/>"],
  ["insertUnorderedList", "List", "<path d='M9 6h11M9 12h11M9 18h11M4.5 6h.01M4.5 12h.01M4.5 18h.01'/>"],
  ["insertOrderedList", "Numbered list", "<path d='M10 6h10M10 12h10M10 18h10M4 4.5 5.5 4v4M4 14h2.5L4 17.5h2.5'/>"],
  ["justifyLeft", "Align left", "<path d='M4 6h16M4 12h10M4 18h13'/>"],
  ["justifyCenter", "Centre", "<path d='M4 6h16M7 12h10M5.5 18h13'/>"],
];
const tools = TOOLS.map(([command, label, path]) => {
  const button = make("button", {
    type: "button",
    title: label,
    ariaLabel: label,
    innerHTML: icon(path),
    onclick: () => run(command),
  });
  button.dataset.command = command;
  return button;
});
const file = make("input", {
  type: "file",
  accept: "image/*",
  hidden: true,
  onchange: () => {
    const [picked] = file.files;
    // Otherwise choosing the same file again would fire no event.
    file.value = "";
    void insertPicture(picked);
  },
});
const picture = make("button", {
  type: "button",
  title: "Picture",
  ariaLabel: "Picture",
  innerHTML: icon("<path d='M4 5h16v14H4zM4 16l5-5 5 5 2-2 4 4M15 9.5h.01'/>"),
  onclick: () => file.click(),
});
const address = make("input", { type: "url", placeholder: "https://", ariaLabel: "Address of the link", required: true });
const linkForm = make("form", { className: "link", hidden: true }, address, make("button", { textContent: "Link" }));
let range = null;
const link = make("button", {
  type: "button",
  title: "Link",
  ariaLabel: "Link",
  innerHTML: icon(
    "<path d='M10 14a4 4 0 0 0 6 .4l3-3a4 4 0 0 0-5.700-5.700l-1 1M14 10a4 4 0 0 0-6-.4l-3 3a4 4 0 0 0 5.700 5.700l1-1'/>",
  ),
  onclick: () => {
    range = getSelection().rangeCount ? getSelection().getRangeAt(0) : null;
    linkForm.hidden = !linkForm.hidden;
    address.focus();
  },
});
linkForm.addEventListener("submit", (event) => {
  event.preventDefault();
  linkForm.hidden = true;
  paper.focus();
  if (range) {
    getSelection().removeAllRanges();
    getSelection().addRange(range);
  }
  const text = getSelection().isCollapsed ? address.value : null;
  if (text) run("insertHTML", make("a", { href: address.value, textContent: text, target: "_blank" }).outerHTML);
  else run("createLink", address.value);
  address.value = "";
});

/** Updates the toolbar to the style at the caret. */
function mark() {
  for (const button of tools) button.ariaPressed = String(document.queryCommandState(button.dataset.command));
  const block = blockAtCaret();
  const name = block?.classList.contains("doc-title") ? "title" : block?.localName;
  style.value = STYLES.some(([value]) => value === name) ? name : "p";
}
document.addEventListener("selectionchange", () => paper.contains(getSelection().anchorNode) && mark());

const bar = make(
  "div",
  { className: "bar", role: "toolbar", ariaLabel: "Format" },
  style,
  ...tools,
  link,
  picture,
  file,
  linkForm,
  status,
);
// A click on a button must not clear the selection.
bar.addEventListener("mousedown", (event) => event.target.closest("button") && event.preventDefault());
document.body.append(bar, make("main", {}, paper));
document.execCommand("defaultParagraphSeparator", false, "p");

show([]);
void follow();
