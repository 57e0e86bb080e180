/** Where a person gets a key for the AI of the test flavour. */
export const OPENROUTER_KEYS = "https://openrouter.ai/keys";
