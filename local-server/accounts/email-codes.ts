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
 * 6-digit codes and links that verify an e-mail address. This server sends no e-mail: it prints messages to its log. A new message
 * invalidates the previous one. Using either the code or the link invalidates both.
 */
export function createEmailCodes(store: Store, settings: () => Settings, ownUrl: string) {
  store.define(`create table if not exists email_codes (
    account_id text not null references accounts(id) on delete cascade,
    purpose text not null,
    code text not null,
    link text not null,
    expires integer not null,
    primary key (account_id, purpose)
  )`);

  const spend = (accountId: string, purpose: EmailPurpose) =>
    store.run("delete from email_codes where account_id = ? and purpose = ?", accountId, purpose) > 0;

  return {
    send(purpose: EmailPurpose, to: { id: string; email: string; username: string | null }) {
      const code = String(randomInt(1_000_000)).padStart(6, "0");
      const token = randomBytes(24).toString("base64url");
      store.replace("email_codes", {
        account_id: to.id,
        purpose,
        code: sha256(`${to.id}\n${code}`),
        link: sha256(token),
        expires: Date.now() + LIFETIME,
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
      const isRight = row && row.expires >= Date.now() && row.code === sha256(`${accountId}\n${code}`);
      return isRight === true && spend(accountId, purpose);
    },
    /** The id of the link's account, or null. Invalidates the link. */
    redeemLink(purpose: EmailPurpose, token: unknown): string | null {
      const row = store.get<{ account_id: string }>(
        "select account_id from email_codes where link = ? and purpose = ? and expires >= ?",
        sha256(String(token)),
        purpose,
        Date.now(),
      );
      return row && spend(row.account_id, purpose) ? row.account_id : null;
    },
  };
}
