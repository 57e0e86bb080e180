// Page script in an isolated world: returns the readable text of the page.
(/** @type {boolean} */ all = false) => {
  const MAX_DEEP = 400;
  const shown = (/** @type {Element} */ element) => getComputedStyle(element).display !== "none";
  /** Ancestors of web components. `innerText` doesn't include shadow roots, so their text is collected node by node. */
  const aroundHosts = new Set();
  for (const host of document.querySelectorAll("*")) {
    if (!host.shadowRoot) continue;
    for (let at = host.parentNode; at && !aroundHosts.has(at); at = at.parentNode) aroundHosts.add(at);
  }

  /** @returns {string} */
  function readableText(/** @type {any} */ node, depth = 0) {
    if (node.nodeType === 3) return node.data.replace(/\s+/g, " ");
    if (node.nodeType === 11) return within(node, depth);
    if (node.nodeType !== 1 || node.matches("script, style, noscript, template") || !shown(node)) return "";
    const holdsMore = node.shadowRoot || node.getRootNode() !== document || aroundHosts.has(node);
    // biome-ignore lint/performance/useDomNodeTextContent: only this is the text as it is seen
    const text = holdsMore && depth < MAX_DEEP ? within(node, depth) : node.innerText;
    return /^(inline|contents)/.test(getComputedStyle(node).display) ? text : `\n${text}\n`;
  }
  function within(/** @type {any} */ node, /** @type {number} */ depth) {
    const assigned = node.localName === "slot" ? node.assignedNodes() : [];
    const parts = assigned.length ? assigned : (node.shadowRoot ?? node).childNodes;
    return [...parts].map((part) => readableText(part, depth + 1)).join("");
  }

  const { body } = document;
  if (all) return { all: body ? readableText(body) : "" };
  const articles = document.querySelectorAll("article");
  // One of several articles is a teaser, not the main content.
  const main = document.querySelector("main, [role=main]") ?? (articles.length === 1 ? articles[0] : null);
  const mainText = main ? readableText(main).trim() : "";
  const text = mainText.length > 200 || !body ? mainText : readableText(body);
  const isSeen = innerWidth > 40 && innerHeight > 20;
  return { text: text.replace(/\n{3,}/g, "\n\n").trim(), isSeen };
};
