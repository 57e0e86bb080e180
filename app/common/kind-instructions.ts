/** Prompts that the studio inserts before the person's text, depending on the kind of output that they selected. Each ends with a colon. */
export const KIND_INSTRUCTIONS = {
  "mobile-app": "Build this as a mobile-first app designed for phones:",
  "chrome-extension": "Build this as a Chrome extension (Manifest V3) and give me the files to load it unpacked:",
  "safari-extension": "Build this as a Safari web extension and give me the files and the steps to load it:",
  visualization: "Build this as an interactive data visualization:",

  chatbot: `Build this as a chatbot app with a chat interface. Every reply must come from the real AI model, through the language-model binding of the AI Model connection that is attached to this chat (the link to an \`env\` binding in this message). Look at it with \`describeBinding\`, wire it into the app with \`setBrimloBinding\`, and call it for each message with the conversation so far and a system prompt for the bot's role; show what it answers. If this message has no such connection, don't guess a name: tell me to choose Add resource, then AI Model, pick a model, choose Create connection, and send the request again. Never use scripted, canned, keyword-matched or random replies, and never fake typing with a timer. When the model can't be reached, say so honestly in the chat. The chatbot:`,

  "desktop-app": `Build this as a desktop-style app with a windowed layout and keyboard shortcuts. Every button, menu item and shortcut that the app shows must really work, with a loading or disabled state while it runs and a visible message when it fails. Leave out any control that would do nothing. List the shortcuts in the app itself, behind a ? button or in a help panel. The app:`,

  "desktop-widget": `Build this as a compact desktop widget that is read at a glance. Give it a compact and an expanded size, and a button that switches between them. Every button must work; ignore repeated clicks while its action runs, and never let a click on a button also trigger what lies behind it. Keep the settings in the page's storage and restore them on reload. Show when something is loading and when it failed. Leave out any control that would do nothing. The widget:`,

  game: `Build this as a browser game that plays in the preview. Make the genre and setting that I ask for, never a different or generic game. Build every feature that I list, with the numbers I give, so that each one can be seen and used while playing. If a feature can't be built, name it and say why; never drop one silently. End your reply with each feature I asked for and where it is in the game. The game:`,

  notebook: `Build this as a real Jupyter notebook: one .ipynb file that is valid nbformat 4 JSON, with \`nbformat\` 4, \`nbformat_minor\` 5, \`metadata\` that has a \`kernelspec\`, and \`cells\` in which every cell has \`cell_type\`, \`metadata\` and \`source\`, and every code cell also has \`execution_count\` null and an empty \`outputs\` list. Put findings into markdown cells, and analysis and charts into code cells. A script or a Markdown file is not enough. Check that the file parses as JSON before you call it done. The analysis:`,

  video: `Build this as a short animated video that the workspace's Export menu can save as an MP4. Draw every frame on one canvas of a fixed size, with an even width and height (1280×720 unless I ask otherwise), by a drawing function that depends on the time alone, and play it with animation frames. As soon as the canvas exists, publish a global object \`__velmoVideo\` with \`canvas\`, \`durationMs\`, \`fps\` 30 and \`seek\`, a function that takes milliseconds and draws that frame before it returns. Don't animate with CSS or page elements, and don't use remote images or fonts: they would be missing from the file. The MP4 has no sound. The video:`,

  audio: `Build this as an audio piece with a player to listen to it in the app. The Export menu can't save sound: its MP4 is silent and needs an animated canvas. So don't promise an audio or video download, and tell me that the piece is listened to in the app. The audio piece:`,
} as const satisfies Record<string, string>;

/** Replacements for tasks on this computer, where the connections and the Export menu of a cloud workspace aren't available. */
export const INSTRUCTIONS_HERE: Readonly<Record<string, string>> = {
  chatbot: `Build this as a chatbot app with a chat interface. Every reply must come from a real AI model: let me enter a model service's address, model and key in the app's settings, and keep the key out of the code and out of every file of the project that could be shared. Use the conversation so far and a system prompt for the bot's role; show what the model answers. Never use scripted, canned, keyword-matched or random replies, and never fake typing with a timer. When the key is missing or the model can't be reached, say so honestly in the chat. The chatbot:`,

  video: `Build this as a short animated video that plays in the preview. Draw every frame on one canvas of a fixed size, with an even width and height (1280×720 unless I ask otherwise), by a drawing function that depends on the time alone, and play it with animation frames. Add a button that records this canvas and saves the video as a file. Don't use remote images or fonts. The video:`,

  audio: `Build this as an audio piece with a player to listen to it, and put the sound into the project's folder as a file, too. The audio piece:`,
};

/** Heading of the checklist that follows the person's text. */
export const CHECKLIST_HEAD =
  "Checklist from this request (build every item, or name in your reply each one you could not build):";

/** Returns the range of the person's own text in a message, without the inserted prompt and checklist. */
export function personTextRange(message: string): [from: number, to: number] {
  // The chatbot, video and audio kinds have a prompt in both tables, with different wording.
  // Nothing is passed in that says which table a message was built from, so both are searched. The
  // order of the list doesn't matter: no prompt followed by a space is the beginning of another
  // one, so at most one can match.
  const known = [...Object.values(KIND_INSTRUCTIONS), ...Object.values(INSTRUCTIONS_HERE)];
  // The comparison is exact, including case and the space after the colon. Changing the wording of
  // a prompt therefore affects messages that were built with the earlier wording: they no longer
  // match, and their whole text, with the prompt, counts as the person's own.
  const instruction = known.find((instruction) => message.startsWith(`${instruction} `));
  // Without a known prompt at the start, the range covers the whole message, which is [0, 0] for
  // an empty one. The checklist isn't searched for in this case, so its heading and items would
  // stay in the range.
  if (!instruction) return [0, message.length];
  // Searches from the end, because the person's text may contain the same heading, and the
  // checklist comes after that text. The heading counts only with an empty line before it and a
  // line break after it. The index is that of the first of the two line breaks, so they are left
  // out of the person's text, too.
  const list = message.lastIndexOf(`\n\n${CHECKLIST_HEAD}\n`);
  // Both numbers are string indexes, with `to` exclusive, so they fit `message.slice(from, to)`.
  // The 1 skips the space after the prompt. Example: the visualization prompt has 48 characters,
  // so for that prompt, a space and "Tides" the result is [49, 54]. With a checklist after
  // "Tides", its line breaks start at index 54, and the range is the same. `from` can't exceed
  // `to`: the prompts contain no line breaks, so the checklist is found at `from` or later. If the
  // person wrote nothing before it, the range is empty.
  return [instruction.length + 1, list < 0 ? message.length : list];
}
