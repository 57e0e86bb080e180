// Stands before an app's code, in the same module: knows whether something that somebody entered would be lost with the page.
const __velmoEntered = (() => {
  const fields = new Set();
  addEventListener("input", (event) => fields.add(event.composedPath()[0]), true);
  return {
    isLeft() {
      for (const field of fields) if (!field.isConnected || !(field.value ?? field.textContent).trim()) fields.delete(field);
      return fields.size > 0;
    },
    /** The app's server has taken something. A choice stays where it was made, also once it is stored. */
    noteGiven() {
      for (const field of fields) if (field.matches("select,[type=checkbox],[type=radio],[type=range]")) fields.delete(field);
    },
  };
})();
