/** What the engine may do without asking the person. The engine matches these patterns itself: the last match wins. */

export type Action = "allow" | "ask";
export type BashRules = Record<string, Action>;

const READ_ONLY_BASH = ["ls", "dir", "cat", "type", "git status", "git diff", "git log", "npm test"];

/** Joining commands, substitution, redirection, and options that make a reading command write or run another. */
const COMPOUND_BASH_ASK = [
  "*;*",
  "*&*",
  "*|*",
  "*`*",
  "*$(*",
  "*(*",
  "*)*",
  "*>*",
  "*<*",
  "*\n*",
  "*\r*",
  "*^*",
  "*--output*",
  "*--ext-diff*",
  "*--exec*",
];

/** Deleting, publishing, disks, switching off, other shells, and the agent's phone. */
const DESTRUCTIVE_BASH_ASK = [
  "rm *",
  "*rm -rf *",
  "*rm -r *",
  "*rm -fr *",
  "*rmdir *",
  "*rd /s*",
  "*rd /q*",
  "*del /*",
  "*erase *",
  "*Remove-Item*",
  "*remove-item*",
  "*ri -r*",
  "cmd *",
  "*cmd /c*",
  "*cmd.exe*",
  "powershell*",
  "*powershell *",
  "*powershell.exe*",
  "pwsh*",
  "*pwsh *",
  "*git push*",
  "*git reset --hard*",
  "*git clean*",
  "*git checkout -- *",
  "*git restore *",
  "*git branch -D*",
  "*git rebase*",
  "*format *",
  "*mkfs*",
  "dd *",
  "*diskpart*",
  "*shutdown*",
  "adb *",
  "*adb *",
];

/** Reading commands whose text would take secrets, or files outside the project, to the model. */
const REVEALING_BASH_ASK = ["*.env*", "*$*", "*--no-index*"];

function bashRules(): BashRules {
  const rules: BashRules = { "*": "ask" };
  for (const command of READ_ONLY_BASH) {
    rules[command] = "allow";
    rules[`${command} *`] = "allow";
  }
  for (const pattern of [...COMPOUND_BASH_ASK, ...DESTRUCTIVE_BASH_ASK, ...REVEALING_BASH_ASK]) rules[pattern] = "ask";
  return rules;
}

export function codePermissions() {
  return {
    bash: bashRules(),
    read: { "*": "allow", "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
    external_directory: "ask",
    // It starts the project's own programs, its install scripts among them.
    velmo_preview_run: "ask",
  } as const;
}

/** Whether a pattern matches a whole text as the engine matches it: `*` any run of characters, `?` any one, a final " *" may be missing. */
export function wildcardMatch(text: string, pattern: string): boolean {
  if (pattern.endsWith(" *") && matches(text, pattern.slice(0, -2))) return true;
  return matches(text, pattern);
}

/** Goes back to the latest star alone, so that a long command takes no more than its length times the pattern's. */
function matches(text: string, pattern: string): boolean {
  let at = 0;
  let next = 0;
  let star = -1;
  let resume = 0;
  while (at < text.length) {
    if (pattern[next] === "*") {
      star = next++;
      resume = at;
    } else if (next < pattern.length && (pattern[next] === "?" || pattern[next] === text[at])) {
      next++;
      at++;
    } else if (star >= 0) {
      next = star + 1;
      at = ++resume;
    } else return false;
  }
  while (pattern[next] === "*") next++;
  return next === pattern.length;
}

/** What the engine does with a command: the action of the last rule that matches it. */
export function bashDecision(command: string, rules: BashRules = codePermissions().bash): Action {
  return Object.entries(rules).findLast(([pattern]) => wildcardMatch(command, pattern))?.[1] ?? "ask";
}
