// Runs beside the scripts of a web page: tells Velmo what the person writes and chooses there, so that it can be put back.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.velmoPutBack) return;
  /** Of this document, which a reload ends. */
  const name = crypto.getRandomValues(new Uint32Array(4)).join("-");
  const address = () => location.href.split("#")[0];
  let here = address();
  /** Of this frame, unless it is the page itself, whose address may change. One that opens empty keeps this script for its first page. */
  function frameAddress() {
    if (self === top) return "";
    if (here === "about:blank") here = address();
    return here;
  }
  /** @typedef {{ id: number, at: number, field: any, place: string, about: object, old: string, words: string, byPerson: boolean }} Entry */
  /** What the person has written and chosen, by the fields that it stands in. @type {Map<any, Entry>} */
  const entries = new Map();
  /** What has left its field, and not by the person's own deleting. Nobody can tell whether it has arrived anywhere. @type {Entry[]} */
  let gone = [];
  const MAX_GONE = 20;
  let count = 0;
  let told = "";
  /** Letters that were begun on a free line: what stands behind them, and where in an editor they end. @type {WeakMap<any, { rest: string, end: Range | null }>} */
  const places = new WeakMap();
  world.velmoPlaces = places;
  /** When the agent said that it writes next, and whether it was the last to use a key or the pointer. */
  let announced = 0;
  let isAgent = false;
  /** The field in which the person's last key deletes or takes back. @type {any} */
  let deletesIn = null;
  /** Looks at what became of the last press. @type {ReturnType<typeof setTimeout>[]} */
  let due = [];
  /** The fields that the person types in now, with what stood there before. @type {Map<any, { old: string, place: string }>} */
  const typed = new Map();

  /** Whether kept choices are being made again. */
  let isPutting = false;
  /** The field that the person was last in, with the caret of an editor. @type {{ field: any, caret: Range | null } | null} */
  let own = null;

  /** What people look for and sign in with is soon typed again. */
  const SOON_AGAIN =
    ":is(search, [role=search]) *, [type=search], [role=searchbox], [enterkeyhint=search], [autocomplete~=username], form:has([autocomplete=current-password]) *";
  const CHOICE =
    "select, [type=checkbox], [type=radio], [type=range], [type=color], [type^=date], [type=time], [type=month], [type=week]";

  /** Editors leave signs in themselves that nobody sees. Those that join letters and pictures are the person's. */
  const plain = (/** @type {string} */ text) => text.replace(/[\u200b\u2060\ufeff]/g, "").trim();
  const isTicked = (/** @type {any} */ field) => /^(?:checkbox|radio)$/.test(field.type);
  const isLow = (/** @type {any} */ part) => part?.offsetHeight < 8 && getComputedStyle(part).display !== "contents";
  /** Some editors take their text in a field that nobody sees, and show it themselves. @returns {any} */
  function editorOf(/** @type {any} */ field) {
    if (
      field.localName !== "textarea" ||
      !field.getClientRects().length ||
      !(isLow(field) || isLow(field.parentElement) || field.offsetWidth < 8)
    )
      return null;
    let at = field.parentElement;
    while (at?.parentElement && (at.offsetHeight < 24 || at.offsetWidth < 24)) at = at.parentElement;
    return at;
  }
  /** Whether an editor may show only those lines that are in sight. */
  const isPart = (/** @type {any} */ field) => editorOf(field) !== null || field.querySelector(".cm-gap") !== null;
  /** What an editor shows, without the numbers of its lines. */
  const linesOf = (/** @type {any} */ editor) =>
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    plain(editor.innerText.replaceAll("\u00a0", " ").replace(/^\d+\n/gm, ""));
  /** @returns {string} */
  function wordsOf(/** @type {any} */ field) {
    if (isTicked(field)) return field.checked ? "☑" : "☐";
    const editor = editorOf(field);
    if (editor) return linesOf(editor);
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    return plain(field.value ?? (field.isContentEditable ? field.innerText : ""));
  }
  /** What a choice was before anybody made it. */
  const first = (/** @type {any} */ field) =>
    isTicked(field)
      ? field.defaultChecked
        ? "☑"
        : "☐"
      : (field.defaultValue ?? ([...field.options].find((option) => option.defaultSelected) ?? field.options[0])?.value ?? "");
  /** @returns {any[]} */
  const fieldsIn = (/** @type {any} */ part) =>
    [...part.querySelectorAll("*")].flatMap((inner) => [
      ...(inner.matches("input, textarea, select, [contenteditable]") ? [inner] : []),
      ...(inner.shadowRoot ? fieldsIn(inner.shadowRoot) : []),
    ]);
  /** What a field is called, which the next load of the page calls it too. */
  function callOf(/** @type {any} */ field) {
    const { type, name, id, label } = world.velmoAbout(field);
    return JSON.stringify([field.localName, type, name, label || id, isTicked(field) ? field.value : ""]);
  }
  /** All fields with their names, for one look: a page may have many. @type {{ field: any, call: string }[] | null} */
  let called = null;
  function alike(/** @type {string} */ call) {
    called ??= fieldsIn(document).map((field) => ({ field, call: callOf(field) }));
    return called.filter((one) => one.call === call).map(({ field }) => field);
  }
  function placeOf(/** @type {any} */ field) {
    const call = callOf(field);
    return `${alike(call).indexOf(field)} ${call}`;
  }
  function fieldAt(/** @type {string} */ place) {
    const [at = ""] = place.split(" ", 1);
    return alike(place.slice(at.length + 1))[Number(at)];
  }

  /** An editor is one field, whatever the caret is in there. */
  function fieldOf(/** @type {Event} */ event) {
    let field = /** @type {any} */ (event.composedPath()[0]);
    while (field !== document.body && field.parentElement?.isContentEditable) field = field.parentElement;
    return field;
  }
  const isDeleting = (/** @type {any} */ { key, ctrlKey, metaKey }) =>
    /^(?:Backspace|Delete)$/.test(key) || ((ctrlKey || metaKey) && /^[xyz]$/i.test(key));
  function act(/** @type {any} */ event) {
    const { isTrusted, type, key = "" } = event;
    if (!isTrusted) return;
    // The last moment at which the page can say what is still there. Chromium would forget to ask a page about leaving in whose
    // window somebody listened for that before it came.
    addEventListener("beforeunload", world.velmoLook, true);
    for (const timer of due) clearTimeout(timer);
    // With this press what stands there now may go, or somebody else begins to act.
    if (type === "pointerdown" || /^(?:Enter|Escape|Tab)$/.test(key) || isAgent || (deletesIn && !isDeleting(event))) look();
    isAgent = Date.now() - announced < 1_000;
    announced = 0;
    // Some editors delete by themselves, and tell of no input.
    deletesIn = !isAgent && isDeleting(event) ? fieldOf(event) : null;
    // The press has moved the caret once the page has heard of it.
    if (type === "pointerdown" && !isAgent) setTimeout(enter);
    // What the page makes of it may take a moment.
    due = (entries.size ? [50, 500, 3_000] : []).map((wait) => setTimeout(look, wait));
  }
  const isField = (/** @type {any} */ part) =>
    part?.isContentEditable ||
    part?.matches(
      "textarea, input:not([type=button], [type=submit], [type=reset], [type=checkbox], [type=radio], [type=file], [type=image], [type=range], [type=color])",
    );
  function focused() {
    let at = /** @type {any} */ (document.activeElement);
    while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement;
    return at;
  }
  /** The person puts their caret somewhere. */
  function enter() {
    const field = focused();
    own = isField(field) ? { field, caret: null } : null;
    if (own) world.velmoWrites?.('"caret"');
  }
  function leave(/** @type {Event} */ event) {
    const caret = getSelection();
    if (own && own.field === event.composedPath()[0] && own.field.isContentEditable && caret?.rangeCount)
      own.caret = caret.getRangeAt(0).cloneRange();
  }
  world.velmoComeBack = () => {
    if (!own?.field.isConnected) return false;
    const { field, caret } = own;
    if (focused() === field) return true;
    field.focus({ preventScroll: true });
    if (caret?.startContainer.isConnected) {
      getSelection()?.removeAllRanges();
      getSelection()?.addRange(caret);
    }
    return true;
  };
  function write(/** @type {any} */ event) {
    if (!event.isTrusted) return;
    const field = fieldOf(event);
    if (!isAgent) {
      deletesIn = /^(?:delete|history)/.test(event.inputType) ? field : null;
      own = { field: event.composedPath()[0], caret: null };
      // What an input method enters comes with no keys.
      world.velmoWrites?.('"caret"');
    }
    const isBegun = isFreeLine(field);
    // Some pages draw a field anew for each key.
    if ([...typed.keys()].some((other) => !other.isConnected)) look();
    if (!isAgent && !typed.size) setTimeout(look, 100);
    if (!isAgent && !typed.has(field)) {
      called = null;
      typed.set(field, { old: wordsOf(field), place: entries.get(field)?.place ?? placeOf(field) });
    }
    setTimeout(() => {
      noteEnd(field, isBegun);
      if (isAgent) look();
    });
  }
  function choose(/** @type {Event} */ event) {
    const field = /** @type {any} */ (event.composedPath()[0]);
    if (!event.isTrusted || isPutting || !field.matches?.(CHOICE)) return;
    if (!isAgent) {
      deletesIn = field;
      called = null;
      for (const other of entries.keys())
        if (other.type === "radio" && other.name === field.name && !other.checked) entries.delete(other);
      keep(field, { old: first(field), place: placeOf(field) });
    }
    look();
  }
  function submit(/** @type {any} */ { isTrusted, target }) {
    if (!isTrusted || isAgent) return;
    look();
    for (const [field, entry] of entries) if (field.form === target) entry.byPerson = true;
    look();
  }
  function keep(/** @type {any} */ field, /** @type {{ old: string, place: string }} */ before) {
    if (field.matches(SOON_AGAIN)) return;
    const known = entries.get(field) ?? { id: ++count, ...before };
    const words = wordsOf(field);
    if (!["", known.old].includes(words))
      entries.set(field, { ...known, field, at: Date.now(), about: world.velmoAbout(field), words, byPerson: false });
    else if (deletesIn === field) entries.delete(field);
  }
  const signsOf = (/** @type {string} */ text) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");
  /** Whether words are still there, among others or written another way, as pages do with numbers. */
  function holds(/** @type {string} */ now, /** @type {string} */ words) {
    return now.includes(words) || (signsOf(words) !== "" && signsOf(now).includes(signsOf(words)));
  }
  /** What has become of it all. */
  function look() {
    called = null;
    for (const [field, before] of typed) keep(field, before);
    typed.clear();
    for (const [field, entry] of entries) {
      const now = wordsOf(field);
      const isEmptied = ["", entry.old].includes(now);
      // Of a long text other lines may have come in sight.
      const isScrolled = isPart(field) && !isAgent && !isEmptied;
      if (field.isConnected && (isScrolled || deletesIn === field || holds(now, entry.words))) {
        if (isEmptied) entries.delete(field);
        else if (!isPart(field)) entry.words = now;
      } else {
        entries.delete(field);
        gone.push({ ...entry, byPerson: !isAgent });
      }
    }
    // The page may have drawn a field anew, or given back what it could not send.
    gone = gone.slice(-MAX_GONE).filter((entry) => {
      const field = entry.field.isConnected ? entry.field : fieldAt(entry.place);
      if (!field || !holds(wordsOf(field), entry.words)) return true;
      if (!entries.has(field)) entries.set(field, { ...entry, field, id: ++count, byPerson: false });
      return false;
    });
    const fields = [...gone, ...entries.values()].map((entry) => {
      const { id, at, place, about, words, byPerson } = entry;
      return { id, at, place, about, words, byPerson, isThere: entries.get(entry.field) === entry };
    });
    const telling = JSON.stringify({ document: name, frame: frameAddress(), fields });
    if (telling !== told && (told || fields.length)) world.velmoWrites?.(telling);
    told = telling;
  }
  /** Whether nothing stands yet in the line that the caret is in. */
  function isFreeLine(/** @type {any} */ field) {
    if (field.localName !== "textarea") return !getSelection()?.focusNode?.nodeValue?.trim();
    const [before, behind] = [field.value.slice(0, field.selectionStart), field.value.slice(field.selectionEnd)];
    return !`${before.split("\n").at(-1)}${behind.split("\n")[0]}`.trim();
  }
  /** Where the letter ends now. */
  function noteEnd(/** @type {any} */ field, /** @type {boolean} */ isBegun) {
    const caret = getSelection();
    const isEditor = field.isContentEditable && caret?.rangeCount && field.contains(caret.focusNode);
    if (!isEditor && field.localName !== "textarea") return;
    const end = isEditor ? caret.getRangeAt(0).cloneRange() : null;
    const behind = end?.cloneRange();
    behind?.setEnd(field, field.childNodes.length);
    const rest = behind ? String(behind).trim() : field.value.slice(field.selectionEnd);
    // Anything else only mends the letter, or adds to its middle.
    if (places.has(field) ? places.get(field).rest === rest : isBegun) places.set(field, { rest, end });
  }
  function listen() {
    for (const name of ["keydown", "pointerdown"]) addEventListener(name, act, true);
    // Some editors put in themselves what is pasted.
    for (const name of ["beforeinput", "paste"]) addEventListener(name, write, true);
    addEventListener("change", choose, true);
    addEventListener("submit", submit, true);
    addEventListener("focusout", leave, true);
  }
  world.velmoLook = () => look();
  listen();
  // A document that is written anew, as those of some editors are, forgets who listens.
  new MutationObserver(listen).observe(document, { childList: true });

  world.velmoAgent = (/** @type {string} */ how) => {
    // Whatever happened until now is the doing of whoever acted before.
    for (const timer of due) clearTimeout(timer);
    look();
    announced = how === "writes" ? 0 : Date.now();
    isAgent = true;
    deletesIn = null;
  };

  function put(/** @type {any} */ field, /** @type {string} */ words) {
    if (isTicked(field)) return wordsOf(field) === words || field.click();
    if (!field.isContentEditable) {
      field.value = words;
      for (const name of ["input", "change"]) field.dispatchEvent(new Event(name, { bubbles: true, composed: true }));
      return;
    }
    field.focus();
    getSelection()?.selectAllChildren(field);
    document.execCommand("insertText", false, words);
  }
  /**
   * Puts what was kept back into its fields, and gives the places in the list of what has found its own. Words that stood there
   * change places with it: the next press has them back.
   */
  world.velmoPutBack = (/** @type {(Entry & { frame: string })[]} */ kept) => {
    look();
    setTimeout(look);
    return kept.flatMap(({ frame, place, words }, at) => {
      called = null;
      const field = frame === frameAddress() && fieldAt(place);
      if (!field || isPart(field)) return [];
      const now = wordsOf(field);
      const own = entries.get(field);
      const old = own?.old ?? (field.isContentEditable ? "" : first(field));
      if (!["", old].includes(now) && !words.includes(now))
        gone.push({ id: ++count, at: Date.now(), field, place, about: world.velmoAbout(field), old, words: now, byPerson: true });
      entries.delete(field);
      deletesIn = null;
      isPutting = true;
      put(field, words);
      isPutting = false;
      keep(field, { old, place });
      return at;
    });
  };
})();
