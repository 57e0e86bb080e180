/** Detects messages, commands and errors that need a GitHub sign-in. */

/** Matches the start of a command, so that program names in arguments don't count. */
const START = String.raw`(?:^|[\s;&|(])`;
const IN_FOLDER = String.raw`(?:\s+-C\s+(?:"[^"]*"|'[^']*'|\S+))?`;
const GH = new RegExp(`${START}gh\\s+(?:pr|repo|issue|release|workflow|auth|gist|run|api)\\b`);
const GIT_REMOTE = new RegExp(`${START}git${IN_FOLDER}\\s+(?:clone|fetch|pull|push|ls-remote)\\b`);
const GIT_OWN_REMOTE = new RegExp(`${START}git${IN_FOLDER}\\s+(?:fetch|pull|push|ls-remote)\\b`);

const ASKS_TO_CONNECT = [
  /\b(?:connect|link|sign[ -]?in|log ?in|authori[sz]e|authenticate)\b[^.\n]{0,30}\bgit ?hub\b/i,
  /\bgit ?hub\b[^.\n]{0,20}\b(?:sign[ -]?in|log ?in|connect|auth)/i,
];
const ASKS_FOR_GITHUB = [
  /\bgh\s+(?:pr|repo|issue|release|workflow|auth|gist|run)\b/i,
  /\bpull[ -]request/i,
  /\b(?:open|create|make|raise|submit|send)\b[^.\n]{0,20}\bPR\b/,
];
const ON_GITHUB = /\bgit ?hub\b/i;

type Place = { repoOnGitHub: boolean };

/** Returns whether the person asks to sign in to GitHub. */
export const wantsToConnect = (text: string): boolean => ASKS_TO_CONNECT.some((words) => words.test(text));

/** Returns whether the request needs GitHub. */
export function wantsGitHub(text: string, { repoOnGitHub }: Place): boolean {
  if (wantsToConnect(text) || ASKS_FOR_GITHUB.some((words) => words.test(text))) return true;
  if (/\bpush\b/i.test(text) && repoOnGitHub) return true;
  const makesRepository = /\b(?:create|make|new|set ?up|publish|put)\b[^.\n]{0,40}\brepo(?:sitory)?\b/i;
  return ON_GITHUB.test(text) && (makesRepository.test(text) || /\b(?:clone|push)\b/i.test(text));
}

/** Returns whether a command uses `gh`, which fails without a sign-in. */
export const isGhCommand = (command: string): boolean => GH.test(command);

/** Returns whether a command connects to GitHub. */
export function isGitHubCommand(command: string, { repoOnGitHub }: Place): boolean {
  if (isGhCommand(command)) return true;
  if (!GIT_REMOTE.test(command)) return false;
  return /github\.com/i.test(command) || (repoOnGitHub && GIT_OWN_REMOTE.test(command));
}

const REFUSED =
  /Authentication failed|could not read (?:Username|Password)|terminal prompts disabled|Permission denied \(publickey\)|(?:returned error:|HTTP) 40[13]|Bad credentials|gh auth login|not logged in(?:to)? (?:any )?GitHub|authentication required|Invalid username or (?:password|token)/i;

/** Detects authentication errors of GitHub and of Git's connection to GitHub. */
export const looksLikeGitHubAuthFailure = (text: string): boolean => REFUSED.test(text);

export const isGithubRemote = (url: string): boolean => /(?:^|[/@.])github\.com[/:]/i.test(url);
