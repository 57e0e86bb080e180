/** Result of actions that need a project folder while none is open. */
export const CHOOSE_FOLDER = { ok: false, message: "Choose a project folder first." } as const;
