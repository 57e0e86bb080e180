// Page script in an isolated world: runs one of the `actions` below on an element. `this` may also be a text node or a pseudo-element, such
// as an icon of an icon font, which stand for their parent element.
/** @this {any} */ (function (/** @type {string} */ action, /** @type {any[]} */ ...args) {
  const node = this.nodeType ? this : this.element;
  // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
  const textOf = (/** @type {any} */ part) => part?.innerText ?? part?.textContent ?? "";
  const element = node.nodeType === 3 ? (node.parentElement ?? node.getRootNode().host) : node;
  const root = element.getRootNode();
  const form = element.form ?? element.closest("form");
  const language = element.closest("[lang]")?.lang || document.documentElement.lang;
  const ACTIONABLE =
    "button, a[href], input, select, option, textarea, summary, [contenteditable=''], [contenteditable=true], [onclick], [role=button], [role=link], [role^=menuitem], [role=tab], [role=option], [role=switch], [role=checkbox], [role=radio], [role=treeitem]";
  const FRAME = "iframe, frame, object, embed";
  const BUTTON_TYPES = /^(button|submit|checkbox|radio|file|image|reset|hidden)$/;

  const parentOf = (/** @type {any} */ part) => part.assignedSlot ?? part.parentElement ?? part.getRootNode().host ?? null;
  /** The element and its ancestors. @returns {any[]} */
  const withAncestors = (/** @type {any} */ part) => (part ? [part, ...withAncestors(parentOf(part))] : []);
  const around = withAncestors(parentOf(element));
  /** Whether a part of the page has text. The characters of icon fonts are for private use. */
  const hasText = (/** @type {any} */ part) => /[^\s\p{Co}]/u.test(textOf(part));
  const widthOf = (/** @type {any} */ part) => part.getBoundingClientRect().width;
  const overlaps = (/** @type {any} */ one, /** @type {any} */ other) => {
    const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
  };
  /** Whether a part of a label shows its checkbox or other control: it covers the control, or there is nothing else in the label. */
  function showsControl(/** @type {any} */ part) {
    const label = part.closest("label");
    return label?.control && (!hasText(label) || overlaps(part, label.control));
  }
  /** Whether nothing is written on a small part of the page. A script may have made it a button, such as a trash icon in a table. */
  const isIcon = (/** @type {any} */ part) =>
    (part.matches("a, [onclick]:not(input)") || (!part.matches(`${ACTIONABLE}, td, [role=gridcell]`) && !showsControl(part))) &&
    widthOf(part) <= 48 &&
    (part.localName === "svg" || !hasText(part));
  /** Returns the button, link, field or icon that a click on this element activates, or null. A click on a label clicks its control. */
  function actionableOf(/** @type {any} */ part) {
    const found = withAncestors(part).find((at) => at.matches(ACTIONABLE) || at.control?.matches(BUTTON));
    const image = part.ownerSVGElement ?? part;
    // An icon that fills most of a button is the button's own. A row that works as a button may contain others, such as a trash icon.
    const isOwnIcon = found && widthOf(image) >= widthOf(found) / 2;
    if (!isOwnIcon && isIcon(image)) return image;
    return found?.matches(ACTIONABLE) ? found : (found?.control ?? null);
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
  /** Returns the visible part of a code editor that takes its input in a hidden textarea, otherwise null. */
  function codeEditor() {
    if (!(element.matches("textarea") || element.editContext) || element.getClientRects().length === 0) return null;
    let at = element.parentElement;
    if (!at || (!isNarrow(element) && !isNarrow(at))) return null;
    while (at && isNarrow(at, 24)) at = at.parentElement;
    return at?.matches("body, html") ? null : at;
  }
  const editor = codeEditor();
  /** Elements that count as this one. Custom checkboxes are drawn inside the label, while the real input is hidden. */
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
  /** Returns a point at which a click hits this element, if possible no button inside it. The error is "covered" or "hidden". */
  function point(hitAt = (/** @type {number} */ x, /** @type {number} */ y) => root.elementFromPoint(x, y)) {
    let spare = null;
    let isSeen = false;
    for (const { left, right, top, bottom } of boxes()) {
      const [from, to] = [Math.max(0, left), Math.min(innerWidth, right)];
      const [above, below] = [Math.max(0, top), Math.min(innerHeight, bottom)];
      if (to - from < 2 || below - above < 2) continue;
      isSeen = true;
      for (const down of SPOTS) {
        for (const along of SPOTS) {
          // DevTools finds elements at whole pixels only.
          const [x, y] = [Math.round(from + (to - from) * along), Math.round(above + (below - above) * down)];
          const found = hitAt(x, y);
          if (!isOwn(found)) continue;
          const hit = deepest(found, x, y);
          if (!element.matches(FRAME) && hit.matches(FRAME)) continue;
          const pressed = actionableOf(hit);
          // A table cell without text stands for its icon, which may have no ref.
          const isCellIcon = pressed && isIcon(pressed) && element.matches("td, [role=gridcell]") && !hasText(element);
          if (!pressed || isCellIcon || own.includes(pressed) || pressed.contains(element)) return { x, y };
          spare ??= { x, y };
        }
      }
    }
    return spare ?? { error: isSeen ? "covered" : "hidden" };
  }
  const toMiddle = () => element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  /**
   * Whether text goes to a field that can't be seen: it is transparent, or no click reaches it, even after scrolling. Terminals have such
   * fields, and run what is typed into them.
   */
  function isHiddenField() {
    const opacity = [element, ...around].reduce((product, part) => product * Number(getComputedStyle(part).opacity), 1);
    if (editor || opacity < 0.1 || (element.matches("textarea") && isNarrow(element))) return true;
    // Menus, dialogs and cookie notices cover a field only for a while, but a canvas may show a terminal.
    const isMissed = () =>
      "error" in
      point((x, y) => root.elementsFromPoint(x, y).find((/** @type {any} */ part) => isOwn(part) || part.matches("canvas")));
    if (!isMissed()) return false;
    const scrolled = around.map((part) => ({ part, left: part.scrollLeft, top: part.scrollTop }));
    toMiddle();
    const isHidden = isMissed();
    for (const { part, left, top } of scrolled) part.scrollTo({ left, top, behavior: "instant" });
    return isHidden;
  }

  /** Label of an input button. Typed values aren't labels. */
  const inputWords = (/** @type {any} */ input) => (/^(submit|button|reset)$/.test(input.type) ? input.value : input.alt);
  const elementLabel = (/** @type {any} */ part) =>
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
  /** Inputs whose labels share no word are separate questions, not one code. */
  const isAskedWith = (/** @type {string[]} */ name, /** @type {string[]} */ other) =>
    !name.length || !other.length || other.some((word) => name.includes(word));
  /** Labels of single-character inputs that aren't codes: initials and parts of a date. */
  const NO_CODE =
    /(?<!\p{L})(?:initial|inicia|inizial|birth|geburt|naissance|nacimiento|nascita|nascimento|geboorte|year|month|jahr|monat|année|mois|año|mes|anno|mese|ano|jaar|maand)|^[dmyjtag]$/iu;
  function isNoCode(/** @type {any} */ box) {
    const legend = textOf(box.closest("fieldset")?.querySelector("legend"));
    const group = box.closest("[role=group]")?.getAttribute("aria-label") ?? "";
    return [nameOf(box).join(" "), legend, group].some((words) => NO_CODE.test(words));
  }
  const NUMERIC = "[type=tel], [type=number], [inputmode=numeric], [pattern*='\\\\d'], [pattern*='0-9']";
  /** Whether the element is one of 3 to 8 single-character inputs in a row that take a code, not part of a crossword or another grid. */
  function isInCodeRow() {
    if (!element.matches(ONE_SIGN)) return false;
    // Each input may be in its own web component.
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
    // Up to two or three rows: the code may have to be repeated, or the old one entered before the new one.
    return rows.length < (element.matches(NUMERIC) ? 4 : box.closest("td, [role=gridcell]") ? 2 : 3);
  }
  const isFilled = (/** @type {any} */ field) => valueNow(field)?.trim().length > 0;
  const isLetter = (/** @type {any} */ field) => field.isContentEditable || field.matches("textarea");
  /** Fields that belong to the element: those of its form, or of the nearest ancestor that contains matching fields. */
  function fieldsBeside(/** @type {(field: any) => boolean} */ isWanted) {
    for (let at = form ?? element; at; at = form ? null : parentOf(at)) {
      const near = fieldsIn(at).filter(isWanted);
      if (near.length) return near;
    }
    return [];
  }
  const isSearchField = () => element.matches("[type=search], [role=searchbox], [role=search] *, search *");
  /** The buttons that submit the element's form. They may be outside of it. */
  function submitButtons() {
    if (!form) return [];
    return [...form.getRootNode().querySelectorAll("button, input")].filter(
      (part) => part.form === form && /^(submit|image)$/.test(part.type) && !part.disabled,
    );
  }
  const isByLetter = () => fieldsBeside(() => true).some((field) => isLetter(field) && isFilled(field));
  const BUTTON = "button, summary, [role=button], [role^=menuitem], input[type=submit], input[type=button], input[type=image]";
  const hasHand = (/** @type {any} */ part) => getComputedStyle(part).cursor === "pointer";
  const CHOICE =
    "[type=checkbox], [type=radio], [role=checkbox], [role=radio], [role=switch], [role=option], [role=menuitemradio], [role=menuitemcheckbox]";
  const ROW = "[role=row], [role=option], [role=treeitem], tr, li";
  /** Whether the clickable area is a list or table row, or has more text than a button. */
  function isRow() {
    let whole = element;
    for (let at = element; at && hasHand(at); at = parentOf(at)) whole = at;
    return !element.matches(BUTTON) && (whole.matches(ROW) || textOf(whole).trim().length > 30);
  }
  /**
   * Whether an app asks for access to an account: OAuth pages are recognised by their parameters. If such a page has text fields, the person
   * only signs in there.
   */
  function isAppConsent() {
    const sent = [...(element.form?.elements ?? [])].map(({ name }) => name);
    const names = new Set([...sent, ...new URLSearchParams(location.search).keys()]);
    return (
      names.has("client_id") &&
      (/oauth/i.test(location.pathname) || ["redirect_uri", "response_type", "scope"].some((name) => names.has(name))) &&
      !fieldsIn(document).some((field) => field.checkVisibility())
    );
  }
  const DIALOG = "dialog, [role=dialog], [role=alertdialog], [aria-modal=true]";
  const SIGNS_IN =
    "[type=email], [type=password], [autocomplete~=username], [autocomplete~=street-address], [autocomplete~=address-line1]";
  /** Parts of a page that say nothing about their surroundings: controls, dialogs, and entries with links of their own. */
  const APART = `${ACTIONABLE}, ${DIALOG}, :is(${ROW}, article):has(a[href], button)`;
  const UNTICKED = "[type=checkbox]:not(:checked), [type=radio]:not(:checked)";
  /** What a part of the page says about the element: its visible text without such parts and unticked choices. @returns {string} */
  function statementOf(/** @type {any} */ part) {
    if (part.nodeType !== 1) return part.nodeType === 3 ? part.nodeValue : "";
    if (!part.checkVisibility() && getComputedStyle(part).display !== "contents") return "";
    if (!around.includes(part) && (part.matches(APART) || part.control?.matches(UNTICKED))) return "";
    const within = part.assignedNodes?.({ flatten: true }) ?? (part.shadowRoot ?? part).childNodes;
    return [part.alt, ...[...within].map(statementOf)].join(" ").slice(-2_000);
  }
  /**
   * What a label such as "Yes" answers: the text of the element's dialog, otherwise the nearest text before the element or directly behind
   * it. Also returns whether there is a field for a login or an address, where "Continue" only leads on.
   */
  function questionAround(/** @type {any} */ dialog) {
    const hasLogin = (/** @type {any} */ part) => part.querySelector?.(SIGNS_IN)?.checkVisibility();
    if (dialog) return { question: statementOf(dialog), isSignIn: hasLogin(dialog) };
    let isSignIn = element.matches(SIGNS_IN);
    for (let at = element; at && at !== document.body; at = parentOf(at)) {
      let question = "";
      for (let part = at.previousSibling; part && question.length < 300; part = part.previousSibling) {
        question = `${statementOf(part)} ${question}`;
        isSignIn ||= part.matches?.(SIGNS_IN) || hasLogin(part);
      }
      if (at === element && !/\p{L}/u.test(question))
        for (let part = at.nextSibling; part && !part.matches?.(ACTIONABLE); part = part.nextSibling)
          question += statementOf(part);
      if (/\p{L}/u.test(question)) return { question: question.replace(/\s+/g, " "), isSignIn };
    }
    return { question: "", isSignIn };
  }
  const OPENS = "[aria-haspopup], [aria-expanded]";
  const SWITCHES = `${OPENS}, [aria-pressed]`;
  const isSubmit = () => Boolean(element.form && (isEditable() || /^(submit|image)$/.test(element.type)));
  /** Whether the element submits a form or is in a dialog, except controls that only open, switch or pick something there. */
  const completes = () =>
    !element.matches(SWITCHES) &&
    !element.closest("[role=tab], [role=option], [role=gridcell], [role=grid] td, [role=toolbar], summary") &&
    (isSubmit() || around.some((part) => part.matches(DIALOG)));
  /** Returns the texts and buttons around the element, which say what a label such as "Allow" means. See `Surroundings` in `risk.ts`. */
  function surroundings() {
    const others = (/** @type {any} */ part) =>
      [part, part.shadowRoot]
        .flatMap((root) => [...(root?.querySelectorAll(`${BUTTON}, [onclick], a[href]`) ?? [])])
        .filter((one) => !one.contains(element) && !element.contains(one));
    /** Whether a part has more text than its buttons of this kind. */
    const isText = (/** @type {any} */ part, kind = "*") => {
      const controls = others(part).filter((one) => one.matches(kind));
      const [all, ...own] = [part, element, ...controls].map((one) => one.textContent.replace(/\s/g, "").length);
      return all > own.reduce((sum, length) => sum + length);
    };
    // A fixed bar that contains only buttons and links belongs to the page.
    const dialog = around.find((part) => part.matches(DIALOG) || (getComputedStyle(part).position === "fixed" && isText(part)));
    const block = textOf(dialog ?? around.find((part) => isText(part, BUTTON)));

    const holder = dialog?.getRootNode() ?? document;
    const here = [element, ...around].find((part) => part.getRootNode() === holder);
    const headings = [...(dialog ?? document).querySelectorAll("h1, h2, h3, [role=heading]")];
    const before = headings.filter((one) => one.compareDocumentPosition(here) & Node.DOCUMENT_POSITION_FOLLOWING);
    const label = document.getElementById(dialog?.getAttribute("aria-labelledby") ?? "");
    // A page's title may quote a message that the page shows below the element.
    const title = dialog ? dialog.getAttribute("aria-label") : headings.length ? "" : document.title;
    const join = (/** @type {any[]} */ texts) => [...new Set(texts.filter(Boolean))].join(" · ").replace(/\s+/g, " ");
    const heading = join([title, ...[label, before[0], before.at(-1)].map(textOf)]);

    const { top, height } = element.getBoundingClientRect();
    /** The buttons and links in a place that are at most some lines above or below the element. */
    const near = (/** @type {any} */ place, /** @type {number} */ lines) =>
      place ? others(place).filter((one) => Math.abs(one.getBoundingClientRect().top - top) < lines * height) : [];
    const group = around.find((part) => others(part).length > 0);
    return {
      heading,
      // A dialog's "Cancel" may be in another group of the same line.
      beside: join([...near(group, 3), ...near(dialog, 1)].map(elementLabel)),
      // A longer text is the page itself, parts of which may change at any time.
      block: block.length < 2_000 ? block : "",
      isInDialog: dialog !== undefined,
      isDecision: completes(),
      isSubmit: isSubmit(),
      ...questionAround(dialog),
      isAppConsent: isAppConsent(),
    };
  }
  /** The element's label. That of an icon may be on its wrapper. */
  function ownLabel() {
    const end = isIcon(element) ? around.findIndex((part) => part.childElementCount > 1 || !isIcon(part)) : 0;
    return [element, ...around.slice(0, end)].map(elementLabel).filter(Boolean).join(" · ");
  }
  /** Whether the element is a button. Some pages use any element: a short text with a pointer cursor, except in clickable table rows. */
  function isButton() {
    if (element.matches(BUTTON)) return true;
    if (element.matches("a, label, input, select, textarea, [role]") || !hasHand(element)) return false;
    const row = element.closest("tr, [role=row]");
    if (row && hasHand(row)) return false;
    const { length } = textOf(element).trim();
    return length > 0 && length <= 30;
  }
  /** The rich-text editor of each element seen: the editor may replace its elements. @type {WeakMap<any, any>} */
  const editors = /** @type {any} */ (globalThis).velmoEditors ?? new WeakMap();
  /** @type {any} */ (globalThis).velmoEditors = editors;
  /** Returns the element that takes the focus: inside a rich-text editor, the editor itself. */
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
  /** Whether the text contains the value of a field on the page. */
  function tellsField(/** @type {string} */ words) {
    const said = plain(words);
    return fieldsIn(document).some((field) => plain(valueNow(field) ?? "") && said.includes(plain(valueNow(field))));
  }
  const leadsAway = () =>
    element.matches("a[href], area[href]") &&
    !element.matches("[download], [data-method], [data-turbo-method]") &&
    /^https?:$/.test(element.protocol) &&
    element.href.split("#")[0] !== location.href.split("#")[0];
  /** Whether the element only leads on: an ordinary link, not one that a script uses as a button, or a control that opens something. */
  const isPlainLink = () =>
    element.matches(OPENS) ||
    ((leadsAway() || /^#!?\/./.test(element.hash)) && !element.matches("[onclick], [role]:not([role=link])"));
  /** Whether the element takes text. Buttons inside an editable area are still buttons. */
  const isEditable = (/** @type {any} */ part = element) =>
    (part.isContentEditable && !part.matches(BUTTON)) ||
    part.editContext ||
    part.matches("textarea") ||
    (part.matches("input") && !BUTTON_TYPES.test(part.type));
  const valueNow = (/** @type {any} */ part = focusable()) =>
    part.isContentEditable ? textOf(part) : (part.editContext?.text ?? part.value);
  /** All elements in a place, including those in web components. @returns {any[]} */
  const partsIn = (/** @type {any} */ place) =>
    [...place.querySelectorAll("*")].flatMap((part) => [part, ...(part.shadowRoot ? partsIn(part.shadowRoot) : [])]);
  /** @returns {any[]} */
  const fieldsIn = (/** @type {any} */ place) =>
    partsIn(place).flatMap((part) => [
      ...(part.matches("input, textarea, [contenteditable], body") && isEditable(part) ? [part] : []),
      // Same-origin frames: some editors use one.
      ...(part.contentDocument ? fieldsIn(part.contentDocument) : []),
    ]);
  /** Matches the end of an e-mail's own text: closing phrase, signature or the header of a quoted e-mail. */
  const ENDING =
    /^\s*(?:(?:--|_{5,}|-{3,}[^-\n]+-{3,}|(?:(?:(?:kind|best|warm) )?regards|best wishes|(?:yours )?sincerely|mit freundlichen grüßen|(?:viele|liebe|beste|herzliche) grüße|cordialement|bien à vous|(?:un )?saludos?|cordiali saluti|(?:com os melhores )?cumprimentos|met vriendelijke groet(?:en)?),?)\s*\n|(?:from|von|de|da|van):.*\n\s*(?:sent|gesendet|envoyé|enviad[oa]|inviato|verzonden):)/i;
  /** Non-empty lines, each with the position of its end. Lines in a `blockquote` begin with ">", as in plain text. */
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
  /** Position to continue an e-mail: above the signature and above the quoted e-mail. */
  function endOfWords() {
    const lines = linesIn();
    const isEditor = element.isContentEditable;
    // E-mail clients leave the first line empty for the reply.
    if (isEditor && lines.length && /^\s*\n/.test(valueNow(element))) return [element, 0];
    const ending = lines.findIndex(({ said }, at) => ENDING.test(`${said}\n${lines[at + 1]?.said}`));
    const own = ending < 0 ? [...lines] : lines.slice(0, ending);
    const endsWith = (/** @type {RegExp} */ kind) => kind.test(own.at(-1)?.said ?? "");
    const isAnswer = endsWith(/^\s*>/);
    while (endsWith(/^\s*>/)) own.pop();
    // "Bob wrote:" belongs to the quoted text.
    if (isAnswer && endsWith(/:\s*$/)) own.pop();
    if (own.length === lines.length) return [element, isEditor ? element.childNodes.length : element.value.length];
    return own.at(-1)?.end ?? [element, 0];
  }
  /** End of the text that was started on an empty line of this field (see `page/typing.js`), or null. */
  function lastPlace() {
    const letter = /** @type {any} */ (globalThis).velmoPlaces?.get(element);
    if (!letter) return null;
    if (letter.end) return element.contains(letter.end.endContainer) ? [letter.end.endContainer, letter.end.endOffset] : null;
    return element.value?.endsWith(letter.rest) ? [element, element.value.length - letter.rest.length] : null;
  }
  const tell = (/** @type {string} */ name) => element.dispatchEvent(new Event(name, { bubbles: true, composed: true }));

  /**
   * Styles that mask an element. Transparent text alone stays readable through its shadow or a selection, so characters are replaced by
   * dots too.
   */
  const HIDE = Object.entries({
    transition: "none",
    ...(element.matches(FRAME) || element.ownerSVGElement
      ? { visibility: "hidden" }
      : { "-webkit-text-fill-color": "transparent", "-webkit-text-security": "disc", "text-shadow": "none" }),
  });

  /** @type {Record<string, (...args: any[]) => any>} */
  const actions = {
    info() {
      const buttons = submitButtons();
      const option = root.getElementById?.(element.getAttribute("aria-activedescendant") ?? "");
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
        isHidden: isEditable() && isHiddenField(),
        isSearch: isSearchField(),
        submits: buttons.length > 0,
        hasSuggestions: element.matches("[role=combobox], [list]"),
        buttons: buttons.map(elementLabel),
        option: option ? elementLabel(option) : "",
        isByLetter: isByLetter(),
        // Only the check of Enter reads them.
        ...(isEditable() && surroundings()),
        connected: node.isConnected,
        isFrame: element.matches(FRAME),
        language,
      };
    },

    isInCodeRow,

    isThere: () => node.isConnected,
    toMiddle,
    point: () => point(),

    /** Returns the element that a click at a point activates; null if another element is there now. */
    pressed(x, y) {
      const found = root.elementFromPoint(x, y);
      if (!isOwn(found)) return null;
      return actionableOf(deepest(found, x, y)) ?? element;
    },
    actionable: () => actionableOf(element),
    /** Returns the text field or list that this label belongs to, otherwise the node itself. */
    labelled() {
      const field = withAncestors(element).find((at) => at.matches(ACTIONABLE) || at.control)?.control;
      return field && (isEditable(field) || field.matches("select")) ? field : node;
    },
    words: (name) => ({
      words: ownLabel().slice(0, 5000),
      isButton: isButton(),
      isIcon: isIcon(element),
      isLink: isPlainLink(),
      isRow: isRow(),
      isChoice: (element.control ?? element).matches(CHOICE),
      isByLetter: isByLetter(),
      ...surroundings(),
      isDisabled: element.matches(":disabled, [aria-disabled=true]"),
      // A click on an entry of a list that is already open picks it.
      isListEntry: element.matches("option") || (element.matches("select") && (element.multiple || element.size > 1)),
      isForFile: (element.closest("label")?.control ?? element).matches("input[type=file]"),
      // A click on another `select` only opens it.
      isEditable: Boolean(isEditable()) || element.matches("select"),
      language,
      tellsField: tellsField(name + elementLabel(element)),
      holdsFields: element.querySelector("input, textarea, select, [contenteditable]") !== null,
    }),

    /**
     * The field whose text is sent by Enter or by a click on this button: the message field beside it, otherwise the longest single-line
     * text.
     */
    written() {
      // Enter in a single-line field of a form also sends the form's message field.
      if (isEditable() && (isLetter(element) || !element.form)) return focusable();
      const isSeen = (/** @type {any} */ field) =>
        isFilled(field) && field.checkVisibility() && !field.matches("[type=search], [role=searchbox]");
      const length = (/** @type {any} */ field) => valueNow(field).length;
      const longest = (/** @type {any[]} */ fields) => fields.sort((one, other) => length(other) - length(one))[0] ?? null;
      const letter = longest(fieldsBeside((field) => isLetter(field) && isSeen(field)));
      return letter ?? (isEditable() ? focusable() : longest(fieldsBeside(isSeen)));
    },

    /**
     * For a frame element: converts a point inside the frame to its parent's coordinates. The error is "covered" if another element is
     * above the frame.
     */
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
    /**
     * Whether the agent placed the caret at a specific position in this field. A click into the middle of a text only focuses the field.
     */
    isPlaced(by) {
      if (!isFocused() || element.editContext) return false;
      const selection = getSelection();
      const isText = selection?.anchorNode?.nodeType === 3;
      const [words, at] = element.isContentEditable
        ? [isText ? selection?.anchorNode?.nodeValue : "", selection?.anchorOffset]
        : [element.value, element.selectionStart];
      if (element.isContentEditable && !element.contains(selection?.anchorNode ?? null)) return false;
      // An editor that replaced its elements has lost the caret position.
      if (by === "type") return selection?.anchorNode !== focusable();
      return by === "key" || !/^[^\n]{2}/.test(words.slice(Math.max(0, at - 1), at + 1));
    },
    /** Selects all text, or moves the caret to where new text belongs. Returns false if a script can't move the caret. */
    mark(all) {
      if (element.editContext) return true;
      if (all) {
        if (element.isContentEditable) getSelection()?.selectAllChildren(element);
        else element.select();
        return true;
      }
      // Inputs of type email and number don't support `setSelectionRange`.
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
    /** Records the field's value at its next input event, before the page changes or clears it. */
    awaitInput() {
      const world = /** @type {any} */ (globalThis);
      world.velmoTaken = null;
      const keep = () => {
        world.velmoTaken = valueNow();
      };
      addEventListener("input", keep, { capture: true, once: true });
    },
    inputTaken: () => /** @type {any} */ (globalThis).velmoTaken,
    /** Sets the value of non-text fields, such as dates. Returns false if the field doesn't accept the value. */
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

    /** Outlines the element that the person is asked about. */
    ring(on) {
      if (on) element.style.setProperty("outline", "3px solid #b4560f", "important");
      else element.style.removeProperty("outline");
      if (on) element.style.setProperty("outline-offset", "3px", "important");
      else element.style.removeProperty("outline-offset");
    },
    /** Masks the element for a screenshot until `uncover`. Returns false if it was masked already. */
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

    /** Selects an option only if `agreed` is its text. Otherwise returns the text, so that the agent's permission can be checked first. */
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
