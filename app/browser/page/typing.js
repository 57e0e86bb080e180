// Runs beside the scripts of a web page: notes what the person enters there, as long as the page may lose it.
(() => {
  const world = /** @type {any} */ (globalThis);
  // Frames of the same site are followed from around them.
  if (world.velmoUnsent || window.frameElement) return;
  /**
   * `place` is the part of the page that is about the field, with the buttons that send it; `goesOn` says whether the last press
   * was on one of these, and `pressed` when that was. Of a field that the page has taken away, as a form in steps does, `field` is
   * null. `old` is what stood there before, and `words` what did at the time `read`.
   * @typedef {{ field: any, place: any, kind: Kind, name: string, old: string, words: string, read: number, since: number,
   *   at: number, pressed: number[], goesOn: boolean }} Entry
   * @typedef {"letter" | "line" | "choice" | "drawing"} Kind
   */
  /** @type {Entry[]} */
  let entries = [];
  const followed = new WeakSet();
  /** Who used a key or the pointer last, and when. @type {"agent" | "person" | null} */
  let actor = null;
  let acted = 0;
  /** When the agent said that the next key or press is its own. */
  let announced = 0;
  let pressed = 0;

  const BUTTON = "button, [role=button], input[type=submit], input[type=button], input[type=image]";
  const WRITTEN = "input, textarea, [contenteditable]";
  const CHOICE = /^(?:checkbox|radio|file|range|color|date|time|datetime-local|month|week|select-one|select-multiple)$/;
  /** Choices that are no fields. A switch acts at once. */
  const DRAWN = "[role=radio], [role=checkbox]";
  /** Some of these words begin what a field for it is called, and mean something else further on. */
  const SEARCH =
    /(?<!\p{L})(?:search|suche|suchbegriff|recherche|buscar|pesquis|zoek)|^\P{L}*(?:find|filt[er]|chercher|busca|cerca|procur)|^q$/iu;
  /** The buttons of a form that leave it as it is. */
  const LEAVES =
    /^(?:[×✕✖✗⨯]$|[^\p{L}]*(?:cancel|close|back|clear|abbrechen|schließen|zurück|annuler|fermer|retour|précédent|cancelar|cerrar|volver|atrás|annulla|chiudi|indietro|fechar|voltar|limpar|annuleren|sluiten|terug)(?!\p{L}))/iu;
  /** Where people choose what the page shows. */
  const MENU = "nav, aside, [role=navigation], [role=menu], [role=menubar], [role=tree]";
  /** Where a value is chosen that goes into a field. */
  const LIST = "[role=listbox], [role=grid], [role=option]";
  /** What people sign in with is soon typed again, and sites have it taken by others. */
  const SIGN_IN =
    "[type=password], [type=email], [autocomplete~=username], [autocomplete~=one-time-code], [inputmode=numeric], [maxlength='1']";
  /** What moves a map or a picture, and draws nothing. */
  const MOVES = /grab|hand|move|scroll|resize|zoom/;

  // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
  const textOf = (/** @type {any} */ part) => part?.innerText ?? "";
  /** Stands for what has no words, or none that are known: a web component may let nobody look inside. */
  const CHOSEN = "\0";
  /** Editors leave signs in themselves that nobody sees. @returns {string} */
  const wordsOf = (/** @type {any} */ field) =>
    (field.value ?? (field.isContentEditable ? textOf(field) : CHOSEN)).replace(/\p{Cf}/gu, "").trim();
  /** @returns {string[]} */
  const wordByWord = (/** @type {string} */ said) => [
    ...new Set(
      said
        .normalize()
        .toLowerCase()
        .match(/[\p{L}\p{N}]+|\p{Extended_Pictographic}/gu),
    ),
  ];
  /** What stood in a field before the person wrote there, which may be an invitation to write. @type {WeakMap<any, string>} */
  const before = new WeakMap();
  /** What holds a whole tree: a web component, or a frame. */
  const holderOf = (/** @type {any} */ part) => part.getRootNode().host ?? part.ownerDocument.defaultView?.frameElement ?? null;
  const isAfter = (/** @type {any} */ one, /** @type {any} */ other) => (one.compareDocumentPosition(other) & 4) > 0;

  function placeOf(/** @type {any} */ field) {
    if (field.form) return field.form;
    let from = field;
    for (let at = field; ; ) {
      if (!at.parentElement) from = holderOf(at);
      const around = at.parentElement ?? from;
      if (!around) return at;
      at = around;
      if (at.matches("form") || [...at.querySelectorAll(BUTTON)].some((button) => isAfter(from, button))) return at;
    }
  }
  function nameOf(/** @type {any} */ field) {
    const label = textOf(field.labels?.[0]) || field.getAttribute("aria-label") || field.placeholder || field.title;
    return (label || (field.matches(DRAWN) ? textOf(field) : "")).trim().split("\n")[0].slice(0, 100);
  }
  /** What people look for is soon typed again. */
  const isSearch = (/** @type {any} */ field) =>
    field.closest("search, [role=search], form[method=get i], [type=search], [role=searchbox], [enterkeyhint=search]") !== null ||
    (field.localName === "input" && [nameOf(field), field.placeholder, field.name, field.id].some((name) => SEARCH.test(name)));

  /** @returns {boolean} */
  const isLaidOver = (/** @type {any} */ part) =>
    part !== null && (/absolute|fixed/.test(getComputedStyle(part).position) || isLaidOver(part.parentElement));
  /** What stands for a part in the tree that a place is in. @returns {any} */
  const beside = (/** @type {any} */ place, /** @type {any} */ part) =>
    !part || part.getRootNode() === place.getRootNode() ? part : beside(place, holderOf(part));
  /** Whether a press there goes on with what was entered, such as on its form's button. */
  function isAbout(/** @type {any} */ part, /** @type {Entry} */ { field, place }) {
    const there = beside(place, part);
    const list = part?.closest(LIST);
    if (list && !list.contains(field) && isLaidOver(list)) return true;
    if (!there || !place.contains(there)) return false;
    const button = part.closest(BUTTON);
    if (!button) return part.closest(WRITTEN) !== null && !isSearch(part);
    if (LEAVES.test(button.getAttribute("aria-label") || textOf(button) || button.value)) return false;
    // Where there is no form, what leads elsewhere stands before the field.
    return place.matches("form") || isAfter(beside(place, field), there);
  }

  /** Whether a press may show something else in place of the field: other buttons, such as "Play", do something beside it. */
  function mayReplace(/** @type {any} */ part, /** @type {Entry} */ { field }) {
    if (part?.closest("[role=tab]")) return field.closest("[role=tabpanel]") !== null;
    const button = part?.closest(BUTTON);
    if (!button || button.closest(MENU)) return true;
    if (LEAVES.test(button.getAttribute("aria-label") || textOf(button) || button.value)) {
      const dialog = button.closest("dialog, [role=dialog], [role=alertdialog]");
      return !dialog || dialog.contains(field);
    }
    const item = button.closest("li, tr, [role=row], [role=listitem]");
    return item !== null && textOf(item).trim() === textOf(button).trim();
  }

  /** Whether a button sends a choice later, and it doesn't just change what is shown, as a filter does. */
  function isAnswer(/** @type {any} */ field, /** @type {any} */ place) {
    const from = beside(place, field);
    return (
      place.matches("form") ||
      [...place.querySelectorAll(`${BUTTON}, a[href]`)].find((next) => isAfter(from, next))?.matches(BUTTON)
    );
  }
  function note(/** @type {any} */ field, /** @type {Kind} */ kind) {
    const at = Date.now();
    // Many pages take a choice at once.
    const pressed = kind === "choice" ? [at] : [];
    const known = entries.find((entry) => entry.field === field);
    if (known) return void Object.assign(known, { at, pressed });
    if (isSearch(field)) return;
    const isSameQuestion = (/** @type {any} */ other) =>
      field.type === "radio" && other?.type === "radio" && field.name && other.name === field.name && other.form === field.form;
    entries = entries.filter((entry) => !isSameQuestion(entry.field));
    const place = placeOf(field);
    // How loud it is, and where in the film.
    if (field.type === "range" && place.querySelector("video, audio")) return;
    if (kind === "choice" && !isAnswer(field, place)) return;
    const old = before.get(field) ?? "";
    entries.push({ field, place, kind, name: nameOf(field), old, words: "", read: 0, since: at, at, pressed, goesOn: false });
  }
  const isWritten = (/** @type {Entry} */ { kind }) => kind === "letter" || kind === "line";
  /** Whether nothing is left of it. */
  const isLeft = (/** @type {Entry} */ entry) =>
    entry.field && isWritten(entry) && ["", before.get(entry.field)].includes(wordsOf(entry.field));
  /** Takes down what they wrote: a press may have the page show something else there. */
  function read(/** @type {Entry} */ entry) {
    if (!entry.field || !isWritten(entry) || entry.read > entry.at) return;
    const words = wordsOf(entry.field);
    Object.assign(entry, { words: words === CHOSEN ? "" : words, read: Date.now() });
  }
  const noteWords = (/** @type {any} */ field) => note(field, field.localName === "input" ? "line" : "letter");

  /** Whether a field still asks for the same: many pages take the one of a step for the next step too. */
  function isSame(/** @type {any} */ field, /** @type {string} */ name) {
    const now = nameOf(field);
    return now.includes(name) || name.includes(now);
  }
  /** What the last press took away may have been sent with it, together with the steps before, or was given up. */
  function sweep() {
    const gone = entries.filter(({ field, name }) => field && !(field.isConnected && isSame(field, name)));
    for (const entry of gone) {
      const { field } = entry;
      if (!field.isConnected)
        entry.words = isWritten(entry) ? (field.value ?? (field.textContent.trim() && entry.words)).trim() : CHOSEN;
      if (field.matches(SIGN_IN)) entry.words = "";
      entry.field = null;
    }
    if (gone.length) for (const entry of entries) if (!entry.field) entry.pressed.push(pressed);
    entries = entries.filter(({ field, goesOn, words }) => field || (goesOn && words));
  }
  function press(/** @type {any} */ part) {
    sweep();
    pressed = Date.now();
    for (const entry of entries) {
      if (!entry.field) continue;
      read(entry);
      entry.goesOn = isAbout(part, entry);
      if (entry.goesOn && part.closest(BUTTON)) entry.pressed.push(pressed);
    }
  }
  /** Somebody uses a key or the pointer. */
  function act() {
    acted = Date.now();
    actor = acted - announced < 1_000 ? "agent" : "person";
    announced = 0;
  }

  function follow(/** @type {any} */ view) {
    if (followed.has(view.document)) return;
    followed.add(view.document);
    const on = (/** @type {string} */ name, /** @type {(event: any, at: any) => void} */ hear) =>
      view.addEventListener(name, (/** @type {any} */ event) => hear(event, event.composedPath()[0]), true);
    /** What no script made up. */
    const onReal = (/** @type {string} */ name, /** @type {(event: any, at: any) => void} */ hear) =>
      on(name, (event, at) => event.isTrusted && hear(event, at));

    onReal("keydown", ({ key }, at) => {
      act();
      // What comes after a message that was sent is another one.
      entries = entries.filter((entry) => entry.field !== at || !isLeft(entry));
      const isNew = actor === "person" && !before.has(at) && !entries.some(({ field }) => field === at);
      if (isNew && wordsOf(at) !== CHOSEN) before.set(at, wordsOf(at));
      if (key === "Enter") press(at);
    });
    /** Where a line on a canvas began. @type {any} */
    let line = null;
    onReal("pointerdown", ({ x, y }, at) => {
      act();
      const canvas = at.closest?.("canvas, svg");
      line = actor === "person" && canvas ? { canvas, x, y } : null;
    });
    onReal("pointerup", ({ x, y }) => {
      const isLine = line && Math.hypot(x - line.x, y - line.y) > 5;
      if (isLine && !MOVES.test(view.getComputedStyle(line.canvas).cursor)) note(line.canvas, "drawing");
      line = null;
    });
    onReal("click", (_event, at) => {
      press(at);
      const choice = at.closest?.(DRAWN);
      if (choice && actor === "person") note(choice, "choice");
    });
    function choose(/** @type {any} */ event, /** @type {any} */ at) {
      // Lists that a page draws itself tell of a choice by a script.
      const isTheirs = actor === "person" && (event.isTrusted || Date.now() - acted < 1_000);
      if (isTheirs && CHOICE.test(at.type)) note(at, "choice");
    }
    on("change", choose);
    on("input", (event, at) => {
      if (CHOICE.test(at.type)) return choose(event, at);
      if (event.isTrusted && actor === "person") noteWords(at);
    });
    // A page within the page says nothing of itself out here; its window is reachable when it is of the same site.
    const enter = () => {
      const inner = view.document.activeElement?.contentDocument?.defaultView;
      if (inner) follow(inner);
    };
    view.addEventListener("blur", enter);
    enter();
  }
  follow(window);

  // Whoever comes back to a page finds there what they had written.
  function comeBack() {
    const [arrival] = /** @type {any[]} */ (performance.getEntriesByType("navigation"));
    if (arrival?.type !== "back_forward") return;
    for (const field of document.querySelectorAll("textarea")) if (field.value !== field.defaultValue) noteWords(field);
  }
  if (document.readyState === "complete") comeBack();
  else addEventListener("pageshow", comeBack, { once: true });

  /** The agent is about to act: with the next key or press, or by writing something without one. */
  world.velmoAgentActs = (/** @type {boolean} */ isPress) => {
    if (isPress) announced = Date.now();
    else actor = "agent";
  };

  /** What lies at a point of a frame, or has the focus there. */
  function partAt(/** @type {any} */ view, /** @type {{ x: number, y: number } | null} */ point) {
    const look = (/** @type {any} */ root) => (point ? root.elementFromPoint(point.x, point.y) : root.activeElement);
    let found = look(view.document);
    while (found?.shadowRoot) {
      const inner = look(found.shadowRoot);
      if (!inner || inner === found) break;
      found = inner;
    }
    return found;
  }

  /** @returns {boolean} */
  const isInside = (/** @type {any} */ view, /** @type {any} */ frame) =>
    view === frame || (Boolean(view) && view !== view.parent && isInside(view.parent, frame));

  /**
   * What may be lost by a press in a frame, which is named by its place in those around it; with the whole page without one.
   * `all` says that everything in the frame goes, and `isWriting` that only what has the focus is changed.
   * @typedef {{ frame: number[], all: boolean, point: { x: number, y: number } | null, isWriting?: boolean }} Press
   */
  world.velmoUnsent = (/** @type {Press | null} */ made) => {
    sweep();
    /** @type {any} */
    let frame = top;
    for (const at of made?.frame ?? []) frame = frame?.[at];
    const held = entries.filter(
      (entry) => !isLeft(entry) && isInside((entry.field ?? entry.place).ownerDocument.defaultView, frame),
    );
    const places = held.map(({ place }) => place);
    const isLost = (/** @type {Entry} */ entry) => {
      if (!made || made.all) return true;
      // What is pressed around a frame of another site has nothing to do with it.
      if (!isInside(frame, window)) return false;
      const part = partAt(frame, made.point);
      if (made.isWriting) return entry.field === part;
      // The next step may well be what is pressed.
      return entry.field && !isAbout(part, entry) && mayReplace(part, entry);
    };
    return held.filter(isLost).map((entry) => {
      read(entry);
      const { place, kind, name, old, since, at, pressed } = entry;
      const words = isWritten(entry) ? entry.words : "";
      const known = new Set(wordByWord(old));
      const all = wordByWord(words);
      const fresh = all.filter((word) => !known.has(word));
      // A line may hold a secret.
      const said = kind === "letter" ? words.slice(0, 200) : "";
      return { kind, name, words: said, news: fresh.length ? fresh : all, since, at, pressed, form: places.indexOf(place) };
    });
  };
})();
