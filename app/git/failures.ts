/** Maps errors of Git to a category, which the studio handles, and a message for the person. */
import type { GitAnswer } from "../bridge/workspace-records.ts";
import { type GitRun, TOOK_TOO_LONG } from "./run-git.ts";

const GIT_SITE = "https://git-scm.com";
const DETAIL_LINES = 12;
/** Maximum number of characters parsed per stream, from its end: a hook may print any amount. */
const MAX_TEXT = 20_000;

/** Removes the login from URLs. A password may itself contain "@", so everything up to the last "@" goes. */
export const redactUrl = (text: string) => text.replace(/:\/\/[^/\s]*@/g, "://");

type Failure = { category: string; message: string };
type Row = [category: string, says: RegExp, message: string];

const NOT_REACHED =
  /Could not resolve host|unable to access|Failed to connect|Connection timed out|Connection refused|Network is unreachable|Operation timed out|early EOF|The remote end hung up unexpectedly|SSL_ERROR|schannel/i;

/** Untracked files that Git would overwrite. Committing them first doesn't help if they are ignored. */
const IN_THE_WAY =
  /(?:untracked working tree files would be \w+ by \w+|would lose untracked files in (?:them|it)):[^\S\n]*\n((?:\t.+(?:\n|$))+)/;
/** HTTP status of the server. With it, the connection itself works. */
const ANSWERED = /returned error: (\d{3})/;

/** The first match counts. */
const ROWS: readonly Row[] = [
  [
    "unknown",
    new RegExp(`^${TOOK_TOO_LONG}$`, "m"),
    "Git took too long here, so it was ended. A large folder takes longest the first time: try again.",
  ],
  ["not-repo", /not a git repository/i, "This folder is not a Git repository yet."],
  [
    "auth",
    /Authentication failed|could not read (?:Username|Password)|Permission denied \(publickey|invalid credentials|HTTP Basic: Access denied|terminal prompts disabled|returned error: 40[13]|403 Forbidden|denied to/i,
    "Git could not sign in to the remote. Check the credentials for it and try again.",
  ],
  [
    "unknown",
    /Host key verification failed/i,
    "This computer doesn’t know the Git server yet. Connect to it once with ssh in the terminal, then try again.",
  ],
  [
    "repo-not-found",
    /Repository not found|does not appear to be a git repository|repository '.*' not found|returned error: 404/i,
    "The remote repository does not exist, or this account cannot see it.",
  ],
  ["rejected", /non-fast-forward|fetch first/i, "The remote has commits you do not have. Pull first, then push again."],
  [
    "diverged",
    /Not possible to fast-forward|diverging branches|have diverged|refusing to merge unrelated histories/i,
    "Your branch and the remote have both changed. They need to be merged: ask the agent to do it.",
  ],
  [
    "unknown",
    /would be overwritten|overwritten by/i,
    "Git changed nothing: files of yours that aren’t committed would be overwritten. Commit them (or set them aside) first, and nothing is lost.",
  ],
  [
    "conflict",
    /cannot switch branch while/i,
    "A merge or the like was begun here and isn’t finished. Commit it first, or ask the agent to call it off.",
  ],
  ["conflict", /resolve your current index/i, "Resolve the merge conflicts first."],
  [
    "conflict",
    /CONFLICT|Merge conflict|unmerged files|fix conflicts/i,
    "There are merge conflicts to resolve before continuing.",
  ],
  [
    "identity",
    /Please tell me who you are|empty ident|user\.email|user\.name/i,
    "Git needs your name and email before it can commit.",
  ],
  [
    "permission",
    /Permission denied|Access is denied|EACCES|EPERM|unable to create/i,
    "Git could not write to this folder (permission denied, or another Git process holds a lock).",
  ],
  ["remote-exists", /remote .* already exists/i, "A remote with that name already exists."],
  ["exists", /already exists/i, "That repository already exists."],
];

/** Returns up to 3 lines of the server's output, without progress messages. Lines that look like an error come first. */
function serverLines(text: string): string {
  const lines = [...text.matchAll(/^remote:[ \t]*(\S.*)$/gm)].map(([, line = ""]) => line.trim());
  const words = lines.filter(
    (line) =>
      !/^(?:Resolving deltas|(?:Enumerating|Counting|Compressing) objects|Total \d|(?:error: )?(?:Trace:|See http))|^[^\p{L}\p{N}]+$/u.test(
        line,
      ),
  );
  const reasons = words.filter((line) =>
    /\b(?:error|fatal|denied|refused|rejected|exceeds|cannot|must|not allowed|too \w+)\b/i.test(line),
  );
  return [...new Set([...reasons, ...words])]
    .slice(0, 3)
    .map((line) => line.replace(/^(?:error|fatal): /i, ""))
    .join(" ");
}

export function classifyGitError(text: string): Failure {
  // Checked first: the server's text may contain phrases that Git's own errors use.
  if (/\[remote rejected\]/i.test(text)) {
    const reason = serverLines(text) || /\[remote rejected\][^(]*\((.*)\)/i.exec(text)?.[1];
    return { category: "rejected", message: reason ? `The server refused the push: ${reason}` : "The server refused the push." };
  }
  const trust = /dubious ownership[\s\S]*?^\s*(git config --global --add safe\.directory .+)$/im.exec(text)?.[1];
  if (trust) {
    const message = `Git does nothing here, since the folder belongs to another user of this computer. To allow it, type in the terminal: ${trust}`;
    return { category: "permission", message };
  }
  const lock = /Unable to create '(.+\.lock)': File exists/i.exec(text)?.[1];
  if (lock) {
    const message = `Another Git is at work in this folder. If there is none, one that broke off left a file behind: delete ${lock}, then try again.`;
    return { category: "permission", message };
  }
  const files = IN_THE_WAY.exec(text)?.[1]?.trim().split(/\n\t/);
  if (files) {
    const names = `${files.slice(0, 3).join(", ")}${files.length > 3 ? ` and ${files.length - 3} more` : ""}`;
    const message = `Git changed nothing: ${names} would be overwritten. Move them out of this folder first, and nothing is lost.`;
    return { category: "unknown", message };
  }
  const status = ANSWERED.exec(text)?.[1];
  if (!status && NOT_REACHED.test(text) && !/Authentication failed|403|not a git repository/i.test(text)) {
    return { category: "network", message: "Could not reach the Git server. Check the internet connection and try again." };
  }
  const row = ROWS.find(([, says]) => says.test(text));
  if (row) return { category: row[0], message: row[2] };
  if (!status) return { category: "unknown", message: "Git reported an error." };
  const reason = serverLines(text) || (status === "413" ? "That is more than it takes at once." : "Try again later.");
  return { category: "unknown", message: `The Git server answered with an error (${status}). ${reason}` };
}

export const refusal = (action: string, category: string, message: string): GitAnswer & { ok: false } => ({
  ok: false,
  action,
  category,
  message,
});

/** Returns the failed result for a command that didn't succeed. */
export function failure(action: string, { missing, stdout, stderr }: GitRun): GitAnswer & { ok: false } {
  if (missing) {
    return {
      ...refusal(action, "git-missing", `Git is not installed. Install it from ${GIT_SITE} and restart Velmo.`),
      detail: "",
    };
  }
  const lines = [stderr, stdout]
    .flatMap((said) => said.slice(-MAX_TEXT).split(/\r?\n/))
    // Progress lines are overwritten with "\r": only the last state counts.
    .map((line) => line.slice(line.lastIndexOf("\r") + 1))
    .filter((line) => line.trim() && !line.startsWith("hint:"));
  const { category, message } = classifyGitError(lines.join("\n"));
  return { ...refusal(action, category, redactUrl(message)), detail: redactUrl(lines.slice(-DETAIL_LINES).join("\n")) };
}
