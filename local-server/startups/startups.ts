/*
 * Stores startup applications and takes each from pending to approved or rejected. A founder's
 * answers are reduced to known fields, validated and kept as JSON in one row per account; submit
 * can replace them until decide settles the status. Both rely on the updated time as the version
 * of the application, so that nobody decides on answers they haven't read. Messages go through
 * tell, which prints them, notes the time and returns the fresh record.
 */
import {
  STARTUP_REJECTION_REASON_MAX_LENGTH,
  type StartupProblems,
  validateStartupRegistration,
} from "../../app/common/startup-registration.ts";
import type { StartupApplication, StartupRegistration, StartupRegistrationList, StartupStatus } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

type Row = {
  account_id: string;
  application: string;
  status: StartupStatus;
  submitted: number;
  updated: number;
  reviewed: number | null;
  reviewer: string | null;
  reason: string | null;
  /**
   * When the founder was last sent a message, in ms. Changing a pending application leaves it as
   * it is.
   */
  told: number;
  username: string | null;
  email: string | null;
  outside_id: string | null;
  verified: number;
};
/**
 * The reason and updatedAt are unknown because they are checked in decide, not by the caller's
 * types.
 */
type Decision = { status: "approved" | "rejected"; by: string; reason?: unknown; updatedAt: unknown };

/**
 * Words for the messages about a decision. There is none for pending, so the status must be
 * checked before looking one up.
 */
const DECIDED = { approved: "accepted", rejected: "rejected" };
const FOUND = `select startup_registrations.*, username, email, outside_id, verified from startup_registrations
  join accounts on accounts.id = account_id`;

/** Only the known fields of an application. */
function answersOf(sent: Partial<StartupApplication> | null | undefined): StartupApplication {
  // A missing field or one of another type becomes an empty text, so the validation sees only
  // strings here.
  const text = (name: keyof StartupApplication) => (typeof sent?.[name] === "string" ? sent[name] : "");
  return {
    founderName: text("founderName"),
    founderRole: text("founderRole"),
    contact: text("contact"),
    companyName: text("companyName"),
    website: text("website"),
    description: text("description"),
    industry: text("industry"),
    stage: text("stage"),
    country: text("country"),
    teamSize: text("teamSize"),
    foundedYear: Number(sent?.foundedYear),
    businessModel: text("businessModel"),
    problem: text("problem"),
    plannedUse: text("plannedUse"),
    additionalInfo: text("additionalInfo"),
    acceptedTerms: sent?.acceptedTerms === true,
  };
}

/** OAuth accounts may have no e-mail address here. Then their identity at the provider is used. */
const addressOf = ({ email, outside_id }: Row) => email ?? outside_id?.slice(outside_id.indexOf(":") + 1) ?? "";

/** Applications to the startup programme: one per account, with one decision. */
export function createStartups(store: Store) {
  // The account as primary key allows one application each, which is deleted along with the
  // account.
  store.define(`create table if not exists startup_registrations (
    account_id text primary key references accounts(id) on delete cascade,
    application text not null,
    status text not null default 'pending',
    submitted integer not null,
    updated integer not null,
    reviewed integer,
    reviewer text,
    reason text,
    told integer not null
  )`);

  const find = (accountId: string) => store.get<Row>(`${FOUND} where account_id = ?`, accountId);
  function named(username: unknown): Row {
    const name = String(username);
    // The login name is compared in lower case, but the account id exactly as given. Both are
    // needed, because recordOf shows the id for accounts without a username.
    const row = store.get<Row>(`${FOUND} where login_id = ? or accounts.id = ?`, name.toLowerCase(), name);
    if (!row) throw new PublicError("This application isn’t there any more.");
    return row;
  }

  function recordOf(row: Row): StartupRegistration {
    // The three review fields are null until there is a decision. recordOf then leaves their keys
    // out instead of passing null on.
    const { status, reviewed, reviewer, reason } = row;
    return {
      ...JSON.parse(row.application),
      status,
      username: row.username ?? row.account_id,
      email: addressOf(row),
      emailVerified: row.verified === 1,
      submittedAt: row.submitted,
      updatedAt: row.updated,
      ...(reviewed !== null && { reviewedAt: reviewed, reviewedBy: reviewer ?? "" }),
      ...(reviewed !== null && status === "approved" && { approvedAt: reviewed }),
      ...(reason && { rejectionReason: reason }),
      // This server sends no e-mail: it prints messages to its log.
      emailDelivery: { kind: status === "pending" ? "received" : status, state: "logged", at: row.told },
    };
  }

  /** Prints the founder's e-mail to the log. */
  function tell(row: Row): StartupRegistration {
    const { companyName } = JSON.parse(row.application) as StartupApplication;
    // The text follows from the status in the row, so callers must store a decision first and pass
    // the row as read afterwards.
    const [subject, text] = {
      pending: ["We have your application", `We will write to you as soon as there is a decision about ${companyName}.`],
      approved: ["You’re in", `${companyName} was accepted into Velmo for Startups. Your dashboard has your API key.`],
      rejected: ["About your application", `We’re unable to accept ${companyName} at this time. Reason: ${row.reason}`],
    }[row.status] as [string, string];
    console.log(`\n--- e-mail to ${addressOf(row)}: ${subject}\n${text}\n`);
    store.run("update startup_registrations set told = ? where account_id = ?", Date.now(), row.account_id);
    // Reads the row again, because the one passed in still has the old time of the message.
    return recordOf(find(row.account_id)!);
  }

  return {
    of(accountId: string): StartupRegistration | null {
      const row = find(accountId);
      return row ? recordOf(row) : null;
    },
    isAccepted: (accountId: string) => find(accountId)?.status === "approved",

    submit(accountId: string, sent: StartupApplication) {
      const answers = answersOf(sent);
      // Takes only the first problem, so a founder with several hears of them one at a time.
      const [problem] = Object.entries(validateStartupRegistration(answers) satisfies StartupProblems);
      if (problem) throw new PublicError(`Invalid application (${problem[0]}): ${problem[1]}`);
      // answersOf builds the fields in a fixed order, so equal answers give equal JSON. The
      // comparison below relies on this to recognise a retry.
      const application = JSON.stringify(answers);
      const now = Date.now();
      const known = find(accountId);
      if (!known) {
        // The status is left to the table's default, pending.
        store.insert("startup_registrations", { account_id: accountId, application, submitted: now, updated: now, told: now });
        tell(find(accountId)!);
        return;
      }
      // A retry after a lost response.
      if (known.application === application) return;
      // Comes after the check for a retry, so resending identical answers succeeds quietly even
      // once there is a decision, while changed ones are refused.
      if (known.status !== "pending")
        throw new PublicError(`This application has already been ${DECIDED[known.status]}, so it can’t be changed.`);
      // If the stored time is 1000 and the clock still says 1000, the new version is 1001, and a
      // decision based on 1000 is refused. The submission time stays, so the application keeps its
      // place in the list.
      store.run(
        "update startup_registrations set application = ?, updated = ? where account_id = ?",
        application,
        // Must increase with each change, because it identifies the version of the application.
        Math.max(now, known.updated + 1),
        accountId,
      );
    },

    list(status: unknown): StartupRegistrationList {
      // Reads all rows whatever the status, because the pending count must not depend on the
      // filter. A status of undefined lists everything, and an unknown one nothing.
      const rows = store.all<Row>(`${FOUND} order by submitted desc`);
      return {
        registrations: rows.filter((row) => status === undefined || row.status === status).map(recordOf),
        pendingCount: rows.filter((row) => row.status === "pending").length,
      };
    },
    decide(username: unknown, { status, by, reason, updatedAt }: Decision): StartupRegistration {
      const row = named(username);
      if (row.status !== "pending")
        throw new PublicError(`This application has already been ${DECIDED[row.status]} by ${row.reviewer}.`);
      // The check is skipped if the caller names no version.
      if (updatedAt !== undefined && updatedAt !== row.updated)
        throw new PublicError("The founder changed this application after you read it. Nothing was decided yet.");
      // Null for an approval, which drops any reason sent with it and passes both checks below. A
      // rejection with only spaces becomes an empty text and is refused.
      const why = status === "rejected" ? String(reason ?? "").trim() : null;
      if (why === "") throw new PublicError("Give the founder a reason.");
      if (why && why.length > STARTUP_REJECTION_REASON_MAX_LENGTH)
        throw new PublicError(`The reason may have ${STARTUP_REJECTION_REASON_MAX_LENGTH} characters at most.`);
      // Nothing since the row was read waits for anything, so no other request to this process can
      // change the application between the checks and this update.
      store.run(
        "update startup_registrations set status = ?, reviewed = ?, reviewer = ?, reason = ? where account_id = ?",
        status,
        Date.now(),
        by,
        why,
        row.account_id,
      );
      return tell(find(row.account_id)!);
    },
    // Repeats the message for the present status, whether decided or pending, and updates its
    // time.
    writeAgain: (username: unknown) => tell(named(username)),
  };
}
