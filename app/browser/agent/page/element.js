// Runs beside the scripts of a web page, on one element of it; a run of text stands for the element around it.
/** @this {any} */ (function (/** @type {string} */ action, /** @type {any[]} */ ...args) {
  const node = this;
  // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
  const textOf = (/** @type {any} */ part) => part?.innerText ?? part?.textContent ?? "";
  const element = node.nodeType === 3 ? (node.parentElement ?? node.getRootNode().host) : node;
  const root = element.getRootNode();
  const ACTIONABLE =
    "button, a[href], input, select, textarea, summary, [contenteditable=''], [contenteditable=true], [onclick], [role=button], [role=link], [role^=menuitem], [role=tab], [role=option], [role=switch], [role=checkbox], [role=radio], [role=treeitem]";
  const FRAME = "iframe, frame, object, embed";
  const BUTTON_TYPES = /^(button|submit|checkbox|radio|file|image|reset|hidden)$/;

  const parentOf = (/** @type {any} */ part) => part.assignedSlot ?? part.parentElement ?? part.getRootNode().host ?? null;
  /** What a press on a part presses. */
  function actionableOf(/** @type {any} */ part) {
    for (let at = part; at; at = parentOf(at)) {
      if (at.matches(ACTIONABLE)) return at;
      // A press on its label presses the button.
      if (at.control?.matches(BUTTON)) return at.control;
    }
    return null;
  }
  const deepest = (/** @type {any} */ found, /** @type {number} */ x, /** @type {number} */ y) => {
    for (let inner = found; inner?.shadowRoot; ) {
      inner = inner.shadowRoot.elementFromPoint(x, y);
      if (!inner || inner === found) break;
      found = inner;
    }
    return found;
  };
  const isNarrow = (/** @type {any} */ part, least = 12) => {
    const { width, height } = part.getBoundingClientRect();
    return width < least || height < least;
  };
  /** Some code editors take their text in a field that nobody sees, and show it themselves. */
  function codeEditor() {
    if (!(element.matches("textarea") || element.editContext) || element.getClientRects().length === 0) return null;
    let at = element.parentElement;
    if (!at || (!isNarrow(element) && !isNarrow(at))) return null;
    while (at && isNarrow(at, 24)) at = at.parentElement;
    return at?.matches("body, html") ? null : at;
  }
  const editor = codeEditor();
  /** A box that a page draws itself lies in the field's label, and the field is unseen. */
  const own = [...(editor ? [editor] : []), element, ...(element.labels ?? [])];
  const isOwn = (/** @type {any} */ found) => found && own.some((part) => part === found || part.contains(found));

  /** @returns {any} */
  function boxes() {
    if (node.nodeType === 3) {
      const range = document.createRange();
      range.selectNodeContents(node);
      return [...range.getClientRects()];
    }
    const all = own.flatMap((part) => [...part.getClientRects()]);
    return all.length ? all : [...element.children].flatMap((part) => [...part.getClientRects()]);
  }
  const SPOTS = [0.5, 0.25, 0.75, 0.1, 0.9];

  /** What somebody typed is none of its words. */
  const inputWords = (/** @type {any} */ input) => (/^(submit|button|reset)$/.test(input.type) ? input.value : input.alt);
  const wordsOf = (/** @type {any} */ part) =>
    [part.getAttribute("aria-label"), part.title, part.matches("input") ? inputWords(part) : textOf(part)]
      .filter(Boolean)
      .join(" · ");
  const labelOf = (/** @type {any} */ field) =>
    [...new Set([textOf(field.labels?.[0]), field.getAttribute("aria-label"), field.getAttribute("placeholder")])]
      .filter(Boolean)
      .join(" ");
  const ONE_SIGN = "input[maxlength='1']";
  /** @returns {string[]} */
  const nameOf = (/** @type {any} */ box) =>
    labelOf(box.shadowRoot?.querySelector("input") ?? box)
      .toLowerCase()
      .match(/\p{L}+/gu) ?? [];
  /** Boxes that are each named for themselves are questions of their own. */
  const isAskedWith = (/** @type {string[]} */ name, /** @type {string[]} */ other) =>
    !name.length || !other.length || other.some((word) => name.includes(word));
  /** What is asked for sign by sign and no secret: initials, and the parts of a date. */
  const NO_CODE =
    /(?<!\p{L})(?:initial|inicia|inizial|birth|geburt|naissance|nacimiento|nascita|nascimento|geboorte|year|month|jahr|monat|année|mois|año|mes|anno|mese|ano|jaar|maand)|^[dmyjtag]$/iu;
  function isNoCode(/** @type {any} */ box) {
    const legend = textOf(box.closest("fieldset")?.querySelector("legend"));
    const group = box.closest("[role=group]")?.getAttribute("aria-label") ?? "";
    return [nameOf(box).join(" "), legend, group].some((words) => NO_CODE.test(words));
  }
  const NUMERIC = "[type=tel], [type=number], [inputmode=numeric], [pattern*='\\\\d'], [pattern*='0-9']";
  /** Whether it is one of the few boxes for one sign each that take a code, and not part of a crossword or another grid. */
  function isInCodeRow() {
    if (!element.matches(ONE_SIGN)) return false;
    // Each box may be a web component of its own.
    const box = root.host && root.querySelectorAll("input").length === 1 ? root.host : element;
    const { top, height } = box.getBoundingClientRect();
    /** @type {Record<number, any[]>} */
    const lines = {};
    for (const other of box.getRootNode().querySelectorAll(box === element ? ONE_SIGN : box.localName)) {
      if (isNoCode(other)) continue;
      const line = Math.round((other.getBoundingClientRect().top - top) / (height || 1));
      lines[line] = [...(lines[line] ?? []), other];
    }
    const name = nameOf(box);
    if (isNoCode(box)) return false;
    const { length } = (lines[0] ?? []).filter((other) => isAskedWith(name, nameOf(other)));
    if (length < 3 || length > 8) return false;
    const rows = Object.values(lines).filter((line) => {
      const names = line.map(nameOf).filter((words) => words.length);
      return line.length > 2 && names.every((words) => isAskedWith(names[0] ?? [], words));
    });
    // A code may be asked for again, or the old one before the new.
    return rows.length < (element.matches(NUMERIC) ? 4 : box.closest("td, [role=gridcell]") ? 2 : 3);
  }
  const isFilled = (/** @type {any} */ field) => valueNow(field)?.trim().length > 0;
  const isLetter = (/** @type {any} */ field) => field.isContentEditable || field.matches("textarea");
  /** What belongs to an element: its form, or else the nearest part around it that holds such fields. */
  function fieldsBeside(/** @type {(field: any) => boolean} */ isWanted) {
    const form = element.form ?? element.closest("form");
    for (let at = form ?? element; at; at = form ? null : parentOf(at)) {
      const near = fieldsIn(at).filter(isWanted);
      if (near.length) return near;
    }
    return [];
  }
  const isByLetter = () => fieldsBeside(() => true).some((field) => isLetter(field) && isFilled(field));
  const BUTTON = "button, summary, [role=button], [role^=menuitem], input[type=submit], input[type=button], input[type=image]";
  const hasHand = (/** @type {any} */ part) => getComputedStyle(part).cursor === "pointer";
  const ROW = "[role=row], [role=option], [role=treeitem], tr, li";
  /** Whether what lies under the pointing hand is one of many, or more is written there than on a button. */
  function isRow() {
    let whole = element;
    for (let at = element; at && hasHand(at); at = parentOf(at)) whole = at;
    return !element.matches(BUTTON) && (whole.matches(ROW) || textOf(whole).trim().length > 30);
  }
  /** Some pages make theirs of any element: a few words under a pointing hand. */
  function isButton() {
    if (element.matches(BUTTON)) return true;
    if (element.matches("a, label, input, select, textarea, [role]") || !hasHand(element)) return false;
    const { length } = textOf(element).trim();
    return length > 0 && length <= 30;
  }
  /** The editors that parts of them were in: an editor may draw its text anew. @type {WeakMap<any, any>} */
  const editors = /** @type {any} */ (globalThis).velmoEditors ?? new WeakMap();
  /** @type {any} */ (globalThis).velmoEditors = editors;
  /** What takes the focus: of what is written in an editor, that is the editor. */
  function focusable() {
    if (!node.isConnected) return editors.get(node) ?? element;
    if (element.matches("input, textarea, select, button")) return element;
    let at = element;
    while (at !== document.body && at.parentElement?.isContentEditable) at = at.parentElement;
    editors.set(node, at);
    return at;
  }
  const isFocused = () =>
    root.activeElement === focusable() || (element.isContentEditable && element.contains(root.activeElement));
  const plain = (/** @type {string} */ text) => text.replace(/[\s-]/g, "");
  /** Whether the words repeat what stands in some field. */
  function tellsField(/** @type {string} */ words) {
    const said = plain(words);
    return fieldsIn(document).some((field) => plain(valueNow(field) ?? "") && said.includes(plain(valueNow(field))));
  }
  const leadsAway = () =>
    element.matches("a[href], area[href]") &&
    !element.matches("[download], [data-method], [data-turbo-method]") &&
    /^https?:$/.test(element.protocol) &&
    element.href.split("#")[0] !== location.href.split("#")[0];
  /** Not one that a script uses as a button. */
  const isPlainLink = () =>
    (leadsAway() || /^#!?\/./.test(element.hash)) && !element.matches("[onclick], [role]:not([role=link])");
  const isEditable = (/** @type {any} */ part = element) =>
    part.isContentEditable ||
    part.editContext ||
    part.matches("textarea") ||
    (part.matches("input") && !BUTTON_TYPES.test(part.type));
  const valueNow = (/** @type {any} */ part = focusable()) =>
    part.isContentEditable ? textOf(part) : (part.editContext?.text ?? part.value);
  /** @returns {any[]} */
  const fieldsIn = (/** @type {any} */ place) =>
    [...place.querySelectorAll("*")].flatMap((part) => [
      ...(part.matches("input, textarea, [contenteditable], body") && isEditable(part) ? [part] : []),
      ...(part.shadowRoot ? fieldsIn(part.shadowRoot) : []),
      // A frame of the same site, as editors have them.
      ...(part.contentDocument ? fieldsIn(part.contentDocument) : []),
    ]);
  /** How a mail begins to end: with its greeting, a signature, or the head of the mail that is answered. */
  const ENDING =
    /^\s*(?:(?:--|_{5,}|-{3,}[^-\n]+-{3,}|(?:(?:(?:kind|best|warm) )?regards|best wishes|(?:yours )?sincerely|mit freundlichen grüßen|(?:viele|liebe|beste|herzliche) grüße|cordialement|bien à vous|(?:un )?saludos?|cordiali saluti|(?:com os melhores )?cumprimentos|met vriendelijke groet(?:en)?),?)\s*\n|(?:from|von|de|da|van):.*\n\s*(?:sent|gesendet|envoyé|enviad[oa]|inviato|verzonden):)/i;
  /** The lines that say something, each with the place where its words end. What an editor quotes begins with ">" as well. */
  function linesIn() {
    /** @type {{ said: string, end: [any, number] }[]} */
    const lines = [];
    let isNew = true;
    const add = (/** @type {any} */ holder, /** @type {string} */ words, begin = "") => {
      let from = 0;
      for (const [at, said] of words.split("\n").entries()) {
        isNew ||= at > 0;
        if (said.trim()) {
          const before = isNew ? begin : lines.pop()?.said;
          lines.push({ said: before + said, end: [holder, from + said.trimEnd().length] });
          isNew = false;
        }
        from += said.length + 1;
      }
    };
    if (!element.isContentEditable) {
      add(element, element.value);
      return lines;
    }
    const parts = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let block = null; parts.nextNode(); ) {
      const part = /** @type {any} */ (parts.currentNode);
      if (part.localName === "br") isNew = true;
      if (part.nodeType !== 3) continue;
      const around = part.parentElement.closest("div, p, li, td, pre, blockquote");
      isNew ||= around !== block;
      block = around;
      add(part, part.nodeValue, part.parentElement.closest("blockquote") ? ">" : "");
    }
    return lines;
  }
  /** Where a person would go on writing: above the signature that a mail comes with, and above the mail that is answered. */
  function endOfWords() {
    const lines = linesIn();
    const isEditor = element.isContentEditable;
    // Mail programs leave the first line free for the answer.
    if (isEditor && lines.length && /^\s*\n/.test(valueNow(element))) return [element, 0];
    const ending = lines.findIndex(({ said }, at) => ENDING.test(`${said}\n${lines[at + 1]?.said}`));
    const own = ending < 0 ? [...lines] : lines.slice(0, ending);
    const endsWith = (/** @type {RegExp} */ kind) => kind.test(own.at(-1)?.said ?? "");
    const isAnswer = endsWith(/^\s*>/);
    while (endsWith(/^\s*>/)) own.pop();
    // "Bob wrote:" belongs to what he wrote.
    if (isAnswer && endsWith(/:\s*$/)) own.pop();
    if (own.length === lines.length) return [element, isEditor ? element.childNodes.length : element.value.length];
    return own.at(-1)?.end ?? [element, 0];
  }
  /** Where the letter ends that was begun on a free line of it. */
  function lastPlace() {
    const letter = /** @type {any} */ (globalThis).velmoPlaces?.get(element);
    if (!letter) return null;
    if (letter.end) return element.contains(letter.end.endContainer) ? [letter.end.endContainer, letter.end.endOffset] : null;
    return element.value?.endsWith(letter.rest) ? [element, element.value.length - letter.rest.length] : null;
  }
  const tell = (/** @type {string} */ name) => element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));

  /** A shadow or a selection would show letters without a colour: they become dots as well. */
  const HIDE = Object.entries({
    transition: "none",
    ...(element.matches(FRAME) || element.ownerSVGElement
      ? { visibility: "hidden" }
      : { "-webkit-text-fill-color": "transparent", "-webkit-text-security": "disc", "text-shadow": "none" }),
  });

  /** @type {Record<string, (...args: any[]) => any>} */
  const actions = {
    info() {
      const form = element.form ?? element.closest("form");
      const buttons = form ? [...form.querySelectorAll("button, input"), ...form.elements] : [];
      const submit = buttons.find((button) => /^(submit|image)$/.test(button.type) && !button.disabled);
      const language = element.closest("[lang]")?.lang || document.documentElement.lang;
      return {
        tag: element.localName ?? "",
        type: element.type ?? "",
        inCodeRow: isInCodeRow(),
        autocomplete: element.autocomplete || element.getAttribute("autocomplete") || "",
        name: element.getAttribute("name") ?? "",
        id: element.id,
        inputmode: element.getAttribute("inputmode") ?? "",
        maxlength: element.getAttribute("maxlength") ?? "",
        label: labelOf(element),
        editable: Boolean(isEditable()),
        manyLines: element.isContentEditable || element.matches("textarea") || Boolean(element.editContext),
        submit: submit ? wordsOf(submit) || "Submit" : null,
        isByLetter: isByLetter(),
        connected: node.isConnected,
        isFrame: element.matches(FRAME),
        language,
      };
    },

    isInCodeRow,

    isThere: () => node.isConnected,
    toMiddle: () => element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" }),

    /** A place at which a press hits this element and, where there is one, no button inside it. */
    point() {
      let spare = null;
      let isSeen = false;
      for (const { left, right, top, bottom } of boxes()) {
        const [from, to] = [Math.max(0, left), Math.min(innerWidth, right)];
        const [above, below] = [Math.max(0, top), Math.min(innerHeight, bottom)];
        if (to - from < 1 || below - above < 1) continue;
        isSeen = true;
        for (const down of SPOTS) {
          for (const along of SPOTS) {
            const [x, y] = [from + (to - from) * along, above + (below - above) * down];
            const found = root.elementFromPoint(x, y);
            if (!isOwn(found)) continue;
            const hit = deepest(found, x, y);
            if (!element.matches(FRAME) && hit.matches(FRAME)) continue;
            const pressed = actionableOf(hit);
            if (!pressed || own.includes(pressed) || pressed.contains(element)) return { x, y };
            spare ??= { x, y };
          }
        }
      }
      return spare ?? { error: isSeen ? "covered" : "hidden" };
    },

    /** What a press at a place presses; null when that is no part of this element any more. */
    pressed(x, y) {
      const found = root.elementFromPoint(x, y);
      if (!isOwn(found)) return null;
      return actionableOf(deepest(found, x, y)) ?? element;
    },
    actionable: () => actionableOf(element),
    words: (name) => ({
      words: wordsOf(element).slice(0, 5000),
      isButton: isButton(),
      // A link with a picture of its own size shows where it leads.
      isIcon: element.matches("a, [onclick]:not(input)") && boxes().every((/** @type {DOMRect} */ { width }) => width <= 48),
      isLink: isPlainLink(),
      isRow: isRow(),
      isByLetter: isByLetter(),
      isDisabled: element.matches(":disabled, [aria-disabled=true]"),
      // A list only opens.
      isForFile: (element.closest("label")?.control ?? element).matches("input[type=file]"),
      isEditable: Boolean(isEditable()) || element.matches("select"),
      language: element.closest("[lang]")?.lang || document.documentElement.lang,
      tellsField: tellsField(name + wordsOf(element)),
      holdsFields: element.querySelector("input, textarea, select, [contenteditable]") !== null,
    }),

    /** The field whose words go with Enter, or with a press on a button: the letter beside it, or else the line that says most. */
    written() {
      // Enter in a line of a form sends the letter in it.
      if (isEditable() && (isLetter(element) || !element.form)) return focusable();
      const isSeen = (/** @type {any} */ field) =>
        isFilled(field) && field.checkVisibility() && !field.matches("[type=search], [role=searchbox]");
      const length = (/** @type {any} */ field) => valueNow(field).length;
      const longest = (/** @type {any[]} */ fields) => fields.sort((one, other) => length(other) - length(one))[0] ?? null;
      const letter = longest(fieldsBeside((field) => isLetter(field) && isSeen(field)));
      return letter ?? (isEditable() ? focusable() : longest(fieldsBeside(isSeen)));
    },

    /** For a frame: where a place inside it lies around it; nothing when something else covers it there. */
    through(x, y) {
      const box = element.getBoundingClientRect();
      const style = getComputedStyle(element);
      const scale = element.offsetWidth ? box.width / element.offsetWidth : 1;
      const at = {
        x: box.left + (element.clientLeft + Number.parseFloat(style.paddingLeft) + x) * scale,
        y: box.top + (element.clientTop + Number.parseFloat(style.paddingTop) + y) * scale,
      };
      return root.elementFromPoint(at.x, at.y) === element ? at : { error: "covered" };
    },

    focus() {
      focusable().focus();
      return isFocused();
    },
    isFocused,
    /** Whether the caret was put somewhere in it. A click into the midst of words only chose the field. */
    isPlaced(by) {
      if (!isFocused() || element.editContext) return false;
      const selection = getSelection();
      const isText = selection?.anchorNode?.nodeType === 3;
      const [words, at] = element.isContentEditable
        ? [isText ? selection?.anchorNode?.nodeValue : "", selection?.anchorOffset]
        : [element.value, element.selectionStart];
      if (element.isContentEditable && !element.contains(selection?.anchorNode ?? null)) return false;
      // An editor that drew itself anew has lost it.
      if (by === "type") return selection?.anchorNode !== focusable();
      return by === "key" || !/^[^\n]{2}/.test(words.slice(Math.max(0, at - 1), at + 1));
    },
    /** Whether the next letter takes the place of something. */
    isMarked: () =>
      element.isContentEditable ? getSelection()?.isCollapsed === false : element.selectionStart !== element.selectionEnd,
    /** Marks everything in a field, or puts the caret where its words go on; false where that takes a key. */
    mark(all) {
      if (element.editContext) return true;
      if (all) {
        if (element.isContentEditable) getSelection()?.selectAllChildren(element);
        else element.select();
        return true;
      }
      // Fields for e-mail addresses and numbers have no caret that a script may move.
      if (!element.isContentEditable && element.selectionEnd === null) return false;
      const last = lastPlace();
      const place = last ?? endOfWords();
      const goThere = () => {
        if (element.isContentEditable) getSelection()?.collapse(place[0], place[1]);
        else element.setSelectionRange(place[1], place[1]);
      };
      goThere();
      if (last || place[0] !== element || place[1] !== 0 || /^\s*(?:\n|$)/.test(valueNow())) return true;
      document.execCommand(element.isContentEditable ? "insertParagraph" : "insertText", false, "\n\n");
      goThere();
      return true;
    },
    value: () => (editor ? textOf(editor) : valueNow()),
    isCodeEditor: () => editor !== null,
    /** Code editors indent what is typed, and take what is pasted as it is. False where nobody takes it. */
    paste(text) {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      return !element.dispatchEvent(
        new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true }),
      );
    },
    /** Keeps what the field holds at its next input, before the page makes something of it. */
    awaitInput() {
      const world = /** @type {any} */ (globalThis);
      world.velmoTaken = null;
      const keep = () => {
        world.velmoTaken = valueNow();
      };
      addEventListener("input", keep, { capture: true, once: true });
    },
    inputTaken: () => /** @type {any} */ (globalThis).velmoTaken,
    /** For fields that are no text, such as dates; false when the field does not take the value. */
    set(value) {
      const before = element.value;
      element.value = value;
      const isTaken =
        element.type === "range"
          ? Number(element.value) === Number(value)
          : value.toLowerCase().startsWith(element.value.toLowerCase());
      if (element.value === "" || !isTaken) {
        element.value = before;
        return false;
      }
      tell("input");
      tell("change");
      return true;
    },

    /** Shows the person which button a question is about, until it is answered. */
    ring(on) {
      if (on) element.style.setProperty("outline", "3px solid #b4560f", "important");
      else element.style.removeProperty("outline");
      if (on) element.style.setProperty("outline-offset", "3px", "important");
      else element.style.removeProperty("outline-offset");
    },
    /** Keeps what it holds out of a picture, until `uncover`; false when it was kept out already. */
    cover() {
      const { style, dataset } = element;
      if (dataset.velmoStyle !== undefined && HIDE.every(([name, value]) => style.getPropertyValue(name) === value)) return false;
      dataset.velmoStyle = element.getAttribute("style") ?? "";
      for (const [name, value] of HIDE) style.setProperty(name, value, "important");
      return true;
    },
    uncover() {
      const style = element.dataset.velmoStyle;
      if (style === undefined) return;
      delete element.dataset.velmoStyle;
      if (style) element.setAttribute("style", style);
      else element.removeAttribute("style");
    },

    /** Chooses what was asked for once its text is known and agreed to; before that, only tells it. */
    choose(wanted, agreed) {
      if (!element.matches("select")) return { error: "That element is not a drop-down list." };
      const options = [...element.options];
      const plain = (/** @type {string} */ text) => text.trim().toLowerCase();
      const option =
        options.find((item) => item.value === wanted || item.text.trim() === wanted) ??
        options.find((item) => plain(item.value) === plain(wanted) || plain(item.text) === plain(wanted));
      if (!option || option.disabled) return { choices: options.map((item) => item.text.trim()).slice(0, 200) };
      const found = option.text.trim();
      if (found !== agreed) return { found };
      option.selected = true;
      tell("input");
      tell("change");
      return { found, chosen: true };
    },
  };
  return actions[action]?.(...args);
});
