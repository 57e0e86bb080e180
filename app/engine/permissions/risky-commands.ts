/**
 * Commands that need the person's permission each time: "Always allow" isn't offered for them. `*` is the rest of a name, such as a
 * version.
 */
const PROGRAMS = [
  // Delete or overwrite files and disks.
  "rm rmdir rimraf rimraf@* unlink shred truncate dd mkfs* del erase rd ri remove-item",
  // Send or download data.
  "curl wget invoke-webrequest iwr nc ncat netcat socat telnet ssh scp sftp rsync ftp mail sendmail",
  // Publish, or change what runs on servers.
  "gh glab aws gcloud az kubectl docker podman vercel netlify firebase heroku fly flyctl surge wrangler",
  // Get the rights of another user, or end processes.
  "sudo su kill pkill killall",
];
/** Arguments with the same effects, whatever the program. */
const ARGUMENTS = ["publish unpublish push deploy upload release send-email", "checkout clean reset restore -delete"];

const anyOf = (rows: readonly string[]) => `(?:${rows.join(" ").replaceAll(" ", "|").replaceAll("*", "[\\w.^~-]*")})`;
const PATTERNS = [
  new RegExp(String.raw`(?:^|[\s;&|'"(/])${anyOf(PROGRAMS)}(?:\.exe)?(?=$|[\s;&|'")])`, "i"),
  new RegExp(String.raw`(?:^|\s)${anyOf(ARGUMENTS)}(?=$|[\s;&|'")])`, "i"),
  // Network addresses.
  /\/dev\/(?:tcp|udp)|https?:\/\//i,
  // Git commands that lose work.
  /\sstash\s+(?:drop|clear)\b|\s(?:branch|switch)\s(?:[^;&|\n]*\s)?-(?:\w*[dfm]|-delete|-force|-discard)/i,
  // Inline code.
  /(?:^|[\s;&|'"(/])(?:python[\d.]*|node|deno|bun|tsx|(?:ba|z|da|k|fi)?sh|perl|ruby|php|pwsh|powershell|cmd)(?:\.exe)?\s+(?:-\S+\s+(?:[^\s-]\S*\s+)?)*(?:-\w*[cep]|-r\b|--eval|--print|eval\s|\/[ck]\s)|<</i,
];
export const isRiskyCommand = (text: string): boolean => PATTERNS.some((pattern) => pattern.test(text));
