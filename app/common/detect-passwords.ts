/** Detects passwords in text. */

/** A password with its value, also in configuration files: `DB_PASSWORD=…`, `"password": "…"`. */
const STATED = /(?:\b|_)(?:password|passwd|passphrase|pwd)\b["'`]?(?:\s*[:=]\s*|\s+is\s+)(?!["'`]{2})["'`]?([^\s"'`]\S{2,})/gi;
/** Words after "password is" or "password:" that aren't a password, such as "required". */
const ABOUT_PASSWORDS =
  /^(?:(?:not|never|always|also|only|too|at|in|on|the|required|needed|necessary|optional|mandatory|missing|wrong|incorrect|correct|invalid|valid|empty|blank|weak|strong|short|long|hidden|shown|visible|masked|checked|hashed|encrypted|stored|saved|kept|sent|entered|typed|asked|forgotten|lost|expired|changed|reset|set|being|string|text|true|false|null|undefined)(?=[\s.,;:!?)}\]"'`]|$))/i;
const SSH_COMMAND = /(?:^|[\s"'`(])ssh(?:\.exe)?\s/i;
const BARE_LOGIN = /(?:^|[\s"'`(])[a-z_][\w.-]{0,31}@[a-z\d-]+(?:\.[a-z\d-]+)+(?::\d{1,5})?(?=$|[\s"'`),.;])/i;
const NAMES_LOGIN = /ssh|@[^\s@.]+\.[a-z]/i;

function mentionsServerLogin(line: string): boolean {
  const command = SSH_COMMAND.exec(line);
  return (command !== null && /[\w.-]@[\w.[\]:-]/.test(line.slice(command.index))) || BARE_LOGIN.test(line);
}

function looksLikeBarePassword(line: string): boolean {
  const word = line.trim().replace(/(?<![.,;])[.,;]+$/, "");
  if (word.length < 6 || word.length > 64 || /[\s/\\]|^https?:|\.[a-z]{1,5}$/i.test(word)) return false;
  return [/[a-z]/, /[A-Z]/, /\d/, /[^a-z\d]/i].filter((kind) => kind.test(word)).length >= 3;
}

/** Whether a text contains a password: either "password: …", or a server login and a line that looks like a password. */
export function looksLikePasswordMessage(text: string): boolean {
  for (const [, word = ""] of text.matchAll(STATED)) if (!ABOUT_PASSWORDS.test(word)) return true;
  const lines = text.split("\n");
  return lines.some(mentionsServerLogin) && lines.some((line) => !NAMES_LOGIN.test(line) && looksLikeBarePassword(line));
}
