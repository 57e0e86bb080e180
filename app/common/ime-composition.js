// During IME composition, Enter and Escape belong to the input method. Stop these events before other listeners see them.
addEventListener("keydown", (event) => event.isComposing && event.stopImmediatePropagation(), true);
