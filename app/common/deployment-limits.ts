/** Limits of the deployment settings, checked by the studio and the server. Lengths are in UTF-16 code units. */
export const SITE_NAME_MAX_LENGTH = 40;
/** For the banner and the notice in the top bar. */
export const ANNOUNCEMENT_MAX_LENGTH = 2_000;
export const AGENT_INSTRUCTIONS_MAX_LENGTH = 8_000;

/** In display order. */
export const BANNER_TONES = ["neutral", "info", "success", "warning", "danger", "brand"] as const;
