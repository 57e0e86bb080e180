// Filters articles while the person types, and highlights the current one in the sidebar. Without this script, the page shows all articles.
(() => {
  const field = document.getElementById("q");
  const side = document.querySelector(".side");
  // Text and links are read once, so a search needn't walk the page again. Each article needs a
  // sidebar link to its id, because link is used without a check.
  const articles = [...document.querySelectorAll("article")].map((article) => ({
    article,
    text: article.textContent.toLowerCase(),
    link: side.querySelector(`a[href="#${article.id}"]`),
  }));

  function markCurrent() {
    const shown = articles.filter(({ article }) => !article.hidden);
    const page = document.documentElement;
    const atEnd = window.innerHeight + window.scrollY >= page.scrollHeight - 2;
    const line = atEnd ? window.innerHeight : 120;
    const current = shown.findLast(({ article }) => article.getBoundingClientRect().top <= line);
    for (const { link } of articles) link.removeAttribute("aria-current");
    if (!current) return;
    const { link } = current;
    link.setAttribute("aria-current", "true");
    const [list, entry] = [side.getBoundingClientRect(), link.getBoundingClientRect()];
    if (entry.top < list.top) side.scrollTop += entry.top - list.top - 24;
    else if (entry.bottom > list.bottom) side.scrollTop += entry.bottom - list.bottom + 24;
  }

  function search() {
    const query = field.value.trim().toLowerCase();
    for (const { article, text, link } of articles) {
      // Every text includes the empty string, so an empty field shows all articles.
      article.hidden = !text.includes(query);
      link.parentElement.hidden = article.hidden;
    }
    // Groups and sections depend on the articles' new state, so they come after the loop.
    for (const group of side.children) group.hidden = !group.querySelector("li:not([hidden])");
    for (const section of document.querySelectorAll("section")) section.hidden = !section.querySelector("article:not([hidden])");
    document.getElementById("empty").hidden = articles.some(({ article }) => !article.hidden);
    document.getElementById("topics").hidden = query !== "";
    markCurrent();
  }

  let waiting = false;
  addEventListener("scroll", () => {
    // Scroll events can come faster than frames; this measures the layout at most once per frame.
    if (waiting) return;
    waiting = true;
    requestAnimationFrame(() => {
      waiting = false;
      markCurrent();
    });
  });
  field.addEventListener("input", search);
  // A link to a hidden article clears the search first.
  addEventListener("click", ({ target }) => {
    const link = target.closest?.('a[href^="#"]');
    // Clearing the search here, before the browser follows the link, makes its target visible to
    // scroll to.
    if (!link || !document.querySelector(link.hash)?.closest("[hidden]")) return;
    field.value = "";
    search();
  });
  // Run once: after navigating back, the browser may have restored the search text.
  search();
})();
