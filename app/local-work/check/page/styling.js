// Runs in the checked page: compares each element that has utility classes with a copy of itself that lacks them. With the stylesheet
// present, some property differs. Returns the counts.
(() => {
  const COLORS =
    "slate|gray|zinc|neutral|stone|red|orange|amber|yellow|lime|green|emerald|teal|cyan|sky|blue|indigo|violet|purple|fuchsia|pink|rose";
  const UTILITY_CLASSES = new RegExp(
    `^(?:${[
      "flex|inline-flex|grid|hidden|block|items-center|justify-center|justify-between|text-center|font-bold|font-semibold|min-h-screen",
      "rounded(?:-(?:sm|md|lg|xl|2xl|3xl|full))?",
      "shadow(?:-(?:sm|md|lg|xl|2xl))?",
      "(?:p|px|py|pt|pb|m|mx|my|mt|mb|gap)-(?:[1-9]\\d?|px)",
      `(?:bg|text)-(?:${COLORS})-\\d{2,3}`,
      "text-(?:xs|sm|lg|xl|[2-9]xl)",
      "max-w-(?:sm|md|lg|xl|[2-7]xl)",
    ].join("|")})$`,
  );
  // Without width: it depends on the content, which the copy doesn't have.
  const COMPARED =
    "display align-items justify-content text-align font-weight font-size border-top-left-radius box-shadow padding-top padding-left margin-top margin-bottom margin-left column-gap background-color color max-width min-height".split(
      " ",
    );

  let checked = 0;
  let applied = 0;
  /** @type {Set<string>} */
  const classes = new Set();
  for (const element of document.body.querySelectorAll("[class]")) {
    if (checked >= 40) break;
    const utilities = (element.getAttribute("class") ?? "").split(/\s+/).filter((name) => UTILITY_CLASSES.test(name));
    const parent = element.parentElement;
    if (!utilities.length || !parent) continue;
    const twin = /** @type {Element} */ (element.cloneNode(false));
    twin.removeAttribute("class");
    parent.insertBefore(twin, element);
    const [own, plain] = [getComputedStyle(element), getComputedStyle(twin)];
    const differs = COMPARED.some((name) => own.getPropertyValue(name) !== plain.getPropertyValue(name));
    twin.remove();
    checked++;
    if (differs) applied++;
    for (const name of utilities) if (classes.size < 8) classes.add(name);
  }
  return { checked, applied, classes: [...classes] };
})();
