// Inserted before an app's code, in the same module. Tracks whether the page contains input that would be lost on reload.
const __velmoEntered = (() => {
  const fields = new Set();
  addEventListener("input", (event) => fields.add(event.composedPath()[0]), true);
  return {
    isLeft() {
      for (const field of fields) if (!field.isConnected || !(field.value ?? field.textContent).trim()) fields.delete(field);
      return fields.size > 0;
    },
    /**
     * Call this when the app's server has received data. Selections such as checkboxes stay in place after saving, so they no longer count
     * as unsaved.
     */
    noteGiven() {
      for (const field of fields) if (field.matches("select,[type=checkbox],[type=radio],[type=range]")) fields.delete(field);
    },
  };
})();
