import { randomUUID } from "node:crypto";
import type { ConsentRecord } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import { createEmailCodes } from "./email-codes.ts";
import { createKnownBrowsers } from "./known-browsers.ts";
import { checkedHash, matches, seal } from "./passwords.ts";
import { createRateLimit, createThrottle } from "./rate-limit.ts";
import { createSessions, type Session } from "./sessions.ts";

export type Account = {
  id: string;
  /** In its original letter case. Null for accounts that only sign in with OAuth. */
  username: string | null;
  name: string;
  email: string | null;
  verified: boolean;
  onboarded: boolean;
  preferredModel: string | null;
};
export type Accounts = ReturnType<typeof createAccounts>;

type Consent = { analytics: number | null; provider_sharing: number | null; consented: number | null };
type Row = Consent & {
  id: string;
  username: string | null;
  name: string;
  email: string | null;
  password: string | null;
  verified: number;
  onboarded: number;
  preferred_model: string | null;
};

const MAX_AVATAR_BYTES = 256 * 1024;
export const isEmailAddress = (text: string) => text.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
const text = (value: unknown, most = 254) => (typeof value === "string" ? value.trim().slice(0, most) : "");
const fold = (value: unknown) => text(value).toLowerCase();

/**
 * Accounts, their passwords and their sessions. Methods that return `string | null` return a session token, or null if access is denied.
 */
export function createAccounts(store: Store, settings: () => Settings, ownUrl: string) {
  // `login_id` and `email_key` are in lower case, so that sign-in ignores the letter case.
  store.define(`create table if not exists accounts (
    id text primary key,
    login_id text unique,
    username text,
    name text not null,
    email text,
    email_key text unique,
    password text,
    outside_id text unique,
    verified integer not null default 0,
    onboarded integer not null default 0,
    preferred_model text,
    avatar blob,
    created integer not null
  )`);
  for (const [name, type] of Object.entries({ analytics: "integer", provider_sharing: "integer", consented: "integer" }))
    store.addColumn("accounts", name, type);
  const sessions = createSessions(store);
  const knownBrowsers = createKnownBrowsers(store);
  const codes = createEmailCodes(store, settings, ownUrl);
  const signIns = createThrottle({ free: 20, minutes: 10, pause: 2_000 });
  const emails = createRateLimit({ most: 8, minutes: 10 });
  const codeAttempts = createRateLimit({ most: 10, minutes: 60 });

  const find = (column: "id" | "login_id" | "email_key" | "outside_id", value: string) =>
    value ? store.get<Row>(`select * from accounts where ${column} = ?`, value) : undefined;

  /** Rate limit against guessing a code, also across several e-mails. Applied before the account lookup, too. */
  function limitCodes(email: unknown) {
    if (!codeAttempts.take(fold(email)))
      throw new PublicError("Too many codes were tried. Open the link in the email, or try again in an hour.");
  }

  function send(purpose: "verify" | "reset", { id, email, username }: Row) {
    if (email) codes.send(purpose, { id, email, username });
  }

  /**
   * Sends a requested e-mail, or none if `row` is undefined. Each purpose has its own rate limit. Requests without an e-mail count
   * separately: they must not block later ones, and get the same error, because it must not reveal whether the address has an account.
   */
  function sendRequested(purpose: "verify" | "reset", email: unknown, row: Row | undefined) {
    if (!emails.take(`${purpose} ${row ? "sent" : "ignored"} ${fold(email)}`))
      throw new PublicError("Too many emails were asked for. Open the link in any of them, or try again in a few minutes.");
    if (row) send(purpose, row);
  }

  function verified(accountId: string): string {
    store.run("update accounts set verified = 1 where id = ?", accountId);
    return sessions.start(accountId);
  }

  /** Sets a new password after the e-mail proved who owns the address. Ends all sessions: an attacker may have one. */
  async function replacePassword(accountId: string, hash: Uint8Array): Promise<string> {
    store.run("update accounts set password = ?, verified = 1 where id = ?", await seal(hash), accountId);
    sessions.endAll(accountId);
    return sessions.start(accountId);
  }

  function requirePasswordReset() {
    if (!settings().passwordResetEnabled) throw new PublicError("Password reset is not enabled on this deployment.");
  }

  return {
    sessions,
    knownBrowsers,

    get(accountId: string): Account | null {
      const row = find("id", accountId);
      if (!row) return null;
      const { id, username, name, email, preferred_model: preferredModel } = row;
      return { id, username, name, email, preferredModel, verified: row.verified === 1, onboarded: row.onboarded === 1 };
    },

    /** Finds the account by user name or e-mail address. An address counts only if it is verified, where verification is required. */
    findByName(name: unknown): string | null {
      const named = find("login_id", fold(name));
      if (named) return named.id;
      const addressed = find("email_key", fold(name));
      return addressed && (addressed.verified || !settings().emailVerificationRequired) ? addressed.id : null;
    },

    /** The lower-case username that salts the page's password hash, found by username or e-mail address. */
    loginIdOf(name: unknown): string | null {
      const key = fold(name);
      const row = find("login_id", key) ?? find("email_key", key);
      return row?.password ? fold(row.username) : null;
    },

    /**
     * Attempts from a browser in which the person has signed in before have queues of their own. Otherwise strangers could lock the person
     * out with wrong passwords.
     */
    async signIn(loginId: unknown, hash: unknown, browserKey?: unknown): Promise<string | null> {
      const given = checkedHash(hash);
      if (!settings().passwordAuthEnabled) throw new PublicError("Password login is disabled on this deployment.");
      const name = fold(loginId);
      const accountId = find("login_id", name)?.id;
      const browser = accountId && knownBrowsers.find(accountId, browserKey);
      const key = browser ? `${name} ${browser}` : name;
      if (!(await signIns.turn(key))) throw new PublicError("Too many sign-in attempts. Wait a few minutes and try again.");
      const row = find("login_id", name);
      if (!(await matches(given, row?.password, browser ? "known browser" : "stranger")) || !row) return null;
      // Race condition: the password may have been replaced during the check.
      if (find("id", row.id)?.password !== row.password) return null;
      signIns.forget(key);
      return sessions.start(row.id);
    },

    async create(username: unknown, name: unknown, hash: unknown, email: unknown): Promise<string | null> {
      const given = checkedHash(hash);
      const { passwordAuthEnabled, signupsEnabled, emailVerificationRequired } = settings();
      if (!passwordAuthEnabled) throw new PublicError("Password signup is disabled on this deployment.");
      if (!signupsEnabled) throw new PublicError("New signups are currently disabled on this deployment.");
      const handle = String(username);
      const address = text(email);
      if (!/^[a-z][a-z0-9_]*$/i.test(handle) || handle.length > 64) {
        throw new PublicError("Invalid username. Start with a letter; use letters, numbers and underscores.");
      }
      if (!isEmailAddress(address)) throw new PublicError("Invalid email address.");
      const password = await seal(given);
      if (find("login_id", fold(handle))) return null;
      if (find("email_key", fold(address))) throw new PublicError("An account with this email already exists. Log in instead.");
      const id = randomUUID();
      store.insert("accounts", {
        id,
        login_id: fold(handle),
        username: handle,
        name: text(name, 100) || handle,
        email: address,
        email_key: fold(address),
        password,
        created: Date.now(),
      });
      if (emailVerificationRequired) send("verify", find("id", id)!);
      return sessions.start(id);
    },

    /** The account of an OAuth identity. Created at the first sign-in. */
    outside(vendorId: string, subject: string, name: string): string {
      const outsideId = `${vendorId}:${fold(subject)}`;
      const known = find("outside_id", outsideId);
      if (known) return known.id;
      if (!settings().signupsEnabled) throw new PublicError("New signups are currently disabled on this deployment.");
      const id = randomUUID();
      // The provider vouches only for its own identity. Never link it to a password account with the same e-mail address (account
      // takeover).
      const address = find("email_key", fold(subject)) ? null : text(subject);
      store.insert("accounts", {
        id,
        outside_id: outsideId,
        name: text(name, 100) || text(subject, 100),
        email: address,
        email_key: address && fold(address),
        verified: 1,
        created: Date.now(),
      });
      return id;
    },

    hasPassword: (accountId: string) => settings().passwordAuthEnabled && Boolean(find("id", accountId)?.password),
    async changePassword(session: Session, oldHash: unknown, newHash: unknown) {
      const [old, next] = [checkedHash(oldHash), checkedHash(newHash)];
      const row = find("id", session.accountId);
      if (!(await signIns.turn(session.accountId))) throw new PublicError("Too many attempts. Wait a few minutes and try again.");
      if (!row || !(await matches(old, row.password))) throw new PublicError("Password is not correct.");
      signIns.forget(session.accountId);
      const sealed = await seal(next);
      // Race condition: a reset may have replaced the password that was checked. The newer password stays.
      if (!store.run("update accounts set password = ? where id = ? and password = ?", sealed, row.id, row.password))
        throw new PublicError("Password is not correct.");
      sessions.endAll(row.id, session);
    },

    /** Doesn't reveal whether the address has an account. */
    requestPasswordReset(email: unknown) {
      requirePasswordReset();
      const row = find("email_key", fold(email));
      sendRequested("reset", email, row?.password ? row : undefined);
    },
    async resetWithCode(email: unknown, code: unknown, username: unknown, hash: unknown): Promise<string | null> {
      requirePasswordReset();
      const given = checkedHash(hash);
      limitCodes(email);
      const row = find("email_key", fold(email));
      // The page salts the hash with the username. With a wrong username, the new password would never match.
      if (!row || fold(row.username) !== fold(username) || !codes.redeemCode("reset", row.id, code)) return null;
      return replacePassword(row.id, given);
    },
    async resetWithLink(token: unknown, hash: unknown): Promise<string | null> {
      requirePasswordReset();
      const given = checkedHash(hash);
      const accountId = codes.redeemLink("reset", token);
      return accountId && replacePassword(accountId, given);
    },

    verifyLink(token: unknown): string | null {
      const accountId = codes.redeemLink("verify", token);
      return accountId && verified(accountId);
    },
    verifyCode(email: unknown, code: unknown): string | null {
      limitCodes(email);
      const row = find("email_key", fold(email));
      return row && codes.redeemCode("verify", row.id, code) ? verified(row.id) : null;
    },
    /** Doesn't reveal whether the address has an account. */
    resendVerification(email: unknown) {
      const row = find("email_key", fold(email));
      sendRequested("verify", email, row?.verified ? undefined : row);
    },
    resendOwnVerification(accountId: string) {
      const row = find("id", accountId);
      if (row?.verified) throw new PublicError("Email is already verified.");
      if (!row?.email) throw new PublicError("No email on this account.");
      sendRequested("verify", row.email, row);
    },

    consentOf(accountId: string): ConsentRecord {
      const { analytics, provider_sharing, consented } = find("id", accountId)!;
      return {
        analytics: analytics === 1,
        providerSharing: provider_sharing === 1,
        answeredAt: consented === null ? null : new Date(consented),
      };
    },
    consent(accountId: string, choices: Partial<Record<"analytics" | "providerSharing", unknown>> | undefined): ConsentRecord {
      const [analytics, sharing] = [choices?.analytics === true, choices?.providerSharing === true].map(Number) as [
        number,
        number,
      ];
      store.run(
        "update accounts set analytics = ?, provider_sharing = ?, consented = ? where id = ?",
        analytics,
        sharing,
        Date.now(),
        accountId,
      );
      return this.consentOf(accountId);
    },
    /** Deletes the account with its rows in all tables, and ends its sessions. */
    remove(accountId: string) {
      sessions.endAll(accountId);
      store.run("delete from accounts where id = ?", accountId);
    },

    rename(accountId: string, name: unknown) {
      if (!text(name)) throw new PublicError("Invalid name: it is empty.");
      store.run("update accounts set name = ? where id = ?", text(name, 100), accountId);
    },
    finishOnboarding: (accountId: string) => void store.run("update accounts set onboarded = 1 where id = ?", accountId),
    preferModel: (accountId: string, modelId: unknown) =>
      void store.run("update accounts set preferred_model = ? where id = ?", text(modelId) || null, accountId),
    setAvatar(accountId: string, jpeg: unknown) {
      if (jpeg === null) return void store.run("update accounts set avatar = null where id = ?", accountId);
      if (!(jpeg instanceof Uint8Array) || jpeg[0] !== 0xff || jpeg[1] !== 0xd8 || jpeg.length > MAX_AVATAR_BYTES) {
        throw new PublicError("Invalid picture: it must be a JPEG of at most 256 KB.");
      }
      store.run("update accounts set avatar = ? where id = ?", jpeg, accountId);
    },
    avatar(accountId: unknown): Uint8Array {
      const row = store.get<{ avatar: ArrayBuffer | null }>("select avatar from accounts where id = ?", text(accountId));
      return new Uint8Array(row?.avatar ?? []);
    },
  };
}
