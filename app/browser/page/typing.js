// Page script in an isolated world: reports what the person types and selects in form fields, and restores it on request.
(() => {
  const world = /** @type {any} */ (globalThis);
  // Velmo has connected to the page again. The lost connection may have left input blocked.
  if (world.velmoPutBack) return world.velmoIgnore(null);
  /** Random id of this document. A reload creates a new one. */
  const name = crypto.getRandomValues(new Uint32Array(4)).join("-");
  const address = () => location.href.split("#")[0];
  let here = address();
  /**
   * URL of this frame; empty for the main frame, whose URL may change. A frame that starts as about:blank keeps this script for its first
   * page.
   */
  function frameAddress() {
    if (self === top) return "";
    if (here === "about:blank") here = address();
    return here;
  }
  /** @type {Record<string, string[]>} */
  const INPUT = {
    mouse: ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"],
    keys: ["keydown", "keypress", "keyup"],
  };
  /** The kind of input that this document ignores, because the agent's input is meant for another one. @type {string | null} */
  let ignored = null;
  function ignore(/** @type {Event} */ event) {
    if (!event.isTrusted || !INPUT[ignored ?? ""]?.includes(event.type)) return;
    // Tab moves the focus before the key is released.
    world.velmoHasIgnored ||= event.type !== "keyup";
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  world.velmoIgnore = (/** @type {string | null} */ kind) => {
    ignored = kind;
    if (kind) world.velmoHasIgnored = false;
  };
  /** @typedef {{ id: number, at: number, field: any, place: string, about: object, old: string, words: string, byPerson: boolean }} Entry */
  /** Current input of the person, by field. @type {Map<any, Entry>} */
  const entries = new Map();
  /**
   * Texts that disappeared from their field without being deleted by the person. Whether they were submitted is unknown. @type {Entry[]}
   */
  let gone = [];
  const MAX_GONE = 20;
  let count = 0;
  let told = "";
  /**
   * Texts that were started on an empty line: what follows each text, and its end in a rich-text editor.
   * @type {WeakMap<any, { rest: string, end: Range | null }>}
   */
  const places = new WeakMap();
  world.velmoPlaces = places;
  /** When the agent announced its next input, and whether the last key press or click was the agent's. */
  let announced = 0;
  let isAgent = false;
  /** The field in which the person's last key press deletes text or undoes a change. @type {any} */
  let deletesIn = null;
  /** Timers that check the fields after the last key press or click. @type {ReturnType<typeof setTimeout>[]} */
  let due = [];
  /** Fields with input that wasn't checked yet, with their previous text. @type {Map<any, { old: string, place: string }>} */
  const typed = new Map();

  /** True while stored input is being restored. */
  let isPutting = false;
  /**
   * The person's last focused field, with the caret position if the field is a rich-text editor. @type {{ field: any, caret: Range | null }
   * | null}
   */
  let own = null;

  /** Search terms and user names aren't stored: they are quickly typed again. */
  const SOON_AGAIN =
    ":is(search, [role=search]) *, [type=search], [role=searchbox], [enterkeyhint=search], [autocomplete~=username], form:has([autocomplete=current-password]) *";
  const CHOICE =
    "select, [type=checkbox], [type=radio], [type=range], [type=color], [type^=date], [type=time], [type=month], [type=week]";

  /** Removes invisible characters that rich-text editors insert. Zero-width joiners stay: emoji and some scripts need them. */
  const plain = (/** @type {string} */ text) => text.replace(/[\u200b\u2060\ufeff]/g, "").trim();
  const isTicked = (/** @type {any} */ field) => /^(?:checkbox|radio)$/.test(field.type);
  const isLow = (/** @type {any} */ part) => part?.offsetHeight < 8 && getComputedStyle(part).display !== "contents";
  /** Returns the visible part of a code editor that takes its input in a hidden textarea, otherwise null. @returns {any} */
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
  /** Whether the field belongs to an editor that may render only the visible lines. */
  const isPart = (/** @type {any} */ field) => editorOf(field) !== null || field.querySelector(".cm-gap") !== null;
  /** Visible text of a code editor, without line numbers. */
  const linesOf = (/** @type {any} */ editor) =>
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    plain(editor.innerText.replaceAll("\u00a0", " ").replace(/^\d+\n/gm, ""));
  /** @returns {string} */
  function fieldText(/** @type {any} */ field) {
    if (isTicked(field)) return field.checked ? "☑" : "☐";
    const editor = editorOf(field);
    if (editor) return linesOf(editor);
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    return plain(field.value ?? (field.isContentEditable ? field.innerText : ""));
  }
  /** Default value of a field. */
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
  /** Identifies a field by its type, name and label, which stay the same after a reload. */
  function fieldSignature(/** @type {any} */ field) {
    const { type, name, id, label } = world.velmoAbout(field);
    return JSON.stringify([field.localName, type, name, label || id, isTicked(field) ? field.value : ""]);
  }
  /**
   * Cache of all fields with their keys, valid for one check: a page may have many fields.
   * @type {{ field: any, call: string }[] | null}
   */
  let called = null;
  function alike(/** @type {string} */ call) {
    called ??= fieldsIn(document).map((field) => ({ field, call: fieldSignature(field) }));
    return called.filter((one) => one.call === call).map(({ field }) => field);
  }
  function fieldKey(/** @type {any} */ field) {
    const call = fieldSignature(field);
    return `${alike(call).indexOf(field)} ${call}`;
  }
  function fieldAt(/** @type {string} */ place) {
    const [at = ""] = place.split(" ", 1);
    return alike(place.slice(at.length + 1))[Number(at)];
  }

  /** Returns the field of an event: for a rich-text editor its outermost editable element. */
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
    // Report the fields once more before the page unloads. The listener is added only after user input: Chromium skips the "Leave site?"
    // dialog if a `beforeunload` listener was added to the window before its document.
    addEventListener("beforeunload", world.velmoLook, true);
    for (const timer of due) clearTimeout(timer);
    // Check the fields before this key press or click takes effect: it may clear them, or change between agent and person.
    if (type === "pointerdown" || /^(?:Enter|Escape|Tab)$/.test(key) || isAgent || (deletesIn && !isDeleting(event)))
      checkFields();
    isAgent = Date.now() - announced < 1_000;
    announced = 0;
    // Some editors handle deletion themselves and emit no input event.
    deletesIn = !isAgent && isDeleting(event) ? fieldOf(event) : null;
    // Wait until the page has handled the click and the caret has moved.
    if (type === "pointerdown" && !isAgent) setTimeout(enter);
    // Check again later: pages may clear or redraw fields with a delay.
    due = (entries.size ? [50, 500, 3_000] : []).map((wait) => setTimeout(checkFields, wait));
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
  /** Reports that the person placed their caret in a field. */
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
    // The agent's own event isn't trusted.
    if (!event.isTrusted && event !== world.velmoTyping) return;
    const field = fieldOf(event);
    if (!isAgent) {
      deletesIn = /^(?:delete|history)/.test(event.inputType) ? field : null;
      own = { field: event.composedPath()[0], caret: null };
      // Input methods (IME) and dictation enter text without key events.
      world.velmoWrites?.('"caret"');
    }
    const isBegun = isFreeLine(field);
    // Some pages replace the field element on each key press.
    if ([...typed.keys()].some((other) => !other.isConnected)) checkFields();
    if (!isAgent && !typed.size) setTimeout(checkFields, 100);
    if (!isAgent && !typed.has(field)) {
      called = null;
      typed.set(field, { old: fieldText(field), place: entries.get(field)?.place ?? fieldKey(field) });
    }
    setTimeout(() => {
      noteEnd(field, isBegun);
      if (isAgent) checkFields();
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
      keep(field, { old: first(field), place: fieldKey(field) });
    }
    checkFields();
  }
  function submit(/** @type {any} */ { isTrusted, target }) {
    if (!isTrusted || isAgent) return;
    checkFields();
    for (const [field, entry] of entries) if (field.form === target) entry.byPerson = true;
    checkFields();
  }
  function keep(/** @type {any} */ field, /** @type {{ old: string, place: string }} */ before) {
    if (field.matches(SOON_AGAIN)) return;
    const known = entries.get(field) ?? { id: ++count, ...before };
    const words = fieldText(field);
    if (!["", known.old].includes(words))
      entries.set(field, { ...known, field, at: Date.now(), about: world.velmoAbout(field), words, byPerson: false });
    else if (deletesIn === field) entries.delete(field);
  }
  const signsOf = (/** @type {string} */ text) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");
  /** Whether `now` still contains `words`, ignoring case and punctuation: pages reformat numbers, for example. */
  function holds(/** @type {string} */ now, /** @type {string} */ words) {
    return now.includes(words) || (signsOf(words) !== "" && signsOf(now).includes(signsOf(words)));
  }
  /** Compares all fields with their recorded text and reports changes to Velmo. */
  function checkFields() {
    called = null;
    for (const [field, before] of typed) keep(field, before);
    typed.clear();
    for (const [field, entry] of entries) {
      const now = fieldText(field);
      const isEmptied = ["", entry.old].includes(now);
      // The editor may have scrolled and now render other lines.
      const isScrolled = isPart(field) && !isAgent && !isEmptied;
      if (field.isConnected && (isScrolled || deletesIn === field || holds(now, entry.words))) {
        if (isEmptied) entries.delete(field);
        else if (!isPart(field)) entry.words = now;
      } else {
        entries.delete(field);
        gone.push({ ...entry, byPerson: !isAgent });
      }
    }
    // The text may be back: the page replaced the field element, or restored the text after a failed submit.
    gone = gone.slice(-MAX_GONE).filter((entry) => {
      const field = entry.field.isConnected ? entry.field : fieldAt(entry.place);
      if (!field || !holds(fieldText(field), entry.words)) return true;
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
  /** Whether the line with the caret is empty. */
  function isFreeLine(/** @type {any} */ field) {
    if (field.localName !== "textarea") return !getSelection()?.focusNode?.nodeValue?.trim();
    const [before, behind] = [field.value.slice(0, field.selectionStart), field.value.slice(field.selectionEnd)];
    return !`${before.split("\n").at(-1)}${behind.split("\n")[0]}`.trim();
  }
  /** Updates the recorded end of the text that is being written. */
  function noteEnd(/** @type {any} */ field, /** @type {boolean} */ isBegun) {
    const caret = getSelection();
    const isEditor = field.isContentEditable && caret?.rangeCount && field.contains(caret.focusNode);
    if (!isEditor && field.localName !== "textarea") return;
    const end = isEditor ? caret.getRangeAt(0).cloneRange() : null;
    const behind = end?.cloneRange();
    behind?.setEnd(field, field.childNodes.length);
    const rest = behind ? String(behind).trim() : field.value.slice(field.selectionEnd);
    // Input elsewhere edits the middle of the text and doesn't move its end.
    if (places.has(field) ? places.get(field).rest === rest : isBegun) places.set(field, { rest, end });
  }
  function listen() {
    // First, so that no script of the page sees ignored input.
    for (const name of Object.values(INPUT).flat()) addEventListener(name, ignore, true);
    for (const name of ["keydown", "pointerdown"]) addEventListener(name, act, true);
    // Some editors handle paste themselves, without a `beforeinput` event.
    for (const name of ["beforeinput", "paste"]) addEventListener(name, write, true);
    addEventListener("change", choose, true);
    addEventListener("submit", submit, true);
    addEventListener("focusout", leave, true);
  }
  world.velmoLook = () => checkFields();
  listen();
  // `document.open()`, which some editors use, removes all listeners. Add them again.
  new MutationObserver(listen).observe(document, { childList: true });

  world.velmoAgent = (/** @type {string} */ how) => {
    // Attribute all changes so far to the previous actor.
    for (const timer of due) clearTimeout(timer);
    checkFields();
    announced = how === "writes" ? 0 : Date.now();
    isAgent = true;
    deletesIn = null;
  };

  function put(/** @type {any} */ field, /** @type {string} */ words) {
    if (isTicked(field)) return fieldText(field) === words || field.click();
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
   * Restores stored texts and returns the indexes of those whose field was found. Text that is replaced becomes restorable itself: the next
   * restore swaps it back.
   */
  world.velmoPutBack = (/** @type {(Entry & { frame: string })[]} */ kept) => {
    checkFields();
    setTimeout(checkFields);
    return kept.flatMap(({ frame, place, words }, at) => {
      called = null;
      const field = frame === frameAddress() && fieldAt(place);
      if (!field || isPart(field)) return [];
      const now = fieldText(field);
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
