// Runs in the checked page: what somebody would see of it. Its value is the report.
(() => {
  const text = (/** @type {any} */ element) => {
    const parts = element.shadowRoot ? [...element.shadowRoot.children] : [element];
    const seen = parts.filter((part) => !part.matches("style, script, template"));
    return seen
      .map((part) => part.innerText ?? part.textContent)
      .join("\n")
      .trim();
  };
  const dialogOf = (/** @type {Element} */ portal) => {
    const dialog = portal.shadowRoot?.querySelector("[data-nextjs-dialog]");
    return dialog?.closest("[data-rendered=false]") ? null : dialog;
  };

  // Next.js keeps its portal on every page, for a badge; only an open dialog in it is an error.
  const overlay = [
    ...document.querySelectorAll("vite-error-overlay, #webpack-dev-server-client-overlay, nextjs-portal, #react-refresh-overlay"),
  ]
    .map((element) => (element.matches("nextjs-portal") ? dialogOf(element) : element))
    .find((element) => element != null);
  const shown = overlay && text(overlay).slice(0, 1500);
  const { body } = document;
  return {
    overlay: !overlay ? null : shown || (overlay.matches("iframe") ? "A build error overlay is showing." : ""),
    textLength: body.innerText.trim().length,
    elements: body.querySelectorAll("img, svg, canvas, video, input, button").length,
    title: document.title,
  };
})();
