import "../shared/look.css";
import { changedLetters, changes, merge, movedAlong, unmake } from "../shared/merge.js";
import { pictureFrom } from "../shared/pictures.js";
import "./style.css";

const LOOK_MS = 500;
const AGAIN_MS = 3_000;
const STEP_MS = 1_000;
/** Whoever types on a lost line learns of it. */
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

/** What the server had when this page last heard of it, and how the page read that. */
let known = { revision: -1, blocks: [] };
/** Whether anything was written here that isn't on its way to the server. */
let changed = false;
/** What was sent since, by the numbers of the calls. Until an answer comes, the server may have any of it. */
const sent = new Map();
let draft = 0;
let saved = "";
/** What became of something that the person did, until they write on. */
let noted = "";
/** By these the server knows what it had from this page already. */
const page = crypto.getRandomValues(new Uint32Array(2)).join("-");
let calls = 0;

/** Bullets, columns and the lines beside quotes begin where their words do, unless something around them says where. */
function turnToWords(root) {
  for (const block of root.querySelectorAll(":is(ul, ol, blockquote, table):not([dir])"))
    if (!block.closest("[dir=rtl], [dir=ltr], [style*='direction:']")) block.dir = "auto";
}
/** The element without anything that could run. */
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
  return body;
}
const elementsOf = (blocks) =>
  blocks.flatMap((html) => [...clean(html).childNodes].map((node) => (node instanceof Element ? node : make("p", {}, node))));
let lastBlocks = [];
function blocksOf() {
  // One copy of each text is enough: a picture is large.
  const known = new Map(lastBlocks.map((html) => [html, html]));
  lastBlocks = [...paper.children].map(({ outerHTML }) => known.get(outerHTML) ?? outerHTML);
  return String(lastBlocks) === EMPTY ? [] : lastBlocks;
}
const titleOf = () => (paper.querySelector(".doc-title, h1, h2")?.textContent ?? "").trim().slice(0, 200);

/** Puts the blocks on the paper. What is there already is left alone, with the caret in it. */
function show(blocks) {
  endStep();
  const places = caretPlaces();
  const before = textOf();
  fill(paper, elementsOf(blocks.length ? blocks : [EMPTY]));
  if (!places) return;
  // The text around it may stand in another element now, and its own element may hold another text.
  const next = movedAlong(places, changedLetters(before, textOf()));
  if (String(next) !== String(caretPlaces())) getSelection().setBaseAndExtent(...next.flatMap(placeAfter));
}
/** How many letters stand before both ends of the selection, or null when it is elsewhere. */
function caretPlaces() {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection();
  if (!paper.contains(anchorNode) || !paper.contains(focusNode)) return null;
  return [lettersBefore(anchorNode, anchorOffset), lettersBefore(focusNode, focusOffset)];
}
/**
 * All that is written. Each block begins with a break, so that an empty one has its place, too. A space at a line's end is of another
 * kind until somebody writes on.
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
    // A text that falls into parts, as when a word of it becomes bold, is none of them.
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
/** Changes single letters: the caret goes along with those around it. */
function rewrite(node, text) {
  for (const { from, to, put } of changedLetters(node.data, text).reverse()) node.replaceData(from, to - from, put);
}

/**
 * What the person did step by step, as the blocks were before and after it. The browser's own undo counts letters from where they
 * stood, and would take away what others wrote there since.
 */
let done = [];
let undone = [];
let stepKind = "";
let stepTime = 0;
/** Where the caret stood after it. */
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
  // A key may have found nothing to do.
  if (String(step.before) === String(step.after)) done.pop();
}
/** Takes back the last of the steps, but for the places that others changed since. */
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
    // Each time that others wrote something meanwhile, it began anew.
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
// The browser passes these on only while it has something to undo itself.
paper.addEventListener("keydown", (event) => {
  const key = event.key.toLowerCase();
  if (!(event.ctrlKey || event.metaKey) || event.altKey || !(key === "z" || key === "y")) return;
  event.preventDefault();
  if (key === "z" && !event.shiftKey) undo();
  else redo();
});

/** Tab goes from cell to cell of a table, and makes a row after the last one. */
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

/** The blocks, but for those that the other side has: these are named by their places there. */
function withPlaces(blocks, there) {
  const places = new Map(there.map((html, place) => [html, place]));
  return blocks.map((html) => places.get(html) ?? html);
}

/** Takes in what the server has now. What was written here since `base` stays. */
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
  // Words that were written meanwhile are sent first.
  if (!news || call !== calls || (news.draft && changed)) return;
  saved = "";
  draft = news.draft ? news.number : 0;
  // Whoever has the caret in the document writes on in it, and gets the new text when it is done.
  if (draft && document.activeElement === paper) return;
  paper.contentEditable = String(!draft);
  if (!draft) {
    take(news, known.blocks);
    // They clicked there meanwhile.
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
  // Without a line, a call waits and doesn't fail.
  const late = setInterval(() => say("Not saved yet: there is no connection."), LATE_MS);
  try {
    const { revision, read } = known;
    const written = withPlaces(blocks, known.blocks);
    const news = await brimlo.save({ revision, read, title: titleOf(), blocks: written, page, number });
    // More was sent since; that answer counts.
    if (number !== calls) return;
    if (news.isKept && !news.blocks) known = { revision: news.revision, blocks };
    else if (news.isKept) take(news, blocks);
    else {
      // The server was started anew, perhaps with something that it never confirmed.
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
    // What the last words became is in the answer to them: taken for a colleague's, they would stand there twice.
    else if (!sent.size && document.visibilityState === "visible") await look();
    say(draft ? "Velmo is writing…" : noted || saved);
  } catch (error) {
    say(error.message);
    pause = AGAIN_MS;
  }
  setTimeout(follow, pause);
}
/** The last words go out at once, also while others are on their way. */
function leave() {
  // Where the page stays after all, it tries again.
  if (changed) save().catch(() => {});
}
for (const event of ["blur", "beforeunload", "pagehide"]) addEventListener(event, leave);
addEventListener("visibilitychange", () => document.visibilityState === "hidden" && leave());

/** Only what stands in a block is part of the document. The browser leaves the lines of a former list loose. */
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
/** Of a line that was split in two, only the first has its number and begins its page. */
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
  // Cells and texts are often copied along with a picture of them.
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
/** The browser puts a list into the paragraph that it was, and keeps the place of a selection, but not of a caret. */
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
    // The next one stands below it: several in one paragraph would be too large to be saved.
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
    // The same file may be chosen again.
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

/** The toolbar shows what the caret stands in. */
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
// A press must not take the selection away.
bar.addEventListener("mousedown", (event) => event.target.closest("button") && event.preventDefault());
document.body.append(bar, make("main", {}, paper));
document.execCommand("defaultParagraphSeparator", false, "p");

show([]);
void follow();
