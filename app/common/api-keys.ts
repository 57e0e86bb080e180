/** How many keys an account can have, and how long their names may be. */
export const API_KEY_LIMIT = 20;
export const API_KEY_NAME_MAX_LENGTH = 60;
