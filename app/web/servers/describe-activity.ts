/** Describes log records of actions on servers in sentences. */

/** Captures a file's path within the site from its path in a staging copy. */
const IN_COPY = /^.*\/\.velmo\/staging\/[^/]+\/site\/(.+)$/s;

/** A record of the shell's log. Its fields depend on its kind. */
export type ActivityRecord = Record<string, unknown>;

/**
 * An empty string counts as absent, like a value that is not a string, so the ?? fallbacks below
 * apply to it: a cwd of "" is told as "a folder".
 */
const text = (value: unknown) => (typeof value === "string" && value ? value : undefined);

/**
 * Words for who decided. An empty result means there is nothing to remark on, as when something
 * was allowed without the user being asked. Any value other than "allowed" and "refused", such as
 * "deny", is put down to a rule, so a record without a decision must not be passed in.
 */
function decision({ decision, decidedBy }: ActivityRecord): string {
  if (decision === "allowed") return decidedBy === "user" ? "after you allowed it" : "";
  return decision === "refused" ? "you said no" : "refused by a rule";
}
/**
 * Keeps the dash and the words together, so that an empty remark leaves no dangling dash.
 */
const after = (words: string) => (words ? ` — ${words}` : "");

export function describeActivity(record: ActivityRecord): string {
  const host = text((record.host as { name?: unknown } | undefined)?.name) ?? "a server";
  const path = text(record.file) ?? "a file";
  // A path outside a staging copy doesn't match and stays whole.
  // "/home/me/.velmo/staging/var_www_shop/site/css/a.css" becomes "css/a.css in the staging copy".
  const file = path.replace(IN_COPY, "$1 in the staging copy");
  const { exitCode } = record;
  // Some records carry no decision, such as a finished deploy. They count as allowed and get no
  // remark.
  const allowed = record.decision === undefined || record.decision === "allowed";
  const suffix = record.decision === undefined ? "" : decision(record);
  switch (record.kind) {
    case "terminal": {
      // An action that is not listed here is told as closing the terminal.
      const verbs: Record<string, string> = { open: "opened a terminal on", reconnect: "were reconnected to your terminal on" };
      return `You ${verbs[String(record.action)] ?? "closed a terminal on"} ${host}`;
    }
    case "test":
      return `Connection test on ${host}`;
    case "connect":
      return allowed
        ? `You let Velmo Code connect to ${host}`
        : `Velmo Code asked to connect to ${host}: ${text(record.reason) ?? "not allowed"}`;
    case "folder":
      return `Velmo Code asked to work in ${text(record.cwd) ?? "a folder"} on ${host}: ${record.decision}`;
    case "write": {
      if (record.how === "put-back") return `You put back an earlier ${file} on ${host}`;
      // An allowed write that failed did not happen, so it is told as "wanted to change" or
      // "wanted to delete", with the error at the end.
      const done = allowed && !record.error;
      const verb = done
        ? record.deleted
          ? "deleted"
          : record.created
            ? "created"
            : "changed"
        : record.how === "delete"
          ? "wanted to delete"
          : "wanted to change";
      return `Velmo Code ${verb} ${file} on ${host}${after(suffix)}${record.error ? ` (failed: ${record.error})` : ""}`;
    }
    case "tunnel":
      return allowed
        ? `Velmo Code opened a tunnel to port ${record.port ?? "?"} on ${host}`
        : `You did not let Velmo Code open a tunnel to port ${record.port ?? "?"} on ${host}`;
    case "preview":
      return allowed
        ? `Velmo Code showed the live site of ${host} in the Preview`
        : `You did not let Velmo Code show a page of ${host} in the Preview`;
    case "staging":
      return `A staging copy of the site on ${host} was ${record.decision === "stopped" ? "stopped" : "started"}`;
    case "deploy":
      return record.error ? `Deploying to ${host} failed: ${record.error}` : `The staging copy was deployed to ${host}`;
    case "deploy-undo":
      return record.error ? `Undoing the deploy to ${host} failed: ${record.error}` : `You undid the last deploy to ${host}`;
    case "replaced":
      return `The staging copy on ${host} now has the live site’s newer files. Its own version of ${file} is kept in ${record.cwd}`;
    case "audit":
      return `Velmo Code took a read-only first look at ${host}`;
    case "backup-evicted":
      return `${record.count ?? "Some"} of the oldest saved copies of changed or deleted files were removed to stay within the limit (2000 copies or 300 MB), so those changes can no longer be undone`;
    case "key-saved":
      return `A private key you pasted was saved on this computer for ${host}`;
    case "read":
      // The remark is empty for a read that was allowed without the user's answer, hence the
      // fallback word.
      return `Velmo Code asked to read ${file} on ${host} — ${suffix || "allowed"}`;
    case "undo":
      return `You undid Velmo Code’s change to ${file} on ${host}${record.missing ? `, but ${record.missing}` : ""}${record.stillLive ? "; the live site still has it" : ""}`;
    case "git":
      // Only a failing exit code is mentioned for Git: 0 is falsy and adds nothing, while 1 adds
      // ", exit 1".
      return `Velmo Code on ${host}: ${record.command}${after(suffix)}${exitCode ? `, exit ${exitCode}` : ""}`;
    default: {
      // Other commands also report exit 0. An allowed "ls" gives "ls — ran, exit 0"; if the user
      // allowed it, "ls — ran, after you allowed it, exit 0".
      const how = allowed ? `ran${suffix ? `, ${suffix}` : ""}` : suffix;
      return `Velmo Code on ${host}: ${record.command} — ${how}${typeof exitCode === "number" ? `, exit ${exitCode}` : ""}`;
    }
  }
}
