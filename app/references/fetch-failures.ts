export type FetchFailure = { ok: false; category: string; message: string };

const ERROR_PATTERNS: readonly [category: string, said: RegExp, message: string][] = [
  [
    "auth",
    // Don't match the bare number 403: the repository's name may contain it.
    /could not read Username|Authentication failed|terminal prompts disabled|(?:error:|HTTP) 403\b|not found/i,
    // The task's page recognises this beginning and offers a sign-in.
    "GitHub did not give access to that repository: it does not exist, or it is private and GitHub is not signed in (Velmo shows the user a sign-in card in the chat; call this tool again once they say it is connected).",
  ],
  [
    "ref",
    /couldn't find remote ref|unadvertised object|not our ref/i,
    "The repository has no branch, tag or commit by that name.",
  ],
  [
    "network",
    /Could not resolve host|unable to access|Failed to connect|timed out|Connection refused/i,
    "Could not reach GitHub. Check the internet connection and try again.",
  ],
];

/** Converts Git's error output into a category and a message. */
export function fetchFailure(said: string): FetchFailure {
  const [category, , message] = ERROR_PATTERNS.find(([, pattern]) => pattern.test(said)) ?? [];
  return { ok: false, category: category ?? "git", message: message ?? "Fetching the repository failed." };
}
