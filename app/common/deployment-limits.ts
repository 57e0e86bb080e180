/** What administrators may write for everybody, as the studio and the server hold it. Lengths are in UTF-16 code units. */
export const SITE_NAME_MAX_LENGTH = 40;
/** Of the banner and of the top bar's notice. */
export const ANNOUNCEMENT_MAX_LENGTH = 2_000;
export const AGENT_INSTRUCTIONS_MAX_LENGTH = 8_000;

/** In the order in which they are offered. */
export const BANNER_TONES = ["neutral", "info", "success", "warning", "danger", "brand"] as const;
