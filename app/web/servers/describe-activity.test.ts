/*
 * Checks describeActivity on sample records against the exact sentence expected for each, down to
 * its dashes and curly apostrophes. The samples cover allowed, refused and rule-denied decisions,
 * a file inside a staging copy, and a record with neither host nor port, which has to fall back to
 * "a server" and "?".
 */
import { expect, test } from "vitest";
import { describeActivity } from "./describe-activity.ts";

const host = { name: "web" };
// Each row is a record and its sentence; both are printed into the test's title through %j, so a
// failing row can be recognised by its data.
test.each([
  [{ kind: "terminal", action: "reconnect", host }, "You were reconnected to your terminal on web"],
  [
    { kind: "write", decision: "allowed", decidedBy: "user", file: "/a", deleted: true, host },
    "Velmo Code deleted /a on web — after you allowed it",
  ],
  [
    { kind: "write", decision: "deny", how: "delete", file: "/a", host },
    "Velmo Code wanted to delete /a on web — refused by a rule",
  ],
  [{ kind: "exec", decision: "allowed", command: "ls", exitCode: 0, host }, "Velmo Code on web: ls — ran, exit 0"],
  [{ kind: "exec", decision: "refused", command: "rm a", host }, "Velmo Code on web: rm a — you said no"],
  [{ kind: "git", decision: "allowed", command: "git pull", exitCode: 0, host }, "Velmo Code on web: git pull"],
  [{ kind: "tunnel", decision: "refused" }, "You did not let Velmo Code open a tunnel to port ? on a server"],
  [{ kind: "staging", decision: "stopped", decidedBy: "user", host }, "A staging copy of the site on web was stopped"],
  [{ kind: "deploy-undo", decision: "allowed", decidedBy: "user", host }, "You undid the last deploy to web"],
  [
    { kind: "undo", file: "/home/me/.velmo/staging/var_www_shop/site/css/a.css", stillLive: true, host },
    "You undid Velmo Code’s change to css/a.css in the staging copy on web; the live site still has it",
  ],
  [{ kind: "deploy", host }, "The staging copy was deployed to web"],
])("%j is told as %j", (record, sentence) => expect(describeActivity(record)).toBe(sentence));
