// Runs beside the scripts of a web page: notes what the person writes there.
(() => {
  const world = /** @type {any} */ (globalThis);
  if (world.velmoWritten) return;
  /**
   * The fields that the person wrote in, with what stood there before and stands there now, and when they began and last wrote.
   * @type {Map<any, { old: string, now: string, since: number, at: number }>}
   */
  const entries = new Map();
  /** Letters that were begun on a free line: what stands behind them, and where in an editor they end. @type {WeakMap<any, { rest: string, end: Range | null }>} */
  const places = new WeakMap();
  world.velmoPlaces = places;
  /** When the agent said that it writes next, and whether it was the last to use a key or the pointer. */
  let announced = 0;
  let isAgent = false;

  /** The field that the person was last in, with the caret of an editor. @type {{ field: any, caret: Range | null } | null} */
  let own = null;

  /** What people look for and sign in with is soon typed again. */
  const SOON_AGAIN =
    ":is(search, [role=search]) *, [type=search], [role=searchbox], [enterkeyhint=search], [type=password], [type=email], [autocomplete~=username], [autocomplete~=one-time-code]";
  const SEARCH = /(?<!\p{L})(?:search|such|recherch|busca|cerca|pesquis|zoek|filter)|^q$/iu;
  /** A web component may let nobody look inside. */
  const UNSEEN = "\0";

  const plain = (/** @type {string} */ text) => text.replace(/\p{Cf}/gu, "").trim();
  /** Editors leave signs in themselves that nobody sees. @returns {string} */
  const wordsOf = (/** @type {any} */ field) =>
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    plain(field.value ?? (field.isContentEditable ? field.innerText : UNSEEN));
  const nameOf = (/** @type {any} */ field) =>
    field.labels?.[0]?.textContent || field.getAttribute("aria-label") || field.placeholder || field.title || "";
  const isSoonAgain = (/** @type {any} */ field) =>
    field.matches(SOON_AGAIN) ||
    (field.localName === "input" && [nameOf(field), field.placeholder, field.name, field.id].some((name) => SEARCH.test(name)));

  /** Whether nothing is left there of what the person wrote. */
  const isLeft = (/** @type {any} */ field) => !field.isConnected || ["", entries.get(field)?.old].includes(wordsOf(field));

  function act(/** @type {Event} */ { isTrusted, type }) {
    if (!isTrusted) return;
    isAgent = Date.now() - announced < 1_000;
    announced = 0;
    // The press has moved the caret once the page has heard of it.
    if (type === "pointerdown" && !isAgent) setTimeout(enter);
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
  function write(/** @type {Event} */ event) {
    let field = /** @type {any} */ (event.composedPath()[0]);
    while (field !== document.body && field.parentElement?.isContentEditable) field = field.parentElement;
    const now = wordsOf(field);
    if (!event.isTrusted || (event.type === "paste" && now === UNSEEN)) return;
    if (!isAgent) {
      own = { field: event.composedPath()[0], caret: null };
      // What an input method enters comes with no keys.
      world.velmoWrites?.('"caret"');
    }
    const isBegun = isFreeLine(field);
    setTimeout(() => noteInput(field, isBegun));
    follow();
    // What comes after a message that was sent is another one.
    for (const written of entries.keys()) if (isLeft(written)) entries.delete(written);
    // What the agent puts in place of everything is its own.
    if (isAgent && String(getSelection()).trim() === now) entries.delete(field);
    if (!entries.has(field) && (isAgent || isSoonAgain(field))) return;
    const at = Date.now();
    entries.set(field, { old: now === UNSEEN ? "" : now, now, since: at, ...entries.get(field), at });
  }
  /** Whether nothing stands yet in the line that the caret is in. */
  function isFreeLine(/** @type {any} */ field) {
    if (field.localName !== "textarea") return !getSelection()?.focusNode?.nodeValue?.trim();
    const [before, behind] = [field.value.slice(0, field.selectionStart), field.value.slice(field.selectionEnd)];
    return !`${before.split("\n").at(-1)}${behind.split("\n")[0]}`.trim();
  }
  /** What the page made of it. */
  function noteInput(/** @type {any} */ field, /** @type {boolean} */ isBegun) {
    const entry = entries.get(field);
    if (entry && field.isConnected) entry.now = wordsOf(field);
    world.velmoWrites?.('"words"');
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
  /** A page may draw a field anew, with the same words in it. */
  function follow() {
    for (const [field, entry] of entries) {
      if (field.isConnected) continue;
      const all = [...document.querySelectorAll("input, textarea, [contenteditable]")];
      const heir = all.find((other) => !entries.has(other) && wordsOf(other) === entry.now);
      if (!heir) continue;
      entries.delete(field);
      entries.set(heir, entry);
    }
  }
  function listen() {
    for (const name of ["keydown", "pointerdown"]) addEventListener(name, act, true);
    // Some editors put in themselves what is pasted.
    for (const name of ["beforeinput", "paste"]) addEventListener(name, write, true);
    addEventListener("focusout", leave, true);
    // The last moment at which the page can say what is still there.
    addEventListener("beforeunload", () => {
      const gone = [...entries].flatMap(([field, { at }]) => (isLeft(field) ? [at] : []));
      if (gone.length) world.velmoWrites?.(JSON.stringify(gone));
    });
  }
  listen();
  // A document that is written anew, as those of some editors are, forgets who listens.
  new MutationObserver(listen).observe(document, { childList: true });

  world.velmoAgent = (/** @type {string} */ how) => {
    announced = how === "presses" ? Date.now() : 0;
    isAgent = true;
  };

  world.velmoWritten = () => {
    follow();
    return [...entries]
      .filter(([field]) => !isLeft(field))
      .map(([field, entry]) => ({
        ...entry,
        words: wordsOf(field),
        isLetter: field.localName === "textarea" || field.isContentEditable,
        isFocused: field.getRootNode().activeElement === field,
        label: nameOf(field).trim().split("\n")[0].slice(0, 100),
        name: field.getAttribute("name") ?? "",
        id: field.id,
      }));
  };

  /** All that is said in a part of the page, also by fields and web components. @returns {string} */
  const saidIn = (/** @type {any} */ part) =>
    [...part.querySelectorAll("*")]
      .map((inner) => (inner.shadowRoot ? saidIn(inner.shadowRoot) : (inner.value ?? "")))
      // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
      .concat([...part.children].map((child) => child.innerText ?? ""))
      .join("\n");
  const inOneLine = (/** @type {string} */ text) => plain(text).replace(/\s+/g, " ");
  world.velmoShows = (/** @type {string} */ words) => inOneLine(saidIn(document)).includes(inOneLine(words));
})();
