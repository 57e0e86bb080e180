/** What a call of an app's page fails with when it may mean something else to the app as it is now. */
export const OLD_PAGE = "There is a new version of this app. Load it, then try again.";
