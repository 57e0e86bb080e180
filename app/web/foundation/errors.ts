const textOf = (error: unknown, named = false) => {
  if (error instanceof Error) return named ? `${error.name} ${error.message}` : error.message;
  return typeof error === "string" ? error : "";
};

/** The server rejected the session token. Other errors, such as a lost connection, must not sign the person out. */
export const isInvalidSessionError = (error: unknown) => /invalid session|session expired/i.test(textOf(error));

/** The connection failed, not the request itself: a retry may succeed. */
export const isConnectionError = (error: unknown) =>
  /RPC session|session (was|is) (shut down|closed|disposed)|stub (was|is|after it has been) disposed|WebSocket|Failed to fetch|Network ?Error|connection (was )?lost|connection (closed|reset)|ECONNRESET|socket hang up|Load failed/i.test(
    textOf(error, true),
  );

const TECHNICAL =
  /\[object Object\]|\b(RPC|stub|undefined|null|TypeError|ReferenceError|SyntaxError|Cannot read propert|is not a function|at \S+ \(|ERR_[A-Z_]+|E[A-Z]{3,}\b)/;
const CONNECTION_DROPPED = "The connection to Velmo dropped. It reconnects by itself: try again in a moment.";
/** Returns the message to show for a failed call: the error's message if it is readable, otherwise `fallback`. */
export function friendlyErrorMessage(error: unknown, fallback: string): string {
  if (isConnectionError(error)) return CONNECTION_DROPPED;
  const text = textOf(error);
  return text.trim() && text.length <= 300 && !TECHNICAL.test(text) ? text : fallback;
}

/** The server is older than this studio and lacks the called method. */
export const isMissingMethodError = (error: unknown) =>
  error instanceof Error && /^'[\w.$]+' is not a function\.?$/.test(error.message.trim());

/** Shown instead of an error if the server lacks the method. */
export const NOT_AVAILABLE_YET_MESSAGE = "This isn’t available yet. It arrives with the next Velmo update.";

/** Returns the error's message, or `fallback` if it is empty. Connection errors get a standard message. */
export const errorMessageOr = (error: unknown, fallback: string) =>
  isConnectionError(error) ? CONNECTION_DROPPED : (error instanceof Error && error.message) || fallback;
