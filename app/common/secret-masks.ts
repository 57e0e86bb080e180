/**
 * Masks secrets in text from servers before a person or an AI model reads it. Only recognisable secrets are masked. All patterns run in
 * linear time, also for malicious input (ReDoS): names are matched only from their first character, and text with a missing end is scanned
 * once.
 */

/** Placeholder for a secret value. */
export const HIDDEN = "[value hidden by Velmo]";
const HIDDEN_KEY = "[private key hidden by Velmo]";
const HIDDEN_PASSWORD = "[password hidden by Velmo]";
const MASKS = [HIDDEN, HIDDEN_KEY, HIDDEN_PASSWORD];
/** Shorter passwords also occur in ordinary text. */
const MIN_PASSWORD = 4;

const ANY_MASK = "\\[(?:value|password|private key) hidden by Velmo\\]";

const KEY_BEGIN = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/g;
const KEY_END = /-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/g;
/** Body of an OpenSSH key without its BEGIN line. */
const KEY_BODY = /b3BlbnNzaC1rZXktdjEA[A-Za-z0-9+/=\r\n]{40,}/g;

/** Whether a text contains a placeholder. It must not be written back to a file or executed: the placeholder would replace the secret. */
export const containsHidden = (text: unknown): boolean => typeof text === "string" && MASKS.some((mask) => text.includes(mask));

function hideKeys(text: string): string {
  let result = "";
  let from = 0;
  KEY_BEGIN.lastIndex = 0;
  for (let begin = KEY_BEGIN.exec(text); begin; begin = KEY_BEGIN.exec(text)) {
    result += text.slice(from, begin.index) + HIDDEN_KEY;
    KEY_END.lastIndex = KEY_BEGIN.lastIndex;
    // Truncated key: mask everything to the end of the text.
    from = KEY_END.exec(text) ? KEY_END.lastIndex : text.length;
    KEY_BEGIN.lastIndex = from;
  }
  return result + text.slice(from);
}

/** Lines with the length of key lines. Lines after another BEGIN marker, such as a certificate's, are skipped. */
const KEY_LINE =
  /-----BEGIN [A-Z0-9 ]+-----[^-]*|(?<![A-Za-z0-9+/]|sha384-)(?:[A-Za-z0-9+/]{64,65}|[A-Za-z0-9+/]{70,71})(?=\r?$)/gm;
/** Distinguishes key lines from long paths and checksums: they mix upper and lower case. */
const isMixed = (line: string) => [/[A-Z]/g, /[a-z]/g].every((letters) => (line.match(letters)?.length ?? 0) >= 10);

/** Masks lines from the middle of a private key, which search results or the end of a file can contain. */
export const hideKeyLines = (text: string): string =>
  text.replace(KEY_LINE, (line) => (line.startsWith("-----") || !isMixed(line) ? line : HIDDEN_KEY));

/** Masks private keys and the given passwords. */
export function scrubSecrets<Text>(text: Text, passwords: readonly unknown[] = []): Text | string {
  if (typeof text !== "string" || !text) return text;
  const known = passwords.filter((item): item is string => typeof item === "string" && item.length >= MIN_PASSWORD);
  return known.reduce((rest, word) => rest.replaceAll(word, () => HIDDEN_PASSWORD), hideKeys(text).replace(KEY_BODY, HIDDEN_KEY));
}

/** "pass" as a word or in names like "rubypass", but not in ordinary words such as "bypass" or "passage". */
const PASS =
  "(?<!(?<![a-z])(?:(?:en)?com|by|sur|tres|over|under))pass(?!(?:ages?|engers?|ing|ive|ion|ed|es|through|able)(?![a-z0-9]))";
const SECRET_WORD = [
  `password|passwd|passphrase|${PASS}|pwd|secret|token|credential|bearer|signature|salt|dsn|cookie`,
  "(?:api|access|private|auth)[_-]?key|auth[_-]?(?:token|secret)",
].join("|");
const CAPITALS_WORD = `PASSWORD|PASSWD|PASSPHRASE|${PASS.toUpperCase()}|PWD|SECRET|TOKEN|(?:API|ACCESS|PRIVATE|AUTH)[_-]?KEY|CREDENTIAL|SALT|DSN|_KEY`;
/** A whole identifier that contains one of the words. */
const nameWith = (character: string, words: string) =>
  `(?<![\\w.-])(?=${character}*?(?:${words}))(?=(?<name>${character}+))\\k<name>`;

const HEADER = "\\b((?:Proxy-)?Authorization|X-Api-Key|X-Auth-Token|(?:Set-)?Cookie)([^\\S\\r\\n]*[:=][^\\S\\r\\n]*)";
const BEARER = /\b(Bearer|Basic)\s+[A-Za-z0-9._~+/=-]{12,}/g;
const ADDRESS = /(?<=[a-z0-9+.-]:\/\/)([^\s:/?#@'"]*:)[^\s/'"]+(?=@)/gi;
const OPTION = new RegExp(
  `(--(?:password|passwd|pass|token|secret|api-?key)[= ])(?!${ANY_MASK})(?:"[^"\\r\\n]*"|'[^'\\r\\n]*'|\\S+)`,
  "gi",
);
/** Passwords in short options, as in the process list. Each pattern scans a limited number of characters, so that the time stays linear. */
const SHORT_OPTION = new RegExp(
  `(${[
    "\\b(?:mysql|mariadb)[\\w-]{0,20}(?=\\s)[^\\r\\n]{0,300}?\\s-p",
    "\\bsshpass\\s+-p\\s*",
    "\\bredis-cli(?=\\s)[^\\r\\n]{0,300}?\\s-a\\s+",
    "\\bcurl(?=\\s)[^\\r\\n]{0,300}?\\s(?:-[aBfgGiIjJklLMnNOpqRsSvVZ#\\d]{0,20}[uU]|--user|--proxy-user)[\\s=]*[\"']?[^\\s:\"']{1,100}:",
  ].join("|")})(?!["']?(?:${ANY_MASK}|[$<]))(?:"[^"\\r\\n]*"|'[^'\\r\\n]*'|[^\\s"']+)`,
  "g",
);
const SECRET_NAME = nameWith("[\\w.-]", `${SECRET_WORD}|\\w_(?:key|salt)(?![\\w.-])`);
/** A name and its assignment operator, also for array keys such as `$db['password'] = `. */
const NAMED = new RegExp(
  `${SECRET_NAME}(?:["'\`]?\\s*\\]\\s*[?|]*=(?![=~])|["'\`]?\\s*(?:=>|[?|:]*=(?![=~])|:(?!:)(?:\\s*(?=["'\`]))?|,\\s*(?=["'\`]))|["'](?:\\s*,|\\s+value\\s*=))`,
  "gi",
);
/** XML element with such a name, and its text. */
const ELEMENT = new RegExp(
  `(<${SECRET_NAME}(?:\\s[^<>]*)?>)(?:(\\s*<!\\[CDATA\\[)((?:(?!\\]\\]>)[^])*)|([^<]+)(?=</\\k<name>))`,
  "gi",
);
const CAPITALS = nameWith("[A-Z0-9_.-]", CAPITALS_WORD);
const ANY_CASE = nameWith("[\\w.-]", CAPITALS_WORD);
const VALUE = `([^\\S\\r\\n]*[=:][^\\S\\r\\n]*)((?!${ANY_MASK})[^\\s"'#\`$]`;
/**
 * Patterns by kind of text. They differ in where an unquoted value ends, and in whether lowercase names count: in code, a type often
 * follows those.
 */
const KINDS = {
  text: { header: new RegExp(`${HEADER}\\S.*`, "gi"), assigned: new RegExp(`${CAPITALS}${VALUE}[^\\r\\n]*)`, "g") },
  configuration: { header: new RegExp(`${HEADER}\\S.*`, "gi"), assigned: new RegExp(`${ANY_CASE}${VALUE}[^\\r\\n]*)`, "gi") },
  command: {
    header: new RegExp(`${HEADER}[^\\s"'][^"'\\r\\n]*`, "gi"),
    assigned: new RegExp(`${ANY_CASE}${VALUE}\\S*)`, "gi"),
  },
};

const TOKENS = new RegExp(
  [
    "\\b(?:AKIA|ASIA|AGPA|AIDA|AROA)[A-Z0-9]{16}\\b",
    "\\bgh[pousr]_[A-Za-z0-9]{30,}",
    "\\bgithub_pat_\\w{30,}",
    "\\bglpat-[\\w-]{16,}",
    "\\bxox[abeoprs]-[A-Za-z0-9-]{10,}",
    "\\b[sr]k_(?:live|test)_[A-Za-z0-9]{16,}",
    "\\bsk-(?:ant-|proj-)?[\\w-]{32,}",
    "\\bAIza[\\w-]{35}(?![\\w-])",
    "\\bSG\\.[\\w-]{16,}\\.[\\w-]{16,}",
    "\\bnpm_[A-Za-z0-9]{36}\\b",
    "\\bhf_[A-Za-z0-9]{30,}",
    "\\bwhsec_[A-Za-z0-9+/=]{20,}",
    "\\bdop_v1_[a-f0-9]{40,}",
    "\\bya29\\.[\\w-]{20,}",
    // Password hashes, as in /etc/shadow.
    "\\$6\\$[\\w./=$]{20,}",
    "(?<![\\w-])eyJ[\\w-]{10,}\\.eyJ[\\w-]{10,}\\.[\\w-]{10,}",
  ].join("|"),
  "g",
);

/** Validation rules of web frameworks: `required|min:8`. */
const RULE = `(?:${[
  "required|nullable|sometimes|filled|present|bail|string|email|integer|numeric|uuid|confirmed|current_password|hashed|alpha_(?:num|dash)",
  "(?:min|max|size|between|digits):[\\d,]+",
  "(?:unique|exists)(?::[\\w.,]+)?|(?:same|different|required_(?:if|unless|with|without)):[\\w.,]+",
].join("|")})`;

/** Values that aren't secrets: placeholders, types, variables, versions, validation rules and field names. */
const NO_SECRET = new RegExp(
  `^(?:${[
    ANY_MASK,
    "string|number|boolean|any|null|undefined|true|false|none|nil|empty|required|optional",
    "(?:your|replace)[-_ ]?\\S*|change[-_]?me|x{3,}|\\*+|\\.\\.\\.",
    "<[^<>]*>|\\$\\{[^{}]*\\}|%\\w+%|\\{\\{.*\\}\\}|(?:get)?env\\(.*\\)|process\\.env\\.\\w+",
    `${RULE}(?:\\|${RULE})*|(?:required|nullable|sometimes|bail)\\|\\S+`,
    // Messages about passwords: "The password is too short."
    "(?=.*\\b(?:password|token)\\b)(?:(?:[a-z']+|\\d\\d?) ){2,}[a-z']+[.!?]",
    "remember_token|password_(?:confirmation|hash|digest)",
    "[~^<>=v]*\\d+(?:\\.(?:\\d+|[x*])){1,3}(?:-[a-z]+(?:\\.?\\d+)*)?",
  ].join("|")})$`,
  "i",
);
const isReal = (value: string) => value.length >= 3 && !NO_SECRET.test(value.trim());

/** Characters that matter for finding the end of a statement. */
const STEPS = { text: /["'`()[\]{},;\n]/g, command: /["'`()[\]{},;\s]/g };
const LITERAL = { '"': /["\\\r\n]/g, "'": /['\\\r\n]/g, "`": /[`\\\r\n]/g };
/** A line that continues the previous one, and a line that assigns another name. */
const GOES_ON = /[^\S\n]*[?|.+:)\]]/y;
const OTHER_NAME = /[^\S\n]*["']?[\w.-]+["']?\s*(?:=|:(?!:))/y;
/** The literal is a lookup key, such as the name in `getenv('DB_PASSWORD')`. */
const LOOKED_UP = /(?:[\w\])]\[|env(?:iron\.get)?\()\s*$/i;
const matchesAt = (pattern: RegExp, text: string, at: number) => {
  pattern.lastIndex = at;
  return pattern.test(text);
};

/** Returns the end of a string literal: its closing quote, or the end of the line if that's missing. */
function endOfLiteral(text: string, start: number, quote: keyof typeof LITERAL): number {
  const stop = LITERAL[quote];
  stop.lastIndex = start;
  for (let found = stop.exec(text); found; found = stop.exec(text)) {
    if (found[0] !== "\\") return found.index;
    if (!/[\r\n]/.test(text[stop.lastIndex] ?? "")) stop.lastIndex++;
  }
  return text.length;
}

/** Returns the string literals up to the end of the statement, and that end. In a command, each word is a statement. */
function literalsFrom(text: string, start: number, isCommand: boolean) {
  const literals: { from: number; to: number }[] = [];
  const step = isCommand ? STEPS.command : STEPS.text;
  let depth = 0;
  let at = start;
  for (;;) {
    step.lastIndex = at;
    const found = step.exec(text);
    const end = found?.index ?? text.length;
    const between = text.slice(at, end);
    const isFirst = at === start;
    if (!found) return { literals, end };
    const sign = found[0];
    at = end + 1;
    if (sign === '"' || sign === "'" || sign === "`") {
      // After a word, bracket or literal, the quote closes the string that contains the name itself.
      const before = text.slice(Math.max(start, end - 2), end);
      const last = literals.at(-1);
      if (/\w\w$|[\d\])}]$/.test(before) || (last?.to === end - 1 && text[end - 1] !== sign)) return { literals, end };
      const to = endOfLiteral(text, at, sign);
      literals.push({ from: at, to });
      at = text[to] === sign ? to + 1 : to;
    } else if (isCommand && !sign.trim()) {
      if (!depth && (between || literals.length)) return { literals, end };
    } else if (sign === "\n") {
      const last = between.trimEnd().at(-1) ?? (isFirst ? text[start - 1]! : "");
      const isOpen = depth > 0 || /[=>,?|+]/.test(last);
      if (isOpen ? matchesAt(OTHER_NAME, text, at) : !matchesAt(GOES_ON, text, at)) return { literals, end };
      // The statements in a function body are separate.
    } else if (sign === "{" && /[>)]\s?$/.test(text.slice(end - 2, end))) return { literals, end };
    else if ("([{".includes(sign)) depth++;
    else if (sign === ";" || !depth) return { literals, end };
    else if (sign !== ",") depth--;
  }
}

/** Lists of three or more plain words are field names, not a name with its secret. */
const WORD = "([\"'])[a-z]+(?:_[a-z]+)*";
const WORDS = new RegExp(`\\[\\s*${WORD}\\1(?:\\s*,\\s*${WORD}\\2){2,}\\s*(?:,\\s*)?\\]`, "g");

function hideLiterals(text: string, isCommand: boolean): string {
  let result = "";
  let shown = 0;
  let seen = 0;
  const lists = text.matchAll(WORDS);
  let list = lists.next().value;
  for (const { index, 0: opening, 1: name = "" } of text.matchAll(NAMED)) {
    if (index < seen) continue;
    while (list && list.index + list[0].length <= index) list = lists.next().value;
    if (list && list.index < index) continue;
    const { literals, end } = literalsFrom(text, index + opening.length, isCommand);
    seen = end;
    for (const { from, to } of literals) {
      const value = text.slice(from, to);
      const isKey = from > index + opening.length + 2 && LOOKED_UP.test(text.slice(Math.max(0, from - 20), from - 1));
      if (isKey || !isReal(value) || (text[from - 2] === "(" && value === name)) continue;
      result += text.slice(shown, from) + HIDDEN;
      shown = to;
    }
  }
  return result + text.slice(shown);
}

const hideElement = (whole: string, opening: string, _name: string, data = "", inData = "", plain = "") =>
  isReal(inData || plain) ? opening + data + HIDDEN : whole;

function hideAssigned(whole: string, name: string, sign: string, rest: string): string {
  const comment = /(?<!\s)\s+(?:#.*)?$/.exec(rest)?.[0] ?? "";
  return isReal(rest.slice(0, rest.length - comment.length)) ? name + sign + HIDDEN + comment : whole;
}

/** Masks the values of secrets. Names and other text are preserved, so that the text stays usable. `kind` is the kind of text, if known. */
export function maskSecretValues<Text>(text: Text, kind: keyof typeof KINDS = "text"): Text | string {
  if (typeof text !== "string" || !text) return text;
  const shown = text
    .replace(KINDS[kind].header, (_all, name, sign) => name + sign + HIDDEN)
    .replace(BEARER, (_all, kind) => `${kind} ${HIDDEN}`)
    .replace(ADDRESS, (_all, user) => user + HIDDEN)
    .replace(OPTION, (_all, option) => option + HIDDEN)
    .replace(SHORT_OPTION, (_all, option) => option + HIDDEN);
  return hideLiterals(shown.replace(ELEMENT, hideElement), kind === "command")
    .replace(KINDS[kind].assigned, hideAssigned)
    .replace(TOKENS, HIDDEN);
}
