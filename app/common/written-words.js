// Stands before an app's code, in the same module: what somebody writes in the page goes along into its next version.
const __velmoWords = (() => {
  /** What somebody has written or chosen since the page came. */
  const written = new Set();
  addEventListener("input", (event) => written.add(event.composedPath()[0]), true);

  /** The fields that hold words, by names under which another version of the page has them, too. */
  function fields() {
    // A field that looks for its own label goes through the whole page.
    const labels = new Map([...document.querySelectorAll("label")].map((label) => [label.control, label.textContent]));
    const counts = {};
    const holders = "input:not([type=checkbox],[type=radio],[type=file],[type=password]),textarea,select";
    return [...document.querySelectorAll(holders)].map((field) => {
      const name = `${field.type} ${field.ariaLabel || labels.get(field) || field.placeholder || field.name}`;
      counts[name] = (counts[name] ?? 0) + 1;
      return [`${name} ${counts[name]}`, field];
    });
  }
  return {
    written,
    read: () => (written.size ? fields().flatMap(([name, field]) => (written.has(field) ? [[name, field.value]] : [])) : []),
    /** Some fields may come later, as with a dialog. */
    putBack(words) {
      const waiting = new Map(words);
      const timer = setInterval(() => {
        for (const [name, field] of fields()) {
          if (!waiting.has(name) || written.has(field)) continue;
          // Libraries that follow a field put a setter of their own in front of this one.
          Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value").set.call(field, waiting.get(name));
          waiting.delete(name);
          for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
        }
        if (!waiting.size) clearInterval(timer);
      }, 200);
    },
  };
})();
