import { looksLikePasswordMessage } from "../../../common/detect-passwords.ts";

/** Warns before a message with a password is sent to the agent. People paste complete server logins. */

export const PASSWORD_IN_MESSAGE_WARNING = [
  "This message looks like it includes a password.",
  "Messages go to the AI and are saved in your chat history. Velmo doesn't need the password here: when it connects, it asks for it in its own window, and that password never goes to the AI.",
  "Send it anyway? (Choose Cancel to take the password out first.)",
].join("\n\n");

/** Returns whether the message may be sent: it contains no password, or the person confirmed. */
export const confirmPasswordInMessage = (
  text: string,
  ask: (question: string) => boolean = (question) => window.confirm(question),
) => !looksLikePasswordMessage(text) || ask(PASSWORD_IN_MESSAGE_WARNING);
