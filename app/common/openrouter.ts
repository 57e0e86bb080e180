/** Page where the person gets an API key for the AI models of the test flavour. */
export const OPENROUTER_KEYS = "https://openrouter.ai/keys";
