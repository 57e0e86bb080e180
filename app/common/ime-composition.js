// While an input method composes a word, the keys are its own: Enter takes the word, Escape lets it go, and neither does anything else.
addEventListener("keydown", (event) => event.isComposing && event.stopImmediatePropagation(), true);
