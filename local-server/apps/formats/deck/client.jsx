/*
 * Runs the editor of a slide deck: it lists the slides, edits the blocks of one, presents them and
 * prints them. The deck is a flat set of shared records, named "theme", "slide/<id>" and
 * "block/<slide id>/<id>". Edits go through `records.change`, and a new `version` from useRecords
 * makes App sort and draw the records again. App holds the selection and the modes, while Stage
 * handles pointers and text fields and reports back through `save`. Just a drag in progress lives
 * outside the records, until the pointer is released.
 */
import { useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { FONT_SIZES } from "../../../../app/common/slides/blocks.ts";
import { readTheme } from "../../../../app/common/slides/slide.ts";
import { SLIDE } from "../../../../app/common/slides/text.ts";
import { records, Status, takeUndoKey, useRecords } from "../shared/follow.jsx";
import "../shared/look.css";
import "../shared/menu.css";
import { join } from "../shared/join.js";
import { changedLetters, movedAlong } from "../shared/merge.js";
import { pictureFrom } from "../shared/pictures.js";
import { usePaper } from "../shared/printing.js";
import { Colors, Icon, Menu, Tool } from "../shared/tools.jsx";
import { colorOf, Drawing, drawBlocks } from "./drawing.jsx";
import "./style.css";

/**
 * Distances in slide units by which the arrow keys move a block, the second one with Shift.
 */
const [STEP, LEAP] = [4, 40];
/** Keys that switch slides. Presentation remotes send PageDown and PageUp. */
const TURNS = { ArrowRight: 1, ArrowDown: 1, PageDown: 1, ArrowLeft: -1, ArrowUp: -1, PageUp: -1 };
/** The blocks that can be added to a slide. */
const NEW = [
  ["Title", { type: "title", w: 1000, props: { text: "" } }],
  ["Text", { type: "text", w: 600, props: { text: "" } }],
  ["List", { type: "bulletList", w: 700, props: { text: "" } }],
  ["Card", { type: "card", props: { title: "", body: "" } }],
  ["Table", { type: "table", w: 800, props: { text: "" } }],
  ["Shape", { type: "shape", props: { fill: "#fbad41", radius: 8 } }],
  ["Arrow", { type: "arrow", props: { x1: 400, y1: 340, x2: 700, y2: 340 } }],
];
/** The text fields of each type of block, with their placeholders. */
const FIELDS = {
  card: [
    ["eyebrow", "Small line above"],
    ["title", "Title"],
    ["body", "Text"],
  ],
  box: [
    ["title", "Title"],
    ["body", "Text"],
  ],
  arrow: [["label", "Label"]],
  table: [["text", "What | Price\nRolls | 0.60"]],
  bulletList: [["text", "A line for each point"]],
};
/**
 * Types with a single text field. Stage also reads this list to leave the height of such blocks to
 * their content.
 */
const TEXTS = ["title", "subtitle", "text", "sectionLabel", "tonePill", "logo"];
/**
 * Types without text, such as shapes and images, give an empty list. This disables the Write
 * button and keeps `startWriting` from opening an empty editor.
 */
const fieldsOf = ({ type }) => FIELDS[type] ?? (TEXTS.includes(type) ? [["text", "Text"]] : []);
/**
 * Choosing the entry with undefined writes undefined over the block's own colour.
 */
const INKS = [
  ["Usual color", undefined],
  ["Black", "#1d1d20"],
  ["Grey", "#747474"],
  ["White", "#ffffff"],
  ["Orange", "#ff5f2e"],
  ["Blue", "#2457c5"],
  ["Green", "#1e7b4a"],
  ["Yellow", "#fbad41"],
];
const GROUNDS = [
  ["Usual ground", undefined],
  ["White", "#ffffff"],
  ["Sand", "#f5f1eb"],
  ["Light blue", "#e4edf8"],
  ["Night", "#14213d"],
];
/**
 * These are spread over the stored theme, so switching colours keeps the font.
 */
const THEMES = [
  ["Clay", { surface: "#f5f1eb", ink: "#2b0b05", accent: "#ff5f2e" }],
  ["Sea", { surface: "#eaf1f5", ink: "#0f2f3f", accent: "#0b7a8f" }],
  ["Forest", { surface: "#eef3ea", ink: "#1c2b1a", accent: "#2f7d32" }],
  ["Ink", { surface: "#f2f2f0", ink: "#1d1d20", accent: "#2457c5" }],
];
const FONTS = [
  ["sans", "Plain"],
  ["serif", "Serif"],
  ["humanist", "Humanist"],
  ["slab", "Slab"],
  ["mono", "Typewriter"],
];

records.joinWith(join);
/**
 * The records whose names begin with `start`, sorted by `place`. Their ids are the rest of the
 * name after `start`: callers put both together again to address a record. Places can be
 * fractions, and only their order counts.
 */
const inOrder = (start) =>
  records
    .all(start)
    .map(([id, record]) => ({ ...record, id }))
    .sort((one, other) => one.place - other.place);
/**
 * Removes what a block or slide carries only in memory: the id, which is part of the record's
 * name, and the results of drawing. Everything passed to `records.change` as an edited copy goes
 * through this first.
 */
const stored = ({ id: _, elements: __, area: ___, ...record }) => record;
/** The block, moved by this distance. */
function moved(block, across, down) {
  // Arrows have no x and y of their own to move by: their two ends are in `props`. A missing or
  // unreadable position of another block counts as 0.
  if (block.type !== "arrow") return { ...block, x: (Number(block.x) || 0) + across, y: (Number(block.y) || 0) + down };
  // An arrow without stored ends is moved from these defaults. The plus signs below convert text
  // to numbers, since "400" + 4 would give "4004".
  const { x1 = 200, y1 = 400, x2 = 600, y2 = 400 } = block.props ?? {};
  return { ...block, props: { ...block.props, x1: +x1 + across, x2: +x2 + across, y1: +y1 + down, y2: +y2 + down } };
}

/** A text field that keeps its caret in place when other people edit the same text. */
function Writing({ text, onWrite, ...others }) {
  const field = useRef(null);
  // The field is uncontrolled and starts with the first text. Later texts are written by the
  // effect below, which can then also correct the selection.
  const [first] = useState(text);
  useLayoutEffect(() => {
    const { value, selectionStart, selectionEnd } = field.current;
    // The person's own typing comes back as the same text, so there is nothing to do. Otherwise
    // the selection has been read before the value is replaced, because replacing it can move the
    // caret. It is then shifted according to the letters that differ.
    if (value === text) return;
    field.current.value = text;
    field.current.setSelectionRange(...movedAlong([selectionStart, selectionEnd], changedLetters(value, text)));
  }, [text]);
  return <textarea ref={field} dir="auto" defaultValue={first} onChange={({ target }) => onWrite(target.value)} {...others} />;
}

/** The editor of a slide: blocks can be selected, moved, resized and edited. */
function Stage({ slide, drawn, theme, onRead, chosen, choose, writing, startWriting, endWriting, save }) {
  const room = useRef(null);
  const [scale, setScale] = useState(0.5);
  const [drag, setDrag] = useState(null);
  useEffect(() => {
    // Fits the whole slide into the room by taking the smaller of the two ratios. The lower limit
    // of 0.1 also matters to `follow`, which divides by the scale: a hidden stage has a width of
    // 0.
    const watcher = new ResizeObserver(([{ contentRect }]) =>
      setScale(Math.max(0.1, Math.min(contentRect.width / SLIDE.width, contentRect.height / SLIDE.height))),
    );
    watcher.observe(room.current);
    return () => watcher.disconnect();
  }, []);
  // Keeps the current slide visible in the list when it was switched by a key or a button.
  useEffect(() => {
    document.querySelector("nav [aria-current=true]")?.scrollIntoView({ block: "nearest" });
  }, [slide.id]);
  // Move the focus to the selected block, for keyboard users.
  useEffect(() => {
    // Not while writing: taking the focus from the text field would fire its blur event, which
    // ends writing.
    if (chosen && !writing) room.current.querySelector(".hit[aria-pressed=true]")?.focus({ preventScroll: true });
  }, [chosen, writing]);
  // During a drag, the dragged block alone is drawn anew, at its temporary place. The others keep
  // their cached drawings, and other people see the move only after it has been saved.
  const shown = drawn.map((block) =>
    block.id === drag?.id ? drawBlocks([{ ...stored(drag.block), id: block.id }], theme, onRead)[0] : block,
  );
  /** Tracks a drag until the pointer is released. */
  function follow(event, block, change) {
    // Ignores the other mouse buttons, for example a right click for the context menu.
    if (event.button !== 0) return;
    const handle = event.currentTarget;
    const start = [event.clientX, event.clientY];
    // With the pointer captured, the handle keeps getting its events when the pointer leaves it,
    // so the release isn't missed.
    handle.setPointerCapture(event.pointerId);
    // Converts screen pixels to slide units: at a scale of 0.5, 30 pixels are 60 units. The
    // distance is measured from the start of the drag, so that rounding errors don't add up.
    const next = (move) => change(Math.round((move.clientX - start[0]) / scale), Math.round((move.clientY - start[1]) / scale));
    handle.onpointermove = (move) => setDrag({ id: block.id, block: next(move) });
    // Saves once, at the end. A press and release at the same point is a plain selection and
    // changes no record.
    handle.onpointerup = (end) => {
      handle.onpointermove = handle.onpointerup = null;
      setDrag(null);
      if (end.clientX !== start[0] || end.clientY !== start[1]) save(block.id, next(end));
    };
  }
  // Taken from `shown` and not from `drawn`, so that the corner handle follows a block during a
  // drag.
  const active = shown.find(({ id }) => id === chosen);
  const boxOf = ({ x, y, w, h }) => ({ left: x * scale, top: y * scale, width: w * scale, height: h * scale });
  return (
    <div ref={room} className="stage">
      <div className="sheet" style={{ width: SLIDE.width * scale, height: SLIDE.height * scale }}>
        <div className="scaled" style={{ scale }}>
          <Drawing slide={slide} drawn={shown} theme={theme} onRead={onRead} />
        </div>
        {!drawn.length && <p className="hint edits">Add a title with “+”, or ask Velmo to write the slides.</p>}
        <button type="button" className="ground edits" aria-label="The slide" onClick={() => choose(null)} />
        {shown.map((block) => (
          <button
            key={block.id}
            type="button"
            className="hit edits"
            aria-pressed={block.id === chosen}
            aria-label={`${block.type}: ${fieldsOf(block)
              .map(([name]) => block.props?.[name])
              .join(" ")}`}
            style={boxOf(block.area)}
            onPointerDown={(event) => {
              // A press both selects the block and starts a possible drag, so no second press is
              // needed to move it.
              choose(block.id);
              follow(event, block, (across, down) => moved(block, across, down));
            }}
            onDoubleClick={startWriting}
          />
        ))}
        {active && !writing && active.type !== "arrow" && (
          <span
            className="corner"
            style={{ left: (active.area.x + active.area.w) * scale, top: (active.area.y + active.area.h) * scale }}
            onPointerDown={(event) =>
              follow(event, active, (across, down) => {
                // Starts from the drawn size, because a block may have no stored width or height,
                // like a new card.
                const w = Math.max(20, active.area.w + across);
                // The height of a text follows from its content.
                return {
                  ...active,
                  w,
                  h: TEXTS.includes(active.type) || active.type === "bulletList" ? undefined : Math.max(2, active.area.h + down),
                };
              })
            }
          />
        )}
        {active && writing && (
          <div
            className="writing"
            style={{
              left: Math.max(0, active.area.x * scale),
              top: Math.max(0, active.area.y * scale),
              minWidth: active.area.w * scale,
            }}
          >
            {fieldsOf(active).map(([name, hint], at) => (
              <Writing
                key={name}
                autoFocus={!at}
                onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
                aria-label={hint}
                placeholder={hint}
                text={String(active.props?.[name] ?? "")}
                onWrite={(text) =>
                  save(active.id, { ...active, props: { ...active.props, [name]: text } }, `${active.id}/${name}`)
                }
                onBlur={(event) => !event.currentTarget.parentNode.contains(event.relatedTarget) && endWriting()}
                onKeyDown={(event) => event.key === "Escape" && endWriting()}
              />
            ))}
          </div>
        )}
      </div>
    </div>
  );
}

/**
 * Hooks come before the early returns for loading, printing and an empty deck, because React needs
 * the same hooks on every render. The functions after these returns can rely on a current slide.
 */
function App() {
  const { version, isLoaded } = useRecords();
  // Counts calls of `onRead`. A new count replaces the cache in `known`, so that the blocks are
  // drawn again.
  const [pictures, onRead] = useReducer((count) => count + 1, 0);
  const [slideId, setSlideId] = useState("");
  const [chosen, setChosen] = useState(null);
  const [writing, setWriting] = useState(false);
  /** Whether the presentation mode is on. */
  const [isTalk, setTalk] = useState(false);
  /** The error message of an image that couldn't be added. */
  const [notice, setNotice] = useState("");
  const file = useRef(null);
  const isPaper = usePaper();
  // Holds the key handler of the latest render. The window listener is added once and calls
  // through this reference, so it sees the current selection without being added again.
  const onKey = useRef(() => {});
  useEffect(() => {
    const listen = (event) => onKey.current(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, []);
  const colors = records.get("theme");
  /** Cache of drawn blocks, so that editing one block doesn't redraw the others. */
  const known = useMemo(() => ({ theme: readTheme(colors, colorOf), drawings: new WeakMap() }), [colors, pictures]);
  // Draws the deck's blocks again where needed. The cache is keyed by the record object itself, so
  // it depends on a changed block having a new object: a record altered in place would keep its
  // old drawing. A new theme starts with an empty cache.
  const slides = useMemo(() => {
    function draw(slideId, block) {
      const record = records.get(`block/${slideId}/${block.id}`);
      if (!known.drawings.has(record)) known.drawings.set(record, drawBlocks([block], known.theme, onRead)[0]);
      return known.drawings.get(record);
    }
    return inOrder("slide/").map((slide) => ({
      slide,
      drawn: inOrder(`block/${slide.id}/`).map((block) => draw(slide.id, block)),
    }));
  }, [version, known]);
  if (!isLoaded) return <Status />;
  const { theme } = known;
  // On paper, the slides follow each other without any controls.
  if (isPaper) return slides.map(({ slide, drawn }) => <Drawing key={slide.id} {...{ slide, drawn, theme, onRead }} />);
  // Falls back to the first slide at the start, and when somebody else has deleted the current
  // one. Undefined if the deck is empty.
  const current = slides.find(({ slide }) => slide.id === slideId) ?? slides[0];

  const show = (id) => {
    setSlideId(id);
    setChosen(null);
    setWriting(false);
  };
  /** Adds a slide after the current one, with copies of the blocks. */
  function addSlide(background, blocks = []) {
    // The new place is halfway to the next slide, so no other slide has to change: between 1 and 2
    // it is 1.5. After a last slide at 3 it is (3 + 5) / 2 = 4, and in an empty deck it is 1.
    const at = slides.indexOf(current);
    const before = current?.slide.place ?? 0;
    const id = crypto.randomUUID();
    // Copies need new ids under the new slide. Their `place` stays, and with it their order.
    const copies = blocks.map((block) => [`block/${id}/${crypto.randomUUID()}`, stored(block)]);
    records.change({
      [`slide/${id}`]: { background, place: (before + (slides[at + 1]?.slide.place ?? before + 2)) / 2 },
      ...Object.fromEntries(copies),
    });
    show(id);
  }
  if (!current)
    return (
      <button type="button" className="edits" onClick={() => addSlide()}>
        Add a slide
      </button>
    );

  const { slide, drawn } = current;
  const active = drawn.find(({ id }) => id === chosen);
  // Writes a block of the current slide, or deletes it when `block` is null. Typing in one field
  // and moving with the arrow keys pass the same `kind` each time, buttons and drags pass none.
  const save = (id, block, kind) => {
    setNotice("");
    records.change({ [`block/${slide.id}/${id}`]: block && stored(block) }, kind);
  };
  // Needs a selected block. A block without text fields leaves writing off.
  const startWriting = () => setWriting(fieldsOf(active).length > 0);
  /** Ends editing. Deletes a block without text. */
  function endWriting() {
    setWriting(false);
    // `writing` has to be checked, because this also runs when another block is selected, and
    // `every` is true for a shape, which has no fields. Without the check, deselecting a shape
    // would delete it. Arrows may stay without a label.
    const isEmpty = writing && active && active.type !== "arrow" && fieldsOf(active).every(([name]) => !active.props?.[name]);
    if (isEmpty) save(active.id, null);
  }
  const setSlide = (news) => records.change({ [`slide/${slide.id}`]: { ...stored(slide), ...news } });
  // Does nothing without a selected block, as the colour menus can be used at any time.
  const setProps = (props) => active && save(active.id, { ...active, props: { ...active.props, ...props } });
  function add(block) {
    const id = crypto.randomUUID();
    // Shift each new block, so that it doesn't hide the previous one.
    const offset = (drawn.length % 6) * 24;
    // The highest place puts the block in front of the others. With three blocks on the slide, the
    // offset is 72, so the new one starts at 152,224. After six blocks the offsets repeat.
    save(id, { x: 80 + offset, y: 80 + offset * 2, ...block, place: (drawn.at(-1)?.place ?? 0) + 1 });
    setChosen(id);
    setWriting(fieldsOf(block).length > 0 && block.type !== "arrow");
  }
  async function addPicture({ target }) {
    const [picked] = target.files;
    // Otherwise choosing the same file again would fire no event.
    target.value = "";
    try {
      const { src, ratio } = await pictureFrom(picked);
      // `ratio` is height divided by width. The picture fits into 600 by 500: a ratio of 0.5 gives
      // 600 by 300, a ratio of 2 gives 250 by 500.
      const w = Math.min(600, 500 / ratio);
      add({ type: "image", w: Math.round(w), h: Math.round(w * ratio), props: { src } });
    } catch (error) {
      setNotice(error.message);
    }
  }
  function removeSlide() {
    const at = slides.indexOf(current);
    // Blocks are records of their own, so they are deleted together with their slide in one
    // change.
    records.change(
      Object.fromEntries([`slide/${slide.id}`, ...drawn.map(({ id }) => `block/${slide.id}/${id}`)].map((name) => [name, null])),
    );
    // `slides` still has the deleted slide at this point, so its neighbours can be found by
    // position: the next one, or the previous one after the last.
    show((slides[at + 1] ?? slides[at - 1])?.slide.id ?? "");
  }
  // Swaps the places of two neighbours. At either end there is no neighbour, and nothing happens.
  function moveSlide(by) {
    const other = slides[slides.indexOf(current) + by]?.slide;
    if (other)
      records.change({
        [`slide/${slide.id}`]: { ...stored(slide), place: other.place },
        [`slide/${other.id}`]: { ...stored(other), place: slide.place },
      });
  }
  function turn(by) {
    // Before the first and after the last slide there is nothing to show, so the current one
    // stays.
    const next = slides[slides.indexOf(current) + by];
    if (next) show(next.slide.id);
  }
  function key(event) {
    // Enter opens the text only if the focus is on a block. On a toolbar button it has to press
    // that button, even while a block is selected.
    const isOnBlock = event.target.closest(".hit");
    // Also in text fields: the browser's own undo would overwrite changes by other people.
    if (takeUndoKey(event) || event.target.closest("textarea, select")) return;
    if (event.key === "Escape") setTalk(false);
    // Arrow keys turn slides only while no block is selected, otherwise they move the block.
    if (!active && TURNS[event.key]) {
      event.preventDefault();
      turn(TURNS[event.key]);
    }
    if (!active) return;
    const step = event.shiftKey ? LEAP : STEP;
    const ways = { ArrowLeft: [-step, 0], ArrowRight: [step, 0], ArrowUp: [0, -step], ArrowDown: [0, step] };
    if (ways[event.key]) save(active.id, moved(active, ...ways[event.key]), `${active.id}/move`);
    else if (event.key === "Delete" || event.key === "Backspace") save(active.id, null);
    else if (event.key === "Enter" && isOnBlock) startWriting();
    else if (event.key === "Escape") setChosen(null);
    else return;
    // Reached only by keys that did something here. The others keep their usual effect in the
    // browser.
    event.preventDefault();
  }
  onKey.current = key;
  // Undefined or otherwise falsy for types without a font size, which disables Smaller and Larger.
  // The type's usual size applies until the block has its own.
  const size = active && FONT_SIZES[active.type] && Number(active.props?.fontSize ?? FONT_SIZES[active.type]);
  // For these types, `setProps` stores the text colour as `ink` instead of `color`.
  const hasFill = ["card", "box", "shape"].includes(active?.type);
  // The factors 1.18 and 0.85 nearly cancel each other out: 40 grows to 47 and shrinks back to 40.
  // The size doesn't go below 8.
  const resize = (by) => setProps({ fontSize: Math.max(8, Math.round(size * by)) });
  const choice = (label, onPress) => (
    <button key={label} type="button" onClick={onPress}>
      {label}
    </button>
  );
  return (
    <div className={isTalk ? "app talk" : "app"}>
      <div className="bar" role="toolbar" aria-label="Slide">
        <Menu label="Add to the slide" path="M12 5v14M5 12h14">
          {NEW.map(([label, block]) => choice(label, () => add(block)))}
          {choice("Picture", () => file.current.click())}
        </Menu>
        <input ref={file} type="file" accept="image/*" hidden onChange={(event) => void addPicture(event)} />
        <Tool
          label="Write"
          path="m4 20 1-4L16 5l3 3L8 19z"
          disabled={!active || !fieldsOf(active).length}
          onPress={startWriting}
        />
        <Tool label="Smaller" path="M4 18 9 7l5 11M6 14h6M16 12h5" disabled={!size} onPress={() => resize(0.85)} />
        <Tool label="Larger" path="M4 18 9 7l5 11M6 14h6M16 12h5M18.500 9.500v5" disabled={!size} onPress={() => resize(1.18)} />
        <Colors
          label="Colour"
          path="M7 15 12 4l5 11M9 11h6M5 20h14"
          colors={INKS}
          onChoose={(color) => setProps(hasFill ? { ink: color } : { color })}
        />
        <Colors label="Fill" path="m5 12 7-7 7 7-7 7zM5 12h14M20 17v2" colors={INKS} onChoose={(fill) => setProps({ fill })} />
        <Tool label="Delete" path="M5 7h14M9 7V4h6v3M7 7l1 13h8l1-13" disabled={!active} onPress={() => save(active.id, null)} />
        <Menu label="This slide" path="M3 5h18v14H3z">
          {choice("Duplicate", () => addSlide(slide.background, drawn))}
          {choice("Move up", () => moveSlide(-1))}
          {choice("Move down", () => moveSlide(1))}
          {choice(slide.background?.inset === false ? "With a panel" : "Without a panel", () =>
            setSlide({ background: { ...slide.background, inset: slide.background?.inset === false ? undefined : false } }),
          )}
          {choice("Delete slide", removeSlide)}
        </Menu>
        <Colors
          label="Ground"
          path="M3 5h18v14H3zM3 15l5-5 4 4 3-3 6 6"
          colors={GROUNDS}
          onChoose={(color) => setSlide({ background: { ...slide.background, color, gradient: undefined } })}
        />
        <Menu
          label="Colours of the deck"
          path="M12 3a9 9 0 1 0 0 18c2 0 1-2.500 2-3.500s5 .500 6-3.500A9 9 0 0 0 12 3M8 10h.01M12 7.500h.01M16 10h.01"
        >
          {THEMES.map(([label, colors]) =>
            choice(label, () => records.change({ theme: { ...records.get("theme"), ...colors } })),
          )}
        </Menu>
        <select
          aria-label="Font"
          value={records.get("theme")?.font ?? "sans"}
          onChange={(event) => records.change({ theme: { ...records.get("theme"), font: event.target.value } })}
        >
          {FONTS.map(([name, label]) => (
            <option key={name} value={name}>
              {label}
            </option>
          ))}
        </select>
        <Tool
          label="Present"
          path="M3 4h18v12H3zM12 16v4M8 20h8M10 7.500v5l4-2.500z"
          onPress={() => {
            // Clears the selection too, because the arrow keys of a remote or keyboard would
            // otherwise move the selected block instead of turning the slide.
            endWriting();
            setChosen(null);
            setTalk(true);
          }}
        />
        <Status notice={notice} />
      </div>
      {isTalk && (
        <button
          type="button"
          className="ground next"
          autoFocus
          aria-label={current === slides.at(-1) ? "End" : "Next slide"}
          // Phones have no Escape key, so a click on the last slide ends the presentation.
          onClick={() => (current === slides.at(-1) ? setTalk(false) : turn(1))}
        />
      )}
      <div className="work">
        <nav aria-label="Slides">
          {slides.map(({ slide: { id, ...one }, drawn }, at) => (
            <button key={id} type="button" aria-label={`Slide ${at + 1}`} aria-current={id === slide.id} onClick={() => show(id)}>
              <span className="scaled">
                <Drawing slide={one} drawn={drawn} theme={theme} onRead={onRead} />
              </span>
            </button>
          ))}
          <button type="button" className="more edits" onClick={() => addSlide()}>
            <Icon path="M12 5v14M5 12h14" />
            Slide
          </button>
        </nav>
        <Stage
          {...{ slide, drawn, theme, onRead, chosen, writing, startWriting, endWriting, save }}
          choose={(id) => {
            // Still refers to the block that was selected until now, so one that was left empty is
            // deleted when the selection moves on.
            endWriting();
            setChosen(id);
          }}
        />
      </div>
    </div>
  );
}
createRoot(document.body.appendChild(document.createElement("main"))).render(<App />);
