/** How many keys an account can have, and how long their names may be. */
export const API_KEY_LIMIT = 20;
export const API_KEY_NAME_MAX_LENGTH = 60;
/** What the smallest call costs of a plan's tokens: as much as a message in a chat. */
export const API_MESSAGE_TOKENS = 12_000;
