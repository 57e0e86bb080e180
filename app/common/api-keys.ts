/** Maximum number of API keys per account. */
export const API_KEY_LIMIT = 20;
export const API_KEY_NAME_MAX_LENGTH = 60;
