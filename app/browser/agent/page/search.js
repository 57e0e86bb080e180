// Page script in an isolated world: returns nodes that match a text or a selector, in document order, and all frame elements.
(/** @type {{ query?: string, kind?: string, most: number }} */ { query, kind, most }) => {
  const ROLES = /** @type {Record<string, string>} */ ({
    button: "button, summary, input[type=submit], input[type=button]",
    link: "a[href]",
    textbox: "input, textarea, [contenteditable]",
    searchbox: "input[type=search]",
    checkbox: "input[type=checkbox]",
    radio: "input[type=radio]",
    combobox: "select, input[list]",
    heading: "h1, h2, h3, h4, h5, h6",
    image: "img, svg",
  });
  const plain = (/** @type {string | null | undefined} */ text) => (text ?? "").replace(/\s+/g, " ").toLowerCase();
  const wanted = plain(query).trim();
  const [first = "", ...others] = wanted.split(" ");
  const role = Object.keys(ROLES).find((name) => (others.length ? name === first : name.includes(first)));
  const rest = others.join(" ");
  const found = /** @type {Node[]} */ ([]);
  let left = most;
  /** The element's attributes that describe it. */
  const about = (/** @type {any} */ element) =>
    ["aria-label", "title", "alt", "placeholder", "role"].map((name) => element.getAttribute(name)).join(" ");

  function isWanted(/** @type {any} */ node) {
    if (kind) return node.nodeType === 1 && node.matches(kind);
    if (node.nodeType === 3) return plain(node.nodeValue).includes(wanted);
    if (plain(`${about(node)} ${node.matches("input, textarea") ? node.value : ""}`).includes(wanted)) return true;
    // The text may span several child elements, or follow a role, as in "button Save".
    const isCalled = node.matches("a, button, label, summary, h1, h2, h3, h4, h5, h6, [role], option");
    if (isCalled && node.firstElementChild && plain(node.textContent).includes(wanted)) return true;
    return !!role && node.matches(`${ROLES[role]}, [role=${role}]`) && plain(`${node.textContent} ${about(node)}`).includes(rest);
  }
  function search(/** @type {Node} */ root) {
    const nodes = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let node = /** @type {any} */ (nodes.nextNode()); node; node = nodes.nextNode()) {
      const isFrame = node.nodeType === 1 && node.matches("iframe, frame");
      const isHit = left > 0 && !/^(?:script|style|noscript)$/.test((node.parentElement ?? node).localName) && isWanted(node);
      if (isHit) left--;
      if (isHit || isFrame) found.push(node);
      if (node.shadowRoot) search(node.shadowRoot);
    }
  }
  search(document);
  return found;
};
