import { randomBytes, randomInt } from "node:crypto";
import { sha256 } from "../../app/common/sha256.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";

export type EmailPurpose = "verify" | "reset";

const LIFETIME = 60 * 60_000;
const SUBJECTS = { verify: "Confirm your email", reset: "Reset your password" };
const NEXT = {
  verify: "Enter the code where you signed up, or open the link: then your account is ready.",
  reset: "Enter the code where you asked for it, or open the link, and choose a new password.",
};

/**
 * 6-digit codes and links that verify an e-mail address. This server sends no e-mail: it prints messages to its log. Anybody can
 * ask for a message, so earlier links stay valid. Of the codes only the newest is valid, because several would be easier to guess. Using a
 * code or a link invalidates all of them.
 */
export function createEmailCodes(store: Store, settings: () => Settings, ownUrl: string) {
  store.define(`create table if not exists email_codes (
    account_id text not null references accounts(id) on delete cascade,
    purpose text not null,
    code text not null,
    link text not null,
    expires integer not null,
    primary key (account_id, purpose)
  );
  create table if not exists email_links (
    link text primary key,
    account_id text not null references accounts(id) on delete cascade,
    purpose text not null,
    expires integer not null
  );
  -- Migration: links were stored only with their code.
  insert or ignore into email_links select link, account_id, purpose, expires from email_codes`);

  function spend(accountId: string, purpose: EmailPurpose) {
    for (const table of ["email_codes", "email_links"])
      store.run(`delete from ${table} where account_id = ? and purpose = ?`, accountId, purpose);
  }

  return {
    send(purpose: EmailPurpose, to: { id: string; email: string; username: string | null }) {
      const code = String(randomInt(1_000_000)).padStart(6, "0");
      const token = randomBytes(24).toString("base64url");
      const sent = { account_id: to.id, purpose, link: sha256(token), expires: Date.now() + LIFETIME };
      store.run("delete from email_links where expires < ?", Date.now());
      store.together(() => {
        store.replace("email_codes", { ...sent, code: sha256(`${to.id}\n${code}`) });
        store.insert("email_links", sent);
      });
      const link = new URL("/", settings().publicUrl ?? ownUrl);
      link.searchParams.set("auth", purpose);
      link.searchParams.set("token", token);
      if (to.username) link.searchParams.set("u", to.username);
      console.log(
        `\n--- e-mail to ${to.email}: ${SUBJECTS[purpose]}\nCode: ${code}\nLink: ${link}\n${NEXT[purpose]} Both work for an hour, and once.\n`,
      );
    },
    /** Whether the code is correct. A correct code is invalid afterwards. */
    redeemCode(purpose: EmailPurpose, accountId: string, code: unknown): boolean {
      const row = store.get<{ code: string; expires: number }>(
        "select code, expires from email_codes where account_id = ? and purpose = ?",
        accountId,
        purpose,
      );
      if (!row || row.expires < Date.now() || row.code !== sha256(`${accountId}\n${code}`)) return false;
      spend(accountId, purpose);
      return true;
    },
    /** The id of the link's account, or null. Invalidates all links of this kind to the account. */
    redeemLink(purpose: EmailPurpose, token: unknown): string | null {
      const row = store.get<{ account_id: string }>(
        "select account_id from email_links where link = ? and purpose = ? and expires >= ?",
        sha256(String(token)),
        purpose,
        Date.now(),
      );
      if (!row) return null;
      spend(row.account_id, purpose);
      return row.account_id;
    },
  };
}
