const textOf = (error: unknown, named = false) => {
  if (error instanceof Error) return named ? `${error.name} ${error.message}` : error.message;
  return typeof error === "string" ? error : "";
};

/** The server no longer knows this token. Anything else, such as a lost connection, must not sign anybody out. */
export const isInvalidSessionError = (error: unknown) => /invalid session|session expired/i.test(textOf(error));

/** The connection was at fault and not what was asked for: trying again later may work. */
export const isConnectionError = (error: unknown) =>
  /RPC session|session (was|is) (shut down|closed|disposed)|stub (was|is|after it has been) disposed|WebSocket|Failed to fetch|Network ?Error|connection (was )?lost|connection (closed|reset)|ECONNRESET|socket hang up|Load failed/i.test(
    textOf(error, true),
  );

const TECHNICAL =
  /\[object Object\]|\b(RPC|stub|undefined|null|TypeError|ReferenceError|SyntaxError|Cannot read propert|is not a function|at \S+ \(|ERR_[A-Z_]+|E[A-Z]{3,}\b)/;
const CONNECTION_DROPPED = "The connection to Velmo dropped. It reconnects by itself: try again in a moment.";
/** What to tell a person of a failed call: its own sentence when it is made for people, else the caller's. */
export function friendlyErrorMessage(error: unknown, fallback: string): string {
  if (isConnectionError(error)) return CONNECTION_DROPPED;
  const text = textOf(error);
  return text.trim() && text.length <= 300 && !TECHNICAL.test(text) ? text : fallback;
}

/** The server is older than this studio and lacks the method that was called. */
export const isMissingMethodError = (error: unknown) =>
  error instanceof Error && /^'[\w.$]+' is not a function\.?$/.test(error.message.trim());

/** Said in place of a failure when the server lacks the method. */
export const NOT_AVAILABLE_YET_MESSAGE = "This isn’t available yet. It arrives with the next Velmo update.";

/** The error's own sentence, else the caller's; never what a broken connection says of itself. */
export const errorMessageOr = (error: unknown, fallback: string) =>
  isConnectionError(error) ? CONNECTION_DROPPED : (error instanceof Error && error.message) || fallback;
