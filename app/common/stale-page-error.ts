/** What a call of an app's page fails with when it may mean something else to the app as it is now. */
export const STALE_PAGE_ERROR = "There is a new version of this app. Load it, then try again.";
