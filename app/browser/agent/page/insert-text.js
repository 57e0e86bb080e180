// Page script in an isolated world: enters text into a focused field, with the events that typing has. Returns false if the field has lost
// the focus. Unlike input of the DevTools protocol, which goes to the frame with the focus, the text can't reach another document.
/** @this {any} */ (function (/** @type {string} */ text, /** @type {boolean} */ isCode) {
  const world = /** @type {any} */ (globalThis);
  const field = world.velmoEditors?.get(this) ?? this;
  const { activeElement } = field.getRootNode();
  if (activeElement !== field && !(field.isContentEditable && field.contains(activeElement))) return false;
  world.velmoAgent?.("writes");
  /** Dispatches an event. Returns whether the page handles the text itself. */
  const isTaken = (/** @type {Event} */ event) => !activeElement.dispatchEvent(event);
  const about = { bubbles: true, cancelable: true, composed: true };
  // Lexical and Draft.js lose the line breaks of typed text. Slate doesn't, and would paste at an outdated caret position.
  const losesLines = text.includes("\n") && activeElement.matches("[data-lexical-editor], :has([data-offset-key])");
  // Code editors would auto-indent typed text.
  if (isCode || losesLines) {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    // Terminals don't cancel the event that they handle, but stop it.
    let isStopped = true;
    const listener = () => {
      isStopped = false;
    };
    addEventListener("paste", listener, { once: true });
    if (isTaken(new ClipboardEvent("paste", { ...about, clipboardData })) || isStopped) return true;
  }

  const selection = getSelection();
  const targetRanges = field.isContentEditable && selection?.rangeCount ? [new StaticRange(selection.getRangeAt(0))] : [];
  world.velmoTyping = new InputEvent("beforeinput", { ...about, inputType: "insertText", data: text, targetRanges });
  if (isTaken(world.velmoTyping)) return true;
  const { editContext } = activeElement;
  if (editContext) {
    const [from, to] = [editContext.selectionStart, editContext.selectionEnd].sort((one, other) => one - other);
    const end = from + text.length;
    editContext.updateText(from, to, text);
    editContext.updateSelection(end, end);
    const range = { updateRangeStart: from, updateRangeEnd: to, selectionStart: end, selectionEnd: end };
    editContext.dispatchEvent(new world.TextUpdateEvent("textupdate", { text, ...range }));
    return true;
  }
  // React's `onBeforeInput` listens to this older event.
  const older = /** @type {any} */ (document.createEvent("TextEvent"));
  older.initTextEvent("textInput", true, true, window, text);
  if (!isTaken(older)) document.execCommand("insertText", false, text);
  return true;
});
