/** Subdomain of a published site. */
export const SITE_SLUG_PATTERN = /^[a-z0-9][a-z0-9-]{0,61}[a-z0-9]$/;
export const SITE_SLUG_RULE = "Use 2–63 lowercase letters, digits, or hyphens, starting and ending with a letter or digit.";
