// Runs in the checked page: what somebody would see of it. Its value is the report.
(() => {
  const text = (/** @type {Element | ShadowRoot} */ root) => {
    const copy = document.createElement("div");
    copy.append(...[...root.childNodes].map((node) => node.cloneNode(true)));
    for (const unseen of copy.querySelectorAll("style, script, template")) unseen.remove();
    return (copy.textContent ?? "").trim();
  };

  const overlay = document.querySelector(
    "vite-error-overlay, #webpack-dev-server-client-overlay, nextjs-portal, #react-refresh-overlay",
  );
  const shown = overlay && text(overlay.shadowRoot ?? overlay).slice(0, 1500);
  const { body } = document;
  return {
    overlay: overlay && (shown || (overlay.matches("iframe") ? "A build error overlay is showing." : "")),
    textLength: body.innerText.trim().length,
    elements: body.querySelectorAll("img, svg, canvas, video, input, button").length,
    title: document.title,
  };
})();
