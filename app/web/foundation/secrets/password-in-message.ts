import { looksLikePasswordMessage } from "../../../common/detect-passwords.ts";

/** A last look at a message before it goes to the agent: people paste server logins, password and all. */

export const PASSWORD_IN_MESSAGE_WARNING = [
  "This message looks like it includes a password.",
  "Messages go to the AI and are saved in your chat history. Velmo doesn't need the password here: when it connects, it asks for it in its own window, and that password never goes to the AI.",
  "Send it anyway? (Choose Cancel to take the password out first.)",
].join("\n\n");

/** Whether the message may be sent: it holds no password, or the person says that it may go. */
export const confirmPasswordInMessage = (
  text: string,
  ask: (question: string) => boolean = (question) => window.confirm(question),
) => !looksLikePasswordMessage(text) || ask(PASSWORD_IN_MESSAGE_WARNING);
