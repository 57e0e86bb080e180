/** Which words, commands and failures have to do with GitHub. */

/** A program's name counts only where a command begins. */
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

/** Whether the person wants to be signed in there. */
export const wantsToConnect = (text: string): boolean => ASKS_TO_CONNECT.some((words) => words.test(text));

/** Whether what the person asks for can't be done without GitHub. */
export function wantsGitHub(text: string, { repoOnGitHub }: Place): boolean {
  if (wantsToConnect(text) || ASKS_FOR_GITHUB.some((words) => words.test(text))) return true;
  if (/\bpush\b/i.test(text) && repoOnGitHub) return true;
  const makesRepository = /\b(?:create|make|new|set ?up|publish|put)\b[^.\n]{0,40}\brepo(?:sitory)?\b/i;
  return ON_GITHUB.test(text) && (makesRepository.test(text) || /\b(?:clone|push)\b/i.test(text));
}

/** Whether a command uses GitHub's own client, which does nothing before somebody is signed in. */
export const isGhCommand = (command: string): boolean => GH.test(command);

/** Whether a command talks to GitHub. */
export function isGitHubCommand(command: string, { repoOnGitHub }: Place): boolean {
  if (isGhCommand(command)) return true;
  if (!GIT_REMOTE.test(command)) return false;
  return /github\.com/i.test(command) || (repoOnGitHub && GIT_OWN_REMOTE.test(command));
}

const REFUSED =
  /Authentication failed|could not read (?:Username|Password)|terminal prompts disabled|Permission denied \(publickey\)|(?:returned error:|HTTP) 40[13]|Bad credentials|gh auth login|not logged in(?:to)? (?:any )?GitHub|authentication required|Invalid username or (?:password|token)/i;

/** Whether GitHub, or Git on the way there, refuses the person's credentials. */
export const looksLikeGitHubAuthFailure = (text: string): boolean => REFUSED.test(text);

/** Whether a remote's address leads to GitHub. */
export const isGithubRemote = (url: string): boolean => /(?:^|[/@.])github\.com[/:]/i.test(url);
