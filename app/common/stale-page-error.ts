/** Error for calls from an outdated page of an app, which the app's current code could misunderstand. */
export const STALE_PAGE_ERROR = "There is a new version of this app. Load it, then try again.";
